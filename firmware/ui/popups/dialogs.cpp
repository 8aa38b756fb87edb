#include "ui/popups/dialogs.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "hal/controls/backlight.h"
#include "otap/update/otapActivation.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/entry/digitEntry.h"
#include "ui/entry/partyRequests.h"
#include "ui/pages/page.h"
#include "ui/pages/posPage.h"
#include "ui/popups/outcomes.h"
#include "ui/popups/popupLayout.h"
#include "ui/screens/screenBuilders.h"
#include "ui/window/surface.h"

namespace {

constexpr uint32_t UNIT_OF_ENGINE = 3;              // owns the popups that no key has opened
constexpr bool FINISHED = false, CANCELLED = true;  // for widget_PostPersCommand

constinit struct {
    PwWindow* busyNotice;
    OtapNotice update;
} self{};

// --- Screens of the table

void showContrast(PwWindow* popup) {
    char text[UI_TEXT_SIZE];
    popup_SetText(popup, uiText_Format(text, sizeof text, Wording(TEXT_CONTRAST_HINT),
                                       {unsigned{dispHal_Contrast()}}));
    screen_Redraw(popup);
}

ScreenAnswer dlg_BacklightEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    const bool isOwner = key_GetLastKeyUnit() == screen_Descriptor(popup).unitAddress;
    if (event == POPUP_LEFT_KEY || event == POPUP_TALK_KEY || event == POPUP_DESTROYED) {
        disp_BacklightAdjust(DISP_CONTRAST_RESTORE);
        return event == POPUP_LEFT_KEY ? ANSWER_USED : ANSWER_NONE;
    }
    if (event == POPUP_RIGHT_KEY) {
        if (!isOwner) return popup_Answer(ANSWER_REFUSED, levels, 0);
        disp_BacklightAdjust(DISP_CONTRAST_KEEP);
        return ANSWER_USED;
    }
    const bool up = event == POPUP_UP_KEY || event == POPUP_UP_HELD;
    if (!up && event != POPUP_DOWN_KEY && event != POPUP_DOWN_HELD) return ANSWER_NONE;
    if (!isOwner) return ANSWER_REFUSED;
    disp_BacklightAdjust(up ? DISP_CONTRAST_UP : DISP_CONTRAST_DOWN);
    showContrast(popup);
    return ANSWER_QUIET;
}

PwWindow* dlg_OpenBacklight(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    PwWindow* popup = popup_CreateWindow(parent, screen, 0, unit);
    PopupRecord& record = popup_GetRecord(popup);
    popup_SetMode(popup, POPUP_UNTIL_KEY);
    record.upMark = record.downMark = true;
    screen_SetLabelA(popup, LABEL_CANCEL);
    screen_SetLabelB(popup, LABEL_SAVE);
    popup_SetTitleFromMenu(popup);
    if (*record.heading != 0) popup_SetStyle(popup, POPUP_TITLED);
    showContrast(popup);
    popup_SetCallback(popup, dlg_BacklightEvent);
    return nullptr;
}

PwWindow* dlg_OpenUnitAddress(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t) {
    uiEvt_PostEvent5();
    PwWindow* popup = popup_CreateWindow(parent, screen, 0, UNIT_OF_ENGINE);
    popup_SetTitleFromMenu(popup);
    popup_SetTimeout(popup, POPUP_TITLED, POPUP_LONG_MS);
    screen_SetLabelA(popup, LABEL_BACK);
    char address[UI_DOTTED_QUAD_SIZE], link[POPUP_LINE_SIZE - 1] = "";
    uiFmt_FormatDottedQuad(uiState_UnitAddressA(), address);
    const uint32_t kind = uiState_UnitAddressKind();
    if (kind <= 2) uiSvc_GetText(kind == 0 ? TEXT_LINK_DOWN : TEXT_LINK_UP, link, sizeof link);
    popup_SetTextAppend(popup, address, link, POPUP_TITLED);
    popup_SetCallback(popup, nullptr);
    return popup;
}

