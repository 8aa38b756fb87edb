// Received selective calls. In the CP task.
#pragma once
#include "platform/osMsg.h"

void selcall_OnToneEvent(uint16_t tone);
void selcall_OnToneGap();
bool selcallReceive_HandleMessage(const TaskMessageBody& body);
