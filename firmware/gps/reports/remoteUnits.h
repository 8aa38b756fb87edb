// Where other units are.
#pragma once
#include <cstdint>

void gps_InitRemoteUnits();
