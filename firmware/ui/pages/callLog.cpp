// The call log on the screen (callLog_): one item at a time, with its sender, its time and its
// text.
#include <algorithm>

#include "hal/board/rtc.h"
#include "hal/board/sysTime.h"
#include "pers/interface/callLogMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/records/inbox.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/home/homeUnread.h"
#include "ui/pages/page.h"
#include "ui/pages/pageText.h"
#include "ui/popups/popup.h"
#include "ui/popups/textWrap.h"
#include "ui/screens/menu.h"
#include "ui/screens/screenBuilders.h"
#include "ui/screens/widgets.h"

namespace {

constexpr size_t MOST_LINES = 14;
constexpr uint8_t DELETED_HERE = 2;  // the tag of a request that comes back; calls have 0 and 1
enum Option : uint32_t { CALL_BACK, DELETE, DELETE_ALL };

struct LogScreen : ScreenDescriptor {
    char lines[MOST_LINES][POPUP_LINE_SIZE];
    int count;
    int first;  // that is shown
};

constinit struct {
    bool hasChanged;  // since the options were offered
} self{};

const char* contentOf(const CallLogSnapshot& log, char (&buffer)[UI_TEXT_SIZE]) {
    if (log.itemKind == CALL_LOG_TEXT) return log.text;
    if (log.itemKind != CALL_LOG_CALL && log.itemKind != CALL_LOG_ALERT) {
        if (log.label.text[0] != '\0') return log.label.text;
        return uiText_Format(buffer, sizeof buffer, Wording(TEXT_LOGGED_STATUS),
                             {unsigned{log.reference}});
    }
    UiText text = log.itemKind == CALL_LOG_ALERT ? TEXT_LOGGED_ALERT : TEXT_MISSED_CALL;
    if (log.flags & CALL_LOG_URGENT) text = TEXT_LOGGED_EMERGENCY;
    return uiSvc_GetText(text, buffer, sizeof buffer);
}

// Without its date what has come yesterday would seem to be today's.
void writeTime(const CallLogSnapshot& log, char (&line)[POPUP_LINE_SIZE]) {
    const tm came = uiState_LocalTime(log.date, log.time);
    const tm now = uiSvc_ApplyTimeZoneOffset(rtc_CalendarOf(sysTime_Get()));
    char date[8] = "";
    if (came.tm_yday != now.tm_yday || came.tm_year != now.tm_year) {
        uiText_Format(date, sizeof date, "%02d.%02d. ", {came.tm_mday, came.tm_mon + 1});
    }
    uiText_Format(line, sizeof line, "\x12%s%02d:%02d", {date, came.tm_hour, came.tm_min});
}

void read(PwWindow* window) {
    auto& screen = screen_GetPrivate<LogScreen>(window);
    const CallLogSnapshot& log = uiState_CallLog();
    uiState_WriteSender(log, screen.title);
    std::ranges::replace(screen.title, '\n', ' ');  // before his team, or his number

    char buffer[UI_TEXT_SIZE];
    const int width = window->rect.width - 3 * disp_Profile().margin;
    size_t count = text_WrapLines(contentOf(log, buffer), FONT_TEXT, FONT_TEXT, width,
                                  std::span(screen.lines, MOST_LINES - 1))
                       .lines;
    if (log.clockWasSet) writeTime(log, screen.lines[count++]);
    screen.count = static_cast<int>(count);
    screen.first = 0;
    screen_Redraw(window);
}

bool hasMoreBelow(const LogScreen& screen) {
    return screen.first + pageText_VisibleLines() < screen.count;
}

void paint(PwGc& gc) {
    const auto& screen = screen_GetPrivate<LogScreen>(gc.window);
    const CallLogSnapshot& log = uiState_CallLog();
    screen_FillBackground(gc, disp_GetColour(COLOUR_MENU_BACKGROUND));
    const int step = disp_GetFontHeight(FONT_TEXT) + disp_Profile().rowGap;
    for (int i = 0; i < pageText_VisibleLines() && screen.first + i < screen.count; i++) {
        widget_DrawListLine(gc, widget_RowArea(gc.window).y + i * step,
                            screen.lines[screen.first + i], false);
    }
    char place[8];
    widget_SetTitleBar(screen.title);
    widget_SetTitleMarkText(
        uiText_Format(place, sizeof place, "%u/%u", {log.index + 1u, unsigned{log.count}}));
    widget_SetSoftKeyBar(screen.labelA, screen.labelB, log.count > 1 || screen.first > 0,
                         log.count > 1 || hasMoreBelow(screen));
}

MenuResult onOption(PwWindow*, uint32_t option) {
    if (option == CALL_BACK) {
        uiState_OpenCallList();
        screen_ScheduleRefresh();
    } else {
        pers_Post(
            CallLogDelete{.what = option == DELETE ? CALL_LOG_DELETE_CURRENT : CALL_LOG_DELETE_ALL,
                          .edition = uiState_CallLog().edition,
                          .tag = DELETED_HERE});
    }
    return MENU_CLOSES;
}

void closeOldOptions() {
    if (self.hasChanged) screen_PostResult(SCREEN_CALL_LOG_OPTIONS, 1);
}

// What the log shows as its user presses a key is read, but for a call for help: that stays news
// until he clears it, and so does what has come behind it.
void noteRead() {
    if (uiState_CallLog().flags & CALL_LOG_URGENT) return;
    uiState_SetUnread(false);
    recQueue_PostSeen(uiState_CallLog().edition);
}

// They are for the item that the user has seen. Once another one takes its place, they close.
void noteChange() {
    self.hasChanged = true;
    if (screen_GetTopScreenId() == SCREEN_CALL_LOG_OPTIONS) screen_Close(screen_GetTopWindow());
}

void offerOptions() {
    self.hasChanged = false;
    MenuParams menu;
    menu_InitMenuDescriptor(menu, SCREEN_CALL_LOG_OPTIONS, TITLE_OPTIONS, onOption);
    menu_SetSecondCallback(menu, closeOldOptions);
    if (uiState_CallListReady()) menu_AddEntry(menu, CALL_BACK, TEXT_ITEM_CALL_BACK);
    menu_AddEntry(menu, DELETE, TEXT_ITEM_DELETE);
    if (uiState_CallLog().count > 1) menu_AddEntry(menu, DELETE_ALL, TEXT_ITEM_DELETE_ALL);
    menu_SetMenuEntry(menu);
}

// A long text is scrolled to its end before the next item comes.
bool scroll(PwWindow* window, bool down) {
    auto& screen = screen_GetPrivate<LogScreen>(window);
    if (down ? hasMoreBelow(screen) : screen.first > 0) {
        screen.first += down ? 1 : -1;
        screen_Redraw(window);
        return true;
    }
    if (uiState_CallLog().count <= 1) return false;
    pers_Post(SelectionStep{.wraps = uiCfg_ListsWrap(), .forward = down});
    return true;
}

void onKey(PwWindow* window, UiKey key) {
    // Whoever talks may not have looked at what has just come.
    if (key == UI_KEY_TALK) return screen_ScheduleRefresh();
    noteRead();
    if (key == UI_KEY_UP || key == UI_KEY_DOWN)
        return uiEvt_AnswerKey(scroll(window, key == UI_KEY_DOWN));
    uiEvt_AnswerKey(key == UI_KEY_LEFT || key == UI_KEY_RIGHT);
    if (key == UI_KEY_LEFT) {
        uiState_CloseCallList();
        screen_Close(window);
    }
    if (key == UI_KEY_RIGHT) offerOptions();
}

// Whoever calls again takes his missed call out of the log. That must neither hide his new one nor
// close what tells of it over this screen, and may be in the log itself a moment later.
void closeIfEmpty(PwWindow* window) {
    const CallLogSnapshot& log = uiState_CallLog();
    if (log.count != 0 || !screen_HasFocus(window)) return;
    screen_Close(window);
    if (log.tag == DELETED_HERE) popup_ShowText(TEXT_LOG_EMPTY);
}

bool onMessage(const PwEvent& event) {
    if (const auto* request = page_MessageOf<PopupRequest>(event)) {
        popup_OnRequest(*request, event.window);
        return true;
    }
    if (const auto* result = page_MessageOf<ScreenResult>(event)) {
        if (result->screen == SCREEN_CALL_LOG) closeIfEmpty(event.window);
        return result->screen == SCREEN_CALL_LOG;
    }
    if (!page_MessageOf<CallLogSnapshot>(event)) return false;
    if (uiState_CallLog().state == CALL_LOG_NO_ROOM) return false;  // nothing has changed
    noteChange();
    if (uiState_CallLog().count != 0) {
        screen_MarkNews(event.window);
        read(event.window);
    } else {
        screen_PostResult(SCREEN_CALL_LOG, 1);
    }
    return false;
}

bool onEvent(const PwEvent& event) {
    if (event.kind == PW_EVENT_MESSAGE) return onMessage(event);
    if (event.kind == PW_EVENT_KEY) onKey(event.window, widget_Mask25(event.value));
    if (screen_IsReturn(event)) Pw_WindowDestroy(event.window);
    if (event.kind == PW_EVENT_DESTROY) screen_DestroyWindow(event.window);
    if (event.kind == PW_EVENT_FOCUS_IN) {
        statusBanner_ShowAlternate();
        widget_ShowSoftKeyBar();
        screen_Redraw(event.window);
        if (uiState_CallLog().count == 0) screen_PostResult(SCREEN_CALL_LOG, 1);
    }
    return true;
}

PwWindow* open(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    if (uiState_CallLog().count == 0) {
        popup_ShowText(TEXT_LOG_EMPTY);
        return nullptr;
    }
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, 0, unit);
    descriptor.screenId = screen;
    descriptor.kind = SCREEN_KIND_LIST;
    descriptor.titleBar = descriptor.softKeyBar = true;
    uiSvc_SetLabelText(LABEL_BACK, descriptor.labelA);
    uiSvc_SetLabelText(LABEL_OPTIONS, descriptor.labelB);
    PwWindow* window = screen_CreateWindowLike(parent, descriptor, sizeof(LogScreen));
    screen_SetCallbacks(window, paint, onEvent);
    noteRead();
    ui_Signal(SIGNAL_REFRESH_HOME);
    read(window);
    return window;
}

}  // namespace

void callLog_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {{SCREEN_CALL_LOG, open}};
    menu_InstallHandlers(rows);
}
