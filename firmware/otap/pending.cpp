#include "otap/transfer/otapEntity.h"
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
