#include "ui/popups/popup.h"

#include <algorithm>
#include <utility>

#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/popups/outcomes.h"
#include "ui/popups/popupContents.h"
#include "ui/popups/popupLayout.h"
#include "ui/popups/popupReactions.h"
#include "ui/popups/textWrap.h"
#include "ui/screens/screenTable.h"
#include "ui/screens/widgets.h"

namespace {

constexpr uint32_t GLANCE_MS = 1200;
constexpr uint32_t UNANNOUNCED_MS = 100;
constexpr UiText TEXT_THAT_WAITS{625};  // for the standard popup before it
constexpr UiText TEXT_THAT_STAYS{287};

// Functions that the radio switches by itself when it starts.
constexpr uint16_t switchingTexts[] = {
    TEXT_LOW_POWER_ON, TEXT_LOW_POWER_OFF, TEXT_QUEUING_ON, TEXT_QUEUING_OFF,
    TEXT_DO_NOT_DISTURB_ON, TEXT_DO_NOT_DISTURB_OFF, TEXT_MONITOR_ON, TEXT_MONITOR_OFF,
    TEXT_PRIVACY_ON, TEXT_PRIVACY_OFF, TEXT_SCANNING_ON, TEXT_SCANNING_OFF, TEXT_NOW_IN_ZONE,
    TEXT_TALK_AROUND_ON, TEXT_TALK_AROUND_OFF, TEXT_NOW_IN_GROUP, TEXT_NOW_IN_ZONE_AND_GROUP,
    TEXT_OVERRIDE_GROUP,
    // and of functions that this radio doesn't have
    80, 101, 102, 103, 104, 118, 119, 121, 122, 148, 149, 171, 172, 292, 293, 792, 793, 794, 795};

// After these the default screen comes back: anywhere, or over that screen.
constexpr uint16_t finalTexts[] = {TEXT_GROUP_SCAN_ON, TEXT_GROUP_SCAN_OFF, TEXT_NOT_AVAILABLE,
                                   TEXT_HAS_NOT_WORKED,
                                   // and some that this radio doesn't have
                                   77, 282, 284, 285, 286, 304};
constexpr std::pair<uint16_t, uint16_t> finalTextsOver[] = {
    {292, 184},
    {293, 184},
    {792, 184},
    {793, 184},
    {TEXT_TALK_AROUND_ON, SCREEN_TALK_AROUND},
    {TEXT_TALK_AROUND_OFF, SCREEN_TALK_AROUND},
    {295, SCREEN_TEST_CALL},
    {294, 185},
    {384, SCREEN_TEST_END},
    {376, SCREEN_TEST_END},
    {423, SCREEN_TEST_END},
    {TEXT_SENDING_CANCELLED, SCREEN_CALL_STATUS},
    {TEXT_SENDING_CANCELLED, SCREEN_REQUEST_SENT},
    {549, 108},
    {550, 108},
    {TEXT_OVERRIDE_GROUP, SCREEN_TRUNK_GROUPS},
};

constinit struct {
    SoftTimer* timer;
    UiText deferred;
} self{};

// --- Requests

bool passesEngine(ScreenId screen, UiText text) {
    const MmiState state = mmi_GetState();
    if (state == MMI_SWITCHING_OFF) {
        return screen == SCREEN_SWITCHING_OFF ||
               (screen == SCREEN_POPUP && text == TEXT_BATTERY_EMPTY);
    }
    if (state == MMI_WELCOME) {
        return screen == SCREEN_WELCOME || screen == SCREEN_SECOND_WELCOME ||
               screen == SCREEN_UPDATE_RESULT;
    }
    return state != MMI_FAULT;
}

PopupContent contentOf(UiText text, uint32_t ms, std::initializer_list<const char*> strings = {}) {
    PopupContent content{.fromText = text != TEXT_NONE, .text = text, .timeoutMs = ms};
    auto* line = content.strings;
    for (const char* string : strings)
        baseLib_StrlcpyUtf8(*line++, string ? string : "", POPUP_LINE_SIZE);
    return content;
}

bool givesWay(PwWindow* popup, const PopupRequest& request) {
    PopupRecord& record = popup_GetRecord(popup);
    const bool timed = record.mode == POPUP_TIMED;
    if (record.onEvent != nullptr) {
        uint8_t replaces = timed;
        record.stacked = &request;
        record.onEvent(popup, POPUP_STACKED, &replaces);
        record.stacked = nullptr;
        if (replaces > 1) sysErr_Record(5011, replaces);
        return replaces != 0;
    }
    if (screen_IsOneOf(record.screenId, {SCREEN_UNIT_ALIAS, SCREEN_LINE_STATES})) return false;
    if (record.text == TEXT_THAT_STAYS) return false;
    return timed || screen_IsOneOf(record.screenId, {SCREEN_OUTPUT_ON, SCREEN_COPYING_CONTACT});
}

void onStackedRequest(PwWindow* popup, PopupRequest request) {
    PopupContent& content = request.content;
    if (!popup_IsTextAllowed(content.text)) {
        if (!content.returnsToDefault && content.builder == nullptr) return;
        content.timeoutMs = UNANNOUNCED_MS;
    }
    const bool replaces = givesWay(popup, request);
    const bool bothStandard =
        request.screen == SCREEN_POPUP && screen_GetWindowScreenId(popup) == SCREEN_POPUP;
    if (bothStandard && content.text == TEXT_THAT_WAITS && self.deferred == TEXT_NONE) {
        self.deferred = content.text;
        return;
    }
    popup_HandleRequest(request, popup, replaces);
}

PwWindow* windowToClose(PwWindow* window) {
    if (screen_GetWindowKind(window) != SCREEN_KIND_POPUP) return window;
    const PopupCloseHook hook = popup_GetRecord(window).closeHook;
    PwWindow* other = hook != nullptr ? hook(window) : nullptr;
    return other != nullptr ? other : window;
}

bool leadsHome(PwWindow* popup) {
    const PopupRecord& record = popup_GetRecord(popup);
    const ScreenId below =
        popup->parent->record ? screen_GetWindowScreenId(popup->parent) : SCREEN_NONE;
    const std::pair<uint16_t, uint16_t> pair(record.text, below);
    return record.returnsToDefault || std::ranges::count(finalTexts, record.text) != 0 ||
           std::ranges::count(finalTextsOver, pair) != 0;
}

// --- The timer

uint32_t popup_GetTimeoutMs(const PopupRecord& record) {
    const auto is = [&](std::initializer_list<uint32_t> screens) {
        return screen_IsOneOf(record.screenId, screens);
    };
    if (is({SCREEN_WELCOME})) {
        const bool hasText = record.lines[0][0] || record.lines[1][0] || record.lines[2][0];
        return hasText ? GLANCE_MS : 10;
    }
    if (is({SCREEN_VOLUME, SCREEN_LINE_STATES, SCREEN_LEFT})) return GLANCE_MS;
    if (is({SCREEN_UNIT_ALIAS, SCREEN_SERIAL_NUMBER, SCREEN_IP_ADDRESS, SCREEN_LOGGED_ITEM,
            SCREEN_STATUS_REQUESTED, SCREEN_LAST_STATUS, SCREEN_UNIT_HEARD, SCREEN_PERSONALITY,
            SCREEN_DIRECTORY_VERSION, SCREEN_UPDATE_RESULT, SCREEN_LEAVE_QUESTION})) {
        return POPUP_LONG_MS;
    }
    if (is({SCREEN_CALL_TAKEN, SCREEN_REGROUPING})) return 5000;
    if (is({SCREEN_POSITION_TEXTS})) return 12'000;
    if (is({SCREEN_CHANGE_MODE, SCREEN_KEEP_TIME_ZONE, SCREEN_REMOVE_GROUP, SCREEN_UPDATE_ACTIVATE,
            SCREEN_UPDATE_ROLL_BACK, SCREEN_UPDATE_READY})) {
        return widget_GetConfiguredTimeout();
    }
    if (is({SCREEN_STATUS_RECEIVED}))
        return notice_RepeatInterval(static_cast<uint32_t>(record.openArg));
    return record.timeoutMs != 0 ? record.timeoutMs : POPUP_STANDARD_MS;
}

void popup_TimerExpired() { ui_Signal(SIGNAL_POPUP_TIMER); }

void onTimer(PwWindow* popup) {
    if (self.timer == nullptr || popup_TimerRunning()) return;  // it was that of the popup before
    PopupRecord& record = popup_GetRecord(popup);
    uint8_t levels = record.mode == POPUP_TIMED;
    if (record.onEvent == nullptr) {
        levels = popup_OnTimer(popup);
    } else {
        const ScreenAnswer answer = record.onEvent(popup, POPUP_TIMER, &levels);
        if (!popup->destroyed &&
            (answer == ANSWER_REDRAW_AND_RESTART || answer == ANSWER_RESTART)) {
            if (answer == ANSWER_REDRAW_AND_RESTART) screen_Redraw(popup);
            return popup_StartTimer(popup);
        }
    }
    if (!popup->destroyed && !popup_TimerRunning()) screen_ApplyLevels(popup, levels);
}

// --- Events

bool ask(PwWindow* popup, PopupEvent event, uint8_t levels) {
    return popup_CallCallback(popup, event, levels) != ANSWER_PASS_ON;
}

bool askToScroll(PwWindow* popup, PopupEvent event) {
    const ScreenAnswer answer = popup_CallCallback(popup, event, 0);
    if (answer != ANSWER_NONE && answer != ANSWER_CLOSED && !popup->destroyed) {
        screen_Redraw(popup);
        if (screen_HasFocus(popup)) popup_StartTimer(popup);
    }
    return answer != ANSWER_PASS_ON;
}

bool onKey(PwWindow* popup, UiKey key) {
    const PopupRecord& record = popup_GetRecord(popup);
    const bool asks = record.onEvent != nullptr;
    if (record.locked) return true;
    if (record.answers && key == UI_KEY_RIGHT) {
        screen_Close(popup);
        return false;  // the home screen does it
    }
    if (key == UI_KEY_TALK) {
        if (!asks) return popup_OnTalkKey(popup);
        if (record.variantFlag) return ask(popup, POPUP_RIGHT_KEY, screen_LabelBIsSet(popup));
        const bool goesOn = popup_LeavesTalkKey();
        // The screen below calls, or is written on.
        uint8_t levels = goesOn || popup_UncoversText(popup) ? 1 : CLOSE_TO_DEFAULT;
        if (record.mode == POPUP_STAYS_WHILE_TALK) levels = 0;
        return popup_CallCallback(popup, POPUP_TALK_KEY, levels) != ANSWER_CLOSED || !goesOn;
    }
    if (key == UI_KEY_LEFT) {
        if (asks) return ask(popup, POPUP_LEFT_KEY, screen_LabelAIsSet(popup));
        popup_OnLeftKey(popup);
    } else if (key == UI_KEY_RIGHT) {
        if (asks) return ask(popup, POPUP_RIGHT_KEY, screen_LabelBIsSet(popup));
        popup_OnRightKey(popup);
    } else if (key == UI_KEY_UP || key == UI_KEY_DOWN) {
        if (popup_PassNavigationKey(popup)) return false;
        if (asks) return askToScroll(popup, key == UI_KEY_UP ? POPUP_UP_KEY : POPUP_DOWN_KEY);
        popup_OnScrollKey(popup, key == UI_KEY_UP);
    } else if ((key >= UI_KEY_F1 && key <= UI_KEY_ACCESSORY_B) || key == UI_KEY_HOOK) {
        return false;
    } else if (key_IsDigit(key) && (popup_CoversText(popup) || popup_CoversNumber(popup))) {
        return false;  // he writes on
    } else if (key_IsDigit(key) && popup_CoversHome(popup)) {
        screen_Close(popup);
        return false;  // he begins a number
    } else {
        uiEvt_PostEvent6();
    }
    return true;
}

bool onHeldKey(PwWindow* popup, UiKey key) {
    const bool scrolls = key == UI_KEY_UP || key == UI_KEY_DOWN;
    if (scrolls && popup_PassNavigationKey(popup)) return false;
    if (popup_GetRecord(popup).onEvent == nullptr) {
        popup_OnHeldKey(popup, key);
    } else if (scrolls) {
        askToScroll(popup, key == UI_KEY_UP ? POPUP_UP_HELD : POPUP_DOWN_HELD);
    }
    return true;
}

bool onScreenTimeout(PwWindow* popup) {
    const PopupRecord& record = popup_GetRecord(popup);
    if (record.onEvent == nullptr) return popup_OutlastsScreenTimeout(record.screenId);
    uint8_t levels = CLOSE_TO_DEFAULT;
    record.onEvent(popup, POPUP_SCREEN_TIMEOUT, &levels);
    return levels == 0;
}

bool onMessage(PwWindow* popup, const TaskMessageBody& message) {
    if (!screen_HasFocus(popup)) return popup_OnMessage(popup, message);
    if (message.id == SIGNAL_KEY_REPEAT) return onHeldKey(popup, key_GetLastKey());
    if (message.id == SIGNAL_SCREEN_TIMEOUT) return onScreenTimeout(popup);
    if (message.id == SIGNAL_POPUP_TIMER) {
        onTimer(popup);
    } else if (message.id == PopupRequest::ID) {
        onStackedRequest(popup, static_cast<const PopupRequest&>(message));
    } else {
        return popup_OnMessage(popup, message);
    }
    return true;
}

void onFocus(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    if (record.refreshPending) screen_PostResult(record.screenId, 1);
    popup_ShowBars(popup);
    popup_StartTimer(popup);
    if (record.onEvent == nullptr) return popup_OnFocus(popup);
    uint8_t levels = 0;
    record.onEvent(popup, POPUP_FOCUS, &levels);
    if (levels == CLOSE_TO_DEFAULT) return screen_ScheduleRefresh();
    if (levels == 1) return screen_PostResult(record.screenId, 1);
    if (levels != 0) sysErr_FatalStop(levels);
}

void onDestroy(PwWindow* popup) {
    const PopupRecord& record = popup_GetRecord(popup);
    if (popup_TakeSuppression()) uiEvt_PostLatched(EVENT_STOP, EVENT_CALL_FAILED);
    if (record.onEvent != nullptr) {
        popup_CallCallback(popup, POPUP_DESTROYED, record.returnsToDefault ? CLOSE_TO_DEFAULT : 0);
    } else {
        if (record.returnsToDefault && record.screenId != SCREEN_POPUP) screen_ScheduleRefresh();
        popup_OnDestroy(popup);
        if (self.deferred != TEXT_NONE) popup_ShowText(std::exchange(self.deferred, TEXT_NONE));
    }
    if (record.screenId == SCREEN_STATUS_RECEIVED) notice_StopRepeat();
    screen_DestroyWindow(popup);
}

void takeColours(ScreenDescriptor& descriptor) {
    descriptor.colourA = disp_GetColour(COLOUR_POPUP_BACKGROUND);
    descriptor.colourB = disp_GetColour(COLOUR_POPUP_TEXT);
}

bool popup_HandleEvent(const PwEvent& event) {
    PwWindow* popup = event.window;
    PopupRecord& record = popup_GetRecord(popup);
    if (record.callback != nullptr && record.callback(event)) return true;
    if (popup->destroyed && event.kind != PW_EVENT_DESTROY && event.kind != PW_EVENT_FOCUS_OUT) {
        return false;
    }
    switch (event.kind) {
        case PW_EVENT_KEY:
            return onKey(popup, widget_Mask25(event.value));
        case PW_EVENT_KEY_RELEASE:
            return false;
        case PW_EVENT_MESSAGE:
            return onMessage(popup, *event.message);
        case PW_EVENT_REFRESH:
            if (screen_IsReturn(event) &&
                !screen_IsOneOf(record.screenId, {SCREEN_FAULT, SCREEN_RESTRICTED, SCREEN_DISABLED,
                                                  SCREEN_RESTARTING})) {
                Pw_WindowDestroy(popup);
            }
            break;
        case PW_EVENT_FOCUS_IN:
            onFocus(popup);
            break;
        case PW_EVENT_FOCUS_OUT:
            popup_StopTimer();
            break;
        case PW_EVENT_DESTROY:
            onDestroy(popup);
            break;
        case PW_EVENT_COLOURS:
            takeColours(record);
            record.styleColour = popup_StyleColour(record.style);
            break;
    }
    return true;
}

bool isPopup(const PwWindow* window) { return screen_GetWindowKind(window) == SCREEN_KIND_POPUP; }

// Who turns the volume knob as it rings, or is told of something, can still answer.
void offerToAnswer(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    if (!uiState_HoldIs5() || record.mode != POPUP_TIMED || screen_LabelBIsSet(popup)) return;
    if (screen_GetWindowKind(popup->parent) != SCREEN_KIND_HOME) return;
    record.answers = true;
    screen_SetLabelB(popup, LABEL_ANSWER);
}

}  // namespace

