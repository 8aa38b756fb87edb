// Tunes to the channels of an MPT1327 system, and lends its modem. In the CP task.
#pragma once
#include "platform/osMsg.h"

bool mpt_IsModemSuspended();
void mpt_PostLockSemaphore();
void mpt_CpPoll();  // the synthesizers are out of lock
void mpt_StopCpPoll();
bool mptTune_HandleMessage(const TaskMessageBody& body);
