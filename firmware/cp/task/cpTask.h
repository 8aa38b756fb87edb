// The CP task: everything that happens on the channel.
#pragma once
#include "platform/osMsg.h"

void cp_TaskStart();
void cp_TaskMessageHandler(const TaskMessageBody& body);
