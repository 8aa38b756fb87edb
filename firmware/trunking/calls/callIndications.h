// What the call manager (callMgr_) hears beside the course of a call, the requests of user
// interface and API that need no dialling, statuses, and its reports of the service. In PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "pers/lists/listProv.h"
#include "trunking/calls/callRecord.h"
#include "trunking/system/huntCallEvents.h"

// --- From the signalling

void callMgr_InitIndications();
void callMgr_OnBlock(const ReceivedBlock& block);
void callMgr_OnTextRecord(const TalkerRecord& talker);
void callMgr_OnCallListRecord(const CallListRecord& alarm);
void callMgr_OnAddressRecord(const SenderStatus& record);
void callMgr_OnStunKill(StunWord word);
void callMgr_OnServiceNotice(uint32_t notice);
void callMgr_OnIndication(CallActivity transmitting);
void callMgr_OnCallSlotWord(CallActivity receiving);
void callMgr_OnSignalHold();                           // a burst too short to see has gone out
void callMgr_OnTransmitter(bool isOn, uint8_t value);  // as the CP task tells it

// --- From user interface and API

void callMgr_OnMap27CallRequest(const TrunkCallRequest& request);
void callMgr_OnDataRequest(const TextSendRequest& request);
void callMgr_OnStatusRequest(const TrunkStatusSend& request);
void callMgr_OnStunKillRelease(const StunKillRestored& restored);
void callMgr_DialStoredNumber(uint8_t repeats);  // of an alarm
void callMgr_SetCallControlBlocked(bool isBlocked);

// --- Statuses

void callMgr_InitStatus(bool reset);
void callMgr_StopStatus();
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

// --- For the modules of the call manager

void callMgr_DialPresetNumber(uint8_t index);
void callMgr_PostTimerEvent(TrunkTimer timer);  // from any task
