// The user interface's two tasks.
#pragma once
#include "platform/osMsg.h"

void mmi_UiLowTaskStart();
void mmi_UiLowHandleMessage(const TaskMessageBody& body);

void mmi_TaskInit();
void mmi_TaskHandleMessage(const TaskMessageBody& body);
void mmi_PostUiStart();  // any task
