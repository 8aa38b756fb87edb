#include "otap/transfer/otapDispatch.h"
#include "otap/transfer/otapEntity.h"
#include "otap/transfer/otapLog.h"
#include "otap/transfer/otapUdp.h"
#include "otap/update/otapActivation.h"
#include "otap/update/otapCommands.h"
#include "otap/update/otapRegions.h"

void otap_PostStoreResetCheck() {}
void otap_RunOperation(uint32_t) {}
bool otap_TrialRunning() { return false; }
bool otap_DatabaseStartHook() { return true; }
void otap_PostEntityStart() {}
void otap_PostEntityShutdown() {}
void otap_PostEntityStartFlag(bool) {}
bool otap_OperationRunning() { return false; }
void otap_CheckOperationAtStart() {}
void otap_ReportOperationStatus(uint32_t) {}
uint16_t otap_BearerMaxPayload() { return 1472; }
void otap_HandleDatagram(const OtapEndpoint&, const OtapPacket&) {}
void otap_Log(OtapLogLevel, const char*, ...) {}
void otap_LogPacket(OtapLogLevel, const char*, const OtapPacket&) {}
