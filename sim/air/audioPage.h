// What a person beside the radio hears, for one who has no loudspeaker there.
#pragma once
#include <string>

std::string audioPage_Text();
