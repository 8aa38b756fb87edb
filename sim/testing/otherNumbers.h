// For tests of channels: settings as other tools write them, where the entry of a channel and the
// radio channel behind it have different numbers.
#pragma once
#include "personality/personality.h"

// Numbers the records of table channel anew. The radio must not show any difference.
void sim_RenumberRadioChannels(Personality& radio);
