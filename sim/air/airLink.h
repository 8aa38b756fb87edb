// This radio's end of the way to its hub. One of the two, once.
#pragma once
#include <cstdint>

// In real time: what others send counts when it arrives. Without the hub the radio is alone.
void airLink_Follow(int hub);

// In the simulated time of all radios, of which none runs further than the hub allows.
void airLink_KeepStep(int hub);
