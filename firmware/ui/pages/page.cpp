#include "ui/pages/page.h"

#include <algorithm>
#include <utility>

#include "pers/interface/channelMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/scanMessages.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiState.h"
#include "ui/entry/digitEntry.h"
#include "ui/pages/pageText.h"
#include "ui/popups/popup.h"
#include "ui/screens/widgets.h"

namespace {

constexpr uint32_t LIST_ANSWER_MS = 3000;

constinit struct {
    PwWindow* asked;  // gets the message in hand
    bool taken;
} self{};

// Its tone is posted, and the levels that it asks for close.
ScreenAnswer page_CallCallback(PwWindow* window, PageRequest request) {
    const PageCallback callback = page_Get(window).onRequest;
    uint8_t levels = 0;
    const ScreenAnswer answer = callback ? callback(window, request, &levels) : ANSWER_NONE;
    if (answer == ANSWER_USED || answer == ANSWER_REFUSED) uiEvt_AnswerKey(answer == ANSWER_USED);
    if (!window->destroyed) screen_ApplyLevels(window, levels);
    return answer;
}

void page_StopTimeout(PwWindow* window) {
    const ScreenPage& page = page_Get(window);
    if (page.timer && page.hasRows) osTimer_Stop(page.timer);
}

void startTimer(ScreenPage& page, uint32_t ms) {
    if (!page.timer)
        page.timer = osTimer_CreateEventForTask(SIGNAL_PAGE_TIMEOUT, TASK_ID_UIMMI_ENGINE);
    osTimer_Start(page.timer, ms);
}

// --- Keys

void page_OpenEscapeScreen(PwWindow* window, uint32_t keyValue, bool resumed) {
    ScreenPage& page = page_Get(window);
    if (!resumed && page.escapePending) return uiEvt_PostEvent6();
    page.pendingKey = keyValue;
    if (page_CallCallback(window, PAGE_ESCAPE) != ANSWER_NONE) return;
    const bool isSign = widget_Mask25(keyValue) > UI_KEY_9;
    if (page.escapeScreen == SCREEN_NONE || (page.escapeScreen == SCREEN_CHANNEL_NUMBER && isSign))
        return;
    if (!resumed) {
        page_StopTimeout(window);
        digitEntry_SetDigitReleased(false);
        const bool isElsewhere = page.position != 0;  // else it would only leave its channel
        page.escapePending = page.holdEscape && isElsewhere && !page.timeoutSelect && page.hasRows;
        if (page.escapePending) return listQuery_SelectCurrent(page.query);
    }
    page.escapePending = false;
    if (page.escapeScreen == SCREEN_CALL_BY_DIGIT && uiMode_RequestPending())
        return uiEvt_PostEvent6();
    screen_EscapeToScreen(window, keyValue);
}

void move(PwWindow* window, UiKey key) {
    const ListDirection direction = key == UI_KEY_DOWN ? DIRECTION_DOWN : DIRECTION_UP;
    listQuery_Read(page_Get(window).query, 1, direction, 1, LIST_ROWS_FROM_CURSOR, true);
}

void onKey(PwWindow* window, uint32_t value) {
    ScreenPage& page = page_Get(window);
    const UiKey key = widget_Mask25(value);
    page.leftIsDown = key == UI_KEY_LEFT;
    if (page_SearchKey(window, key)) return;
    if (key_IsDigit(key)) {
        if (uiState_IsTrunked()) return uiEvt_PostEvent6();
        return page_OpenEscapeScreen(window, value, false);
    }
    page_StopTimeout(window);
    if (key == UI_KEY_LEFT && screen_LabelAIsSet(window)) {
        if (page_CallCallback(window, PAGE_LEFT_KEY) != ANSWER_NONE) return;
        uiEvt_PostEvent5();
        screen_Close(window);
    } else if (key == UI_KEY_TALK) {  // the user wants to talk, unless the page knows better
        const bool taken = page.hasRows && page_CallCallback(window, PAGE_TALK_KEY) != ANSWER_NONE;
        if (taken) return;
        screen_ScheduleRefresh();
        if (uiState_IsTrunked() && uiMode_Is0()) {  // there it is the home screen that calls
            screen_FlushPendingRefresh();
            Pw_SendKey(window->root, PW_EVENT_KEY, value);
        }
    } else if (key == UI_KEY_RIGHT && page.hasRows && screen_LabelBIsSet(window)) {
        // The key's own tone sounds even after the tone of a refusal.
        if (page_CallCallback(window, PAGE_RIGHT_KEY) != ANSWER_USED) uiEvt_PostEvent5();
    } else if ((key == UI_KEY_UP || key == UI_KEY_DOWN) && page.hasRows) {
        page_CallCallback(window, key == UI_KEY_UP ? PAGE_UP_KEY : PAGE_DOWN_KEY);
        move(window, key);
    } else {
        uiEvt_PostEvent6();
        page_RestartTimeout(window);
    }
}

// --- Messages

ScreenPage& asked() { return page_Get(self.asked); }

void onChannelAnswer(const ChannelStatusAnswer& answer) {
    self.taken = screen_ConfirmMode(self.asked, answer);
    if (!self.taken) return;
    if (page_Ask(self.asked, PAGE_MODE_CONFIRMED) != ANSWER_SPECIAL) {
        if (asked().query.state == QUERY_IDLE) page_OpenList(self.asked, asked().query.listType);
        return;
    }
    uiEvt_PostEvent195();
    popup_ShowText(TEXT_NOT_ON_THIS_CHANNEL);
    page_Close(self.asked);
}

void onCallOver() {
    self.taken = false;  // the home screen waits for it too
    if (std::exchange(asked().busy, false)) page_CallCallback(self.asked, PAGE_RIGHT_KEY);
}

void endEscape(bool selected) {
    if (!asked().escapePending) return;
    if (selected) return page_OpenEscapeScreen(self.asked, asked().pendingKey, true);
    asked().escapePending = false;
    uiEvt_PostEvent6();
}

void onProgress(const CallProgress& progress) {
    if (progress.progress != CHANNEL_REQUEST_ENDED)
        endEscape(progress.progress == CHANNEL_REQUEST_SERVED);
    self.taken = false;
}

void onScanResult(const ScanResult& result) {
    if (result.started) endEscape(result.outcome == ScanOutcome{0});
    self.taken = false;
}

// The left key, held, leaves the page also while a search text stands.
void onKeyRepeat() {
    const UiKey key = key_GetLastKey();
    if (!screen_HasFocus(self.asked)) return;
    if (key == UI_KEY_UP || key == UI_KEY_DOWN) move(self.asked, key);
    if (key != UI_KEY_LEFT || !asked().leftIsDown) return;
    uiEvt_PostEvent5();
    screen_Close(self.asked);
}

// Only the search for teams may take a while. Any other list that isn't there yet can't be shown.
void onListPending(const ListPendingNotice& notice) {
    ScreenPage& page = asked();
    self.taken = uiState_MatchesNotice(notice) && page.query.state == QUERY_OPENING;
    if (!self.taken) return;
    page.listPending = page.query.listType == LIST_DIRECTORY_TEAMS;
    if (page.listPending) return;
    popup_Show(SCREEN_NOT_POSSIBLE, TEXT_NOT_POSSIBLE);
    page_Close(self.asked);
}

void onUnitNotice(const UnitNotice& notice) {
    if (notice.subject == UNIT_SHOWS_HOME) screen_ScheduleRefresh();
    self.taken = false;  // the home screen follows the others
}

void onScreenTimeout() {
    uiState_ClearPending();
    page_CallCallback(self.asked, PAGE_SCREEN_TIMEOUT);
    screen_ScheduleRefresh();
}

void onPageTimeout() {
    ScreenPage& page = asked();
    self.taken = page.timer && !osTimer_IsRunning(page.timer);
    if (!self.taken) return;
    if (!page.hasRows) {  // PERS hasn't answered
        if (page.query.state == QUERY_OPENING && page.listPending) return;
        page_Close(self.asked);
        return uiEvt_RejectWithText(TEXT_NOT_DURING_CALL);
    }
    if (page.timeoutMs == 0 || !screen_HasFocus(self.asked)) return;
    if (page_Ask(self.asked, PAGE_TIMEOUT) != ANSWER_QUIET) return page_RestartTimeout(self.asked);
    page.timedOut = page.timeoutSelect = true;
}

void onScreenResult(const ScreenResult& result) {
    self.taken = result.screen == asked().screenId;
    if (self.taken) page_Close(self.asked);
}

constexpr MsgRow messages[] = {
    on<UnitNotice::ID, onUnitNotice>,
    on<ChannelStatusAnswer::ID, onChannelAnswer>,
    on<RequestLockFree::ID, onCallOver>,
    on<ListOpenAnswer::ID,
       [](const ListOpenAnswer& answer) { self.taken = page_OnListOpened(self.asked, answer); }>,
    on<ListReadAnswer::ID,
       [](const ListReadAnswer& answer) { self.taken = page_OnRows(self.asked, answer); }>,
    on<ListChangedNotice::ID,
       [](const ListChangedNotice& notice) {
           self.taken = page_OnListChanged(self.asked, notice);
       }>,
    on<CallProgress::ID, onProgress>,
    on<ScanResult::ID, onScanResult>,
    on<ListPendingNotice::ID, onListPending>,
    on<SIGNAL_KEY_REPEAT, onKeyRepeat>,
    on<SIGNAL_SCREEN_TIMEOUT, onScreenTimeout>,
    on<SIGNAL_PAGE_TIMEOUT, onPageTimeout>,
    on<ScreenResult::ID, onScreenResult>,
    on<PopupRequest::ID, [](const PopupRequest& request) { popup_OnRequest(request, self.asked); }>,
    on<SIGNAL_CLOSE_PAGE,
       [] {
           uiEvt_PostEvent6();
           page_Close(self.asked);
       }>,
    on<SIGNAL_LEAVE_PAGE, screen_ScheduleRefresh>,
    on<SIGNAL_REDRAW_PAGE, [] { screen_Redraw(self.asked); }>,
};

bool onMessage(PwWindow* window, const TaskMessageBody& message) {
    self = {window, true};
    return osMsg_Dispatch<messages>(message) && self.taken;
}

// --- The window

void takeColours(ScreenDescriptor& page) {
    page.colourA = disp_GetColour(COLOUR_MENU_BACKGROUND);
    page.colourB = disp_GetColour(COLOUR_MENU_TEXT);
}

void onFocus(PwWindow* window) {
    const ScreenPage& page = page_Get(window);
    if (page.closeOnFocus) screen_PostResult(page.screenId, 1);
    statusBanner_ShowAlternate();
    widget_ShowSoftKeyBar();
    page_RestartTimeout(window);
    page_CallCallback(window, PAGE_FOCUS);
    screen_Redraw(window);
}

void onDestroy(PwWindow* window) {
    ScreenPage& page = page_Get(window);
    ui_DeleteTimer(&page.timer);
    listQuery_Close(page.query);
    page_Ask(window, PAGE_DESTROYED);
    if (page.dialOpen && uiDial_Busy(page.screenId)) uiDial_End();
    uiMode_ClearWait(window);
    screen_DestroyWindow(window);
}

bool page_HandleEvent(const PwEvent& event) {
    PwWindow* window = event.window;
    ScreenPage& page = page_Get(window);
    if (page.callback && page.callback(event)) return true;
    switch (event.kind) {
        case PW_EVENT_KEY:
            onKey(window, event.value);
            break;
        case PW_EVENT_KEY_RELEASE:
            page.leftIsDown = false;
            page_RestartTimeout(window);
            break;
        case PW_EVENT_MESSAGE:
            return onMessage(window, *event.message);
        case PW_EVENT_REFRESH:
            if (screen_IsReturn(event)) Pw_WindowDestroy(window);
            break;
        case PW_EVENT_FOCUS_IN:
            onFocus(window);
            break;
        case PW_EVENT_FOCUS_OUT:
            page_StopTimeout(window);
            break;
        case PW_EVENT_DESTROY:
            onDestroy(window);
            break;
        case PW_EVENT_COLOURS:
            takeColours(page);
            break;
    }
    return true;
}

void page_Paint(PwGc& gc) {
    const ScreenPage& page = page_Get(gc.window);
    page_Ask(gc.window, PAGE_PAINT);
    widget_SetTitleBar(page.title, page.titleMark);
    if (page.titleNote) widget_SetTitleMarkText(page.titleNote);
    screen_FillBackground(gc, page.colourA);
    pageText_Paint(gc, page);
    const uint8_t ends = page.rows[page.selRow].flags & (LIST_ROW_FIRST | LIST_ROW_LAST);
    const bool moves = page.hasRows && ends != (LIST_ROW_FIRST | LIST_ROW_LAST);
    widget_SetSoftKeyBar(page.query.searchLength != 0 ? page.searchLabel : page.labelA,
                         page.hasRows ? page.labelB : ScreenLabel{},
                         moves && (page.query.wrap || !(ends & LIST_ROW_FIRST)),
                         moves && (page.query.wrap || !(ends & LIST_ROW_LAST)));
}

}  // namespace

