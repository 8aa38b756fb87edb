#include "storage/config/jointChange.h"

#include "platform/BaseLibrary/bigEndian.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"

namespace {

struct Change {
    Be32 edition;  // of the database that it belongs to
    uint8_t database;
    uint8_t reset[16];  // a bit for each item
};
static_assert(sizeof(Change) == 21 && PERS_ITEM_COUNT <= 128);

struct Value {
    PersItem noted, item;
};
constexpr Value values[] = {
    {PERS_ITEM_NEXT_DMR_KEYS, PERS_ITEM_DMR_KEYS},
    {PERS_ITEM_NEXT_DMR_KEYS_IN_USE, PERS_ITEM_DMR_KEYS_IN_USE},
};

Change changeWith(ParamDbEditSession* edit) {
    Change change;
    persStore_ReadItem(PERS_ITEM_JOINT_CHANGE, &change, sizeof change);
    change.edition = paramDb_StartEdition(edit);
    change.database = paramDb_FileNumber(paramDb_EditHandle(edit));
    return change;
}

void note(const Change& change) {
    persStore_WriteItem(PERS_ITEM_JOINT_CHANGE, &change, sizeof change);
}

}  // namespace

void jointChange_Reset(ParamDbEditSession* edit, PersItem item) {
    Change change = changeWith(edit);
    change.reset[item / 8] |= 1 << item % 8;
    note(change);
}

void jointChange_WriteKeys(ParamDbEditSession* edit, const void* keys, const void* keysInUse) {
    note(changeWith(edit));
    persStore_WriteItem(PERS_ITEM_NEXT_DMR_KEYS, keys, persItems_table[PERS_ITEM_DMR_KEYS].size);
    persStore_WriteItem(PERS_ITEM_NEXT_DMR_KEYS_IN_USE, keysInUse,
                        persItems_table[PERS_ITEM_DMR_KEYS_IN_USE].size);
}

void jointChange_Settle() {
    Change change;
    if (!persStore_ReadItem(PERS_ITEM_JOINT_CHANGE, &change, sizeof change)) return;
    if (!persStore_BeginWrite()) return;
    if (paramDb_Edition(change.database) == change.edition) {
        for (const PersItemDescriptor& row : persItems_table) {
            if (change.reset[row.item / 8] >> row.item % 8 & 1) persStore_InvalidateItem(row.item);
        }
        for (const Value& value : values) persStore_MoveItem(value.noted, value.item);
    }
    for (const Value& value : values) persStore_InvalidateItem(value.noted);
    persStore_InvalidateItem(PERS_ITEM_JOINT_CHANGE);
    persStore_EndSecretWrite();
}
