// The parallel flash chip on the processor's 16-bit bus, and the bits of the memory controller that
// protect it. Programs and erases take no time unless a test wants it.
#pragma once
#include <cstdint>

#include "sim/board/flashCells.h"

void norFlash_PowerOn();
void norFlash_TakeRealTime();
// Asks before each program and erase whether it fails. One that does leaves its
// cells mixed, or as they were.
void norFlash_FailWhen(bool (*fails)(const FlashStep& step));
void norFlash_SetUniqueId(uint64_t id);  // as the chip's maker does, once
