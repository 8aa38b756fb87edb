// Why the radio stopped, for people: what the crash record in the kept RAM says, with function and
// source line.
#pragma once
#include <string>

std::string crashReason_Text();
