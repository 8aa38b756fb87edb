// The CP task: everything that happens on the channel. It waits until PERS says how the radio
// works, starts its modules for that, and hands each message to the module that knows it.
#pragma once
#include "platform/osMsg.h"

enum CpTaskState : uint32_t {
    CP_TASK_WAITS = 1,  // for a start message
    CP_TASK_CONVENTIONAL,
    CP_TASK_TRUNKED,  // MPT1327
    CP_TASK_STOPPED,  // until the next start of the radio
};
CpTaskState cp_GetTaskState();

void cp_TaskStart();
void cp_TaskMessageHandler(const TaskMessageBody& body);

// Tells PERS that the transmitter is on, and whether with the power that the personality has for
// limited power.
void cp_SendPowerLevelMatch(uint8_t value);
bool cp_PowerLevelMatches();
