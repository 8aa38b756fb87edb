// A channel by its zone and number.
#pragma once
#include <cstdint>

void posMemory_Start(bool trunked, bool always);