template <TrunkOperation Operation>
ScreenAnswer onGroupsQuestion(PwWindow*, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY) return popup_Answer(ANSWER_USED, levels, 1);
    if (event == POPUP_STACKED) return popup_Answer(ANSWER_QUIET, levels, 1);
    if (event != POPUP_RIGHT_KEY && event != POPUP_TALK_KEY) return ANSWER_NONE;
    uiReq_Send({.operation = Operation, .commit = 3});
    return popup_Answer(ANSWER_USED, levels, 0);
}
constexpr PopupCallback dlg_OptionOnEvent = onGroupsQuestion<TRUNK_ALL_ON>;
constexpr PopupCallback dlg_OptionOffEvent = onGroupsQuestion<TRUNK_ALL_OFF>;

PwWindow* askAboutGroups(PwWindow* popup, UiText question, PopupCallback callback) {
    uiEvt_PostEvent5();
    screen_SetLabelA(popup, LABEL_NO);
    screen_SetLabelB(popup, LABEL_YES);
    popup_SetTextById(popup, question, POPUP_ATTENTION);
    popup_SetCallback(popup, callback);
    return nullptr;
}

PwWindow* dlg_OpenOptionOn(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    return askAboutGroups(popup_CreateWindow(parent, screen, 0, unit), TEXT_ALL_GROUPS_ON_QUESTION,
                          dlg_OptionOnEvent);
}

PwWindow* dlg_OpenOptionOff(PwWindow* parent, ScreenId screen, uintptr_t, uint32_t unit) {
    return askAboutGroups(popup_CreateWindow(parent, screen, 0, unit), TEXT_ALL_GROUPS_OFF_QUESTION,
                          dlg_OptionOffEvent);
}

// --- Telephone numbers. The marked row stands for a number that the user dials.

ScreenAnswer dlg_PagedListEvent(PwWindow* window, PageRequest request, uint8_t* levels) {
    auto& page = screen_GetPrivate<ScreenPage>(window);
    const auto dials = [&](size_t row) {
        return row < PAGE_ROWS && (page.rows[row].flags & LIST_ROW_MARKED) != 0;
    };
    if (request == PAGE_LEFT_KEY) return popup_Answer(ANSWER_USED, levels, 1);
    if (request == PAGE_ROWS_CHANGED)
        screen_SetLabelB(window, dials(page.selRow) ? LABEL_SELECT : LABEL_CALL);
    if (request == PAGE_ROW_ARRIVED && dials(page.callbackRow)) {
        page.rows[page.callbackRow].text.set(Wording(TEXT_DIAL_A_NUMBER));
    }
    if (request != PAGE_RIGHT_KEY && request != PAGE_TALK_KEY) return ANSWER_NONE;
    if (dials(page.selRow)) {
        screen_OpenNow(window, SCREEN_PHONE_NUMBER);
        return popup_Answer(ANSWER_USED, levels, 0);
    }
    if (uiState_UiModeNot0()) {
        popup_ShowTextToDefault(TEXT_END_CALL_FIRST);
        return ANSWER_REFUSED;
    }
    listQuery_SelectCurrent(page.query);
    return popup_Answer(ANSWER_USED, levels, CLOSE_TO_DEFAULT);
}

void openPhoneNumbers(bool succeeded) {
    if (succeeded) uiEvt_PostEvent5();
    if (uiState_ListShortcut() && uiState_UnitCapFlag() && uiSvc_Redirect()) return;
    PwWindow* page = page_Create(nullptr, SCREEN_PHONE_CALL,
                                 uiState_FreeDialAllowed() && uiSvc_AnyFlag(), SCREEN_OWN_UNIT);
    if (page == nullptr) return;
    screen_SetLabelA(page, LABEL_CANCEL);
    screen_MarkModeWait(page);
    page_Show(page, PAGE_TITLE_OF_MENU, TITLE_NONE, LIST_SHORT_NAMES, dlg_PagedListEvent);
}

