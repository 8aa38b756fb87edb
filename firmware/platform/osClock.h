// The radio's one time base: counts of 1.024 MHz since power-on, and what follows from them.
#pragma once
#include <cstdint>

#include "platform/cpu.h"

void osClock_Init();
RawTime osClock_RawNow();
uint64_t osClock_Microseconds();
uint64_t osClock_Milliseconds();

constexpr uint64_t osClock_MsToRaw(uint64_t ms) { return ms * 1024; }
constexpr uint64_t osClock_RawToMs(uint64_t raw) { return (raw + 512) / 1024; }
constexpr uint64_t osClock_UsToRaw(uint64_t us) { return (us * 128 + 62) / 125; }
constexpr uint64_t osClock_RawToUs(uint64_t raw) { return (raw * 125 + 64) / 128; }
constexpr uint64_t osClock_MsToTicksNearest(uint64_t ms) { return (ms + 5) / 10; }
constexpr uint64_t osClock_MsToTicksUp(uint64_t ms) { return (ms + 9) / 10; }
constexpr uint64_t osClock_TicksToMs(uint64_t ticks) { return ticks * 10; }

// Nothing but interrupts runs meanwhile.
void osClock_BusyWaitRaw(RawTime target);
void osClock_BusyWaitUs(uint32_t us);