PwWindow* page_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, argument, unit);
    takeColours(descriptor);
    uiSvc_SetLabelText(LABEL_BACK, descriptor.labelA);
    uiSvc_SetLabelText(LABEL_SELECT, descriptor.labelB);
    screen_FillDescriptor(descriptor, screen);
    descriptor.kind = SCREEN_KIND_PAGE;
    descriptor.titleBar = descriptor.softKeyBar = true;
    if (!parent) parent = screen_GetTopWindow();
    PwWindow* window = screen_CreateWindowLike(parent, descriptor, sizeof(ScreenPage));
    ScreenPage& page = page_Get(window);
    page.emptyTextId = TEXT_NO_ENTRIES;
    page.beepOnEmpty = true;
    uiSvc_SetLabelText(LABEL_CLEAR, page.searchLabel);
    listQuery_Init(page.query);
    screen_SetCallbacks(window, page_Paint, page_HandleEvent);
    return window;
}

void page_Show(PwWindow* window, PageTitle mode, ShortText title, ListType list,
               PageCallback callback) {
    ScreenPage& page = page_Get(window);
    if (mode == PAGE_TITLE_OF_MENU) screen_SetTitleMenuLabel(window, page.screenId);
    if (mode == PAGE_TITLE_GIVEN || (page.title[0] == '\0' && title != TITLE_NONE))
        screen_SetTitleShort(window, title);
    page.onRequest = callback;
    page.query.listType = list;
    if (!screen_IsWaitingForMode(window) && list != LIST_NONE) page_OpenList(window, list);
    screen_MapPair(window, nullptr);
    screen_Focus(window);
}

