// The noise squelch: how much noise the DSP takes for an empty channel. For the CP task, which also
// hears of the result; the tables are loaded at its start.
#pragma once
#include <cstdint>

enum NoiseSquelchMode : uint32_t {
    NOISE_SQUELCH_PRESET,    // setting: 0 to 2
    NOISE_SQUELCH_EXPLICIT,  // 8 to 20
    NOISE_SQUELCH_FIXED,
    NOISE_SQUELCH_FIXED_OFFSET,  // 0 to 20
};
struct NoiseSquelchConfig {
    uint32_t frequency;
    uint32_t channelKind;  // 0 to 2
    NoiseSquelchMode mode;
    uint32_t setting;
};
void rx_ApplyNoiseSquelch(const NoiseSquelchConfig& config);
NoiseSquelchConfig rx_GetNoiseSquelchConfig();
void rx_RestartNoiseSquelch();
void rx_StopNoiseSquelch();

using SquelchListener = void (*)(bool open);
void rx_AddSquelchListener(SquelchListener listener);
void rx_RemoveSquelchListener(SquelchListener listener);
void rx_NotifySquelchListeners(bool open);

uint8_t rx_GetNoiseSetting(uint32_t frequency);
void rx_SetNoiseSettingOnce(uint32_t setting, uint32_t channelKind, uint32_t frequency);
bool rx_NoiseSquelchUsesDefaults();

void rx_LoadNoiseSquelchTables();
