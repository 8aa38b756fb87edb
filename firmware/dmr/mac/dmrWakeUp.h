// The job that wakes a repeater: sends BS_Dwn_Act and listens, until there is sync or all tries
// have been made. In the CP task.
#pragma once
#include "dmr/mac/dmrMacTx.h"

void dmrWakeUp_Set(const DmrBlock* block, uint16_t count, uint16_t intervalMs);  // null: none
bool dmrWakeUp_IsSet();

DmrJobResult dmrWakeUp_Run(DmrTxJob& job, DmrTxEvent event);
void dmrWakeUp_Reset();
