#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrKeys.h"

void dmrConv_SetSignalListener(void (*)(int16_t, bool)) {}
bool dmrConv_ImportKeys(ParamDbEditSession*) { return true; }
void dmrConv_ReconcileKeyStatus() {}