void dlg_PagedListReady(bool succeeded) {
    if (uiState_PageAllowed()) return openPhoneNumbers(succeeded);
    if (!uiState_FreeDialAllowed()) return popup_ShowText(TEXT_NO_PHONE_CALLS);
    if (digitEntry_CheckGate(TEXT_PHONE_CALL)) {
        if (succeeded) uiEvt_PostEvent5();
        screen_OpenNow(nullptr, SCREEN_PHONE_NUMBER);
    } else {
        uiState_ResetCall();
        uiEvt_Post(EVENT_START, EVENT_NOT_NOW);
    }
}

bool dlg_RequestPagedList() {
    return !uiState_UiModeNot0() && uiMode_Request(nullptr, 3, 1, 3, dlg_PagedListReady);
}

PwWindow* dlg_OpenPagedList(PwWindow*, ScreenId, uintptr_t, uint32_t) {
    if (!dlg_RequestPagedList()) uiEvt_RejectWithText(TEXT_END_CALL_FIRST);
    return nullptr;
}

// --- What is being sent on a DMR channel

struct Sending {
    StatusKind kind;
    UiText text;
    UiText done;
    bool carriesText;
};
constexpr Sending sendings[] = {
    {STATUS_KIND_MESSAGE, TEXT_SENDING_MESSAGE_TO, TEXT_WAS_DELIVERED, true},
    {STATUS_KIND_CHECK, TEXT_CHECKING, TEXT_ACKNOWLEDGED},
    {STATUS_KIND_MONITOR, TEXT_MONITORING, TEXT_ACKNOWLEDGED},
    {STATUS_KIND_ALERT, TEXT_ALERTING, TEXT_WAS_DELIVERED},
    {STATUS_KIND_ALARM, TEXT_SENDING_ALARM_TO, TEXT_ACKNOWLEDGED},
    {STATUS_KIND_REPLY, TEXT_ASKING_FOR_STATUS, TEXT_ACKNOWLEDGED},
    {STATUS_KIND_STATUS, TEXT_SENDING_STATUS_TO, TEXT_WAS_DELIVERED, true},
    {STATUS_KIND_INHIBIT, TEXT_INHIBITING, TEXT_RADIO_INHIBITED},
    {STATUS_KIND_UNINHIBIT, TEXT_UNINHIBITING, TEXT_RADIO_UNINHIBITED},
    {STATUS_KIND_OTHER, TEXT_SENDING_REQUEST, TEXT_ACKNOWLEDGED},
    {STATUS_KIND_MESSAGE_AGAIN, TEXT_SENDING_MESSAGE_TO, TEXT_ACKNOWLEDGED, true},
    {STATUS_KIND_STATUS_AGAIN, TEXT_SENDING_STATUS_TO, TEXT_ACKNOWLEDGED, true},
};

Sending sendingOf(uint32_t kind) {
    const Sending* row = std::ranges::find(sendings, kind, &Sending::kind);
    return row != std::end(sendings) ? *row : Sending{{}, TEXT_SENDING, TEXT_ACKNOWLEDGED};
}

struct CallStatus {
    uint32_t kind;
    void (*showOutcome)(uint32_t kind);  // once the popup is uncovered
    bool done;
};

void screen_UpdateCallEnd() {
    uiState_SetUiMode(UI_MODE_IDLE);
    ui_Signal(SIGNAL_REFRESH_HOME);
}

// "Sending" stands beneath, and beneath that whatever the user does meanwhile.
constexpr uint8_t WITH_SENDING = 2;

ScreenAnswer dlg_CallEndedEvent(PwWindow*, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY) return popup_Answer(ANSWER_REFUSED, levels, 0);
    if (event == POPUP_SCREEN_TIMEOUT) return popup_Answer(ANSWER_QUIET, levels, 0);
    if (event == POPUP_TIMER) return popup_Answer(ANSWER_QUIET, levels, WITH_SENDING);
    if (event != POPUP_RIGHT_KEY) return ANSWER_NONE;
    notice_Clear();
    return popup_Answer(ANSWER_USED, levels, WITH_SENDING);
}

