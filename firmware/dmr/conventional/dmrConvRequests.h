// What PERS wants signalled on a conventional DMR channel (dmrConv_): one service at a time gets
// the permission to transmit, runs, and is answered like any request to transmit. In the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"

void dmrConv_ServiceRequest(const TransmitRequest& request, const SignallingItem& item);
bool dmrConv_ServiceBusy();
void dmrConv_ServiceWithdrawn();  // the permission has ended

// From the service that runs. With a failure, the request counts as refused, or as aborted.
void dmrConv_ServiceFinished(TxRefusal failure = TX_NO_OBJECTION);
void dmrConv_ServiceAborted(TxRefusal failure);
