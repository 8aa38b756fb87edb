// The external alert (alert_): horn and lights of a vehicle call its driver back when a call comes
// on a conventional channel. Each pulses by a pattern (alertPat_). In the task PERS.
#pragma once
#include "platform/osMsg.h"

void alert_Init();
void alert_OnMessage(const TaskMessageBody& body);  // calls start it, the user's reactions end it

// Whether calls start it; kept over a restart if the radio remembers that.
void alert_Activate(bool isToBeShown);
void alert_Deactivate();
bool alert_IsInactive();

bool alert_NoneRunning();
void alert_StopAll();
void alert_AbortIf(bool isDriverPresent);  // where the radio is to be quiet then
