// Hands-free keying: speech itself keys the transmitter.
#pragma once
#include <cstdint>

void dspDet_ResetFlags();
void dspDet_RestoreAtStart();
