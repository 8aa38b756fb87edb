#include "ui/popups/outcomes.h"

#include <algorithm>

#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/popups/dialogs.h"
#include "ui/popups/popupLayout.h"
#include "ui/screens/menu.h"
#include "ui/screens/menuActions.h"
#include "ui/window/draw.h"
#include "ui/window/icons.h"

namespace {

constexpr uint32_t REPEAT_MS = 10'000;
constexpr uint16_t REPEAT_SETTING = 1;  // shown once; 0: until it is read
constexpr uint32_t PROGRESS_FULL = 1000;

constexpr uint32_t BEARERS_IN_MENU = 4;
constexpr uint32_t BEARER_AUTOMATIC = 6;

constinit struct {
    StatusReceived notice;
    uint16_t repeats;
    SoftTimer* repeat;

    void (*outcomeClosed)();
    char menuTexts[BEARERS_IN_MENU][UI_TITLE_SIZE];
} self{};

// --- Notices

bool isRepeatable(uint32_t kind) {
    return kind == STATUS_KIND_MESSAGE || kind == STATUS_KIND_STATUS;
}
bool isReminder(uint32_t kind) {
    return kind == STATUS_KIND_MESSAGE_AGAIN || kind == STATUS_KIND_STATUS_AGAIN;
}
bool hasNotice() { return isReminder(self.notice.statusKind); }

void deleteTimer(SoftTimer** timer) {
    if (*timer != nullptr) osTimer_Delete(timer);
}

int filledOf(int length) {
    const uint32_t value = uiState_ProgressValue();
    return value > PROGRESS_FULL
               ? 0
               : length * static_cast<int>(value) / static_cast<int>(PROGRESS_FULL);
}

// --- Bearers

void showWhoHasChosen() {
    if (uiState_BearerIsAutomatic() && uiState_UserHasChosenBearer()) {
        uiKey_IndicateOnForUnit(INDICATOR_BEARER_CHOSEN);
    } else {
        uiKey_IndicateOffForUnit(INDICATOR_BEARER_CHOSEN);
    }
}

bool isKindOfNetwork(uint32_t kind) { return kind >= 1 && kind <= 5; }

PopupStyle styleOfBearer(ScreenId screen, uint32_t bearer) {
    if (bearer == BEARER_AUTOMATIC && screen == SCREEN_BEARER_SWITCHING)
        return POPUP_INFORMATION_SMALL;
    if (bearer == BEARER_AUTOMATIC && screen == SCREEN_BEARER_RESULT) return POPUP_DONE_SMALL;
    const uint32_t kind = uiState_SlotClass(bearer);
    return isKindOfNetwork(kind) ? PopupStyle{POPUP_OUTCOME_1 + kind - 1} : POPUP_PLAIN;
}

bool isOutcomePopup(const PwWindow* window) {
    return screen_IsOneOf(screen_GetWindowScreenId(window),
                          {SCREEN_BEARER_SWITCHING, SCREEN_BEARER_RESULT});
}

// Whatever led to the outcome closes with its popup.
ScreenAnswer status_OnPopup403(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event != POPUP_LEFT_KEY && event != POPUP_TIMER) return ANSWER_NONE;
    *levels = 0;
    bool cameByMenu = screen_StackHasEither(SCREEN_BEARER_MENU, SCREEN_SCANNING);
    for (PwWindow* window = popup; window->record != nullptr; window = window->parent) {
        *levels += isOutcomePopup(window);
        cameByMenu |= screen_Descriptor(window).params.menuRowKind == MENU_KIND_OWN_NETWORK;
    }
    if (cameByMenu) *levels = CLOSE_TO_DEFAULT;
    if (self.outcomeClosed != nullptr) self.outcomeClosed();
    return event == POPUP_TIMER ? ANSWER_QUIET : ANSWER_USED;
}