ScreenAnswer dlg_CallFailedEvent(PwWindow*, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_SCREEN_TIMEOUT) return popup_Answer(ANSWER_QUIET, levels, 0);
    if (event == POPUP_RIGHT_KEY) {
        screen_SendIdentityShort(SCREEN_NO_TARGET, 0, REQUESTED_AGAIN, CALL_REQUEST_STARTS);
        return popup_Answer(ANSWER_USED, levels, 0);
    }
    if (event != POPUP_LEFT_KEY && event != POPUP_TALK_KEY && event != POPUP_TIMER)
        return ANSWER_NONE;
    widget_PostPersCommand(FINISHED);
    return popup_Answer(event == POPUP_LEFT_KEY ? ANSWER_USED : ANSWER_QUIET, levels, WITH_SENDING);
}

// On another channel "Retry" would send it on the one that has been left.
bool dlg_OutcomeSignals(const PwEvent& event) {
    if (event.kind != PW_EVENT_MESSAGE) return false;
    if (event.message->id == CallNotice::ID) {
        screen_CloseLevels(event.window, WITH_SENDING);
        screen_ForwardSignal(*event.message);
        return true;
    }
    if (event.message->id != ChannelName::ID) return false;
    const ChannelEntry channel = static_cast<const ChannelName&>(*event.message).entry;
    if (channel != screen_GetCallTarget(event.window)) popup_Dismiss(event.window);
    return false;
}

PwWindow* createOutcome(ScreenId screen, UiText text, PopupStyle style, uint32_t ms) {
    PwWindow* popup = popup_CreateWindow(nullptr, screen, 0, key_GetLastKeyUnit());
    screen_SetCallTarget(popup, uiState_Channel().entry);
    screen_SetDescriptorCallback(popup, dlg_OutcomeSignals);
    popup_SetTimeout(popup, style, ms);
    popup_SetTextById(popup, text, style);
    popup_SetCommandOnSignal(popup);
    popup_SetReturnOnSignal(popup);
    return popup;
}

void dlg_ShowCallEnded(uint32_t kind) {
    PwWindow* popup =
        createOutcome(SCREEN_CALL_DONE, sendingOf(kind).done, POPUP_DONE, POPUP_STANDARD_MS);
    screen_SetLabelB(popup, LABEL_OK);
    popup_SetCallback(popup, dlg_CallEndedEvent);
}

void dlg_ShowCallFailed(uint32_t kind) {
    const UiText text =
        sendingOf(kind).done == TEXT_WAS_DELIVERED ? TEXT_NOT_DELIVERED : TEXT_NOT_ACKNOWLEDGED;
    PwWindow* popup = createOutcome(SCREEN_CALL_FAILED, text, POPUP_FAILED, POPUP_LONG_MS);
    screen_SetLabelA(popup, LABEL_CANCEL);
    screen_SetLabelB(popup, LABEL_RETRY);
    popup_SetCallback(popup, dlg_CallFailedEvent);
}

CallStatus& statusOf(PwWindow* popup) {
    return *static_cast<CallStatus*>(screen_GetAttached(popup));
}

void showOutcome(CallStatus& status) {
    status.done = true;
    std::exchange(status.showOutcome, nullptr)(status.kind);
}

void onAcknowledgement(PwWindow* popup, bool acknowledged) {
    CallStatus& status = statusOf(popup);
    if (status.done) return;
    mmi_RestartIdleTimer();
    if (acknowledged && status.kind == STATUS_KIND_MONITOR) return screen_ScheduleRefresh();
    if (acknowledged) {
        uiEvt_PostSentNotice();
        screen_UpdateCallEnd();
    } else {
        uiEvt_PostEvent81();
    }
    status.showOutcome = acknowledged ? dlg_ShowCallEnded : dlg_ShowCallFailed;
    if (popup == screen_GetTopWindow()) showOutcome(status);
}

