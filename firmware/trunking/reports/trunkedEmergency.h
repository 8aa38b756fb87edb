// An emergency on a trunked system (emerg_): a countdown, the alarm status, the call to the
// emergency address, and then turns of transmitting and listening. In the task PERS.
#pragma once
#include "pers/interface/emergencyMessages.h"
#include "trunking/calls/callRecord.h"
#include "trunking/dialling/trunkDirectory.h"

void emerg_Init();
void emerg_SetStartFlag(bool overBearer);  // the calls go over an outside bearer
void emerg_SetObserver(void (*observer)(bool isActive));

// The emergency key: begins the countdown, or stops it. False: emerg_Go() has to decide.
bool emerg_Trigger(bool mayCountDown);
// At once; false ends it.
void emerg_Go(bool start, bool isSilent = false);

// --- What becomes of its status and its call

void emerg_PostStatusResult(bool isDelivered);
void emerg_OnRadioFree();                   // the call that may have been in its way has ended
void emerg_OnOthersCall(bool isEmergency);  // it joins the call of somebody else
void emerg_OnCallSetUp();
void emerg_OnCallEnd(bool wasConnected, TrunkEvent event);
void emerg_OnCallEndEvent(bool wasConnected, TrunkEvent event);
void emerg_OnCycleTimer();
void emerg_SetKeepListening(uint32_t channelIsFree);
bool emerg_OthersTalk();  // in the present call
void emerg_OnTransmitterOn();
void emerg_OnTransmitterOff();  // or it didn't go on

// The user talks himself: between the turns (A), or ending them (B).
void emerg_OnKeyRequestA();
void emerg_OnKeyRequestB();
void emerg_OnKeyEnd();

bool emerg_IsActive();  // its countdown is over, and nobody has ended it
bool emerg_IsCountingDown();
EmergencyRequestCode emerg_Wanted();  // the one that nobody has ended; none: a cancel
bool emerg_WasOnlyStatus();           // it has sent one, and stays active without a call
bool emerg_IsTransmitting();
bool emerg_AlarmSent();
bool emerg_TriesAgain();  // if its call fails

// --- Whom it calls

void emerg_LoadRequestFromConfig();
void emerg_PostRequest(const TrunkTarget& target);
bool emerg_HasRequest();
// An emergency call elsewhere, which the alarm under way would take for its own.
bool emerg_Bars(const TrunkCallRecord& call);
bool emerg_FillRecordFromRequest(TrunkCallRecord* record);  // false, and cleared: nobody
