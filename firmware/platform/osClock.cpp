#include "platform/osClock.h"

#include "platform/kernel.h"
#include "platform/sysErr.h"

namespace {

constexpr RawTime COUNTS_PER_TICK = 10'240;
constexpr RawTime EARLIEST = 5'000;  // the boot loader alone takes longer

static_assert(osClock_UsToRaw(300) == 307 && osClock_UsToRaw(100) == 102);
static_assert(osClock_RawToMs(1'535) == 1 && osClock_RawToMs(1'536) == 2);

}  // namespace

void osClock_Init() {
    const RawTime now = cpu_RawNow();
    if (now <= EARLIEST) sysErr_FatalStop(now, EARLIEST);
}

RawTime osClock_RawNow() { return cpu_RawNow(); }
uint64_t osClock_Microseconds() { return osClock_RawToUs(cpu_RawNow()); }
uint64_t osClock_Milliseconds() { return osClock_RawToMs(cpu_RawNow()); }

void osClock_BusyWaitRaw(RawTime target) {
    const RawTime now = cpu_RawNow();
    if (target <= now) return;
    if (target - now >= COUNTS_PER_TICK) sysErr_Record(184, target - now, COUNTS_PER_TICK);
    cpu_WaitUntil(target);
}

void osClock_BusyWaitUs(uint32_t us) {
    const SchedulerLock lock;
    osClock_BusyWaitRaw(cpu_RawNow() + osClock_UsToRaw(us));
}
