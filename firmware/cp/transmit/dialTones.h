// Sends dialled digits as tones, one after the other. In the CP task.
#pragma once
#include "platform/osMsg.h"

void cpDtmf_Init();
bool dialTones_HandleMessage(const TaskMessageBody& body);
