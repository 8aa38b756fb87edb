// What the TCP/IP stack needs of the radio: time, delayed calls, random numbers, and memory that
// every task may take and give back.
#include "hal/serial/deferCall.h"
#include "lwip/sys.h"
#include "lwip/timeouts.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/kernel.h"
#include "platform/osClock.h"
#include "platform/sysErr.h"

namespace {

// The stack's functions take their argument as a pointer.
DeferredFunction deferred(sys_timeout_handler handler) {
    return reinterpret_cast<DeferredFunction>(reinterpret_cast<void (*)()>(handler));
}

}  // namespace

void sys_timeouts_init() {}  // the socket layer has the cyclic timers

void sys_timeout(u32_t ms, sys_timeout_handler handler, void* argument) {
    hal_DeferCall(ms, deferred(handler), reinterpret_cast<uintptr_t>(argument));
}

void sys_untimeout(sys_timeout_handler handler, void* argument) {
    hal_CancelDeferredCall(deferred(handler), reinterpret_cast<uintptr_t>(argument));
}

u32_t sys_now() { return static_cast<u32_t>(osClock_Milliseconds()); }

sys_prot_t sys_arch_protect() {
    cyg_scheduler_lock();
    return 0;
}
void sys_arch_unprotect(sys_prot_t) { cyg_scheduler_unlock(); }

uint32_t lwip_Random() {
    const auto half = [] { return static_cast<uint16_t>(baseLib_RandomS16()); };
    return uint32_t{half()} << 16 | half();
}

void lwip_Failed(const char* condition) {
    sysErr_FatalStopAt(__builtin_return_address(0), reinterpret_cast<uintptr_t>(condition), 0);
}
