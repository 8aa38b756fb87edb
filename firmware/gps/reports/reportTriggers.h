// When the radio reports its position.
#pragma once
#include <cstdint>

void locRep_Init();
