#include "ui/popups/linkDialogs.h"

#include <algorithm>

#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiLink.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/entry/textEntry.h"

namespace {

constexpr uint32_t REMINDER_MS = 1000;
constexpr size_t NAME_SIZE = 33;

constinit struct {
    SoftTimer* reminder;
    uint32_t device;         // whose name is being entered
    char caller[NAME_SIZE];  // whom the user has been asked about, and hasn't answered yet
} self{};

// The keys that answer or reject a call would answer a question, and whoever calls for help has to
// see that he does.
bool mayAsk() { return !uiState_HoldIs5() && uiState_Emergency() == UI_EMERGENCY_NONE; }

// --- How far a popup closes

bool isLinkMenu(const PwWindow* window) {
    const ScreenDescriptor& screen = screen_Descriptor(window);
    return screen_IsOneOf(screen.screenId, {SCREEN_SUBMENU, SCREEN_THIRD_MAIN_MENU}) &&
           screen.params.menuRowKind == MENU_KIND_BLUETOOTH;
}

ScreenAnswer dlg_LinkPairQuestion(PwWindow* popup, PopupEvent event, uint8_t* levels);

bool isQuestion(PwWindow* window) {
    const ScreenId screen = screen_GetWindowScreenId(window);
    return screen == SCREEN_LINK_QUESTION ||
           (screen == SCREEN_LINK_EVENT && popup_GetRecord(window).onEvent == dlg_LinkPairQuestion);
}

// The screens above the page of devices or, where that counts, the Bluetooth menu. What the user
// has open elsewhere stays, and so does a question that he hasn't answered.
uint8_t dlg_CountToLinkMenu(PwWindow* popup, bool orMenu) {
    uint8_t levels = 0;
    for (PwWindow* window = popup; window->record != nullptr; window = window->parent, levels++) {
        if (levels != 0 && isQuestion(window)) return levels;
        if (screen_GetWindowScreenId(window) == SCREEN_BLUETOOTH_DEVICES) return levels;
        if (orMenu && isLinkMenu(window)) return levels;
    }
    return 1;
}

ScreenAnswer closeDown(PwWindow* popup, PopupEvent event, uint8_t* levels, bool orMenu) {
    if (event == POPUP_DESTROYED) uiLink_PostRecheck();
    if (event != POPUP_LEFT_KEY && event != POPUP_TIMER) return ANSWER_NONE;
    return popup_Answer(event == POPUP_TIMER ? ANSWER_QUIET : ANSWER_USED, levels,
                        dlg_CountToLinkMenu(popup, orMenu));
}

ScreenAnswer dlg_LinkCloseToMenu(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    return closeDown(popup, event, levels, true);
}
constexpr PopupCallback dlg_LinkCloseToMenuCount = dlg_LinkCloseToMenu;

ScreenAnswer dlg_LinkCloseToSettings(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    return closeDown(popup, event, levels, false);
}

ScreenAnswer dlg_LinkCloseAfterDestroy(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY || event == POPUP_RIGHT_KEY)
        return popup_Answer(ANSWER_REFUSED, levels, 0);
    return dlg_LinkCloseToMenu(popup, event, levels);
}

ScreenAnswer dlg_LinkPairQuestion(PwWindow*, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_DESTROYED) uiLink_PostRecheck();
    if (event != POPUP_LEFT_KEY && event != POPUP_RIGHT_KEY && event != POPUP_TIMER)
        return ANSWER_NONE;
    self.caller[0] = '\0';
    if (event == POPUP_TIMER) return popup_Answer(ANSWER_QUIET, levels, 1);
    uiReq_DeviceAction(BT_MENU_ANSWER_CALLER, event == POPUP_RIGHT_KEY);
    return popup_Answer(ANSWER_USED, levels, 1);
}

struct WaitingEvent {
    BtNews event;
    uint32_t detail;
    BtLinkState linkState;
};

ScreenAnswer dlg_LinkRetryOnTimeout(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event != POPUP_TIMER) return dlg_LinkCloseToMenuCount(popup, event, levels);
    const WaitingEvent waiting = *static_cast<const WaitingEvent*>(screen_GetAttached(popup));
    screen_Close(popup);
    dlg_ShowLinkEvent(waiting.event, "", waiting.detail, waiting.linkState);
    return popup_Answer(ANSWER_QUIET, levels, 0);
}

