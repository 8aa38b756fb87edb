// What one sees on the display, as its controller's memory has it. Nothing while it is off.
#pragma once
#include <string>

std::string screenImage_Dots();  // for a terminal: two rows a line
// Row by row in hexadecimal digits, the leftmost pixel in the highest bit; 1 is dark.
std::string screenImage_Hex();
