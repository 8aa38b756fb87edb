#include "sim/board/watchdogTimer.h"

#include "sim/board/registers.h"
#include "sim/cpu/clock.h"
#include "sim/cpu/runEnd.h"

namespace {

constexpr uint32_t WATCHDOG = 0x8000004C;
constexpr uint32_t AFTER_RESET = 0xFFFFFF;

void onExpired(SimEvent*) { runEnd_Leave(RUN_END_WATCHDOG); }

constinit struct {
    bool started;
    SimEvent expired = {.run = onExpired};
} self{};

uint32_t read(uint32_t) {
    return self.started ? static_cast<uint32_t>(self.expired.due - simClock_Now()) : AFTER_RESET;
}

void write(uint32_t, uint32_t value) {
    if (self.started) simClock_At(&self.expired, simClock_Now() + value);
}

constinit RegisterRange range{WATCHDOG, WATCHDOG, read, write};

}  // namespace

void watchdogTimer_PowerOn() { registers_Attach(&range); }

void watchdogTimer_Start() {
    self.started = true;
    write(WATCHDOG, AFTER_RESET);
}
