#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvCalls.h"

void dmrConv_SetSignalListener(void (*)(int16_t, bool)) {}
void dmrConv_Init() {}
void dmrConv_SetLcTextForwarding(bool) {}
void dmrConv_SetEmergency(bool) {}
void dmrConv_DataRequest(const TxDataRequest&) {}
