// The serial block's interrupt sources: channels, pins and board inputs share one vector.
#pragma once
#include <cstdint>

void interruptSources_PowerOn();
void interruptSources_Raise(uint32_t source);  // a bit of the enable register
