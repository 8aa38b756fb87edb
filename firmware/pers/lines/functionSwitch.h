// Functions 0 to 27, on and off.
#pragma once
#include "pers/interface/functionMessages.h"

// What a function does now; 0: it is on. Any task.
void pers_PostIndicationEvent(uint32_t function, uint32_t state, uint8_t value, uint8_t flag);
