// The talk groups as lists show them.
#pragma once
#include <cstdint>

void trkScan_Init();
