// The statuses that a trunked radio sends (callMgr_), one at a time, and the list that the user
// chooses them from. In PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "pers/lists/listProv.h"
#include "trunking/calls/callRecord.h"

void callMgr_InitStatus(bool reset);
void callMgr_StopStatus();
void callMgr_OnStatusRequest(const TrunkStatusSend& request);  // of user interface and API
// `urgent`: of the emergency procedure, which hears of the result.
TrunkOutcome callMgr_RequestStatus(const TrunkCallRecord& record, bool urgent);
void callMgr_StatusHook(TrunkEvent event);  // an outside bearer's answer

// The last one sent of those up to 15. Whoever polls the radio gets it.
void callMgr_SetStatusSubState(uint8_t status);
uint8_t callMgr_GetStatusSubState();

// --- The statuses of the system in use, as a list

ListProvider callMgr_StatusModeCurrentItem();                     // on the one that was sent last
bool callMgr_StatusModeItemFlag(const ListProviderState& state);  // the user may send it
void callMgr_StatusModeItemText(const ListProviderState& state,
                                std::span<char> text);  // its number
