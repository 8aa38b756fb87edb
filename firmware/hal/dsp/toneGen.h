// The DSP's tone generator: sequences of tones, and single ones. In the CP task.
#pragma once
#include <cstdint>

void toneGen_CheckFreed();  // at the start: forgets what was played