void popup_PostRequest(ScreenId screen, const PopupContent& content) {
    if (!passesEngine(screen, content.text)) return;
    osMsg_Send(TASK_ID_UIMMI_ENGINE, PopupRequest{.screen = screen, .content = content});
}

void popup_ShowText(UiText text) { popup_ShowTextFor(text, POPUP_STANDARD_MS); }

void popup_ShowTextToDefault(UiText text) {
    PopupContent content = contentOf(text, POPUP_STANDARD_MS);
    content.returnsToDefault = true;
    popup_PostRequest(SCREEN_POPUP, content);
}

void popup_ShowTextFor(UiText text, uint32_t ms) {
    popup_PostRequest(SCREEN_POPUP, contentOf(text, ms));
}

void popup_Show(ScreenId screen, UiText text, const char* first, const char* second,
                const char* third) {
    popup_PostRequest(screen, contentOf(text, POPUP_STANDARD_MS, {first, second, third}));
}

void popup_RequestWithBuilder(UiText text, PopupCallback builder) {
    PopupContent content = contentOf(text, 0);
    content.builder = builder;
    popup_PostRequest(SCREEN_BUILT_POPUP, content);
}

void popup_RequestFormattedWithBuilder(UiText text, const char* first, const char* second,
                                       PopupCallback builder) {
    PopupContent content = contentOf(text, 0, {first, second});
    content.isFormat = true;
    content.builder = builder;
    popup_PostRequest(SCREEN_BUILT_POPUP, content);
}

