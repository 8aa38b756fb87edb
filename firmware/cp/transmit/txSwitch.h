// The way between receiving and transmitting.
#pragma once
#include <cstdint>

void cp_SetSystemTypeForLog(uint32_t type);  // the first diagnostic record tells it