// With POPUP_PLAIN it shows the symbol of the bearer's kind of network.
void status_OpenOutcomePopup(ScreenId screen, PopupStyle style, UiText text,
                             const BearerNotice& notice) {
    char name[sizeof notice.name];
    uiText_Copy(name, notice.name);
    if (notice.bearer == BEARER_AUTOMATIC) uiSvc_GetText(TEXT_AUTOMATIC_NETWORK, name, sizeof name);
    if (*name == 0) baseLib_StrlcpyUtf8(name, uiState_BearerName(notice.bearer), sizeof name);
    if (style == POPUP_PLAIN) style = styleOfBearer(screen, notice.bearer);
    PwWindow* popup = popup_CreateWindow(nullptr, screen, 0, notice.senderUnit);
    screen_SetLabelA(popup, LABEL_CLEAR);
    popup_SetTimeout(popup, style, POPUP_STANDARD_MS);
    if (screen == SCREEN_BEARER_SWITCHING) popup_SetMode(popup, POPUP_UNTIL_KEY);
    popup_SetTextFormatEx(popup, text, {name}, style, POPUP_NO_STYLE);
    popup_GetRecord(popup).screenValue = notice.bearer;
    popup_SetCallback(popup, screen == SCREEN_BEARER_RESULT ? status_OnPopup403 : nullptr);
}

void closeNewsOf(uint32_t bearer) {
    screen_ForEachInStack(&bearer, [](void* wanted, PwWindow* window, bool) {
        const bool isNews = screen_GetWindowScreenId(window) == SCREEN_BEARER_NEWS;
        if (isNews && popup_GetRecord(window).screenValue == *static_cast<uint32_t*>(wanted))
            screen_Close(window);
        return false;
    });
}

void tellAvailability(const BearerNotice& notice, bool isThere) {
    if (notice.bearer == 0 || (*uiState_BearerName(notice.bearer) == 0 && *notice.name == 0))
        return;
    mmi_RestartIdleTimer();
    closeNewsOf(notice.bearer);
    if (uiState_HoldIs5()) return;  // who calls, and the keys that answer him, stay in view
    uiEvt_Post(EVENT_START, isThere ? EVENT_SWITCHED_ON : EVENT_SWITCHED_OFF);
    status_OpenOutcomePopup(SCREEN_BEARER_NEWS, POPUP_PLAIN,
                            isThere ? TEXT_BEARER_AVAILABLE : TEXT_BEARER_GONE, notice);
}

void tellResult(const BearerNotice& notice, PopupStyle style, UiText text) {
    status_CloseOutcomePopups();
    status_OpenOutcomePopup(SCREEN_BEARER_RESULT, style, text, notice);
}

void tellFailure(const BearerNotice& notice) {
    constexpr uint32_t UNDER_WAY = 3, NO_SUCH_BEARER = 5;
    const uint32_t reason = notice.value;
    if (reason < UNDER_WAY) sysErr_Record(308, reason);
    if (reason <= UNDER_WAY) return;
    uiEvt_PostEvent6();
    if (reason == NO_SUCH_BEARER) tellResult(notice, POPUP_FAILED, TEXT_NO_OTHER_NETWORK);
    if (reason == 7 || reason == 9 || reason == 10)
        tellResult(notice, POPUP_PLAIN, TEXT_BEARER_NOT_REACHED);
}

// The name, and at the line's end the symbol of its kind of network.
const char* status_FormatTextItem(uint32_t bearer) {
    char(&text)[UI_TITLE_SIZE] = self.menuTexts[bearer];
    constexpr char32_t symbols[] = {ICON_BEARER_1, ICON_BEARER_2, ICON_BEARER_3, ICON_BEARER_4,
                                    ICON_BEARER_5};
    char end[6] = "";
    const uint32_t kind = uiState_SlotClass(bearer);
    if (isKindOfNetwork(kind)) {
        const char32_t codes[] = {POPUP_RIGHT_PART, POPUP_SMALL_PART,
                                  symbols[kind - 1] + !uiState_BearerAvailable(bearer), 0};
        if (baseLib_UcsToText(end, codes, sizeof end) != TEXT_OK) sysErr_Record(526, kind);
    }
    baseLib_StrlcpyUtf8(text, uiState_BearerName(bearer), sizeof text - strlen(end));
    return strcat(text, end);
}

void addBearers(MenuParams& menu) {
    menu.count = 0;
    if (uiState_BearerIsAutomatic() && status_AnyTextSet()) {
        menu_AddEntry(menu, BEARER_AUTOMATIC + 1, TEXT_AUTOMATIC_NETWORK);
    }
    for (uint32_t bearer = 0; bearer < BEARERS_IN_MENU; bearer++) {
        if (*uiState_BearerName(bearer) != 0)
            menu_AddTextEntry(menu, bearer + 1, status_FormatTextItem(bearer));
    }
    const bool choosesByItself = uiState_BearerIsAutomatic() && !uiState_UserHasChosenBearer();
    menu_Preselect(menu, (choosesByItself ? BEARER_AUTOMATIC : uiState_UnitStatusIndex()) + 1);
}

