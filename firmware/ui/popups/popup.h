// Popups: a symbol and a few lines over the present screen, for a moment or until a key. Any task
// may ask for one; the windows belong to UIMMI_ENGINE.
#pragma once
#include <algorithm>
#include <initializer_list>

#include "ui/screens/screen.h"

enum PopupMode : uint32_t {
    POPUP_UNTIMED,
    POPUP_TIMED,             // closes when its time is over
    POPUP_STAYS_WHILE_TALK,  // untimed, and the talk key doesn't close it
    POPUP_UNTIL_KEY,
    POPUP_PERIODIC,  // its timer doesn't close it
};

enum PopupStyle : uint32_t {
    POPUP_INFORMATION,
    POPUP_INFORMATION_SMALL,
    POPUP_DONE,
    POPUP_DONE_SMALL,
    POPUP_ATTENTION,
    POPUP_FAILED,
    POPUP_WAIT,
    POPUP_OUTCOME_1,  // and five more
    POPUP_PLAIN = 13,
    POPUP_CENTRED,
    POPUP_TITLED,
    POPUP_BANNER,
    POPUP_WELCOME,
    POPUP_PLAIN_MARKED,
    POPUP_NO_STYLE,
};

enum PopupAlignment : uint32_t { POPUP_LEFT, POPUP_MIDDLE, POPUP_RIGHT };

enum PopupEvent : uint32_t {
    POPUP_LEFT_KEY,
    POPUP_RIGHT_KEY,
    POPUP_TALK_KEY,
    POPUP_SCREEN_TIMEOUT,
    POPUP_UP_KEY,
    POPUP_DOWN_KEY,
    POPUP_UP_HELD,
    POPUP_DOWN_HELD,
    POPUP_DESTROYED,
    POPUP_TIMER,
    POPUP_PAINT,
    POPUP_STACKED,  // another one is asked for
    POPUP_FOCUS,
    POPUP_BUILT,
};
constexpr ScreenAnswer ANSWER_CLOSED{5};  // only from popup_CallCallback
constexpr ScreenAnswer ANSWER_PASS_ON{6};
constexpr ScreenAnswer ANSWER_REDRAW_AND_RESTART{7};  // these two: to POPUP_TIMER
constexpr ScreenAnswer ANSWER_RESTART{8};
using PopupCallback = ScreenAnswer (*)(PwWindow* popup, PopupEvent event, uint8_t* levels);
using PopupCloseHook = PwWindow* (*)(PwWindow* popup);  // what closes in its place; null: itself

// A callback's last step.
constexpr ScreenAnswer popup_Answer(ScreenAnswer answer, uint8_t* levels, uint8_t closing) {
    *levels = closing;
    return answer;
}

constexpr bool screen_IsOneOf(ScreenId screen, std::initializer_list<uint32_t> screens) {
    return std::ranges::count(screens, screen) != 0;
}

constexpr size_t POPUP_LINE_SIZE = 61;
constexpr size_t POPUP_LINES = 6;
constexpr size_t POPUP_TEXT_SIZE = 361;
constexpr uint32_t POPUP_STANDARD_MS = 2100;
constexpr uint32_t POPUP_LONG_MS = 10'000;

struct PopupContent {
    bool fromText;  // else the strings are its lines
    bool isFormat;  // the text takes the strings; else they follow it
    UiText text;
    char strings[3][POPUP_LINE_SIZE];
    uint32_t timeoutMs;
    bool returnsToDefault;
    PopupCloseHook closeHook;
    PopupCallback builder;
};
struct PopupRequest : TaskMessageBody {
    static constexpr uint16_t ID = 0x8024;
    ScreenId screen;
    PopupContent content;
};

struct PopupRecord : ScreenDescriptor {
    PopupMode mode;
    bool locked;  // no key does anything
    uint32_t screenValue;
    bool screenFlag;
    uint32_t timeoutMs;
    bool returnsToDefault;
    PopupCloseHook closeHook;
    bool refreshPending;  // dismissed while it was covered
    PopupCallback onEvent;
    PopupStyle style;
    UiText text;
    char heading[POPUP_LINE_SIZE];
    char lines[POPUP_LINES][POPUP_LINE_SIZE];
    PwWindow* body;
    bool upMark;
    bool downMark;
    Font font;
    bool usesListBody;     // widget_CreateListBody
    bool keepsBody;        // its lines aren't copied there
    bool answers;          // by its right key, the call that rings below it
    bool returnOnSignal;   // it gives way when scanning stops on a channel
    bool commandOnSignal;  // what it is sending is cancelled when a call begins
    uint32_t scrollPosition;
    PwColour styleColour;
    const PopupRequest* stacked;  // during POPUP_STACKED
    PopupAlignment alignment;
    PopupStyle pendingStyle;  // for a text that doesn't fit
    PopupContent content;     // of the request that has opened it
};