bool dlg_CallStatusSignals(const PwEvent& event) {
    if (event.kind != PW_EVENT_MESSAGE) return false;
    const TaskMessageBody& message = *event.message;
    if (message.id == JobNotice::ID) {
        const JobResult& result = static_cast<const JobNotice&>(message).result;
        const bool isCancelled = result.jobClass == JOB_CLEARED && result.code == JOB_CANCELLED;
        if (isCancelled) popup_Dismiss(event.window);
        return (result.jobClass == JOB_FAILED || result.jobClass == JOB_CLEARED) &&
               result.code == JOB_NOT_ANSWERED;
    }
    if (message.id == TextResult::ID)
        return static_cast<const TextResult&>(message).reason == TEXT_NO_ANSWER;
    if (message.id == CallFlag::ID) {
        onAcknowledgement(event.window, static_cast<const CallFlag&>(message).on);
        return true;
    }
    if (message.id == SIGNAL_CALL_BEGINS) widget_PostPersCommand(CANCELLED);
    if (message.id == CallNotice::ID) {
        // For an outgoing one the engine has opened a new popup, and has closed this one.
        const CallRecord& call = static_cast<const CallNotice&>(message).call;
        const bool isDmr = uiState_UnitWord656() == CHANNEL_SIGNALS_DMR;
        if (isDmr && call.incoming) popup_Dismiss(event.window);
    }
    return false;
}

ScreenAnswer dlg_CallStatusEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_LEFT_KEY) {
        widget_PostPersCommand(CANCELLED);
        return popup_Answer(ANSWER_USED, levels, 0);
    }
    if (event == POPUP_RIGHT_KEY) return popup_Answer(ANSWER_REFUSED, levels, 0);
    if (event == POPUP_SCREEN_TIMEOUT) return popup_Answer(ANSWER_QUIET, levels, 0);
    if (event == POPUP_TALK_KEY) {
        widget_PostPersCommand(FINISHED);
        return ANSWER_QUIET;
    }
    if (event == POPUP_FOCUS && statusOf(popup).showOutcome != nullptr) {
        showOutcome(statusOf(popup));
    } else if (event == POPUP_FOCUS && statusOf(popup).done) {
        screen_ScheduleRefresh();
    }
    return ANSWER_NONE;
}

// An application may have sent it, or it has waited: whatever the user is doing meanwhile stays.
void tellResult(UiText text) {
    PwWindow* sending = screen_FindWindow(SCREEN_CALL_STATUS);
    const bool isAtHome =
        sending == screen_GetTopWindow() && sending->parent == screen_GetDefaultWindow();
    if (isAtHome) return popup_ShowTextToDefault(text);
    popup_Dismiss(sending);
    popup_ShowText(text);
}

// --- The others

ScreenAnswer dlg_BusyNoticeEvent(PwWindow*, PopupEvent event, uint8_t* levels) {
    if (event == POPUP_DESTROYED) self.busyNotice = nullptr;
    return event == POPUP_LEFT_KEY ? popup_Answer(ANSWER_USED, levels, 1) : ANSWER_NONE;
}

ScreenAnswer dlg_BuildStandard(PwWindow* popup, PopupEvent event, uint8_t* levels,
                               PopupStyle style) {
    const PopupContent& content = popup_GetRecord(popup).content;
    if (event == POPUP_LEFT_KEY || event == POPUP_TIMER) {
        return popup_Answer(event == POPUP_TIMER ? ANSWER_QUIET : ANSWER_USED, levels,
                            content.returnsToDefault ? CLOSE_TO_DEFAULT : 1);
    }
    if (event != POPUP_BUILT) return ANSWER_NONE;
    popup_SetTimeout(popup, style, POPUP_STANDARD_MS);
    if (!uiState_Condition(UI_KEY_LEFT)) screen_SetLabelA(popup, LABEL_CLEAR);
    if (content.isFormat) {
        popup_SetTextFormat(popup, content.text,
                            {content.strings[0], content.strings[1], content.strings[2]});
    } else {
        popup_SetTextById(popup, content.text, style);
    }
    return ANSWER_QUIET;
}