// --- Events

enum Takes : uint8_t { TAKES_NAME, TAKES_NUMBER, TAKES_BOTH };
struct LinkNews {
    BtNews event;
    UiText text;
    PopupStyle style;
    MmiEvent tone = EVENT_NONE;
    PopupCallback callback = dlg_LinkCloseToMenu;
    Takes takes = TAKES_NAME;
    LabelText labelA = LABEL_CLEAR;
    LabelText labelB = LABEL_NONE;
};
constexpr LinkNews news[] = {
    {BT_NEWS_NOT_FOUND, TEXT_LINK_NOT_FOUND, POPUP_ATTENTION, EVENT_ATTENTION},
    {BT_NEWS_CONNECTED, TEXT_LINK_CONNECTED, POPUP_DONE},
    {BT_NEWS_FAILED, TEXT_LINK_FAILED, POPUP_ATTENTION, EVENT_ATTENTION},
    {BT_NEWS_TURNED_AWAY, TEXT_LINK_REFUSED, POPUP_ATTENTION, EVENT_ATTENTION},
    {BT_NEWS_LOST, TEXT_LINK_LOST, POPUP_ATTENTION, EVENT_SWITCHED_OFF, dlg_LinkCloseToSettings},
    {BT_NEWS_FORGOTTEN, TEXT_LINK_FORGOTTEN, POPUP_DONE},
    {BT_NEWS_RECONNECTED, TEXT_LINK_NOT_AGAIN, POPUP_ATTENTION, EVENT_ATTENTION},
    {BT_NEWS_DISCONNECTED, TEXT_LINK_DISCONNECTED, POPUP_DONE, EVENT_SWITCHED_OFF,
     dlg_LinkCloseAfterDestroy, TAKES_NAME, LABEL_NONE},
    {BT_NEWS_CONNECTED_AT_START, TEXT_LINK_NONE_ANSWERS, POPUP_ATTENTION, EVENT_ATTENTION},
    {BT_NEWS_FAULT, TEXT_LINK_FAULT, POPUP_FAILED, EVENT_WARNING},
    {BT_NEWS_PORT_IN_USE, TEXT_LINK_PORT_IN_USE, POPUP_FAILED, EVENT_ATTENTION},
    {BT_NEWS_SEVERAL_DISCONNECTED, TEXT_LINKS_DISCONNECTED, POPUP_DONE, EVENT_SWITCHED_OFF,
     dlg_LinkCloseToMenu, TAKES_NUMBER},
    {BT_NEWS_ALL_FORGOTTEN, TEXT_LINKS_FORGOTTEN, POPUP_DONE, EVENT_SWITCHED_OFF},
    {BT_NEWS_NO_ROOM, TEXT_LINK_NO_ROOM, POPUP_PLAIN, EVENT_ATTENTION},
    {BT_NEWS_PASSKEY, TEXT_LINK_PASSKEY, POPUP_INFORMATION_SMALL, EVENT_NONE, dlg_LinkCloseToMenu,
     TAKES_BOTH},
    {BT_NEWS_RENAMED, TEXT_LINK_RENAMED, POPUP_DONE},
    {BT_NEWS_NAME_EXISTS, TEXT_NAME_EXISTS, POPUP_FAILED, EVENT_ATTENTION, nullptr},
    {BT_NEWS_CALLS, TEXT_LINK_PAIR_QUESTION, PopupStyle{POPUP_OUTCOME_1 + 5}, EVENT_SWITCHED_ON,
     dlg_LinkPairQuestion, TAKES_NAME, LABEL_REJECT, LABEL_ACCEPT},
};

void dlg_LinkReminderExpired() { uiEvt_Post(EVENT_START, EVENT_SWITCHED_ON); }

// The headset needs a moment before it can play the tone.
void dlg_StartLinkReminder() {
    if (self.reminder == nullptr) {
        self.reminder = osTimer_CreateFunction(
            [] { osMsg_Call<dlg_LinkReminderExpired>(TASK_ID_UIMMI_ENGINE); });
    }
    osTimer_Start(self.reminder, REMINDER_MS);
}

