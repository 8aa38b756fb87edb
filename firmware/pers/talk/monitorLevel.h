// The monitor, and the signalling of the chosen channel.
#pragma once
#include <cstdint>

void chanSel_Reset();
void chanLevel_Init();
