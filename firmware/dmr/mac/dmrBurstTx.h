// The steps (dmrBurst_) of the DMR jobs that are neither speech nor packets. A job is done when its
// last burst is out. In the CP task.
#pragma once
#include "dmr/mac/dmrMacTx.h"

DmrJobResult dmrBurst_TxCsbk(DmrTxJob& job, DmrTxEvent event);  // or a USBD
DmrJobResult dmrBurst_TxMbc(DmrTxJob& job, DmrTxEvent event);
DmrJobResult dmrBurst_TxUdt(DmrTxJob& job, DmrTxEvent event);
DmrJobResult dmrBurst_TxIdle(DmrTxJob& job, DmrTxEvent event);
DmrJobResult dmrBurst_TxShortLc(DmrTxJob& job, DmrTxEvent event);
DmrJobResult dmrBurst_TxRaw(DmrTxJob& job, DmrTxEvent event);  // a probe: CSBK or voice header
void dmrBurst_TxReset();

// Nine octets of link control with their parity, as a voice header or a terminator.
DmrBurst dmrBurst_OfLc(DmrBurstType type, std::span<const uint8_t, DMR_LC_SIZE> linkControl);
