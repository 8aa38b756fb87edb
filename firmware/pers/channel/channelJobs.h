// Jobs that need the channel, one after the other.
#pragma once
#include <cstdint>

void pers_RaiseIndication(uint32_t indication);