void page_OpenList(PwWindow* window, ListType list) {
    ScreenPage& page = page_Get(window);
    page.query.listType = list;
    page.query.argument = static_cast<uint32_t>(page.openArg);
    page.query.searchFlag = listQuery_SearchAllowed(list);
    listQuery_SendOpen(page.query, page.callTarget);
    startTimer(page, LIST_ANSWER_MS);
}

void page_Reopen(PwWindow* window) {
    ScreenPage& page = page_Get(window);
    if (!page.hasRows) return;
    page.hasRows = false;
    // What is still to come of the former list isn't for this one.
    listQuery_SendClose(std::exchange(page.query.slot, LIST_NO_SLOT));
    page_OpenList(window, page.query.listType);
}

void page_Close(PwWindow* window) {
    if (window->destroyed || screen_GetWindowKind(window) != SCREEN_KIND_PAGE) return;
    if (screen_HasFocus(window)) return screen_Close(window);
    page_Get(window).closeOnFocus = true;
}

ScreenPage& page_Get(const PwWindow* window) {
    if (screen_GetWindowKind(window) != SCREEN_KIND_PAGE)
        sysErr_FatalStop(screen_GetWindowScreenId(window));
    return screen_GetPrivate<ScreenPage>(window);
}

const PageRow& page_SelectedRow(const PwWindow* window) {
    return page_Get(window).rows[page_Get(window).selRow];
}

