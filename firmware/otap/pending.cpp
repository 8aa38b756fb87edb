#include "otap/transfer/otapEntity.h"
#include "otap/update/otapCommands.h"
#include "otap/update/otapRegions.h"

void otap_PostStoreResetCheck() {}
void otap_RunOperation(uint32_t) {}
bool otap_TrialRunning() { return false; }
bool otap_DatabaseStartHook() { return true; }
