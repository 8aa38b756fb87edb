// The display's content for a terminal, and as a picture.
#pragma once
#include <string>

std::string screenImage_Text();  // two rows a line
std::string screenImage_Png();   // four dots a pixel each way
