// The MPT task: the procedures of MPT1327 trunking. Starts and stops them, and hands each message
// to those of the call's phase.
#pragma once
#include "platform/osMsg.h"
#include "trunking/system/signallingOps.h"

void mpt_TaskStartHook();
void mpt_TaskMessageHandler(const TaskMessageBody& body);
void mpt_RunFileInits();  // also in the CP task, before trunked operation starts

// From any task.
void mpt_SendStartRequest(const SignallingStartParams& params);
void mpt_PostShutdownRequest(SignallingStop reason);
bool mpt_IsStopped();
bool mpt_IsSynthUnlocked();
