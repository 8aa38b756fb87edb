// How a simulated device asks for attention.
#pragma once
#include <cstdint>

void simInterrupt_Raise(uint32_t vector);
bool simInterrupt_Pending();