// False: it waits for the popup before it, or that one has said it already.
bool countConnections(LinkNews& row, const WaitingEvent& event, bool hasName) {
    PwWindow* before = screen_FindWindow(SCREEN_LINK_EVENT);
    if (before != nullptr && !isQuestion(before)) {
        popup_SetCallbackQuiet(
            before, event.detail == 1 ? dlg_LinkCloseToMenuCount : dlg_LinkRetryOnTimeout);
        if (screen_GetAttached(before) == nullptr)
            screen_AttachRecord(before, osHeap_New<WaitingEvent>());
        *static_cast<WaitingEvent*>(screen_GetAttached(before)) = event;
        return false;
    }
    if (event.detail == 0) return true;
    const bool isOne = event.detail == 1 && hasName;
    row = {.text = isOne ? TEXT_LINK_CONNECTED : TEXT_LINKS_CONNECTED,
           .style = POPUP_DONE,
           .callback = dlg_LinkCloseToMenuCount,
           .takes = isOne ? TAKES_NAME : TAKES_NUMBER};
    dlg_StartLinkReminder();
    return true;
}

// --- Requests

ScreenAnswer dlg_LinkAnswerEvent(PwWindow*, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_DESTROYED) uiLink_PostRecheck();
    if (event != POPUP_LEFT_KEY && event != POPUP_RIGHT_KEY && event != POPUP_TIMER)
        return ANSWER_NONE;
    if (event == POPUP_RIGHT_KEY) {
        uiLink_SendAnswer8();
    } else {
        uiLink_SendAnswer7();
    }
    return popup_Answer(event == POPUP_TIMER ? ANSWER_QUIET : ANSWER_USED, levels, 1);
}

ScreenAnswer dlg_LinkWaitEvent(PwWindow*, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY) return popup_Answer(ANSWER_USED, levels, CLOSE_TO_DEFAULT);
    if (event == POPUP_FOCUS) return popup_Answer(ANSWER_QUIET, levels, uiLink_StateIs11Or12());
    return event == POPUP_SCREEN_TIMEOUT ? ANSWER_QUIET : ANSWER_NONE;
}

ScreenAnswer dlg_LinkNoticeEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY) return popup_Answer(ANSWER_USED, levels, 1);
    if (event != POPUP_RIGHT_KEY) return dlg_LinkWaitEvent(popup, event, levels);
    uiReq_DeviceAction(BT_MENU_CANCEL);
    return ANSWER_USED;
}

struct LinkRequest {
    BtReport request;
    ScreenId screen;
    UiText text;
};
constexpr LinkRequest requests[] = {
    {BT_REPORT_SEARCHES, SCREEN_LINK_WAIT, TEXT_LINK_SEARCHING},
    {BT_REPORT_CONNECTS_COMPUTER, SCREEN_LINK_WAIT, TEXT_LINK_CONNECTING},
    {BT_REPORT_ASKS_SERVICES, SCREEN_LINK_NOTICE, TEXT_LINK_RECONNECTING},
    {BT_REPORT_PAIRS, SCREEN_LINK_NOTICE, TEXT_LINK_CONNECTING},
    {BT_REPORT_CONNECTS_HEADSET, SCREEN_LINK_NOTICE, TEXT_LINK_WAITING},
    {BT_REPORT_ASKS_USER, SCREEN_LINK_QUESTION, TEXT_LINK_ACCEPT_QUESTION},
    {BT_REPORT_FORGETS, SCREEN_LINK_WAIT, TEXT_LINK_DISCONNECTING},
    {BT_REPORT_STARTS, SCREEN_LINK_WAIT, TEXT_LINK_STARTING},
    {BT_REPORT_STOPS, SCREEN_LINK_WAIT, TEXT_LINK_STOPPING},
    {BT_REPORT_IS_PAIRED, SCREEN_LINK_WAIT, TEXT_LINK_PAIRING},
};

