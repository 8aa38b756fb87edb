// Commands and reports on a serial port.
#pragma once
#include "platform/osMsg.h"

void serCmd_OnPersMessage(const TaskMessageBody& body);
void serCmd_DeferCallEnd(void (*ended)());
