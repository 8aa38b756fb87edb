// How receiver and transmitter are set, for a person who has no display that says so.
#pragma once
#include <string>

std::string rfPage_Text();
