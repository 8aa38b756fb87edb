// Gains and filters of the DSP's audio, by output mode and channel. In the CP task.
#pragma once
#include <cstdint>

struct AudioProfileConfig {
    uint32_t variant;  // 0 or 1
    int16_t offsetMode1;
    int16_t offsetMode2;
    int16_t addend;

    bool operator==(const AudioProfileConfig&) const = default;
};
void audioProf_Init();
void audioProf_SetConfig(const AudioProfileConfig& config);
void audioProf_SetVariant(uint32_t outputMode);
void audioProf_SetRoutingFlag(bool on);
void audioProf_LevelSwitches(uint8_t level);
void audioProf_SetSwitch(uint32_t which, bool on);  // 0 to 2
void audioProf_LockSwitches(bool locked);
