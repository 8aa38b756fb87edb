// Reads the display as a person does: from its controller's pixels. A word that is covered, cut or
// never sent to the display isn't read.
#pragma once
#include <string>

#include "ui/window/fonts.h"

// A line for each line, two blanks where its words stand apart, inverted text in [brackets].
std::string screenText_Read();

bool screenText_Shows(const PwGlyph& symbol);  // anywhere, dark on light or inverted
