// Names of those whom the radio can call, from its directories.
#pragma once
#include <cstddef>
#include <cstdint>

// False: the number has no name on channels of the profile. With its group, that is said behind it.
bool dirLookup_NameForNumber(uint32_t number, uint16_t profile, bool withGroup, char* text,
                             size_t size, bool* groupAppended = nullptr,
                             uint16_t* record = nullptr);
