// Which ports lead through the radio to what is behind it: groups of rules from the settings.
#pragma once
#include <cstdint>

void dataPort_LoadPortForwards();  // PERS, once
// Network task, each time the interface has got its address translation.
void dataPort_ApplyPortForwards(uint16_t index, uint16_t group);
