// Functions run at a microsecond's notice, 14 at most at a time, with the scheduler locked.
#pragma once
#include <cstdint>

void osHiRes_Init();
void osHiRes_Shutdown();
// 1: no entry is free.
[[nodiscard]] int osTimer_HiResStart(uint32_t delayUs, void (*function)());
[[nodiscard]] int osHiRes_Insert(uint32_t delayUs, uintptr_t argument, void (*handler)(uintptr_t));