void popup_OnRequest(const PopupRequest& request, PwWindow* window) {
    popup_HandleRequest(request, window, false);
}

void popup_HandleRequest(const PopupRequest& request, PwWindow* window, bool replaces) {
    const PwEventScope scope;
    if (request.screen == SCREEN_WARNING && screen_GetWindowScreenId(window) == SCREEN_WARNING) {
        replaces = true;
    }
    bool isLast = false;  // what is below it is over
    if (replaces && !window->destroyed) {
        isLast = screen_GetWindowScreenId(window) == SCREEN_POPUP && leadsHome(window);
        PwWindow* closing = windowToClose(window);
        screen_Close(closing);
        window = closing->parent;
    } else if (!screen_HasFocus(window)) {
        window = screen_GetTopWindow();  // the screen there has let the request pass
    }
    const uint32_t unit = key_GetLastKeyUnit();
    if (request.content.builder != nullptr) {
        PwWindow* popup = popup_CreateWindow(window, request.screen, 0, unit);
        popup_GetRecord(popup).content = request.content;
        popup_SetCallback(popup, request.content.builder);
    } else {
        const PopupContent* data = popup_IsStandard(request.screen) ? &request.content : nullptr;
        popup_OpenAndFocus(window, request.screen, reinterpret_cast<uintptr_t>(data), unit);
    }
    PwWindow* opened = screen_GetTopWindow();
    if (isLast && isPopup(opened)) popup_GetRecord(opened).returnsToDefault = true;
    mmi_RestartIdleTimer();
}