bool status_ReloadTextMenu(PwWindow* window) {
    auto& menu = screen_GetPrivate<MenuRecord>(window);
    MenuParams& params = menu.params.menu;
    addBearers(params);
    if (params.count != menu.count) menu.first = menu.selected = 0;
    menu.count = 0;
    for (const MenuItem& item : std::span(params.items, params.count)) {
        MenuLine& line = menu.lines[menu.count++];
        line.itemId = item.itemId;
        baseLib_StrlcpyUtf8(line.text,
                            item.extra != 0 ? reinterpret_cast<const char*>(item.extra)
                                            : Wording(TEXT_AUTOMATIC_NETWORK),
                            sizeof line.text);
    }
    if (menu.count != 0) return true;
    screen_Close(window);
    popup_ShowText(TEXT_NO_OTHER_NETWORK);
    return false;
}

MenuResult status_OnTextChosen(PwWindow*, uint32_t item) {
    uiReq_Function(FUNCTION_BEARER_CHOSEN, true, static_cast<uint8_t>(item - 1));
    return MENU_CLOSES_QUIETLY;
}

}  // namespace

void status_OnTextMessage(const StatusReceived& status) {
    if (!uiState_LookupUnit(status.receiverUnit)) return;
    uiState_NoteMessage(status);
    if (!uiState_MatchesNotice(status)) {
        if (uiState_NoticeFlag() && uiState_NoticeCheck() && !uiState_UnitBusy())
            uiState_ResetCall();
        return;
    }
    mmi_RestartIdleTimer();
    const uint32_t kind = status.statusKind;
    UiText format = kind == STATUS_KIND_MESSAGE ? TEXT_MESSAGE_NUMBER : TEXT_UNIT_NUMBER;
    if (kind == STATUS_KIND_REPLY || kind == STATUS_KIND_STATUS) format = TEXT_STATUS_NUMBER;
    if (kind == STATUS_KIND_ALARM) format = TEXT_UNKNOWN_CALLER;  // the status names nobody
    char name[99], text[33];
    uiText_Copy(name, status.sender.name.text);
    uiText_Copy(text, status.text.name.text);
    text_OrDefaultIfShown(name, status.sender.number, name, sizeof name);
    text_OrDefault(text, status.status, format, text, sizeof text);
    notice_Take(status);
    uiState_StoreNoticeName(name);
    uiState_StoreNoticeText(text);
    screen_RequestOpen(kind == STATUS_KIND_ALERT ? SCREEN_STATUS_REQUESTED : SCREEN_STATUS_RECEIVED,
                       kind);
}

void text_OrDefault(const char* text, uint32_t number, UiText format, char* buffer, size_t size) {
    if (text == nullptr || *text == 0) {
        uiText_Format(buffer, size, Wording(format), {number});
    } else if (text != buffer) {
        baseLib_StrlcpyUtf8(buffer, text, size);
    }
}

void text_OrDefaultIfShown(const char* name, uint32_t number, char* buffer, size_t size) {
    if (number != 0 || (name != nullptr && *name != 0))
        return text_OrDefault(name, number, TEXT_UNIT_NUMBER, buffer, size);
    *buffer = 0;
}

void notice_Take(const StatusReceived& status) {
    if (!isRepeatable(status.statusKind) || !notice_CountFor(status.statusKind)) return;
    self.notice = status;
    self.notice.statusKind = status.statusKind == STATUS_KIND_MESSAGE ? STATUS_KIND_MESSAGE_AGAIN
                                                                      : STATUS_KIND_STATUS_AGAIN;
}

bool notice_CountFor(uint32_t kind) {
    if (isRepeatable(kind)) self.repeats = REPEAT_SETTING;
    return self.repeats != 1;
}

bool notice_IsOff() { return REPEAT_SETTING == 0; }

uint32_t notice_RepeatInterval(uint32_t kind) {
    return REPEAT_MS * (isRepeatable(kind) || isReminder(kind) ? self.repeats : 1);
}

void notice_StartRepeat() {
    if (self.repeat == nullptr) self.repeat = osTimer_CreateCall(status_PostTick2);
    osTimer_Start(self.repeat, REPEAT_MS);
}

void notice_StopRepeat() { deleteTimer(&self.repeat); }