void dlg_ShowLinkRequest(const LinkRequest& request, const char* argument) {
    PwWindow* popup = popup_CreateWindow(nullptr, request.screen, 0, key_GetLastKeyUnit());
    PopupCallback callback = dlg_LinkAnswerEvent;
    if (request.screen == SCREEN_LINK_QUESTION) {
        popup_SetTimeout(popup, POPUP_INFORMATION_SMALL, POPUP_LONG_MS);
        screen_SetLabelA(popup, LABEL_NO);
        screen_SetLabelB(popup, LABEL_YES);
    } else {
        const bool canCancel = request.screen == SCREEN_LINK_NOTICE;
        popup_SetMode(popup, POPUP_UNTIL_KEY);
        screen_SetLabelA(popup, LABEL_CLEAR);
        screen_SetLabelB(popup, canCancel ? LABEL_CANCEL : LABEL_NONE);
        callback = canCancel ? dlg_LinkNoticeEvent : dlg_LinkWaitEvent;
    }
    popup_SetTextFormatEx(popup, request.text, {argument}, POPUP_INFORMATION_SMALL, POPUP_NO_STYLE);
    popup_SetCallback(popup, callback);
    mmi_RestartIdleTimer();
}

bool dlg_RefreshTopList(void*, PwWindow* window, bool) {
    const bool isLinkPopup = screen_IsOneOf(
        screen_GetWindowScreenId(window), {SCREEN_LINK_EVENT, SCREEN_LINK_CONFIRM, SCREEN_LINK_WAIT,
                                           SCREEN_LINK_QUESTION, 316, SCREEN_LINK_NOTICE});
    if (screen_GetWindowScreenId(window) == SCREEN_LINK_EVENT && isQuestion(window)) return true;
    if (isLinkPopup) screen_Close(window);
    return !isLinkPopup;
}

// A question is asked anywhere; what is under way is told only to him who looks at Bluetooth.
bool makeRoomFor(ScreenId screen) {
    if (screen == SCREEN_LINK_QUESTION) {
        return mayAsk() && screen_GetTopScreenId() != SCREEN_LINK_EVENT &&
               !screen_FindWindow(SCREEN_LINK_QUESTION);
    }
    screen_ForEachInStack(nullptr, dlg_RefreshTopList);
    return screen_IsOneOf(screen_GetTopScreenId(),
                          {SCREEN_BLUETOOTH_DEVICES, SCREEN_BLUETOOTH_SEARCH, 413}) ||
           isLinkMenu(screen_GetTopWindow());
}

ScreenAnswer dlg_LinkConfirmEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY) return popup_Answer(ANSWER_USED, levels, 1);
    if (event != POPUP_RIGHT_KEY) return ANSWER_NONE;
    if (!screen_LabelBIsSet(popup)) return ANSWER_REFUSED;
    if (uiLink_StateIs2()) return popup_Answer(ANSWER_REFUSED, levels, 1);
    uiLink_ScreenAction(SCREEN_LINK_CONFIRM);
    return popup_Answer(ANSWER_USED, levels, 1);
}

TextEntryAnswer dlg_LinkKeyValidate(PwWindow*, const TextEntryState& entry, TextEntryOp op,
                                    uint8_t* levels) {
    if (op == TEXT_ENTRY_CLOSING) return TEXT_ENTRY_QUIET;
    if (op != TEXT_ENTRY_LEFT_KEY && op != TEXT_ENTRY_RIGHT_KEY) return TEXT_ENTRY_GO_ON;
    if (op == TEXT_ENTRY_RIGHT_KEY && *entry.text != 0 && entry.changed) {
        uiReq_DeviceAction(BT_MENU_RENAME, self.device, entry.text);
    }
    *levels = 1;
    return TEXT_ENTRY_USED;
}

}  // namespace

PwWindow* dlg_OpenLinkConfirm(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    uiEvt_PostEvent5();
    PwWindow* popup = popup_CreateWindow(parent, screen, 0, unit);
    const bool connected = uiLink_StateIs2();
    char peer[NAME_SIZE];
    uiLink_GetPeerName(peer, sizeof peer);
    popup_SetTitleFromMenu(popup);
    popup_SetTimeout(popup, POPUP_INFORMATION_SMALL, POPUP_LONG_MS);
    screen_SetLabelA(popup, LABEL_BACK);
    screen_SetLabelB(popup, connected ? LABEL_NONE : LABEL_CONNECT);
    screen_MarkVariant(popup);
    popup_SetTextByIdAppend(popup, connected ? TEXT_LINK_IS_CONNECTED : TEXT_LINK_LAST_DEVICE, peer,
                            nullptr, POPUP_INFORMATION_SMALL);
    popup_SetCallback(popup, dlg_LinkConfirmEvent);
    return nullptr;
}