bool popup_IsTextAllowed(UiText text) {
    return std::ranges::count(switchingTexts, text) == 0 || uiState_NoticeOverride() ||
           !screen_GetStartupHold();
}

PwWindow* popup_CreateWindow(PwWindow* parent, ScreenId screen, uintptr_t data, uint32_t unit) {
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, data, unit);
    screen_FillDescriptor(descriptor, screen);
    descriptor.kind = SCREEN_KIND_POPUP;
    descriptor.titleBar = descriptor.statusBar = false;
    // These ask for any key, which does nothing else then.
    descriptor.takesFunctionKeys =
        screen_IsOneOf(screen, {SCREEN_PROGRESS, SCREEN_LONE_WORKER, SCREEN_POWER_DOWN_WARNING});
    // The radio asks these by itself, perhaps of somebody who is pressing keys in a menu.
    descriptor.hasNews = screen_IsOneOf(screen, {SCREEN_NOTIFICATION, SCREEN_UPDATE_READY});
    takeColours(descriptor);
    if (parent == nullptr) parent = screen_GetTopWindow();
    PwWindow* popup = screen_CreateWindowLike(parent, descriptor, sizeof(PopupRecord));
    PopupRecord& record = popup_GetRecord(popup);
    record.font = static_cast<Font>(disp_ProfileMetric(METRIC_POPUP_FONT));
    record.upMark = record.downMark = record.entryFlag;
    record.styleColour = popup_StyleColour(record.style);
    record.pendingStyle = POPUP_NO_STYLE;
    screen_SetCallbacks(popup, popup_Paint, popup_HandleEvent);
    return popup;
}

