// The clock chip with its own battery: its time goes on while the radio is off.
#pragma once
#include <cstdint>

void rtcChip_PowerOn();
void rtcChip_Set(int64_t seconds);  // since 1970
int64_t rtcChip_Time();
void rtcChip_LosePower();  // its time is no longer valid
bool rtcChip_HasTime();
void rtcChip_Break();  // its oscillator never starts again
