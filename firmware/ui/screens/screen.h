// Screens (screen_): windows whose record begins with a descriptor. Each is the child of the one
// under it, the topmost has the focus, and the lowest is the default screen: in operation, the home
// screen. A screen only marks itself; all are painted in one pass, at most every 200 ms. The
// UIMMI_ENGINE task owns them.
#pragma once
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "storage/config/channelNumbers.h"
#include "ui/engine/mmi.h"
#include "ui/engine/uiKeys.h"
#include "ui/engine/uiSignals.h"
#include "ui/engine/uiTexts.h"
#include "ui/screens/screenIds.h"
#include "ui/window/displayProfile.h"

enum ScreenKind : uint32_t {
    SCREEN_KIND_NONE = 0,
    SCREEN_KIND_HOME = 1,
    SCREEN_KIND_RESERVED = 2,
    SCREEN_KIND_MENU = 3,
    SCREEN_KIND_PAGE = 4,
    SCREEN_KIND_LIST = 5,  // this and SCREEN_KIND_DIALOG: never from the table
    SCREEN_KIND_DIGITS = 6,
    SCREEN_KIND_POPUP = 7,
    SCREEN_KIND_DIALOG = 8,
    SCREEN_KIND_STATUS_BAR = 9,
    SCREEN_KIND_SOFT_KEY_BAR = 10,
    SCREEN_KIND_TITLE_BAR = 11,
    SCREEN_KIND_CLOCK = 12,
};

// What the callback of a popup, page, menu or entry answers. Each has further codes of its own.
enum ScreenAnswer : uint32_t { ANSWER_NONE, ANSWER_USED, ANSWER_REFUSED, ANSWER_QUIET };
// What it writes into its out byte: so many levels close, or all but the default screen.
constexpr uint8_t CLOSE_TO_DEFAULT = 255;

struct MenuItem {
    uint32_t itemId;
    uint32_t value;   // its UiText; 0: that of menu_GetItemText
    uintptr_t extra;  // a text that outlives the menu, in place of both
};
constexpr size_t MENU_MOST_ITEMS = 8;

// The user has chosen the item. The menu closes afterwards unless it answers MENU_STAYS.
enum MenuResult : uint32_t { MENU_STAYS, MENU_CLOSES, MENU_CLOSES_QUIETLY };
using MenuCallback = MenuResult (*)(PwWindow* menu, uint32_t itemId);

struct MenuParams {
    ScreenId screen;
    uint32_t menuId;  // of a menu of the table
    MenuCallback callback;
    void (*getTitle)(char* buffer, size_t size);  // null: the title below
    void (*onFocus)();
    bool (*reload)(PwWindow* menu);  // before each paint; false: it has closed the menu
    ShortText title;
    bool marked;       // the current item is a setting, and has a mark
    uint32_t current;  // the item that the cursor begins on
    uint32_t count;
    MenuItem items[MENU_MOST_ITEMS];
};

enum TrunkedScroll : uint32_t {  // the setting trunkedHome_scroll
    SCROLL_OPENS_STORED_CALLS,
    SCROLL_OPENS_STATUSES,
    SCROLL_NOTHING,
    SCROLL_OPENS_GROUPS,
    SCROLL_OPENS_ZONES,
    SCROLL_STEPS_GROUPS,
    SCROLL_STEPS_ZONES,
    SCROLL_STEPS_ALL_GROUPS,  // of every zone
    SCROLL_OPENS_CONTACTS,
};
struct HomeParams {
    ScreenId labelATarget;  // what the soft keys open; SCREEN_HOME: nothing
    ScreenId labelBTarget;
    ScreenId scrollTarget;
    ScreenId entryScreen;         // what a digit opens
    uint32_t conventionalScroll;  // the settings of the scroll keys
    uint32_t scrollMode;          // TrunkedScroll
};

// What the personality says a menu is for (menuRow_kind).
enum MenuKind : uint16_t {
    MENU_KIND_PLAIN = 0,
    MENU_KIND_BROADCAST = 35,  // its contacts are called so; this and the next three
    MENU_KIND_CONFERENCE = 38,
    MENU_KIND_EMERGENCY = 42,
    MENU_KIND_PRIORITY = 50,
    MENU_KIND_UPDATE = 178,
    MENU_KIND_BLUETOOTH = 211,
    MENU_KIND_OWN_NETWORK = 422,  // its rows work only on the radio's own bearer
};

struct ScreenParams {  // each kind reads its own
    MenuParams menu;
    HomeParams home;
    uint16_t menuRow;  // of a user menu: the row that it shows the rows under, and that row's kind
    MenuKind menuRowKind;
    uint16_t popupOption;
};