PwWindow* popup_Open(PwWindow* parent, ScreenId screen, uintptr_t data, uint32_t unit) {
    const PwEventScope scope;
    PwWindow* popup = popup_CreateWindow(parent, screen, data, unit);
    popup_FillByScreen(popup);
    return popup_Realise(popup) ? popup : nullptr;
}

PwWindow* popup_OpenAndFocus(PwWindow* parent, ScreenId screen, uintptr_t data, uint32_t unit) {
    PwWindow* popup = popup_Open(parent, screen, data, unit);
    if (popup != nullptr) screen_MapAndFocus(popup);
    return popup;
}

PopupRecord& popup_GetRecord(PwWindow* popup) {
    if (popup->record == nullptr) {
        sysErr_Record(5961);
    } else if (!isPopup(popup)) {
        sysErr_Record(5962, screen_GetWindowKind(popup));
    } else {
        return screen_GetPrivate<PopupRecord>(popup);
    }
    sysErr_FatalStop();  // no other record is large enough to be written as this one
}

void popup_SetCallback(PwWindow* popup, PopupCallback callback) {
    if (!isPopup(popup)) {
        sysErr_Record(611, screen_GetWindowKind(popup));
        return;
    }
    const PwEventScope scope;
    popup_SetCallbackQuiet(popup, callback);
    uint8_t unread = 0;
    if (callback != nullptr) callback(popup, POPUP_BUILT, &unread);
    if (popup_Realise(popup)) screen_MapAndFocus(popup);
}

