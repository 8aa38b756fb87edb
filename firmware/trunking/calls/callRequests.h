// Calls and texts to addresses and stored numbers that user interface, API, keys and alarms ask the
// call manager (callMgr_) for. What is dialled comes through dial. In PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "trunking/calls/callRecord.h"

void callMgr_OnMap27CallRequest(const TrunkCallRequest& request);
void callMgr_OnDataRequest(const TextSendRequest& request);

TrunkOutcome callMgr_DialPresetNumber(uint8_t index);

// The number of an alarm, and how often it is still to be called.
void callMgr_DialStoredNumber(uint8_t repeats);
uint8_t callMgr_StoredNumberIndex();

// An application may keep the user from calling.
void callMgr_SetCallControlBlocked(bool isBlocked);
bool callMgr_IsCallControlBlocked();
