// Popups with live values (valuePopup_), and the tests of keys, symbols and display.
#pragma once
#include "ui/popups/popupLayout.h"

// What they all begin with, and their answer to any event that they have no use for.
PwWindow* valuePopup_Create(PwWindow* parent, ScreenId screen, uint32_t unit, PopupStyle style,
                            PwHandler filter);
ScreenAnswer valuePopup_OnEvent(PwWindow* popup, PopupEvent event, uint8_t* levels);

bool valuePopup_OverlayAllowed();
uint8_t valuePopup_CounterValue();  // for the status bar, in the test of its symbols; else 0
PopupItems screen_GetLineCallbacks(PwWindow* popup);  // of a screen that is a list of values

enum TestEventKind : uint32_t {
    TEST_EVENT_NONE,
    TEST_KEY_PRESSED,
    TEST_KEY_RELEASED,
    TEST_TALK_PRESSED,  // of accessory (1) or headset (2)
    TEST_TALK_RELEASED,
    TEST_SELECTOR,
    TEST_SWITCH,
    TEST_EMERGENCY_PRESSED,  // the input line
    TEST_EMERGENCY_RELEASED,
};
void valuePopup_RecordTestEvent(TestEventKind kind,
                                uint32_t value);  // nothing outside the key test

// The handlers of testScreens.cpp.
PwWindow* valuePopup_OpenKeyTest(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                 uint32_t unit);
PwWindow* valuePopup_OpenCounter(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                 uint32_t unit);
PwWindow* valuePopup_OpenDisplayTest(PwWindow* parent, ScreenId screen, uintptr_t argument,
                                     uint32_t unit);
