// What the CP task has heard on a channel (rxEvent_): an answer that somebody waits for, or a call
// of one kind or another. In the task PERS.
#pragma once
#include "cp/task/cpEvents.h"

void rxEvent_OnCallEvent(const SignallingReceived& message);
