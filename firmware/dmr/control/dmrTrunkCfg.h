// The settings of trunked DMR. In the CP task.
#pragma once
#include <cstdint>

uint8_t dmrTrunkCfg_UdtFormatSelect();  // 0 to 4: how positions travel
