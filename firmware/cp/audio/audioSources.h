// What audio items are made of: tones, pauses, spoken texts. In the CP task.
#pragma once
#include <cstdint>

void vaPlay_SetLevel(uint8_t step);  // 0 to 5
