// Digital channels without a site. In the CP task.
#pragma once
#include "cp/task/cpMessages.h"

void dmrConv_Init();
void dmrConv_SetLcTextForwarding(bool on);
void dmrConv_SetEmergency(bool on);
void dmrConv_DataRequest(const TxDataRequest& request);
void dmrConv_SetTxDestination(uint16_t channel, uint32_t number);  // any task: whom it talks to
