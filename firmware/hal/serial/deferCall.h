// Delayed calls for the TCP/IP stack, in the network task alone.
#pragma once
#include <cstdint>

using DeferredFunction = void (*)(uintptr_t argument);

void hal_DeferCall(uint32_t ms, DeferredFunction function, uintptr_t argument);  // 0 ms: at once
bool hal_CancelDeferredCall(DeferredFunction function, uintptr_t argument);  // the oldest such one