struct ScreenDescriptor {
    ScreenId screenId;
    ScreenKind kind;
    uint32_t unitAddress;
    PwHandler callback;  // sees every event first, where the kind offers that
    PwPaint paint;
    PwColour colourA;  // background
    PwColour colourB;  // text
    bool dirty;
    bool hasNews;  // see screen_MarkNews()
    bool titleBar;
    bool statusBar;
    bool softKeyBar;
    bool takesFunctionKeys;  // they don't switch their functions here
    char title[UI_TITLE_SIZE];
    ScreenLabel labelA;  // of the left soft key
    ScreenLabel labelB;
    uintptr_t openArg;
    void* attached;         // from osHeap_; goes with the window
    bool entryFlag;         // it can be scrolled
    ScreenId escapeScreen;  // what a digit opens in its place

    // It has asked PERS about the channel (uiMode_Request), and PERS has answered.
    bool callPending;
    bool callValue;
    bool variantFlag;         // the talk key is a right soft key too, as in trunked operation
    ChannelEntry callTarget;  // the channel of that answer
    ScreenParams params;
};
constexpr ChannelEntry SCREEN_NO_TARGET = ENTRY_NONE;

// --- Making and closing

void screen_InitDescriptor(ScreenDescriptor& descriptor, uintptr_t openArg, uint32_t unit);
void screen_FillDescriptor(ScreenDescriptor& descriptor, ScreenId screen);  // from the table

// Not mapped; its zeroed record begins with a copy of the descriptor. A part of a screen has none
// (null): it is painted with its parent, and never has the focus.
PwWindow* screen_CreateWindow(PwWindow* parent, const PwRect& rect,
                              const ScreenDescriptor* descriptor, size_t recordSize);
PwWindow* screen_CreateWindowLike(PwWindow* parent, const ScreenDescriptor& descriptor,
                                  size_t recordSize);
void screen_SetPaint(PwWindow* window, PwPaint paint);
void screen_SetCallbacks(PwWindow* window, PwPaint paint, PwHandler handler);
void screen_DestroyWindow(PwWindow* window);  // every handler's last step on PW_EVENT_DESTROY

constexpr uint32_t SCREEN_OWN_UNIT = 0;  // in place of its address
// Without a parent: over the top window. Null: nothing has opened, or not yet.
PwWindow* screen_Open(PwWindow* parent, ScreenId screen, uintptr_t argument = 0,
                      uint32_t unit = SCREEN_OWN_UNIT, uint16_t menuRow = 0);
PwWindow* screen_OpenNow(PwWindow* parent, ScreenId screen, uintptr_t argument = 0);
// The same as PERS answers the user's key. He may know by heart what comes, and type on at once.
PwWindow* screen_OpenForKey(PwWindow* parent, ScreenId screen, uintptr_t argument = 0);
PwWindow* screen_OpenWith(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit);
// After the message in hand, from any task.
void screen_RequestOpen(ScreenId screen, uintptr_t argument = 0);
void screen_RequestOpenWithRecord(ScreenId screen, uintptr_t argument, void* record);
void menu_OnSignal8021(const ScreenOpenRequest& request);  // opens what these have asked for
void screen_PostResult(ScreenId screen, uint8_t result);

void screen_Close(PwWindow* window);                        // with all above it
bool screen_CloseLevels(PwWindow* window, uint8_t levels);  // never the default screen
// What a callback has written into its out byte. True: a screen has closed, or all will.
bool screen_ApplyLevels(PwWindow* window, uint8_t levels);
void screen_EscapeToScreen(PwWindow* window, uint32_t keyValue);
void screen_CloseOverlays();  // all above the default screen

// --- The stack and the focus

PwWindow* screen_GetTopWindow();
PwWindow* screen_GetFocusWindow();    // may be null
PwWindow* screen_GetDefaultWindow();  // the same
ScreenId screen_GetTopScreenId();
ScreenKind screen_GetFocusKind();
void screen_MapPair(PwWindow* window, PwWindow* part);
void screen_Focus(PwWindow* window);
void screen_MapAndFocus(PwWindow* window);
bool screen_HasFocus(const PwWindow* window);

PwWindow* screen_FindInStack(ScreenId screen, uint8_t* depth);
PwWindow* screen_FindWindow(ScreenId screen);
bool screen_StackHasEither(ScreenId first, ScreenId second);
bool screen_StackHasKind(ScreenKind kind);
// From the top down, until the step answers true. It may close its window.
void screen_ForEachInStack(void* data, bool (*step)(void* data, PwWindow* window, bool isTop));

// --- The descriptor. Without one, the setters stop the radio.

