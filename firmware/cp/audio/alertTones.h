// Alert tones, by their priority.
#pragma once
#include "pers/core/persMessages.h"

void alertQ_ApplySettings(const AlertSettings& settings);

void alertQ_Play(uint32_t tone);  // in PERS

// No tone any more; tells when the last one is over, or at once when it is to stop.
void alertQ_Pause(bool stop, void (*paused)());
