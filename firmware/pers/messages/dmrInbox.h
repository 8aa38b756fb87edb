// Received DMR texts and data. In the task PERS.
#pragma once
#include <cstdint>

void dmrRx_EnableReception(uint16_t profile);
