#include "storage/config/jointChange.h"

#include <algorithm>
#include <iterator>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/sysErr.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"

namespace {

struct Change {    // stored, so that another version of the software can finish it
    Be32 edition;  // of the database that it belongs to
    uint8_t database;
    uint8_t reset[16];  // a bit for each item but the last ones, which are noted values
};
static_assert(sizeof(Change) == 21);
constexpr unsigned MOST_RESET = 8 * sizeof(Change::reset);
static_assert(PERS_ITEM_FORMER_DMR_KEYS < MOST_RESET);

struct Value {
    PersItem noted, item;
};
constexpr Value values[] = {
    {PERS_ITEM_NEXT_DMR_KEYS, PERS_ITEM_DMR_KEYS},
    {PERS_ITEM_NEXT_DMR_KEYS_IN_USE, PERS_ITEM_DMR_KEYS_IN_USE},
    {PERS_ITEM_NEXT_USER_CHANNEL, PERS_ITEM_USER_CHANNEL},
    {PERS_ITEM_NEXT_SELECTION_LIST_0, PERS_ITEM_SELECTION_LIST_0},
    {PERS_ITEM_NEXT_SELECTION_LIST_1, PERS_ITEM_SELECTION_LIST_1},
    {PERS_ITEM_NEXT_SELECTION_LIST_2, PERS_ITEM_SELECTION_LIST_2},
    {PERS_ITEM_NEXT_SELECTION_LIST_3, PERS_ITEM_SELECTION_LIST_3},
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

void jointChange_Write(ParamDbEditSession* edit, PersItem item, const void* value) {
    const Value* row = std::ranges::find(values, item, &Value::item);
    if (row == std::end(values)) sysErr_FatalStop(item);
    note(changeWith(edit));
    persStore_WriteItem(row->noted, value, persItems_table[item].size);
}

void jointChange_Settle() {
    Change change;
    if (!persStore_ReadItem(PERS_ITEM_JOINT_CHANGE, &change, sizeof change)) return;
    if (!persStore_BeginWrite()) return;
    if (paramDb_Edition(change.database) == change.edition) {
        for (unsigned item = 0; item < MOST_RESET; item++) {
            if (change.reset[item / 8] >> item % 8 & 1)
                persStore_InvalidateItem(static_cast<PersItem>(item));
        }
        for (const Value& value : values) persStore_MoveItem(value.noted, value.item);
    }
    for (const Value& value : values) persStore_InvalidateItem(value.noted);
    persStore_InvalidateItem(PERS_ITEM_JOINT_CHANGE);
    persStore_EndSecretWrite();
}
