#include "platform/crashDump.h"

#include <algorithm>
#include <iterator>

#include "platform/cpu.h"
#include "platform/hw.h"
#include "platform/kernel.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/sysErr.h"

namespace {

constexpr size_t MOST_PLACES = sizeof PersistRecord::backtrace / sizeof(Be32);
constexpr uint32_t MOST_STOPS = 4;  // one more, and the next starts are careful ones

constinit struct { bool stopping; } self{};

PersistRecord& record() { return *reinterpret_cast<PersistRecord*>(osTask_PersistentArea()); }

[[noreturn]] void stop(CrashKind kind, uintptr_t pc, uintptr_t info1, uintptr_t info2,
                       uintptr_t frame) {
    cyg_interrupt_disable();
    // What goes wrong while a record is written must not cost the record.
    if (self.stopping) osTask_JumpTo(CPU_ENTRY_RESET);
    self.stopping = true;
    hw_ReloadWatchdog();
    osTask_ForgetBootArgs();

    PersistRecord& crash = record();
    crash.stops = crash.stops + 1;
    if (crash.stops > MOST_STOPS) osTask_SetRestartFlags();
    crash.pending = 1;
    crash.kind = kind;
    crash.pc = static_cast<uint32_t>(pc);
    crash.info1 = static_cast<uint32_t>(info1);
    crash.info2 = static_cast<uint32_t>(info2);
    crash.thread = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(cyg_thread_self()));

    uint32_t places[1 + MOST_PLACES];  // the first one is where the stop was called
    const size_t found = cpu_WalkFrames(frame, places, std::size(places));
    const size_t count = found ? found - 1 : 0;
    std::copy_n(places + 1, count, crash.backtrace);
    crash.backtraceCount = static_cast<uint32_t>(count);
    crash.timeUs = osClock_Microseconds();
    osTask_JumpTo(CPU_ENTRY_RESET);
}

}  // namespace

void sysErr_FatalStop(uintptr_t a, uintptr_t b) {
    stop(CRASH_STOP, reinterpret_cast<uintptr_t>(__builtin_return_address(0)), a, b,
         reinterpret_cast<uintptr_t>(__builtin_frame_address(0)));
}

void sysErr_FatalStopAt(const void* caller, uintptr_t a, uintptr_t b) {
    stop(CRASH_STOP, reinterpret_cast<uintptr_t>(caller), a, b,
         reinterpret_cast<uintptr_t>(__builtin_frame_address(0)));
}