enum ProgressKind : uint32_t { PROGRESS_LONE_WORKER = 3, PROGRESS_MAN_DOWN, PROGRESS_EMERGENCY };

bool dlg_ProgressSignal(const PwEvent& event) {
    const bool holds = event.kind == PW_EVENT_MESSAGE && event.message->id == SIGNAL_RETURN_HOME &&
                       uiState_ProgressKind() == PROGRESS_EMERGENCY;
    if (holds) popup_GetRecord(event.window).returnsToDefault = true;
    return holds;
}

ScreenAnswer dlg_ProgressEvent(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    const uint32_t kind = uiState_ProgressKind();
    if (event == POPUP_LEFT_KEY && kind == PROGRESS_EMERGENCY) {
        popup_GetRecord(popup).refreshPending = true;
        if (uiState_UiVariantNot1()) popup_ShowText(TEXT_EMERGENCY_CANCELLED);
        uiReq_ProgressAnswer(PROGRESS_EMERGENCY, true);
        return popup_Answer(ANSWER_QUIET, levels, 0);
    }
    if (event == POPUP_LEFT_KEY || event == POPUP_TALK_KEY) {
        const bool helps = event == POPUP_TALK_KEY || kind != PROGRESS_MAN_DOWN;
        return popup_Answer(helps ? ANSWER_USED : ANSWER_REFUSED, levels, CLOSE_TO_DEFAULT);
    }
    if (event == POPUP_RIGHT_KEY || event == POPUP_UP_KEY || event == POPUP_DOWN_KEY)
        return ANSWER_REFUSED;
    if (event == POPUP_SCREEN_TIMEOUT) return popup_Answer(ANSWER_QUIET, levels, 0);
    if (event == POPUP_DESTROYED) uiState_ReleaseProgress();
    if (event == POPUP_PAINT) popup_ShowProgress(popup_GetRecord(popup).body);
    return ANSWER_NONE;
}

}  // namespace

void dlg_InstallHandlers() {
    constexpr ScreenHandlerRow rows[] = {
        {SCREEN_CONTRAST, dlg_OpenBacklight},     {SCREEN_UNIT_ADDRESS, dlg_OpenUnitAddress},
        {SCREEN_ALL_GROUPS_ON, dlg_OpenOptionOn}, {SCREEN_ALL_GROUPS_OFF, dlg_OpenOptionOff},
        {SCREEN_PHONE_CALL, dlg_OpenPagedList},   {SCREEN_LINK_CONFIRM, dlg_OpenLinkConfirm},
        {SCREEN_NETWORK, status_OpenTextMenu},
    };
    menu_InstallHandlers(rows);
}

void popup_Reevaluate() { popup_Show(SCREEN_VOLUME); }

ScreenAnswer dlg_BuildTimedStyle4(PwWindow* popup, PopupEvent event, uint8_t* levels) {
    return dlg_BuildStandard(popup, event, levels, POPUP_ATTENTION);
}

