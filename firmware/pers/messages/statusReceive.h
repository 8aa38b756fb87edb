// What other radios send on a DMR channel in a single block (sigCall_): statuses and
// commands. In the task PERS.
#pragma once
#include "dmr/conventional/dmrMessages.h"

void sigCall_OnDmrEvent(const DmrEvent& event);
