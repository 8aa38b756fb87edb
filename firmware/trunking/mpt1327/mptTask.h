// The MPT task: the procedures of MPT1327 trunking.
#pragma once
#include "platform/osMsg.h"

void mpt_TaskStartHook();
void mpt_TaskMessageHandler(const TaskMessageBody& body);
void mpt_RunFileInits();  // in the CP task, before trunked operation starts
