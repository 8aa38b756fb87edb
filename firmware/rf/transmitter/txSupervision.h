// Heat, sense and supply limit the transmit power.
#pragma once
#include <cstdint>

uint16_t txSup_GetPowerValue();
