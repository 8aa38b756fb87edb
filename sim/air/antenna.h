// Between this radio and the air: its transmitter and receiver, and the DSP's mouth and ear.
#pragma once
#include <cstdint>

void antenna_PowerOn();

// 0.1 dBm, as an open receiver nearby hears a transmitter of this power.
int16_t antenna_LevelOf(uint32_t milliwatts);
