// Speech as a job of the DMR MAC: voice headers, the privacy header, superframes with their
// embedded link control, the terminator. In the CP task.
#pragma once
#include "dmr/mac/dmrMacTx.h"

// At most so many superframes carry other data between two with the call's link control.
void dmrVoiceTx_Init(uint8_t interval);
void dmrVoiceTx_Reset();

DmrJobResult dmrVoiceTx_Run(DmrTxJob& job, DmrTxEvent event);
void dmrVoiceTx_Cancel();
bool dmrVoiceTx_IsActive();

void dmrVoiceTx_NextEmbedded(uint16_t slots);  // the DSP asks before each superframe

// Dropped while no speech runs, or while earlier ones wait.
void dmrVoiceTx_QueueEmbedded(std::span<const DmrLcOctets> entries);
void dmrVoiceTx_ClearEmbeddedQueue();
void dmrVoiceTx_SetFixedEmbedded(std::span<const DmrLcOctets> entries);
