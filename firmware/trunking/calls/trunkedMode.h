// The trunked mode of PERS.
#pragma once
#include "platform/osMsg.h"

void callMgr_OnTrunkedModeMessage(const TaskMessageBody& body);
