// Scanning and voting, from the user's side: which list, and what of it the user hears. In the task
// PERS.
#pragma once
#include "pers/channel/activityList.h"

void persScan_Init();
void persScan_RequestStart(Requester requester, uint16_t list, const ActivityOps* ops, bool again);
void persScan_RequestStartLinked(Requester requester, uint16_t list, bool asGiven);
void persScan_RequestChannelReturn(Requester requester);
bool persScan_OnChannelRequest(Requester requester, uint16_t entry, uint8_t flag, uint16_t value);

bool persScan_IsActive();
uint16_t persScan_ActiveList();
uint16_t persScan_CurrentChannel();  // 0xFFFF: none
void persScan_SetCurrentChannel(uint16_t entry);
void persScan_SetScanChannel(uint16_t entry, bool stored);
void persScan_SetInactive();
bool persScan_IsStopped();  // on a channel where somebody is heard

bool persScan_IsListHeld(uint16_t list);    // the list has no channel of its own
bool persScan_IsListMember(uint16_t list);  // the selected channel stands on it
bool persScan_OccupiesChannel();            // nobody may ask for another one
bool persScan_RoutesChannels();             // the user chooses channels within the scan

bool persScan_IsChannelRequested();  // the radio is on its way back to the user's channel
void persScan_ClearChannelRequest();

void persScan_AnnounceReset();
void persScan_OnTransmitterFree();
void persScan_StoreActiveFlag(bool active);
void persScan_OnHook(bool on);  // the microphone: off its hook it holds some scans
