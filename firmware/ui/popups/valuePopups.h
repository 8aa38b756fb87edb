// Popups with live values, and the tests of keys and display (valuePopup_).
#pragma once
#include "ui/popups/popupLayout.h"

bool valuePopup_OverlayAllowed();
uint8_t valuePopup_CounterValue();  // for the status bar, in the test of its symbols; else 0
PopupItems screen_GetLineCallbacks(PwWindow* popup);  // of a screen that is a list of values
