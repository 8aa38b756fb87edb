// The date at which the chips that keep time are switched on. That is the host's, but in tests a
// fixed one: the clock's minutes end while a radio works, and the run could not be repeated.
#pragma once
#include <cstdint>

constexpr int64_t TEST_DATE = 1'781'524'800;  // 15 June 2026, 12:00:00

int64_t switchOnDate();  // seconds since 1970
void switchOnDate_Fix(int64_t date);
