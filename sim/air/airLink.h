// This member's end of the way to its hub. One of the two, once.
#pragma once
#include <cstdint>

// In real time: what others send counts when it arrives. When the hub is gone, the members of this
// air start a new one.
void airLink_Follow(int hub, const char* air);

// In the simulated time of all radios, of which none runs further than the hub allows.
void airLink_KeepStep(int hub);
