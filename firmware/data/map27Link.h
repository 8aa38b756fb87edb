// The MAP27 task: the link to a data terminal on a serial port.
#pragma once
#include "platform/osMsg.h"

void map27_TaskStart();
void map27_TaskHandleMessage(const TaskMessageBody& body);
