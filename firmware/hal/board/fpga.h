// Registers of the FPGA beside the processor.
#pragma once
#include <cstdint>

void fpga_WriteRegister(uint16_t address, int16_t value);
[[nodiscard]] bool fpga_SetRegister37(uint16_t value);  // selects what fpga_ReadData reads, to 256
uint16_t fpga_ReadData();

void fpga_ControlBitsClear();
void fpga_ControlBitsSet();
