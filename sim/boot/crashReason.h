// Why the radio stopped, for people: what the crash record in the kept RAM says.
#pragma once
#include <array>
#include <cstdint>
#include <string>

std::string crashReason_Text();  // with function and source line
std::string crashReason_Kind();  // without

// Looking them up takes seconds, so tests do that only for those who read it.
using CrashPlaces = std::array<uint32_t, 17>;  // the innermost first, and a 0 behind the last
CrashPlaces crashReason_Places();
std::string crashReason_Where(const CrashPlaces& places);  // " in connect, calls.cpp:77"