void popup_SetCallbackQuiet(PwWindow* popup, PopupCallback callback) {
    if (isPopup(popup)) popup_GetRecord(popup).onEvent = callback;
}

bool popup_Realise(PwWindow* popup) {
    if (!isPopup(popup)) {
        sysErr_Record(527, screen_GetWindowKind(popup));
        return false;
    }
    if (popup->destroyed) return false;
    PopupRecord& record = popup_GetRecord(popup);
    const bool allowed = disp_PopupsAllowed() && popup_IsTextAllowed(record.text);
    if (!allowed && !record.returnsToDefault && record.onEvent == nullptr) {
        Pw_WindowDestroy(popup);
        return false;
    }
    offerToAnswer(popup);
    record.softKeyBar = record.entryFlag || screen_LabelAIsSet(popup) || screen_LabelBIsSet(popup);
    const int above = record.statusBar ? widget_StatusBarHeight() : 0;
    const int below = record.softKeyBar ? widget_SoftKeyBarHeight() : 0;
    const PwRect& whole = popup->rect;
    const PwRect rest =
        Pw_Rect(whole.x, whole.y + above, whole.width, whole.height - above - below);
    if (record.body != nullptr) Pw_WindowDestroy(record.body);
    record.body =
        record.usesListBody ? widget_CreateListBody(popup, rest) : popup_CreateBody(popup, rest);
    popup_StartTimer(popup);
    screen_MapPair(popup, record.body);
    return true;
}

