#include "platform/hw.h"

// This board has no controller for the banks.
uint32_t hw_ImageBankQuery(uint32_t) { return 0; }
