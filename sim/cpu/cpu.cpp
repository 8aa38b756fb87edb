#include "platform/cpu.h"

#include "sim/cpu/clock.h"
#include "sim/cpu/interruptLines.h"
#include "sim/kernel/fiber.h"

extern "C" const char __executable_start, etext, __data_start, end;  // from the linker

namespace {

void onTimer2(SimEvent*) { simInterrupt_Raise(9); }

constinit SimEvent timer2{.run = onTimer2};

uintptr_t addressOf(const char& place) { return reinterpret_cast<uintptr_t>(&place); }

}  // namespace

void cpu_StartTimer2(uint32_t counts) { simClock_At(&timer2, simClock_Now() + counts); }
void cpu_StopTimer2() { simClock_Cancel(&timer2); }

bool cpu_InterruptPending() {
    simClock_Spend(1);
    return simInterrupt_Pending();
}

bool cpu_IsRam(const void* address, size_t size) {
    const uintptr_t first = reinterpret_cast<uintptr_t>(address);
    const uintptr_t last = first + (size == 0 ? 0 : size - 1);
    if (last < first) return false;
    if (first >= addressOf(__data_start) && last < addressOf(end)) return true;
    return fiber_IsStack(first) && fiber_IsStack(last);
}

bool cpu_IsCode(uintptr_t address) {
    return address >= addressOf(__executable_start) && address < addressOf(etext);
}

size_t cpu_WalkFrames(uintptr_t frame, uint32_t* out, size_t most) {
    return fiber_WalkFrames(fiber_Running(), frame, out, most);
}
