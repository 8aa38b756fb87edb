// What trunked DMR does for the call manager (dmrCall_). The operations are called in PERS, and
// queue a procedure for the CP task.
#pragma once
#include "trunking/system/signallingOps.h"

extern const SignallingOps dmrCall_ops;

// Ends the call or request, in whichever phase it is. Any task.
void dmrCall_Release();
