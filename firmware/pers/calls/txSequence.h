// What a selective call and the reply to one have in common (txSeq_): steps, for each of which the
// channel is taken and given back, and one report to their session at the end. One runs at a time.
// In the task PERS.
#pragma once
#include "pers/calls/callSessions.h"
#include "pers/channel/activityList.h"
#include "storage/config/channelNumbers.h"

struct TxSequenceEvents {  // by which a sequence hears of its channel
    PersEvent active;
    PersEvent refused;
    PersEvent finished;
    PersEvent released;
};
using TxStep = void (*)();

void txSeq_Begin(SessionKind sessionKind, const TxSequenceEvents& events);
SessionKind txSeq_Session();  // SESSION_OF_NOBODY: none runs
bool txSeq_Abort();           // false: none runs

// Each step ends with one of these.
void txSeq_TakeChannel(ChannelEntry entry, TxStep next);  // ACT_NO_TARGET: the one that is there
void txSeq_Transmit(const SignallingItem& item, bool immediate, const SigTxOps* ops, TxStep next);
void txSeq_Wait(uint32_t ms, TxStep next);
void txSeq_ReleaseChannel(TxStep next);
void txSeq_Succeed(const CallAnswer* answer = nullptr);
void txSeq_Fail(CallFailure reason);

bool txSeq_WaitsFor(TxStep next);
void txSeq_OnTransmitted(CallOutcome outcome, CallFailure reason);

bool txSequence_HandleMessage(const TaskMessageBody& body);
