// The switchboard of conventional operation: which module of PERS serves which message.
#pragma once
#include "platform/osMsg.h"

void sysman_OnNormalModeMessage(const TaskMessageBody& body);
void sysman_ResetNormalMode();  // when the mode is entered
