#include "trunking/groups/selListItems.h"

#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "storage/config/dbGet.h"
#include "storage/config/jointChange.h"
#include "storage/config/persStore.h"

namespace {

struct StoredAddress {
    Be32 scheme;
    Be16 prefix;
    Be16 ident;
};
struct StoredSelectionEntry {
    StoredAddress address;
    uint8_t flags;
    uint8_t kind;
    Be16 dirA;
    Be16 dirB;
    uint8_t sysLinkFlag;
    uint8_t sysLinkMode;
    uint8_t optionA;
    uint8_t optionB;
    uint8_t countFlag;
    uint8_t reserved;
};
using StoredEntries = StoredSelectionEntry[SELECTION_MOST_STORED];
static_assert(sizeof(StoredEntries) == 640);

struct StoredGroup {  // also the signalled address, which has no name
    StoredAddress address;
    char name[sizeof GasGroup::name];
    uint8_t reserved[2];
};
static_assert(sizeof(StoredGroup) == 52);
struct StoredGroupSet {
    Be32 source;
    StoredGroup groups[GAS_GROUPS];
    uint8_t selectedGroup;
    uint8_t reserved[3];
};
static_assert(sizeof(StoredGroupSet) == 840);

StoredAddress stored(TrunkAddressParts parts) { return {parts.scheme, parts.prefix, parts.ident}; }
TrunkAddressParts loaded(StoredAddress parts) {
    return {TrunkScheme{uint32_t{parts.scheme}}, parts.prefix, parts.ident};
}

template <class To, class From>
void copyEntry(To& to, const From& from) {
    to.flags = from.flags;
    to.kind = from.kind;
    to.dirA = from.dirA;
    to.dirB = from.dirB;
    to.sysLinkFlag = from.sysLinkFlag;
    to.sysLinkMode = from.sysLinkMode;
    to.optionA = from.optionA;
    to.optionB = from.optionB;
    to.countFlag = from.countFlag;
}

PersItem itemOf(PersItem ofFirstSystem, uint8_t system) {
    return static_cast<PersItem>(ofFirstSystem + system);
}

// False, with zeros: nothing is stored.
template <class Item>
bool read(PersItem ofFirstSystem, uint8_t system, Item* item, int errorCode) {
    if (system < SYSTEM_NONE)
        return persStore_ReadItem(itemOf(ofFirstSystem, system), item, sizeof *item);
    sysErr_Record(errorCode, system);
    memset(static_cast<void*>(item), 0, sizeof *item);
    return false;
}

bool beginWrite(uint8_t system) {
    if (system < SYSTEM_NONE) return persStore_BeginWrite();
    sysErr_Record(2612, system);
    return false;
}

}  // namespace

bool selList_ReadItems(uint8_t system, SelectionItems* items) {
    *items = {};
    StoredGroupSet set;
    const bool hasSet = read(PERS_ITEM_GIVEN_GROUPS_0, system, &set, 2707);
    items->gasSet.source = GasSource{uint32_t{set.source}};
    items->gasSet.selectedGroup = hasSet ? set.selectedGroup : GAS_NO_GROUP;
    for (size_t i = 0; i < GAS_GROUPS; i++) {
        GasGroup& group = items->gasSet.groups[i];
        group.address = loaded(set.groups[i].address);
        memcpy(group.name, set.groups[i].name, sizeof group.name - 1);
    }

    StoredGroup signalled;
    read(PERS_ITEM_SIGNALLED_GROUP_0, system, &signalled, 2814);
    items->signalled = loaded(signalled.address);

    StoredEntries entries;
    const bool hasEntries = read(PERS_ITEM_SELECTION_LIST_0, system, &entries, 2745);
    for (size_t i = 0; i < SELECTION_MOST_STORED; i++) {
        items->entries[i].address = loaded(entries[i].address);
        copyEntry(items->entries[i], entries[i]);
    }
    return hasEntries;
}

void selList_WriteItems(uint8_t system, const SelectionItems& items, const SelectionEntry& home) {
    const StoredGroup signalled{.address = stored(items.signalled)};
    StoredGroupSet set{.source = items.gasSet.source, .selectedGroup = items.gasSet.selectedGroup};
    for (size_t i = 0; i < GAS_GROUPS; i++) {
        set.groups[i].address = stored(items.gasSet.groups[i].address);
        memcpy(set.groups[i].name, items.gasSet.groups[i].name, sizeof GasGroup::name);
    }
    StoredEntries entries{};
    for (size_t i = 0; i < SELECTION_MOST_STORED; i++) {
        const SelectionEntry& entry = i == SELECTION_HOME ? home : items.entries[i];
        entries[i].address = stored(entry.address);
        copyEntry(entries[i], entry);
    }

    if (!beginWrite(system)) return;
    persStore_WriteItem(itemOf(PERS_ITEM_SIGNALLED_GROUP_0, system), &signalled, sizeof signalled);
    persStore_WriteItem(itemOf(PERS_ITEM_GIVEN_GROUPS_0, system), &set, sizeof set);
    persStore_WriteItem(itemOf(PERS_ITEM_SELECTION_LIST_0, system), entries, sizeof entries);
    persStore_EndWrite();
}

void selList_SetStoredHomePair(uint8_t system, TrkPair home) {
    StoredEntries entries;
    read(PERS_ITEM_SELECTION_LIST_0, system, &entries, 2745);
    entries[SELECTION_HOME].dirA = home.zone;
    entries[SELECTION_HOME].dirB = home.group;
    if (!beginWrite(system)) return;
    persStore_WriteItem(itemOf(PERS_ITEM_SELECTION_LIST_0, system), entries, sizeof entries);
    persStore_EndWrite();
}

TrkPair selList_StoredHomePair(uint8_t system) {
    StoredEntries entries;
    read(PERS_ITEM_SELECTION_LIST_0, system, &entries, 2745);
    return {entries[SELECTION_HOME].dirA, entries[SELECTION_HOME].dirB};
}

void selList_KeepHomePair(ParamDbEditSession* edit, uint8_t system, TrkPair home) {
    StoredEntries entries{};
    entries[SELECTION_HOME].dirA = home.zone;
    entries[SELECTION_HOME].dirB = home.group;
    jointChange_Write(edit, itemOf(PERS_ITEM_SELECTION_LIST_0, system), entries);
}
