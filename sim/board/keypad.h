// The radio's keys by the names on them, worked at a finger's pace: the buttons' register merges
// changes that come faster than the firmware reads it, so they wait in a queue.
#pragma once
#include <string>

enum KeypadMove { KEYPAD_TAP, KEYPAD_DOWN, KEYPAD_UP };
enum KeypadResult { KEYPAD_TAKEN, KEYPAD_NO_SUCH_KEY, KEYPAD_TOO_MANY };

// A key that is down can always be let go.
[[nodiscard]] KeypadResult keypad_Move(const char* name, KeypadMove move);
unsigned keypad_Button(const char* name);  // its number, which is another one for each key
std::string keypad_Names();
