// A longer text that the user scrolls through (dialog_).
#pragma once
#include "ui/screens/screen.h"

// Centred, with a label "Back"; that key, or the time, returns to the default screen.
void dialog_ShowForAWhile(ScreenId screen, const char* text, uint32_t ms);
