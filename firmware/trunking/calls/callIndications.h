// What the call manager (callMgr_) hears beside the course of a call, the requests of user
// interface and API that need no dialling, statuses, and its reports of the service. In PERS.
#pragma once
#include "pers/lists/listProv.h"
#include "trunking/calls/callRecord.h"

// --- Statuses

// `urgent`: of the emergency procedure, which hears of the result.
TrunkOutcome callMgr_RequestStatus(const TrunkCallRecord& record, bool urgent);
void callMgr_StatusHook(TrunkEvent event, uint32_t bearer);  // an outside bearer's answer
void callMgr_SetStatusSubState(uint8_t status);
uint8_t callMgr_GetStatusSubState();  // the last one sent of those up to 15

// The statuses of the system in use, as a list.
ListProvider callMgr_StatusModeCurrentItem();                     // on the one that was sent last
bool callMgr_StatusModeItemFlag(const ListProviderState& state);  // the user may send it
void callMgr_StatusModeItemText(const ListProviderState& state,
                                std::span<char> text);  // its number

// --- State

bool callMgr_HoldFlag();       // the radio transmits
bool callMgr_KeyedCallNote();  // the PTT key has been held through a broadcast's set-up
void callMgr_ClearKeyedCallNote();
uint8_t callMgr_StoredNumberIndex();
bool callMgr_IsCallControlBlocked();

// --- Requests and reports

void callMgr_DialPresetNumber(uint8_t index);
void callMgr_PostTimerEvent(TrunkTimer timer);  // from any task
void callMgr_SendServiceReport(bool restart);
void callMgr_SendServiceFlagsNotice();
void callMgr_SendLabelReport(bool value, bool request);
