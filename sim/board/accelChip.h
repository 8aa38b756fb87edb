// The accelerometer.
#pragma once
#include <cstdint>

void accelChip_PowerOn();
void accelChip_Set(int16_t x, int16_t y, int16_t z);  // one g is 256
