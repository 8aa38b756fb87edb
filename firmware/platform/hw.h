// Register access, with the processor's real addresses. An access takes time and lets interrupts
// in.
#pragma once
#include <cstdint>

uint32_t hw_Read32(uint32_t address);
void hw_Write32(uint32_t address, uint32_t value);
uint16_t hw_Read16(uint32_t address);  // parallel flash
void hw_Write16(uint32_t address, uint16_t value);
const uint8_t* hw_FlashArray(uint32_t address);  // parallel flash in read mode, read in place

// The processor restarts by itself 1.6 s after the last reload of its watchdog.
inline void hw_ReloadWatchdog() { hw_Write32(0x8000004C, 0x190000); }

// The controller of the serial flash's banks, on boards that have one: the answer's low 29 bits.
uint32_t hw_ImageBankQuery(uint32_t command);
