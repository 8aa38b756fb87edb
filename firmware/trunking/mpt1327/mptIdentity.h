// Whether the radio may use a site, by its system identity code (SYS). In the MPT task; hunting
// asks from the CP task.
#pragma once
#include "trunking/hunting/huntOps.h"

// The first bits of an identity's area field; so many as the settings say, and 0 for none.
struct MptDigitGroups {
    uint16_t zone;
    uint16_t area;  // of registration
    uint16_t site;
};
MptDigitGroups mpt_DigitGroups(uint16_t identity);

bool mpt_IsSameSite(uint16_t a, uint16_t b);  // their labels may differ
bool mpt_IsForeignPrefix(uint16_t identity);  // national, and not the network it is registered in
ChannelInfo mpt_EvaluateSystem(uint16_t identity);
