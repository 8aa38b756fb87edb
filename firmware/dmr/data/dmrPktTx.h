// Sends DMR packets (dmrPkt_), and sends again what the receiver's answer says is missing. Also
// sends such answers. These are steps of the MAC's jobs. In the CP task.
#pragma once
#include "dmr/mac/dmrMacRx.h"
#include "dmr/mac/dmrMacTx.h"

DmrJobResult dmrPkt_TxData(DmrTxJob& job, DmrTxEvent event);
void dmrPkt_TxCancel();
bool dmrPkt_IsAnswerDue();  // at once, from a receiver who is there

DmrJobResult dmrPkt_TxResponse(DmrTxJob& job, DmrTxEvent event);
void dmrPkt_TxResponseCancel();

// For the header and the blocks of an answer. True: it waits for more bursts.
bool dmrPkt_RxResponse(const DmrReceivedBurst& received);

// Fills in the addresses. False: the burst is damaged.
[[nodiscard]] bool dmrPkt_ParseDataTerminatorLc(DmrBurst terminator, DmrDataActivity* activity);

void dmrPkt_TxResetAll();
void dmrPkt_TxResetSendSeq();