void dlg_ShowLinkEvent(BtNews event, const char* peerName, uint32_t detail, BtLinkState linkState) {
    if (event >= BT_NEWS_COUNT) sysErr_Record(149, event);
    if (event == BT_NEWS_REFUSED) return uiEvt_PostEvent195();
    const LinkNews* found = std::ranges::find(news, event, &LinkNews::event);
    if (found == std::end(news)) return;
    if (screen_GetTopWindow() == nullptr) {
        sysErr_Record(348, event);
        return;
    }
    if (event == BT_NEWS_CALLS && !mayAsk()) {
        self.caller[0] = '\0';
        return uiReq_DeviceAction(BT_MENU_ANSWER_CALLER, false);
    }
    LinkNews row = *found;
    if (event == BT_NEWS_CONNECTED) dlg_StartLinkReminder();
    if (event == BT_NEWS_SEVERAL_DISCONNECTED && detail == 1) {
        row.text = TEXT_LINK_DISCONNECTED;
        row.takes = TAKES_NAME;
    }
    const bool counts = event == BT_NEWS_RECONNECTED || event == BT_NEWS_CONNECTED_AT_START;
    if (counts && !countConnections(row, {event, detail, linkState}, *peerName != 0)) return;

    char name[NAME_SIZE];
    baseLib_StrlcpyUtf8(name, *peerName != 0 ? peerName : Wording(TEXT_LINK_DEVICE), sizeof name);
    if (event == BT_NEWS_CALLS) {  // an answer is about the last caller
        PwWindow* before = screen_FindWindow(SCREEN_LINK_EVENT);
        if (before != nullptr && isQuestion(before)) screen_Close(before);
        uiText_Copy(self.caller, name);
    }
    // A headset that is back at the start covers the welcome, which would begin anew behind it.
    if (PwWindow* welcome = screen_FindWindow(SCREEN_WELCOME)) screen_Close(welcome);
    PwWindow* popup = popup_CreateWindow(nullptr, SCREEN_LINK_EVENT, 0, key_GetLastKeyUnit());
    popup_SetTimeout(popup, row.style, event == BT_NEWS_CALLS ? POPUP_LONG_MS : POPUP_STANDARD_MS);
    screen_SetLabelA(popup, row.labelA);
    screen_SetLabelB(popup, row.labelB);
    if (row.takes == TAKES_NAME) popup_SetTextFormat(popup, row.text, {name});
    if (row.takes == TAKES_NUMBER) popup_SetTextFormat(popup, row.text, {detail});
    if (row.takes == TAKES_BOTH) popup_SetTextFormat(popup, row.text, {name, detail});
    popup_SetCallback(popup, row.callback);
    if (row.tone != EVENT_NONE) uiEvt_Post(EVENT_START, row.tone);
    mmi_RestartIdleTimer();
}

void dlg_RepeatPairQuestion() {
    PwWindow* popup = screen_FindWindow(SCREEN_LINK_EVENT);
    const bool isAsked = popup != nullptr && isQuestion(popup);
    if (self.caller[0] != '\0' && !isAsked)
        dlg_ShowLinkEvent(BT_NEWS_CALLS, self.caller, 0, BT_LINK_NONE);
}

void dlg_OnLinkRequest(BtReport request, const char* argument) {
    const LinkRequest* row = std::ranges::find(requests, request, &LinkRequest::request);
    if (row == std::end(requests)) return;
    if (makeRoomFor(row->screen)) {
        dlg_ShowLinkRequest(*row, *argument != 0 ? argument : Wording(TEXT_LINK_DEVICE));
    }
}

void dlg_EndLinkRequest() {
    PwWindow* top = screen_GetTopWindow();
    if (screen_IsOneOf(screen_GetTopScreenId(), {SCREEN_LINK_WAIT, SCREEN_LINK_NOTICE}))
        screen_Close(top);
}

void dlg_EnterLinkKey(uint32_t device, const char* name) {
    PwWindow* entry = textEntry_Create(nullptr, false);
    if (entry == nullptr) return;
    self.device = device;
    textEntry_SetMinLength(entry, 1);
    textEntry_OpenWith(entry, TITLE_NONE, Wording(TEXT_DEVICE_NAME), name, NAME_SIZE - 1,
                       TEXT_UNIT_CHARACTERS, LABEL_BACK, LABEL_SAVE, dlg_LinkKeyValidate);
}
