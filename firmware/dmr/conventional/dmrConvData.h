// Statuses, short data and datagrams on a conventional DMR channel (dmrConv_). PERS asks for one at
// a time, and is answered as for any request to transmit. In the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "dmr/mac/dmrMacRx.h"

void dmrConv_DataStart();
void dmrConv_DataStop();
void dmrConv_DataAbort();  // its requester is told as of a busy channel

void dmrConv_DataRequest(const TxDataRequest& request);
bool dmrConv_DataBusy();

bool dmrConv_IsDataForThisRadio(const DmrReceivedPdu& pdu);
