// The 64 pins and the control port. What the firmware drives and what it senses are two things: a
// pin's level is only ever set from outside.
#pragma once
#include <cstdint>

void pins_PowerOn();
void pins_SetLevel(uint32_t pin, bool high);
bool pins_Level(uint32_t pin);
bool pins_Driven(uint32_t pin);  // as the firmware drives it
bool pins_Shown(uint32_t pin);   // to a meter: what is driven at an output, else the level

uint32_t pins_ControlPort();
void pins_SetControlInput(uint32_t bit, bool high);
// Runs at each change of the port by the firmware. One listener: the DSP, which is reset by it.
void pins_WatchControlPort(void (*changed)(uint32_t before, uint32_t now));
