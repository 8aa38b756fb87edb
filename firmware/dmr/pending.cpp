#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/data/dmrLoc.h"
#include "dmr/data/dmrPos.h"
#include "dmr/mac/dmrTerminalMac.h"

const DmrMacOps* dmrMacB_Ops() { return nullptr; }
uint8_t dmrTrunkCfg_UdtFormatSelect() { return 0; }
bool dmrLoc_IsPendingTarget(TrunkAddress) { return false; }
bool dmrLoc_IsRequester(TrunkAddress) { return false; }
void dmrLoc_KeepGrant(const DmrGrant&) {}

void dmrPos_SetActive(bool, uint16_t) {}
void dmrPos_Deactivate() {}
void dmrPos_StartVoicePosition(uint32_t, bool, uint32_t, const PositionFix&, bool) {}
void dmrPos_StopAndClear() {}
void dmrPos_AddLevelSample(uint16_t) {}
void dmrPos_AddSampleB(uint16_t) {}
void dmrPos_SetLcTextSink(void (*)(const char*)) {}
void dmrPos_ForwardLcText(std::span<const uint8_t, DMR_LC_SIZE>) {}
