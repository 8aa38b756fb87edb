// The simulated board as a whole: what stands beside the processor, and the settings of whoever
// holds it in hand.
#pragma once
#include <cstdint>

void board_PowerOn();

uint32_t board_Lamp(unsigned lamp);  // 0 or 1: the level of its light
