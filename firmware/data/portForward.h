// Which ports lead through the radio to what is behind it.
#pragma once
#include <cstdint>

void dataPort_LoadPortForwards();
