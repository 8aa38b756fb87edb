// Selective calls and replies to them take turns (txArb_): a new one aborts the one that runs, and
// starts when that has ended. Each is answered with one report to its session. In the task PERS.
#pragma once
#include "pers/calls/callSessions.h"

void txArb_StartRequest(const SignallingItem& item, const SigTxOps* ops);
void txArb_StartReply(SessionKind sessionKind);
bool txArb_IsBusyFor(SessionKind sessionKind);  // its report is still to be made
bool txArb_Abort(SessionKind sessionKind);      // false: it isn't
bool txArb_IsIdle();
void txArb_ClearAnswerWait();

void txArb_PostOutcome(CallOutcome outcome, CallFailure reason);  // from signallingTx
void txArb_PostTxFinished();                                      // from the sequence
