// The FPGA's registers, reached through an address and a data register.
#pragma once
#include <cstdint>

constexpr uint32_t FPGA_WORDS = 257;

void fpgaChip_PowerOn();
uint16_t fpgaChip_Word(uint32_t address);
