// Alert tones, by their priority.
#pragma once
#include <cstdint>

void alertQ_Play(uint32_t tone);  // in PERS

// No tone any more; tells when the last one is over, or at once when it is to stop.
void alertQ_Pause(bool stop, void (*paused)());
