#include "sim/cpu/runEnd.h"

#include <unistd.h>

#include <cstdio>
#include <utility>

#include "platform/cpu.h"

namespace {

constinit struct { void (*atEnd)(RunEnd end); } self{};

}  // namespace

void runEnd_Watch(void (*atEnd)(RunEnd end)) { self.atEnd = atEnd; }

int runEnd_Fork() {
    fflush(nullptr);
    return _Fork();
}

void runEnd_Leave(RunEnd end) {
    auto* atEnd = std::exchange(self.atEnd, nullptr);
    if (atEnd != nullptr) atEnd(end);
    _exit(end);
}

void cpu_Halt() { runEnd_Leave(RUN_END_OFF); }

void cpu_Jump(uint32_t entry) {
    runEnd_Leave(entry == CPU_ENTRY_BOOT_LOADER ? RUN_END_RESTART : RUN_END_FATAL_STOP);
}
