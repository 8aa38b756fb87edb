// Sends and receives the codewords of MPT1327. In the CP task.
#pragma once
#include "platform/osMsg.h"

void mpt_OnChannelEvent();  // the transmitter has gone
void mpt_StopTransmitCycle();
bool mptModem_HandleMessage(const TaskMessageBody& body);
