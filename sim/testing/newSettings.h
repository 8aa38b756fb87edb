// New settings for a radio that was used: over the cable, as a technician brings them.
#pragma once
#include "personality/personality.h"

// In a start of its own. All that differs between the two goes to the radio.
void sim_Program(const Personality& before, const Personality& after);
