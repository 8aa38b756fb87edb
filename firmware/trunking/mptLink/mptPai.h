// The MPT_PAI task: a terminal on a serial port in place of the air.
#pragma once
#include "platform/osMsg.h"

void mptPai_TaskStart();
void mptPai_HandleMessage(const TaskMessageBody& body);
