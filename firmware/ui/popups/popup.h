// Popups: a symbol and a few lines over the present screen, for a moment or until a key. Any task
// may ask for one; the windows belong to UIMMI_ENGINE.
#pragma once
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

constexpr size_t POPUP_LINE_SIZE = 61;
constexpr size_t POPUP_LINES = 6;
constexpr uint32_t POPUP_STANDARD_MS = 2100;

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
    bool usesListBody;  // widget_CreateListBody
    bool keepsBody;     // its lines aren't copied there
};

// --- Asking for one

void popup_PostRequest(ScreenId screen, const PopupContent& content);
void popup_ShowText(UiText text);
void popup_ShowTextWithCallback(UiText text, PopupCloseHook closeHook);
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
void popup_OnSignal8015();

// --- The window

// Filled for its screen. It copies what the data point to. Null: it may not be shown.
PwWindow* popup_Open(PwWindow* parent, ScreenId screen, uintptr_t data, uint32_t unit);
PwWindow* popup_OpenAndFocus(PwWindow* parent, ScreenId screen, uintptr_t data, uint32_t unit);
struct CallTakenTexts {  // the data of SCREEN_CALL_TAKEN
    char lines[2][POPUP_LINE_SIZE];
    bool isEmergency;
};

// An empty one, to be filled; popup_SetCallback shows it.
PwWindow* popup_CreateWindow(PwWindow* parent, ScreenId screen, uintptr_t data, uint32_t unit);
PopupRecord& popup_GetRecord(PwWindow* popup);
void popup_SetCallback(PwWindow* popup, PopupCallback callback);
void popup_SetStyle(PwWindow* popup, PopupStyle style);
void popup_SetMode(PwWindow* popup, PopupMode mode);
void popup_SetTimeout(PwWindow* popup, PopupStyle style, uint32_t ms);
void popup_SetText(PwWindow* popup, const char* text);
void popup_SetTextById(PwWindow* popup, UiText text, PopupStyle style);
void popup_SetTitleFromMenu(PwWindow* popup);
void popup_Dismiss(PwWindow* popup);
