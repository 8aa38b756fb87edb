// The talk groups as lists show them.
#pragma once
#include "pers/lists/list.h"

void trkScan_Init();
bool trkScan_CurrentPair(bool useDefault, uint16_t* zone, uint16_t* group);  // false: none

// The selection list.
ListProvider trkList_NewScanGroupList();
bool trkList_IsSwitchable(const ListProviderState& state);
uint8_t trkList_EntryOf(const ListProviderState& state);
void trkList_PostEntryDetail(const ListAction& action);

// The zones and the groups of the directory, by the list's option word.
ListProvider trkList_NewDirListA(uint32_t option);
ListProvider trkList_NewDirListB(uint32_t option);
bool trkList_ShowsZone(const ListProviderState& state);
bool trkList_ShowsGroup(const ListProviderState& state);
void trkList_OnEntryChosen(const ListAction& action);
