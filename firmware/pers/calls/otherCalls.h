// Received calls that nobody is shown: those that make the radio do something (svcCall_), resets of
// a conversation or an emergency (emergCall_), and calls that have lost against another one
// (missedCall_). Each may be replied to, and is over then. In the task PERS.
#pragma once
#include "pers/calls/callSessions.h"

// Their ends answer false when there is none.

void svcCall_Start(CallSession* session);
bool svcCall_RequestEnd();
void svcCall_OnEvent(CallOutcome reply);

void emergCall_Start(CallSession* session);
bool emergCall_RequestEnd();
void emergCall_OnEvent(CallOutcome reply);
bool emergCall_OnEmergencyStep();  // the emergency has ended. False: no reset waits for that

void missedCall_Submit(CallSession* session);
bool missedCall_RequestEnd();
void missedCall_OnResult(CallOutcome reply);
