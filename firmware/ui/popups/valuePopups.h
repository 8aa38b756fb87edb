// Popups with live values, and the tests of keys and display (valuePopup_).
#pragma once
#include <cstdint>

bool valuePopup_OverlayAllowed();
uint8_t valuePopup_CounterValue();  // for the status bar, in the test of its symbols; else 0
