// UDP datagrams on a conventional DMR channel (dmrConv_, dmrData_), with whole headers or the
// compressed one of ETSI TS 102 361-3: texts and positions. In the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "dmr/conventional/dmrConvTx.h"

// Nothing: the channel can't carry it.
std::optional<DmrConvTransmission> dmrConv_BuildDatagram(const DataSendBlock& request);
void dmrConv_OnDatagramSent();

void dmrConv_EnableDatagramReceive();
void dmrConv_DisableDatagramReceive();
