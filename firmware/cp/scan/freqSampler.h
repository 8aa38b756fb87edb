// A short look at another frequency, between two syllables of the present one. In the CP task.
#pragma once
#include <cstdint>

bool cp_SamplerBusy();
void cp_SamplerDspEvent57();  // the DSP has let the receiver go
void cp_SamplerDspEvent58();  // it has it back
