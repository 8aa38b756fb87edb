// For tests of chance: settings that nobody has chosen.
#pragma once
#include <random>
#include <span>
#include <string>

#include "personality/personality.h"

struct AnySettings {
    std::span<const char* const> tables;
    std::string_view kept;  // fields, each with a blank on both sides
    int count;
};
// The same for all records of a table. Says what it has changed.
std::string sim_ChangeSettings(Personality& pages, const AnySettings& any, std::mt19937 chance);
