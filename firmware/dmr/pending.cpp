#include "dmr/conventional/dmrConvCalls.h"

void dmrConv_SetSignalListener(void (*)(int16_t, bool)) {}
