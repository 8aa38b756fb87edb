// How strong the received signal is.
#pragma once
#include <cstdint>

int16_t rx_GetLastLevel();  // 0.1 dBm