void popup_SetStyle(PwWindow* popup, PopupStyle style) {
    if (style == POPUP_NO_STYLE) sysErr_FatalStop(style);
    PopupRecord& record = popup_GetRecord(popup);
    record.style = style;
    record.styleColour = popup_StyleColour(style);
    record.titleBar = style == POPUP_TITLED || style == POPUP_BANNER;
}

void popup_SetPendingStyle(PwWindow* popup, PopupStyle style) {
    if (style == POPUP_NO_STYLE) sysErr_FatalStop(style);
    popup_GetRecord(popup).pendingStyle = style;
}

void popup_SetMode(PwWindow* popup, PopupMode mode) {
    PopupRecord& record = popup_GetRecord(popup);
    record.mode = mode;
    record.timeoutMs = 0;
    popup_SetStyle(popup, POPUP_PLAIN);
}

void popup_SetTimeout(PwWindow* popup, PopupStyle style, uint32_t ms) {
    PopupRecord& record = popup_GetRecord(popup);
    record.mode = POPUP_TIMED;
    record.timeoutMs = ms;
    popup_SetStyle(popup, style);
}

void popup_SetTimeoutValue(PwWindow* popup, uint32_t ms) {
    PopupRecord& record = popup_GetRecord(popup);
    record.timeoutMs = ms;
    if (popup == screen_GetTopWindow() && popup_TimerRunning()) popup_StartTimer(popup);
}

void popup_SetFont(PwWindow* popup, Font font) { popup_GetRecord(popup).font = font; }
void popup_SetReturnOnSignal(PwWindow* popup) { popup_GetRecord(popup).returnOnSignal = true; }
void popup_SetCommandOnSignal(PwWindow* popup) { popup_GetRecord(popup).commandOnSignal = true; }

void popup_SetTitleFromMenu(PwWindow* popup) {
    PopupRecord& record = popup_GetRecord(popup);
    screen_GetMenuLabel(record.screenId, record.heading, sizeof record.heading);
}

bool popup_SetText(PwWindow* popup, const char* text) {
    return popup_SetTextEx(popup, POPUP_LEFT, text);
}

bool popup_SetTextEx(PwWindow* popup, PopupAlignment alignment, const char* text) {
    PopupRecord& record = popup_GetRecord(popup);
    record.alignment = alignment;
    const auto wrap = [&] {
        popup_ClearLines(popup);
        const Font small = static_cast<Font>(disp_ProfileMetric(METRIC_POPUP_SMALL_FONT));
        const WrappedText wrapped = text_WrapLines(text, record.font, small, popup_Layout(popup),
                                                   {record.lines, popup_VisibleLines(popup)});
        record.font = wrapped.font;
        return wrapped.complete;
    };
    if (wrap()) return true;
    if (record.pendingStyle == POPUP_NO_STYLE) return false;
    popup_SetStyle(popup, record.pendingStyle);
    return wrap();
}

bool popup_SetTextById(PwWindow* popup, UiText text, PopupStyle style) {
    return popup_SetTextByIdEx(popup, text, style, POPUP_NO_STYLE);
}

bool popup_SetTextByIdEx(PwWindow* popup, UiText text, PopupStyle style, PopupStyle pending) {
    return popup_SetTextByIdAppend(popup, text, nullptr, nullptr, style, pending);
}

bool popup_SetTextAppend(PwWindow* popup, const char* text, const char* second, PopupStyle style) {
    return popup_SetTextByIdAppend(popup, TEXT_NONE, text, second, style);
}

bool popup_SetTextByIdAppend(PwWindow* popup, UiText text, const char* first, const char* second,
                             PopupStyle style, PopupStyle pending) {
    char all[POPUP_TEXT_SIZE] = "";
    if (text != TEXT_NONE) uiSvc_GetText(text, all, sizeof all);
    popup_AppendLine(all, sizeof all, first);
    popup_AppendLine(all, sizeof all, second);
    popup_SetStyle(popup, style);
    if (pending != POPUP_NO_STYLE) popup_SetPendingStyle(popup, pending);
    return popup_SetText(popup, all);
}

