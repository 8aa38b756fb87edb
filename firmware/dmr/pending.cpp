#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrKeys.h"
#include "dmr/conventional/dmrPrivacy.h"

void dmrConv_SetSignalListener(void (*)(int16_t, bool)) {}
bool dmrConv_ImportKeys(ParamDbEditSession*) { return true; }
void dmrConv_ReconcileKeyStatus() {}
void dmrConv_Init() {}
void dmrConv_SetLcTextForwarding(bool) {}
void dmrConv_SetEmergency(bool) {}
void dmrConv_DataRequest(const TxDataRequest&) {}
void dmrConv_SetTxDestination(uint16_t, uint32_t) {}
void dmrConv_PostPrivacyChannel(uint16_t) {}
