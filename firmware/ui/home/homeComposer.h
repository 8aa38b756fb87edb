// The home screen of conventional operation (mmi_). It shows the first of these: an emergency, a
// call or a caller's name, the unread item, what the user browses, the scan, the channel.
#pragma once
#include "ui/engine/uiState.h"
#include "ui/screens/screen.h"

enum HomeContent : uint32_t {
    CONTENT_CHANNEL = 0,
    CONTENT_TEXT = 1,  // who is talking, or his alarm
    CONTENT_SCAN = 2,
    CONTENT_PLACING_CALL = 3,
    CONTENT_UNREAD = 4,
    CONTENT_CALL = 6,
    CONTENT_CALL_INFO = 7,  // who has called
    CONTENT_BROWSED = 8,
    CONTENT_SERVICE_NOTE = 9,
    CONTENT_EMERGENCY = 12,
};
HomeContent uiState_HomeContent();
void uiState_SetHomeContent(HomeContent content);

enum ConventionalScroll : uint32_t {  // below 5: they open a screen
    HOME_SCROLLS_NOTHING = 5,
    HOME_SCROLLS_CHANNELS = 6,
    HOME_SCROLLS_ZONES = 7,
    HOME_SCROLLS_CHANNELS_TOO = 8,
};

void mmi_ComposeHomeScreen();
bool mmi_HandleHomeEvent(const PwEvent& event);  // keys and messages
bool mmi_HomeTakesLeftKey();                     // for what it shows, not for its setting
void mmi_ForgetTexts();                          // of calls that are over
// By what the channel has of the two.
void mmi_CallBack(uint32_t unit, const char* digits, ChannelEntry channel,
                  ChannelSignalling signalling);

// A label of the home screen, with nothing to open.
void widget_SetLabelA(LabelText label);
void widget_SetLabelB(LabelText label);
void widget_SetSoftKeyBDefault();  // the main menu, if there is one
