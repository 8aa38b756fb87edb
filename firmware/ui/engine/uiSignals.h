// Messages to and inside the user interface. Signals without a struct are sent with ui_Signal, and
// go to the window that has the focus unless the engine takes them.
#pragma once
#include <cstdint>

#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "ui/screens/screenIds.h"

enum UiEvent : uint16_t {
    UI_STARTED_WITHOUT_CRASH = 0x7805,
};

enum UiSignal : uint16_t {
    SIGNAL_POPUP_TIMER = 0x8000,
    SIGNAL_BROWSE_TIMER = 0x8001,
    SIGNAL_KEY_REPEAT = 0x8004,  // of key_GetLastKey()
    SIGNAL_SCREEN_TIMEOUT = 0x8005,
    SIGNAL_TAP_OVER = 0x8006,
    SIGNAL_PAGE_TIMEOUT = 0x8007,
    SIGNAL_TEXT_BLINK = 0x8008,
    SIGNAL_MARKER = 0x800B,  // value: on
    SIGNAL_HOME_IDLE = 0x800D,
    SIGNAL_OUTPUT_OFF = 0x800E,
    SIGNAL_DIGIT_REFUSED = 0x8011,
    SIGNAL_REPAINT = 0x8013,  // value: all of it, for the serial port
    SIGNAL_ASK_CODE = 0x801B,
    SIGNAL_ASK_CODE_OVER_POPUP = 0x801C,
    SIGNAL_ANIMATE = 0x801F,
    SIGNAL_TALK_STATUS_OVER = 0x8020,
    SIGNAL_CALL_BEGINS = 0x8022,  // what the user has begun on the screen gives way
    SIGNAL_CLOSE_PAGE = 0x8025,
    SIGNAL_REFRESH_LATE = 0x8026,  // as SIGNAL_REFRESH_HOME, from a timer
    SIGNAL_NOTICE_READ = 0x8028,
    SIGNAL_BATTERY_LOW = 0x802D,
    SIGNAL_GRID_CONVERTED = 0x802F,
    SIGNAL_LEAVE_PAGE = 0x8032,
    SIGNAL_POSITION_ON = 0x8039,   // value: with a tone
    SIGNAL_POSITION_OFF = 0x803A,  // the same
    SIGNAL_WARNING_OVER = 0x803C,  // of the power-down
    SIGNAL_TEXT_ALERT_TICK = 0x803D,
    SIGNAL_TEXT_ALERT_QUIET_OVER = 0x803E,
    SIGNAL_POPUP_HELD = 0x8053,
    SIGNAL_STEP_ZONE = 0x8054,    // value: forward
    SIGNAL_TEXT_OPTION = 0x8056,  // value: what was chosen for the text that is edited
    SIGNAL_REFRESH_HOME = 0x8057,
    SIGNAL_RETURN_HOME = 0x805A,
    SIGNAL_TURN_DISPLAY = 0x805C,
    SIGNAL_REDRAW_PAGE = 0x805F,
    SIGNAL_REREAD_MENU = 0x8060,
    SIGNAL_CAPTURE_DONE = 0x8402,  // value: CaptureResult
};

enum CaptureResult : uint8_t {
    CAPTURE_PAINTED = 0,
    CAPTURE_DRAWING_OFF = 1,
    CAPTURE_NO_SCREEN = 4,
    CAPTURE_NO_DESCRIPTOR = 5,
};

inline void ui_Signal(UiSignal signal, uint8_t value = 0) {  // any task, and timers
    osMsg_SendEvent(TASK_ID_UIMMI_ENGINE, signal, value);
}

// Opens a screen after the message in hand. Whoever takes it owns the record.
struct ScreenOpenRequest : TaskMessageBody {
    static constexpr uint16_t ID = 0x8021;
    ScreenId screen;
    uintptr_t argument;
    void* record;  // from osHeap_, or null
    bool sentOn;   // by a page that has made way for it; not a second time
};

struct ScreenResult : TaskMessageBody {  // a screen that was covered is to close
    static constexpr uint16_t ID = 0x8023;
    ScreenId screen;
    uint8_t result;
};

// 0x8024 is the PopupRequest of ui/popups/popup.h.

struct BrowseStep : TaskMessageBody {  // through a list, on the home screen
    static constexpr uint16_t ID = 0x805B;
    uint32_t listType;  // ListType
    int16_t step;
};

inline void ui_DeleteTimer(SoftTimer** timer) {  // if there is one
    if (*timer) osTimer_Delete(timer);
}
