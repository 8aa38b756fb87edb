// Delayed and posted calls for the TCP/IP stack. Except hal_PostCallToLowLatency, all for the
// network task alone.
#pragma once
#include <cstdint>

using DeferredFunction = void (*)(uintptr_t argument);

void hal_DeferCall(uint32_t ms, DeferredFunction function, uintptr_t argument);  // 0 ms: at once
bool hal_CancelDeferredCall(DeferredFunction function, uintptr_t argument);   // the oldest such one
int hal_PostCallToLowLatency(DeferredFunction function, uintptr_t argument);  // any task; 0
uint32_t hal_Now();                                                           // kernel ticks
void hal_SleepMs(uint32_t ms);
