// The trunked mode of PERS: which module of the call manager (callMgr_) takes which message, and
// how they all start and stop.
#pragma once
#include "platform/osMsg.h"

void callMgr_OnTrunkedModeMessage(const TaskMessageBody& body);

// For the binding: a signalling has started; it has stopped for good.
void callMgr_StartCallControl(bool restart);
void callMgr_RunShutdownDone();
