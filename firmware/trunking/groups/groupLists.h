// The selection list as the user sees it (trkScan_): a copy from its last notice. And the lists
// (trkList_) of that copy and of the directory. In the task PERS.
#pragma once
#include "pers/lists/list.h"
#include "trunking/dialling/trunkDirectory.h"

// --- The copy. With useDefault, index 0 is the current entry, and a zone is always a real one.

void trkScan_Init();
void trkScan_Install(const SelectionListNotice& notice);
const SelectionListNotice& trkScan_Table();

uint16_t trkScan_FirstLevel(uint8_t index, bool useDefault);                 // its zone
uint16_t trkScan_SecondLevel(uint8_t index, bool useDefault);                // its group
bool trkScan_CurrentPair(bool useDefault, uint16_t* zone, uint16_t* group);  // false: none
TrkPair trkScan_Home();                                                      // as places, from 1 on
TrunkAddressParts trkScan_EntryAddress(uint8_t index);

// For entry 0, the places that a selector has been turned to count first.
uint16_t trkScan_FirstLevelOrPreferred(uint8_t index, uint16_t group);
uint16_t trkScan_SecondLevelOrPreferred(uint8_t index, uint16_t zone);
void trkScan_SetPreferredFirst(uint16_t place);
void trkScan_SetPreferredSecond(uint16_t place);

// The pair of an address: in the directory, near the home pair; and among the user's entries.
TrkPair trkScan_PairForAddress(uint16_t prefix, uint16_t ident, bool individual);
bool trkScan_FindByRange(uint8_t start, TrunkAddressParts address, bool individual, TrkPair* pair);
bool trkScan_CachedName(TrunkAddressParts address, std::span<char> name);  // given by the system

enum TrkRowFlags : uint8_t {  // the value of a row
    TRK_ROW_ON = 0x01,
    TRK_ROW_CATEGORY = 0x02,
    TRK_ROW_SWITCHABLE = 0x04,
    TRK_ROW_FIXED = 0x08,
    TRK_ROW_FROM_SYSTEM = 0x10,
    TRK_ROW_OVERRIDE = 0x20,
    TRK_ROW_HOME = 0x40,  // without a directory: the current one
    TRK_ROW_PRIORITY = 0x80,
};
uint8_t trkScan_EntryFlags(uint8_t index);
uint8_t trkScan_FindFlags(uint16_t zone, uint16_t group);  // of all entries with that pair
bool trkScan_IsDuplicate(uint8_t index, uint16_t zone, uint16_t group);

void trkScan_EntryText(uint8_t index, std::span<char> text);  // by its address
// Of an entry, or with TRK_ROW_CATEGORY of that category.
void trkScan_ItemText(uint8_t index, uint8_t rowFlags, std::span<char> text);
void trkScan_CategoryName(uint8_t category, int errorCode, std::span<char> text);

// --- The selection list as a list

struct TrkScanRow {
    uint8_t flags;  // TrkRowFlags
    uint8_t index;  // of its entry; or its category
};
ListProvider trkList_NewScanGroupList();
TrkScanRow trkList_RowOf(const ListProviderState& state);
bool trkList_IsSwitchable(const ListProviderState& state);
uint8_t trkList_EntryOf(const ListProviderState& state);
void trkList_PostEntryDetail(const ListAction& action);

// --- The zones and the groups of the directory, by the list's option word

ListProvider trkList_NewDirListA(uint32_t option);
ListProvider trkList_NewDirListB(uint32_t option);
bool trkList_ShowsZone(const ListProviderState& state);
bool trkList_ShowsGroup(const ListProviderState& state);
void trkList_OnEntryChosen(const ListAction& action);
