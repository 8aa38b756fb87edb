// For tests of the user interface: a person who presses keys and reads the display.
#pragma once
#include <string>

#include "ui/window/icons.h"

// Keys by the names of "panel key", blanks between them: "right down down right". After each one
// the display has had the time to follow.
void simPanel_Press(const std::string& keys);
void simPanel_Hold(const std::string& key, uint32_t ms);

// The lines of "panel screen", in one: "Simplex / Local / Zones  Menu".
std::string simPanel_Text();
bool simPanel_Shows(Icon icon);
// Lets the radio run until the display has these words, or the time is over.
[[nodiscard]] bool simPanel_WaitFor(const std::string& words, uint32_t mostMs = 5000);

// For a person to look at: the displays that were noted, side by side in build/test/NAME.png. With
// none noted, the present one. The big-endian program writes no pictures.
void simPanel_Note();
void simPanel_Save(const std::string& name);
