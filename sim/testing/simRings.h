// For tests and figures of the lists: personalities with rings of their own.
#pragma once
#include <string>
#include <vector>

#include "personality/pages.h"

// Adds a ring of list items with these names and the values from firstValue on; gives its first
// one.
uint16_t sim_AddRing(Personality& radio, uint8_t kind, const std::vector<std::string>& names,
                     uint16_t firstValue = 0);
// A radio whose only zone has so many channels: "Channel 1" and so on.
Personality sim_RadioWithChannels(uint16_t count);