// --- Asking for one

void popup_PostRequest(ScreenId screen, const PopupContent& content);
void popup_ShowText(UiText text);
void popup_ShowTextToDefault(UiText text);
void popup_ShowTextFor(UiText text, uint32_t ms);
// TEXT_NONE: only the strings.
void popup_Show(ScreenId screen, UiText text = TEXT_NONE, const char* first = nullptr,
                const char* second = nullptr, const char* third = nullptr);
void popup_RequestWithBuilder(UiText text, PopupCallback builder);
void popup_RequestFormattedWithBuilder(UiText text, const char* first, const char* second,
                                       PopupCallback builder);

// For a screen that gets the request.
void popup_OnRequest(const PopupRequest& request, PwWindow* window);
void popup_HandleRequest(const PopupRequest& request, PwWindow* window, bool replaces);
bool popup_IsTextAllowed(UiText text);  // what is switched at the start isn't announced

// --- The window

// Filled for its screen. It copies what the data point to. Null: it may not be shown.
PwWindow* popup_Open(PwWindow* parent, ScreenId screen, uintptr_t data, uint32_t unit);
PwWindow* popup_OpenAndFocus(PwWindow* parent, ScreenId screen, uintptr_t data, uint32_t unit);
struct CallTakenTexts {  // the data of SCREEN_CALL_TAKEN
    char lines[2][POPUP_LINE_SIZE];
    bool isEmergency;
};
struct TimedText {  // the data of SCREEN_TIMED_TEXT
    uint16_t ms;    // 0: until a key
    char text[138];
};

// An empty one, to be filled; popup_SetCallback shows it.
PwWindow* popup_CreateWindow(PwWindow* parent, ScreenId screen, uintptr_t data, uint32_t unit);
PopupRecord& popup_GetRecord(PwWindow* popup);
void popup_SetCallback(PwWindow* popup, PopupCallback callback);
void popup_SetCallbackQuiet(PwWindow* popup, PopupCallback callback);  // only keeps it
[[nodiscard]] bool popup_Realise(PwWindow* popup);  // false: it isn't shown, and may be gone

void popup_SetStyle(PwWindow* popup, PopupStyle style);
void popup_SetPendingStyle(PwWindow* popup, PopupStyle style);
void popup_SetMode(PwWindow* popup, PopupMode mode);  // and POPUP_PLAIN
void popup_SetTimeout(PwWindow* popup, PopupStyle style, uint32_t ms);
void popup_SetTimeoutValue(PwWindow* popup, uint32_t ms);
void popup_SetFont(PwWindow* popup, Font font);
void popup_SetReturnOnSignal(PwWindow* popup);
void popup_SetCommandOnSignal(PwWindow* popup);
void popup_SetTitleFromMenu(PwWindow* popup);

// Each wraps its text for the style that the popup has then. True: all of it fits.
bool popup_SetText(PwWindow* popup, const char* text);
bool popup_SetTextEx(PwWindow* popup, PopupAlignment alignment, const char* text);
bool popup_SetTextById(PwWindow* popup, UiText text, PopupStyle style);
bool popup_SetTextByIdEx(PwWindow* popup, UiText text, PopupStyle style, PopupStyle pending);
bool popup_SetTextAppend(PwWindow* popup, const char* text, const char* second, PopupStyle style);
bool popup_SetTextByIdAppend(PwWindow* popup, UiText text, const char* first, const char* second,
                             PopupStyle style, PopupStyle pending = POPUP_NO_STYLE);
bool popup_SetTextFormat(PwWindow* popup, UiText format,
                         std::initializer_list<TextArgument> values);
bool popup_SetTextFormatEx(PwWindow* popup, UiText format,
                           std::initializer_list<TextArgument> values, PopupStyle style,
                           PopupStyle pending);
void popup_AppendLine(char* text, size_t size, const char* line);

// Line by line, as they are.
void popup_ClearLines(PwWindow* popup);
void popup_SetLine(PwWindow* popup, size_t index, const char* text);

// One timer serves the popup that has the focus.
void popup_StartTimer(PwWindow* popup);
void popup_EnsureTimer(PwWindow* popup);
void popup_StopTimer();
bool popup_TimerRunning();

// Posts the tone of its answer and closes the levels that it asks for.
ScreenAnswer popup_CallCallback(PwWindow* popup, PopupEvent event, uint8_t levels);
void popup_CloseStandard(PwWindow* popup);
void popup_CloseByHook(PwWindow* popup);
void popup_Dismiss(PwWindow* popup);  // now, or when it is no longer covered
