// What the signalling tells the call manager (callMgr_) beside the course of a call: what others
// have sent, who talks, whether the radio transmits. In PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "pers/interface/trunkNotices.h"
#include "trunking/system/huntCallEvents.h"

void callMgr_InitIndications();

void callMgr_OnBlock(const ReceivedBlock& block);
void callMgr_OnReceivedData(const ShortDataRequest& received);
void callMgr_OnTextRecord(const TalkerRecord& talker);
void callMgr_OnCallListRecord(const CallListRecord& alarm);
void callMgr_OnCallOver();  // the display is free
void callMgr_OnAddressRecord(const SenderStatus& record);
void callMgr_OnStunKill(StunWord word);
void callMgr_OnStunKillRelease(const StunKillRestored& restored);

void callMgr_OnServiceNotice(InterruptNotice notice);
void callMgr_OnIndication(CallActivity transmitting);
void callMgr_OnCallSlotWord(CallActivity receiving);
void callMgr_OnSignalHold();                           // a burst too short to see has gone out
void callMgr_OnTransmitter(bool isOn, uint8_t value);  // as the CP task tells it

bool callMgr_HoldFlag();       // the radio transmits
bool callMgr_KeyedCallNote();  // the PTT key has been held through a broadcast's set-up
void callMgr_ClearKeyedCallNote();
void callMgr_PostTimerEvent(TrunkTimer timer);  // from any task