bool page_Chooses(PageRequest request) {
    return request == PAGE_RIGHT_KEY || (request == PAGE_TALK_KEY && uiState_IsTrunked());
}

ScreenAnswer page_Ask(PwWindow* window, PageRequest request) {
    const PageCallback callback = page_Get(window).onRequest;
    uint8_t levels = 0;
    return callback ? callback(window, request, &levels) : ANSWER_NONE;
}

bool page_EnsureMode(PwWindow* window, PageSubject subject, uint32_t argument) {
    constexpr uint32_t OF_A_PAGE = 1;
    if (subject != PAGE_OF_STORED_CALLS && uiMode_Is4()) return true;
    if (!uiState_UiModeIs1()) {
        if (uiMode_Request(window, OF_A_PAGE, subject, argument)) return true;
        if (screen_AncestorWaits(window)) return true;
    }
    Pw_WindowDestroy(window);
    uiEvt_PostEvent6();
    popup_ShowTextToDefault(TEXT_NOT_DURING_CALL);
    return false;
}

void page_SetTimeout(PwWindow* window, uint32_t ms) {
    page_Get(window).timeoutMs = ms;
    page_Get(window).timedOut = false;
}

void page_RestartTimeout(PwWindow* window) {
    ScreenPage& page = page_Get(window);
    page.timeoutSelect = false;
    if (page.timeoutMs != 0 && page.hasRows) startTimer(page, page.timeoutMs);
}

void page_SendCommand(PwWindow* window, uint32_t command) {
    listQuery_SendCommand(page_Get(window).query, 0, command);
}

void page_CommandOrBusy(PwWindow* window, uint32_t command) {
    page_Get(window).busy = uiState_LeaveTalkMode();
    if (!page_Get(window).busy) page_SendCommand(window, command);
}
