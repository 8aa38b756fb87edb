#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrKeys.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "dmr/data/dmrLoc.h"
#include "dmr/mac/dmrMacRx.h"

void dmrConv_SetSignalListener(void (*)(int16_t, bool)) {}
bool dmrConv_ImportKeys(ParamDbEditSession*) { return true; }
void dmrConv_ReconcileKeyStatus() {}
void dmrConv_Init() {}
void dmrConv_SetLcTextForwarding(bool) {}
void dmrConv_SetEmergency(bool) {}
void dmrConv_DataRequest(const TxDataRequest&) {}
uint8_t dmrTrunkCfg_UdtFormatSelect() { return 0; }
bool dmrLoc_IsPendingTarget(TrunkAddress) { return false; }
bool dmrLoc_IsRequester(TrunkAddress) { return false; }
void dmrLoc_KeepGrant(const DmrGrant&) {}
bool dmrMacRx_HasService(DmrPduKind) { return false; }
void dmrConv_SetTxDestination(uint16_t, uint32_t) {}
void dmrConv_PostPrivacyChannel(uint16_t) {}
void dmrData_PostModeByte(bool) {}
void dmrConv_PostPrivacyQuery(void (*answer)(bool)) { answer(false); }
