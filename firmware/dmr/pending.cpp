#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrKeys.h"

void dmrConv_SetSignalListener(void (*)(int16_t, bool)) {}
bool dmrConv_ImportKeys(ParamDbEditSession*) { return true; }
void dmrConv_ReconcileKeyStatus() {}
void dmrConv_Init() {}
void dmrConv_SetLcTextForwarding(bool) {}
void dmrConv_SetEmergency(bool) {}
void dmrConv_DataRequest(const TxDataRequest&) {}
