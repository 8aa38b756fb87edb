// What the radio measures of the signals that it receives. In the task PERS.
#pragma once
#include <cstdint>

constexpr uint8_t STATUS_LEVEL_NONE = 255;
uint8_t pers_StatusLevel();  // how much of the signal can be read, 0 to 100

constexpr int16_t SIGNAL_VALUE_NONE = INT16_MIN;
int16_t pers_GetSignalValue();  // dBm
