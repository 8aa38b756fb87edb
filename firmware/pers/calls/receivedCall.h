// A received call (rxCall_), from its ringing to its end. Its service holds a scan on the channel
// until the conversation that follows is over. In the task PERS.
#pragma once
#include "pers/calls/callSessions.h"

void rxCall_StartService(CallSession* session);
void rxCall_OnReply(CallOutcome outcome);
void rxCall_OnSessionFreed();

enum RxCallEnd : uint8_t { RX_END_MISSED = 1, RX_END_SEEN };  // a missed one goes to the inbox
bool rxCall_RequestEnd(RxCallEnd reason);                     // false: there was none
// It would cover whoever talks. An alarm's goes on, and one that isn't logged.
void rxCall_EndRing();
void rxCall_ForceOver();

void rxCall_OnUserRequest();  // it has rung for long enough
void rxCall_Close();          // the user takes a call that rings
void rxCall_OnCallControl();  // the same, or he ends one that is accepted
bool rxCall_OnLinkSlot();     // as that, since he wants to talk. False: there was none
void rxCall_OnSpeech();       // he is on the air

bool rxCall_IsInCall();  // it rings, or is accepted
bool rxCall_IsNotice();  // an alarm or an alert, in which nobody talks
bool rxCall_IsAccepted();
bool rxCall_RingsOn();      // behind its speech, until the user has seen it
bool rxCall_NoAutoClose();  // it isn't taken by itself any more. False: none rings

// In a DMR call, until it is over. An alarm or alert may be shown meanwhile.
void rxCall_OnOthersTalk();
bool rxCall_DoOthersTalk();