void dlg_ShowCallStatus(const CallRecord& call) {
    if (call.callType != CALL_TYPE_SHORT_SERVICE || (call.style & CALL_STYLE_SECRET) != 0) return;
    if (PwWindow* former = screen_FindWindow(SCREEN_CALL_STATUS)) screen_Close(former);
    PwWindow* popup = popup_CreateWindow(nullptr, SCREEN_CALL_STATUS, 0, key_GetLastKeyUnit());
    popup_SetMode(popup, POPUP_UNTIL_KEY);
    screen_SetLabelA(popup, LABEL_CANCEL);

    const Sending sending = sendingOf(call.source);
    const bool isStatus = sending.text == TEXT_SENDING_STATUS_TO;
    const bool toGroup = sending.carriesText && (call.flags & CALL_FLAG_GROUP) != 0 &&
                         !(isStatus && call.called.number != 0);
    const bool namesPeer = sending.text != TEXT_SENDING && sending.text != TEXT_SENDING_REQUEST;
    const Wording group(TEXT_THE_GROUP);
    const char* peer = toGroup ? group : uiCall_GetPeerText();
    char words[sizeof call.slot.name.text];
    uiText_Copy(words, call.slot.name.text);
    if (sending.carriesText && *words != 0) {
        popup_SetTextFormat(popup, TEXT_SENDING_WORDS_TO, {words, peer});
    } else {
        popup_SetTextByIdAppend(popup, sending.text, namesPeer ? peer : nullptr, nullptr,
                                POPUP_PLAIN);
    }
    screen_SetDescriptorCallback(popup, dlg_CallStatusSignals);
    screen_AttachRecord(popup, osHeap_New<CallStatus>());
    statusOf(popup).kind = call.source;
    popup_SetReturnOnSignal(popup);
    popup_SetCallback(popup, dlg_CallStatusEvent);
}

void dlg_ShowCallResult(const JobResult& result) {
    constexpr struct {
        JobClass jobClass;
        uint32_t code;
        UiText text;
        MmiEvent tone;
    } rows[] = {
        {JOB_CLEARED, JOB_STATUS_SENT, TEXT_STATUS_SENT, EVENT_NOTICE},
        {JOB_CLEARED, JOB_STATUS_DELIVERED, TEXT_WAS_DELIVERED, EVENT_NOTICE},
        {JOB_CLEARED, JOB_NOT_ALLOWED, TEXT_HAS_NOT_WORKED, EVENT_FAILED},
        {JOB_FAILED, JOB_NO_REPEATER, TEXT_NO_REPEATER, EVENT_WARNING},
        {JOB_FAILED, JOB_RECEIVER_FULL, TEXT_RECEIVER_IS_FULL, EVENT_FAILED},
        {JOB_FAILED, JOB_NOT_SENT, TEXT_HAS_NOT_WORKED, EVENT_FAILED},
    };
    for (const auto& row : rows) {
        if (result.value == JobResult::SECRET || row.jobClass != result.jobClass ||
            row.code != result.code)
            continue;
        if (uiState_Emergency() == UI_EMERGENCY_NONE) {  // whoever calls for help has to see that
            uiEvt_Post(EVENT_START, row.tone);
            tellResult(row.text);
        } else {
            popup_Dismiss(screen_FindWindow(SCREEN_CALL_STATUS));
        }
        if (row.tone == EVENT_NOTICE) screen_UpdateCallEnd();
    }
}

void dlg_ShowBusyNotice(bool isOver) {
    popup_Dismiss(std::exchange(self.busyNotice, nullptr));
    if (isOver) return;
    PwWindow* popup = popup_CreateWindow(nullptr, SCREEN_BUSY_NOTICE, 0, key_GetLastKeyUnit());
    screen_SetLabelA(popup, LABEL_CLEAR);
    screen_SetLabelB(popup, LABEL_NONE);
    popup_SetTextById(popup, TEXT_WORKING, POPUP_WAIT);
    self.busyNotice = popup;
    popup_SetCallback(popup, dlg_BusyNoticeEvent);
}

void dlg_OpenProgress(uint32_t kind) {
    constexpr struct {
        LabelText label;
        UiText text;
    } rows[] = {{LABEL_CLEAR, TEXT_PRESS_A_KEY},
                {LABEL_NONE, TEXT_HOLD_UPRIGHT},
                {LABEL_CANCEL, TEXT_EMERGENCY_SOON}};
    const bool isKnown = kind >= PROGRESS_LONE_WORKER && kind <= PROGRESS_EMERGENCY;
    const size_t row = kind - PROGRESS_LONE_WORKER;
    PwWindow* popup = popup_CreateWindow(nullptr, SCREEN_PROGRESS, 0, UNIT_OF_ENGINE);
    popup_SetMode(popup, POPUP_UNTIL_KEY);
    screen_SetLabelA(popup, isKnown ? rows[row].label : LABEL_NONE);
    screen_SetLabelB(popup, LABEL_NONE);
    popup_SetTextById(popup, isKnown ? rows[row].text : TEXT_NONE, POPUP_ATTENTION);
    screen_SetDescriptorCallback(popup, dlg_ProgressSignal);
    popup_SetCallback(popup, dlg_ProgressEvent);
    uiState_HoldProgress();
}

