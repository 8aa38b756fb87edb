// The number that a trunked call is put together in (uiDial_), screen by screen: first what is to
// be sent, then to whom. Each screen opens a level and ends it when it closes.
#pragma once
#include <cstddef>
#include <cstdint>

#include "ui/screens/screenIds.h"

enum DialMode : uint32_t {
    DIAL_NONE = 0,
    DIAL_NUMBER = 1,
    DIAL_STORED_NUMBER = 2,
    DIAL_STATUS = 3,
    DIAL_STORED_TEXT = 4,
    DIAL_NEW_TEXT = 5,
    DIAL_CALL_BACK_OF = 12,      // asks a party to call back
    DIAL_CANCEL_CALL_BACK = 13,  // takes that back
    DIAL_CALL_BACK = 14,         // asks the dispatcher
    DIAL_TARGET = 15,            // one of the followed groups
};

[[nodiscard]] bool uiDial_Begin(DialMode mode);  // false: it can't follow the level that is open
// The level's part of the number. False: too long, or not what the level takes. True without a
// level.
[[nodiscard]] bool uiDial_SetDigits(const char* text, size_t length);
// Dials all levels; they stay, in case the number is refused. The same again does nothing before
// the call has begun or failed: it may wait for what the radio has to tell its site.
void uiDial_Send();
void uiDial_Answered();
void uiDial_End();            // the last level
void uiState_ClearPending();  // all of them

bool uiDial_Busy(ScreenId screen);  // the open level is of that screen's kind
DialMode uiDial_Mode();             // of what is to be sent: the first level
uint16_t uiDial_Value(size_t level);
size_t uiDial_Limit();                          // so many characters can still be dialled
void uiDial_Prefix(char* buffer, size_t size);  // what the levels before the last one make
