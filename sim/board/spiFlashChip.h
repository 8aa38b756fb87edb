// The serial flash chip behind the processor's controller for it (0x80000200).
#pragma once
#include <cstdint>

void spiFlashChip_PowerOn();

// Another chip than the radio's own.
struct SpiFlashChipKind {
    bool describesItself = true;  // has the tables that tell its size
    uint64_t size = 16 << 20;
    uint8_t status = 0;  // 0x9C: write protection
};
void spiFlashChip_Replace(const SpiFlashChipKind& kind);
