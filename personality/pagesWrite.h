// Changes pages so that they say what another personality does, such as one read from a radio.
#pragma once
#include "personality/pages.h"

// Only the words that say something else are written anew: names that no radio holds, comments and
// layout stay. With a complaint the pages are as they were.
void pages_Write(const std::string& schema, const std::string& directory,
                 const Personality& personality, Complaints& complaints, unsigned radio = 1);
