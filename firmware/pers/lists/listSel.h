// What the radio has selected, as the lists show it, and what selecting a zone or a channel does.
// A zone is a record of table listItem, an entry one of channelEntry, a group one of scanList.
// In the task PERS.
#pragma once
#include "pers/core/persNotices.h"
#include "pers/interface/emergencyMessages.h"
#include "storage/config/channelNumbers.h"

void listSel_Init();

// --- What the relay tells

void listSel_OnChannelNotice(const ChannelChosen& notice);
void listSel_OnGroupNotice(const ScanBegins& notice);
void listSel_ClearGroup();
void listSel_SetPendingGroupRecord(const ScanReset& notice);
void listSel_SetNetworkMode(const EmergencyNotice& notice);
void listSel_SetUnitWords(const CallLevelNotice& notice);
void listSel_SetUnitSelector(uint16_t system);  // the number of the trunked system in use
void listSel_SetSelectedEntry(uint16_t zone);

// What the user has chosen and the radio hasn't confirmed yet; 0xFFFF: nothing.
void listSel_SetPendingChannel(ChannelEntry entry);
void listSel_SetPendingGroup(uint16_t list);
void listSel_SetGroupChosen(bool chosen);

// --- Asking; 0xFFFF: none

uint16_t listSel_SelectedEntry();  // the zone; before the first channel that of the user's last one
uint16_t listSel_RootEntry();      // the first zone, and the last; 0: there is none
uint16_t listSel_LastEntry();
ChannelEntry listSel_CurrentChannel();
ChannelEntry listSel_PendingChannel();
uint16_t listSel_UnitSelector();
uint16_t listSel_UnitWordA();       // the status digit of selective calls; 100: none
ChannelEntry listSel_UnitWordB();   // the channel that it was chosen on
bool listSel_IsOtherNetworkMode();  // an emergency is under way

bool listSel_GroupActive();  // the radio scans or votes
bool listSel_GroupChosen();
bool listSel_SteppedOntoGroup();       // the active one was the last choice among the channels
uint16_t listSel_CurrentGroup();       // the last one that was active
uint16_t listSel_ActiveGroupRecord();  // the one that is
uint16_t listSel_PendingGroup();
uint16_t listSel_PendingGroupRecord();
// A scan that runs on top of the user's channel, which stays selected; or in the given mode only.
bool listSel_ScansOverChannel();
bool listSel_GroupMode(uint16_t mode);

// --- Selecting

// A zone: what the user has had in it last, or else the given item of its ring.
void listSel_SelectEntry(uint16_t zone, uint16_t item, Requester requester);
// The same with its first item, as from a list; a channel selector keeps its position.
void listSel_SelectItem(uint16_t zone, Requester requester);
// The next zone or the one before; false: there is none.
bool listSel_StepEntry(Requester requester, bool forward);
// A channel or a scan list, by the kind of its listItem; other kinds are nothing to select.
void listSel_SelectByKind(uint16_t record, uint8_t kind, Requester requester);
