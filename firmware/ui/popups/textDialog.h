// A longer text that the user scrolls through (dialog_).
#pragma once
#include "ui/screens/screen.h"

enum DialogEvent : uint32_t {
    DIALOG_LEFT_KEY,
    DIALOG_RIGHT_KEY,
    DIALOG_UP_KEY,  // unanswered, these two scroll
    DIALOG_DOWN_KEY,
    DIALOG_TALK_KEY,
    DIALOG_DESTROYED,
    DIALOG_TIMER,
    DIALOG_PAINT,  // answered, it has been painted
};
constexpr ScreenAnswer DIALOG_PASSES_TALK_KEY{5};
using DialogCallback = ScreenAnswer (*)(PwWindow* dialog, DialogEvent event, uint8_t* levels);

PwWindow* dialog_Create(PwWindow* parent, ScreenId screen, bool centred);  // null: over the top one
// Shows it. No time: until the callback closes it.
void dialog_SetText(PwWindow* dialog, const char* text, uint32_t ms, DialogCallback callback);
bool dialog_Notify(PwWindow* dialog, DialogEvent event);  // true: the callback has answered

// Centred, with a label "Back"; that key, or the time, returns to the default screen.
void dialog_ShowForAWhile(ScreenId screen, const char* text, uint32_t ms);