void notice_OnRepeat() {
    if (self.repeats > 1) self.repeats--;
    uiEvt_PostSentNotice();
    if (self.repeats != 1 && hasNotice()) return notice_StartRepeat();
    notice_StopRepeat();
}

void notice_Clear() {
    self.notice.statusKind = STATUS_KIND_NONE;
    notice_StopRepeat();
}

void progress_DrawBar(PwGc gc, int width, int top, int bottom) {
    constexpr int EDGE = 2;
    const int left = width / 8, length = width - 2 * left;
    const int height = disp_GetFontHeight(FONT_BAR), y = (top + bottom - height) / 2;
    draw_Rect(gc, left, y, length, height);
    gc.colour = disp_GetColour(COLOUR_PROGRESS);
    draw_FillRect(gc, left + EDGE, y + EDGE, filledOf(length - 2 * EDGE), height - 2 * EDGE);
}

int progress_TitleHeight() { return disp_Profile().titleBarHeight + disp_Profile().barInset; }

void status_OnOutcome(const BearerNotice& notice) {
    const bool answersApplication =
        notice.senderHost == 6 || notice.senderHost == 7 || notice.senderHost == 9;
    switch (notice.event) {
        case BEARER_AVAILABLE:
        case BEARER_GONE:
            return tellAvailability(notice, notice.event == BEARER_AVAILABLE);
        case BEARER_IN_USE:
            showWhoHasChosen();
            if (answersApplication) return;
            closeNewsOf(notice.bearer);
            uiEvt_PostEvent5();
            return tellResult(notice, POPUP_PLAIN, TEXT_BEARER_IN_USE);
        case BEARER_SWITCH_FAILED:
            if (!answersApplication) tellFailure(notice);
            return;
        case BEARER_SWITCH_BEGINS:
            if (answersApplication) return;
            uiEvt_PostEvent5();
            mmi_RestartIdleTimer();
            status_CloseOutcomePopups();
            return status_OpenOutcomePopup(SCREEN_BEARER_SWITCHING, POPUP_PLAIN,
                                           TEXT_BEARER_SWITCHING, notice);
        case BEARER_CHOICE_AUTOMATIC:
        case BEARER_CHOICE_BY_USER:
            return showWhoHasChosen();
    }
    sysErr_Record(107, notice.event);
}

void status_CloseOutcomePopups() {
    PwWindow* popup = screen_FindWindow(SCREEN_BEARER_SWITCHING);
    if (popup == nullptr) popup = screen_FindWindow(SCREEN_BEARER_RESULT);
    if (popup != nullptr) screen_Close(popup);
}

void status_SetOutcomeCallback(void (*closed)()) { self.outcomeClosed = closed; }
void status_ClearOutcomeCallback() { self.outcomeClosed = nullptr; }

bool status_AnyTextSet() {
    for (uint32_t bearer = 0; bearer < BEARERS_IN_MENU; bearer++) {
        if (*uiState_BearerName(bearer) != 0) return true;
    }
    return false;
}

PwWindow* status_OpenTextMenu(PwWindow*, ScreenId, uintptr_t, uint32_t) {
    MenuParams menu;
    menu_InitMenuDescriptor(menu, SCREEN_BEARER_MENU, TITLE_NETWORK, status_OnTextChosen);
    addBearers(menu);
    menu.reload = status_ReloadTextMenu;
    menu.marked = true;
    if (menu.count == 0) {
        uiEvt_RejectWithText(TEXT_NO_OTHER_NETWORK);
    } else {
        uiEvt_PostEvent5();
        menu_SetMenuEntry(menu);
    }
    return nullptr;
}

void status_ShowText(UiText text) {
    char line[UI_TEXT_SIZE];
    uiEvt_PostLatched(EVENT_START, EVENT_ATTENTION);
    const char* bearer = uiState_BearerName(uiState_UnitStatusIndex());
    uiText_Format(line, sizeof line, Wording(text), {bearer});
    popup_RequestFormattedWithBuilder(TEXT_OF_BEARER, line, bearer, dlg_BuildTimedStyle4);
}

bool menu_ItemAllowed(uint16_t menuRow) {
    if (uiState_UnitStatusIndex() == 0 || menu_ItemKind(menuRow) != MENU_KIND_OWN_NETWORK)
        return true;
    status_ShowText(TEXT_NO_SUCH_FUNCTION_ON);
    return false;
}
