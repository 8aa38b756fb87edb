// The talk groups as lists show them.
#pragma once
#include <cstdint>

void trkScan_Init();
bool trkScan_CurrentPair(bool useDefault, uint16_t* zone, uint16_t* group);  // false: none