bool popup_SetTextFormat(PwWindow* popup, UiText format,
                         std::initializer_list<TextArgument> values) {
    return popup_SetTextFormatEx(popup, format, values, POPUP_NO_STYLE, POPUP_NO_STYLE);
}

bool popup_SetTextFormatEx(PwWindow* popup, UiText format,
                           std::initializer_list<TextArgument> values, PopupStyle style,
                           PopupStyle pending) {
    if (style != POPUP_NO_STYLE) popup_SetStyle(popup, style);
    if (pending != POPUP_NO_STYLE) popup_SetPendingStyle(popup, pending);
    char text[POPUP_TEXT_SIZE];
    return popup_SetText(popup, uiText_Format(text, sizeof text, Wording(format), values));
}

void popup_AppendLine(char* text, size_t size, const char* line) {
    if (line == nullptr || *line == 0) return;
    if (*text != 0) baseLib_StrlcatUtf8(text, "\n", size);
    baseLib_StrlcatUtf8(text, line, size);
}

void popup_ClearLines(PwWindow* popup) {
    for (char* line : popup_GetRecord(popup).lines) *line = 0;
}

void popup_SetLine(PwWindow* popup, size_t index, const char* text) {
    if (index >= POPUP_LINES) sysErr_FatalStop(index, POPUP_LINES);
    baseLib_StrlcpyUtf8(popup_GetRecord(popup).lines[index], text, POPUP_LINE_SIZE);
}

void popup_StartTimer(PwWindow* popup) {
    const PopupRecord& record = popup_GetRecord(popup);
    if (record.mode != POPUP_TIMED && record.mode != POPUP_PERIODIC) return;
    const uint32_t ms = popup_GetTimeoutMs(record);
    if (ms == 0) return;
    if (self.timer == nullptr) self.timer = osTimer_CreateFunction(popup_TimerExpired);
    osTimer_Start(self.timer, ms);
}

void popup_EnsureTimer(PwWindow* popup) {
    if (self.timer == nullptr) popup_StartTimer(popup);
}

void popup_StopTimer() {
    if (self.timer != nullptr) osTimer_Delete(&self.timer);
}

bool popup_TimerRunning() { return self.timer != nullptr && osTimer_IsRunning(self.timer); }

ScreenAnswer popup_CallCallback(PwWindow* popup, PopupEvent event, uint8_t levels) {
    const PopupCallback callback = popup_GetRecord(popup).onEvent;
    if (callback == nullptr) {
        sysErr_Record(5991, event);
        return ANSWER_PASS_ON;
    }
    const PwEventScope scope;
    const ScreenAnswer answer = callback(popup, event, &levels);
    if (answer == ANSWER_USED || answer == ANSWER_REFUSED) uiEvt_AnswerKey(answer == ANSWER_USED);
    if (popup->destroyed && levels != CLOSE_TO_DEFAULT) return answer;
    const bool closed = screen_ApplyLevels(popup, levels);
    return closed && answer != ANSWER_PASS_ON ? ANSWER_CLOSED : answer;
}

void popup_CloseStandard(PwWindow* popup) {
    const PopupRecord& record = popup_GetRecord(popup);
    if (record.closeHook != nullptr) return popup_CloseByHook(popup);
    if (leadsHome(popup)) return screen_ScheduleRefresh();
    if (record.text != TEXT_THAT_STAYS) screen_Close(popup);
}

void popup_CloseByHook(PwWindow* popup) {
    const PwEventScope scope;
    PwWindow* closing = windowToClose(popup);
    if (!closing->destroyed) screen_Close(closing);
}

void popup_Dismiss(PwWindow* popup) {
    if (popup == nullptr || popup->destroyed || !isPopup(popup)) return;
    if (popup == screen_GetTopWindow()) return screen_Close(popup);
    popup_GetRecord(popup).refreshPending = true;
}
