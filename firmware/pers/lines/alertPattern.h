// Horn and lights that call for attention.
#pragma once
#include "platform/osMsg.h"

void alert_OnMessage(const TaskMessageBody& body);
void alert_Activate(bool isToBeShown);
void alert_Deactivate();
bool alert_IsInactive();
