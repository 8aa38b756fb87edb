// The symbols of lists, status bar and popups. They are characters of the three symbol fonts.
#pragma once
#include "ui/window/fonts.h"

enum Icon : char32_t {
    // FONT_SYMBOLS, 8 rows high. Behind a followed group:
    ICON_HOME_GROUP = 33,
    ICON_PRIORITY = 34,
    ICON_OVERRIDE_GROUP = 35,
    ICON_ASSIGNED_GROUP = 38,
    ICON_FIXED_GROUP = 39,
    // In menus and lists:
    ICON_CHOSEN = '*',  // the present setting in a menu
    ICON_UP = '^',
    ICON_DOWN = 'v',
    // In the status bar:
    ICON_UNREAD = 36,
    ICON_SIGNAL_0 = 48,  // and four more, each with another bar
    ICON_SIGNAL_4 = 52,
    ICON_BATTERY_0 = 53,  // and four more, each fuller
    ICON_BATTERY_4 = 57,
    ICON_TRANSMITTING = 65,
    ICON_SCANNING,
    ICON_MONITOR,
    ICON_LOW_POWER,
    ICON_PRIVACY,
    ICON_POSITION,
    ICON_BLUETOOTH,
    ICON_EMERGENCY,
    ICON_TALK_AROUND,
    ICON_SPEAKER,
    // Behind a bearer's name: it can be reached; the next code: it can't.
    ICON_BEARER_1 = 162,
    ICON_BEARER_2 = 164,
    ICON_BEARER_4 = 166,
    ICON_BEARER_3 = 168,
    ICON_BEARER_5 = 170,

    // FONT_ICONS and FONT_POPUP_ICONS, 15 rows high.
    ICON_WAIT = 101,  // the first of four frames
    ICON_INFORMATION = 105,
    ICON_DONE = 106,
    ICON_ATTENTION = 107,  // also in FONT_SYMBOLS
    ICON_FAILED = 108,
    ICON_OUTCOME_1 = 109,  // and five more
};

// A code without a symbol has a glyph without width.
PwGlyph icon_Small(char32_t code);
PwGlyph icon_Large(char32_t code);
