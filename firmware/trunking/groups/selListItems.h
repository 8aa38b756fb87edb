// What the selection list (selList_) stores for each trunked system, and its form in the persistent
// store. In the task PERS.
#pragma once
#include "trunking/groups/selList.h"

struct ParamDbEditSession;

struct GasGroupSet {
    GasSource source;
    GasGroup groups[GAS_GROUPS];
    uint8_t selectedGroup;
};
struct SelectionItems {
    SelectionEntry entries[SELECTION_MOST_STORED];  // without labels; zeros behind the last one
    GasGroupSet gasSet;
    TrunkAddressParts signalled;  // one more group, of MPT1327; ident 0: none
};

// What isn't stored is empty. False: the entries aren't.
bool selList_ReadItems(uint8_t system, SelectionItems* items);
// All in one write, which a power cut doesn't tear.
void selList_WriteItems(uint8_t system, const SelectionItems& items, const SelectionEntry& home);
// For the next start on that system. If it has no list yet, the home entry's kind stays 0.
void selList_SetStoredHomePair(uint8_t system, TrkPair home);
TrkPair selList_StoredHomePair(uint8_t system);
// The same with new settings, which make the list anew. See jointChange.h.
void selList_KeepHomePair(ParamDbEditSession* edit, uint8_t system, TrkPair home);

// --- Between the start and the list

// The items are the list's own, to be filled before it begins.
SelectionItems& selList_ItemsToLoad();
void selList_Begin(uint8_t storedCount);
void selList_ArmSave();