ScreenDescriptor& screen_Descriptor(const PwWindow* window);
template <class Record>
Record& screen_GetPrivate(const PwWindow* window) {
    static_assert(std::is_base_of_v<ScreenDescriptor, Record>);
    return static_cast<Record&>(screen_Descriptor(window));
}
ScreenId screen_GetWindowScreenId(const PwWindow* window);
ScreenKind screen_GetWindowKind(const PwWindow* window);
uintptr_t screen_GetOpenArg(const PwWindow* window);
void* screen_GetAttached(const PwWindow* window);
void screen_AttachRecord(PwWindow* window, void* record);
void screen_SetDescriptorCallback(PwWindow* window, PwHandler callback);
void screen_SetEscapeScreen(PwWindow* window, ScreenId screen);
void screen_MarkVariant(PwWindow* window);  // sets variantFlag, in trunked operation
void screen_SetLabelA(PwWindow* window, LabelText label);
void screen_SetLabelB(PwWindow* window, LabelText label);
bool screen_LabelAIsSet(const PwWindow* window);
bool screen_LabelBIsSet(const PwWindow* window);
void screen_SetTitleShort(PwWindow* window, ShortText title);
void screen_SetTitleText(PwWindow* window, UiText text);
void screen_SetTitleMenuLabel(PwWindow* window, ScreenId screen);
void screen_SetCallTarget(PwWindow* window, ChannelEntry channel);
ChannelEntry screen_GetCallTarget(const PwWindow* window);

// --- Before a screen calls or sends, PERS tells what the channel allows

// False: a request is under way. Done, if given, runs when the answer has come.
bool uiMode_Request(PwWindow* window, uint32_t subMode, uint32_t argument, uint32_t option,
                    void (*done)(bool succeeded) = nullptr);
bool uiMode_RequestPending();
void uiMode_OnAnswer(const TaskMessageBody& answer);  // the engine's, before the windows
void uiMode_ClearWait(PwWindow* window);
void screen_MarkModeWait(PwWindow* window);
bool screen_AncestorWaits(const PwWindow* window);
bool screen_IsWaitingForMode(const PwWindow* window);
bool screen_ConfirmMode(PwWindow* window, const TaskMessageBody& answer);  // false: it doesn't wait

// --- Back to the default screen

void screen_ScheduleRefresh();      // after the message in hand; before the next key or signal
void screen_RefreshUnlessTyping();  // what the user has written or dialled stays
void screen_FlushRefresh();         // now
void screen_FlushPendingRefresh();  // now, if it has been scheduled
void screen_PostSignal805A();       // the same for any task, by a signal
void screen_OnSignal805A();         // which does it
constexpr bool screen_IsReturn(const PwEvent& event) {
    return event.kind == PW_EVENT_REFRESH && event.value == 1;
}

// --- Painting

void screen_Redraw(PwWindow* window);  // with the next pass
void screen_RequestRepaint();
void screen_Repaint(bool full);  // the pass; full: of the top screen, captured for the serial port
void screen_PaintTree(PwWindow* window, bool force);
void screen_MarkDirty(PwGc& gc);
void screen_EnableDrawing();
void screen_DisableDrawing();
void screen_FillBackground(PwGc& gc, PwColour colour);  // the context's colour stays

// --- A key is for what the display showed when it went down

// What a key would act on there isn't what the user has chosen: the radio has replaced it.
void screen_MarkNews(PwWindow* window);
void screen_MarkCall();  // which takes the display from what the user was doing
// False: the display hasn't caught up yet with what the radio has changed by itself.
bool screen_Shows(UiKey key);
void screen_NoteShown();  // the user knows the screen: he sees it, or his key has just opened it

PwRect screen_GetClientArea();
// Of rows of text in a window, from top on; extra is added to each row's height.
constexpr int SCREEN_MOST_ROWS = 6;
int list_RowsThatFit(const PwWindow* window, Font font, int top, int extra = 0);
// Where each begins, when they are centred there.
bool list_RowPositions(const PwWindow* window, int count, int extra, int top, int rowHeight,
                       int* positions);

// --- For the engine

bool screen_StartUi(MmiState state);
void screen_StopUi();
bool screen_IsUiRunning();
bool screen_GetStartupHold();  // the first 1.5 s of operation, in which changes aren't announced
bool screen_ForwardSignal(const TaskMessageBody& message);  // true: a window has taken it
void screen_OnUnitMessage(bool restarts);

void key_HandleKeyEvent(const KeyEvent& event);
void key_SendToFocus(UiKeyAction action, UiKey key);
bool key_IsAllowed(UiKey key);
bool key_ScreenTakesKey(UiKey key);  // as tapped or held, not when it goes down
UiKey key_GetLastKey();              // while it is down
uint32_t key_GetLastKeyUnit();