void dlg_ProgressRedraw() {
    if (screen_GetTopScreenId() == SCREEN_PROGRESS) screen_Redraw(screen_GetTopWindow());
    if (screen_GetTopScreenId() == SCREEN_HOME) mmi_OnPositionTick();
}

void dlg_DismissScreen423() { popup_Dismiss(screen_FindWindow(SCREEN_PROGRESS)); }

void dlg_OpenScreen148() {
    if (screen_FindWindow(SCREEN_LONE_WORKER) != nullptr) return;
    PwWindow* popup = popup_CreateWindow(nullptr, SCREEN_LONE_WORKER, 0, UNIT_OF_ENGINE);
    popup_SetTimeout(popup, POPUP_ATTENTION, POPUP_LONG_MS);
    screen_SetLabelA(popup, LABEL_CLEAR);
    popup_SetTextById(popup, TEXT_ARE_YOU_WELL, POPUP_ATTENTION);
    popup_SetCallback(popup, nullptr);
    mmi_RestartIdleTimer();
}

void dlg_DismissScreen148() { popup_Dismiss(screen_FindWindow(SCREEN_LONE_WORKER)); }

void dlg_OnUpdateNotice(const OtapNotice& notice) {
    if (notice.failure > OTAP_FAILURE_STEP) return;
    self.update = notice;
    if (notice.outcome != OTAP_RUNS) popup_Show(SCREEN_UPDATE_RESULT);
}

const OtapNotice& uiSvc_GetSystemNotice() { return self.update; }

// The databases may be closed, so the update has kept the owner's wording for the display.
void dlg_ShowUpdateAtWork(PwWindow* popup, const OtapNotice& notice) {
    char text[UI_TEXT_SIZE];
    baseLib_Strlcpy(text, otap_OperationText(), sizeof text);
    if (strcmp(text, ".") == 0) {
        uiSvc_GetText(notice.operation == OTAP_ACTIVATE ? TEXT_UPDATING : TEXT_UNDOING, text,
                      sizeof text);
    }
    popup_AppendLine(text, sizeof text, Wording(TEXT_PLEASE_WAIT));
    popup_SetStyle(popup, POPUP_WAIT);
    popup_SetText(popup, text);
}

void dlg_OnLinkStatus(PwWindow* popup, const OtapNotice& notice) {
    const ScreenId screen = screen_GetWindowScreenId(popup);
    if (screen == SCREEN_FAULT) {
        dlg_ShowUpdateAtWork(popup, notice);
        popup_GetRecord(popup).locked = true;
    } else if (screen == SCREEN_UPDATE_ACTIVATE || screen == SCREEN_UPDATE_ROLL_BACK) {
        if (notice.outcome != OTAP_FAILED) return;
        uiEvt_RejectWithText(notice.failure == OTAP_FAILURE_NOT_ALLOWED ? TEXT_UPDATE_NOT_NOW
                                                                        : TEXT_HAS_NOT_WORKED);
    }
}

void popup_OpenNoticeList(PwWindow* popup) {
    const PwEventScope scope;
    const PopupRecord& record = popup_GetRecord(popup);
    screen_Close(popup);
    screen_OpenWith(popup->parent, SCREEN_UPDATE_ACTIVATE, record.openArg, record.unitAddress);
}

void posPage_PostTick() { osMsg_Call<posPage_OnTimer>(TASK_ID_UIMMI_ENGINE); }
