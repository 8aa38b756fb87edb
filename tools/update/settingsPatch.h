// The patch from one personality to another: what a programming tool would say to a radio that has
// the first. It holds only the fields that differ, and whole tables only where records come or go.
#pragma once
#include "personality/personality.h"

// Empty: none differ. With the pages that another radio of the fleet has, it is for this one alone.
std::string settingsPatch_Make(const Personality& before, const Personality& after,
                               const Personality* other = nullptr);
