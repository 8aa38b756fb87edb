// Screens in which the user dials (digitEntry_).
#pragma once
#include "ui/screens/screen.h"

// The constructor of SCREEN_KIND_DIGITS; the argument is the value of its first key, or 0.
PwWindow* digitEntry_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
bool digitEntry_TellsHeldKeys(const PwWindow* entry);     // it dials letters with them
void uiState_ReloadParty(ScreenId entryScreen);           // asks PERS how that screen may dial
void uiState_OnSignal801B(bool flush, PwWindow* window);  // asks for the code
bool digitEntry_CheckGate(UiText what);           // false: a popup says that it needs a keypad
void digitEntry_SetDigitReleased(bool released);  // the key that opens the next entry
