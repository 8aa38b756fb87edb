// The DSP's latest word on the noise squelch. What it says of a channel that the radio has left
// doesn't count. In the CP task.
#pragma once
#include "platform/BaseLibrary/bigEndian.h"

void rf_StartSquelchResult();  // from rx_StartDrivers

// False: the DSP hasn't decided yet.
[[nodiscard]] bool rf_ReadSquelchResult(bool* open);

struct NoiseThresholds {  // as the DSP takes them
    Be16 channelKind;
    Be16 lower;
    Be16 upper;
    Be16 a;
    Be16 b;
};
void rf_ClearSquelchResult();
void rf_RestartSquelch();
void rf_RestartSquelch(const NoiseThresholds& thresholds);
void rf_ClearSquelchAndRoute();
void rf_ClearSquelchAndUnroute();
