// The call that is active, and its tones.
#pragma once
#include <cstdint>

void cpSig_InitDefault();
bool callFlag_IsActive();
