// The simulated board as a whole: what stands beside the processor, and the settings of whoever
// holds it in hand.
#pragma once
#include <cstdint>

void board_PowerOn();
