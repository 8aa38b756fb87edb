// Numbers and texts sent as tones.
#pragma once
#include <cstdint>

void sendJob_InitPool();
