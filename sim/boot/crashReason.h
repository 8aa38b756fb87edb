// Why the radio stopped, for people: what the crash record in the kept RAM says.
#pragma once
#include <string>

std::string crashReason_Text();  // with function and source line; looking them up takes seconds
std::string crashReason_Kind();  // without
