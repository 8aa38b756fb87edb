// Starts and stops trunked DMR (tier III) for the call manager, and hands it the operations. In the
// CP task.
#pragma once
#include "trunking/system/signallingOps.h"

void dmrTrunk_Init();  // when the task starts

// Any task. Also for an MPT1327 system, which may be a mixed one and then hunts with DMR too.
void dmrTrunk_PostStart(const SignallingStartParams& params);
