#include "ui/home/home.h"

#include <utility>

#include "hal/power/boardStart.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/modeMessages.h"
#include "platform/osTimer.h"
#include "ui/engine/uiDial.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiNotices.h"
#include "ui/engine/uiRequests.h"
#include "ui/entry/digitEntry.h"
#include "ui/entry/digitScreens.h"
#include "ui/entry/partyRequests.h"
#include "ui/home/homeCalls.h"
#include "ui/home/homeComposer.h"
#include "ui/home/homeContent.h"
#include "ui/home/homeKeys.h"
#include "ui/home/homeList.h"
#include "ui/home/homeNames.h"
#include "ui/home/homeRows.h"
#include "ui/home/homeStatus.h"
#include "ui/home/homeUnread.h"
#include "ui/pages/contactPages.h"
#include "ui/pages/groupPages.h"
#include "ui/pages/page.h"
#include "ui/pages/posPage.h"
#include "ui/popups/dialogs.h"
#include "ui/popups/outcomes.h"
#include "ui/screens/screenTable.h"
#include "ui/screens/widgets.h"
#include "ui/window/surface.h"

namespace {

constexpr uint32_t OWN_NAME_MS = 6100;
constexpr uint32_t REQUEST_DELAY_MS = 1500;

constinit struct {
    PwWindow* window;
    bool initDone;
    void (*oneShot)();
    SoftTimer* idleTimer;
    SoftTimer* requestTimer;
    TrunkOperation request;
    uint32_t requestDelay;
} self{};

bool isOperating() {
    return mmi_GetState() == MMI_OPERATING && home_Record().screenId == SCREEN_HOME;
}

void paint(PwGc& gc) {
    const HomeRecord& home = home_Record();
    const bool coloured = home.emphasis && disp_DisplayModeIs2();
    screen_FillBackground(gc, coloured ? disp_GetColour(COLOUR_ALARM_BACKGROUND) : home.colourA);
    gc.colour = home.colourB;
    widget_DrawRows(gc, home.emphasis);
    widget_SetSoftKeyBar(home.labelA, home.labelB, home.scrollUp, home.scrollDown);
}

// --- Messages that both kinds of operation take alike

// Who has the radio on his belt must hear that it goes off.
void onPowerDownWarning(const PowerDownWarning& warning) {
    if (warning.warns != 1) return;
    uiEvt_Post(EVENT_START, EVENT_WARNING);
    screen_OpenNow(nullptr, SCREEN_POWER_DOWN_WARNING);
}

void onPositionUpdates(const PositionUpdatesState& state) {
    if (state.subject != 0 || state.on) return;
    screen_ScheduleRefresh();
    position_Refresh();
}

void onOwnPosition(const OwnPosition& position) {
    if (!position.isFirst) return;
    screen_OpenNow(nullptr, SCREEN_POSITION);
    ui_Signal(SIGNAL_POSITION_ON, 1);
    position_Update(position);
}

void onUnitPosition() {
    const UnitPositionNotice& notice = uiState_LastUnitPosition();
    if (notice.reason == POSITION_RECEIVED) return popup_Show(SCREEN_UNIT_HEARD);
    if (uiState_ShareActive() && uiState_ShareId() != notice.unitId) return;
    uiState_StoreShare(notice.position);
    uiState_ShowShare(notice.position.hasDistance, notice.unitId, notice.name);
}

// PERS tracks a unit that the user has asked for, or no longer.
void uiState_OnMessage1CFF(const TrackingAnswer& answer) {
    constexpr uint32_t TRACKED = 6, NOT_TRACKED = 7, UNTRACKED = 8, NOT_UNTRACKED = 9;
    if (!uiState_MatchesNotice(answer)) return;
    if (answer.result == TRACKED) popup_ShowTextToDefault(TEXT_UNIT_TRACKED);
    if (answer.result == UNTRACKED) popup_ShowTextToDefault(TEXT_UNIT_UNTRACKED);
    if (answer.result == NOT_TRACKED || answer.result == NOT_UNTRACKED) {
        uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
    }
}

// A number that is being entered asks for its own way of dialling.
void onDialServices(const DialServices& services) {
    if (uiState_TakeUnitStatus(services) && !screen_StackHasKind(SCREEN_KIND_DIGITS))
        uiState_ReloadParty(home_Record().params.home.entryScreen);
}

void onVolume() {
    if (!screen_GetStartupHold()) popup_Reevaluate();  // else the knob only says where it stands
}

void onUpdateReady() {
    const auto& update = uiState_ItemPermissions();
    if (!update.mayActivate) popup_Dismiss(screen_FindWindow(SCREEN_UPDATE_READY));
    if (!update.asksToActivate) return;
    screen_RefreshUnlessTyping();
    popup_Show(SCREEN_UPDATE_READY);
}

void onScreenTimeout() {
    uiState_ClearPending();
    if (screen_GetTopScreenId() != SCREEN_HOME) return screen_ScheduleRefresh();
    uiState_EndPending();
}

void onTurn() {
    screen_OnSignal805C();
    screen_Redraw(screen_GetTopWindow());
    uiEvt_PostEvent5();
}

constexpr MsgRow commonMessages[] = {
    on<DialServiceAnswer::ID, digit_SetParty>,
    on<DialServices::ID, onDialServices>,
    on<PowerDownWarning::ID, onPowerDownWarning>,
    on<PositionUpdatesState::ID, onPositionUpdates>,
    on<OwnPosition::ID, onOwnPosition>,
    on<EmergencyNotice::ID, home_FollowFunctions>,
    on<CallLogSnapshot::ID, uiState_OnMessage1C94>,
    on<UnitPositionNotice::ID, onUnitPosition>,
    on<TrackingAnswer::ID, uiState_OnMessage1CFF>,
    on<VolumeNotice::ID, onVolume>,
    on<OtapOffer::ID, onUpdateReady>,
    on<DirectoryDetails::ID, uiState_OnMessage1D2B>,
    on<RestartNotice::ID, [] { screen_OnUnitMessage(true); }>,
    on<NotificationShow::ID,
       [](const TaskMessageBody& note) { popup_OnMessage1D57(self.window, note); }>,
    on<NotificationClose::ID,
       [](const TaskMessageBody& note) { popup_OnMessage1D59(self.window, note); }>,
    on<SIGNAL_SCREEN_TIMEOUT, onScreenTimeout>,
    on<SIGNAL_ASK_CODE, [] { uiState_OnSignal801B(true, self.window); }>,
    on<ScreenOpenRequest::ID, menu_OnSignal8021>,
    on<SIGNAL_REFRESH_LATE, home_Update>,
    on<SIGNAL_NOTICE_READ, home_Update>,
    on<SIGNAL_BATTERY_LOW, [] { popup_ShowText(TEXT_BATTERY_LOW); }>,
    on<SIGNAL_POSITION_ON, [](const TaskEvent& signal) { uiEvt_IndicatorOn(signal.value == 0); }>,
    on<SIGNAL_POSITION_OFF, [](const TaskEvent& signal) { uiEvt_IndicatorOff(signal.value == 0); }>,
    on<SIGNAL_REFRESH_HOME, home_Update>,
    on<SIGNAL_RETURN_HOME, screen_OnSignal805A>,
    on<SIGNAL_TURN_DISPLAY, onTurn>,
};

// --- Trunked operation: keys

void home_OnActivity() {
    if (uiState_UnitActivityFlag())
        uiReq_Send({.operation = TRUNK_ALL_OFF, .exclusive = 1, .entry = 1});
    uiState_MarkActivity();
}

void onDigit(uint32_t keyValue) {
    if (uiMode_Is0()) {
        if (home_GetContentCode() == HOME_NOTICE) return uiEvt_PostEvent6();
        uiState_ClearPending();
        screen_OpenNow(self.window, home_Record().params.home.entryScreen, keyValue);
        return;
    }
    const bool sendsTones =
        (uiState_DirectDial() && !uiState_UnitInCall()) || uiState_DirectDialOverride();
    // Whoever dials a colleague while his group's call still stands would then talk to all of them.
    const bool isForGroup = uiState_Call().flags & CALL_FLAG_GROUP;
    if (uiMode_Is4() && uiState_TalkPathOpen() && sendsTones && !isForGroup) {
        screen_SendEntryClass(uiState_CurrentParty(), DIAL_TONES, 0);
        screen_OpenNow(self.window, SCREEN_TONES_IN_CALL, keyValue);
        return;
    }
    home_CollectDigit(widget_Mask25(keyValue));
}

void onKey(uint32_t keyValue) {
    const UiKey key = widget_Mask25(keyValue);
    home_OnActivity();
    widget_StopTimeout();
    if (key == UI_KEY_UP || key == UI_KEY_DOWN) return home_Scroll(key);
    homeList_CloseAfterStatus();
    home_FlushRequest();
    if (key == UI_KEY_LEFT || key == UI_KEY_RIGHT) return home_SoftKeyAction(key);
    if (key_IsDigit(key)) return onDigit(keyValue);
    if (key != UI_KEY_TALK) return;
    if (uiState_CallKeyLocked()) return uiEvt_RefuseToTalk();
    home_CallKey(widget_KeySource(keyValue), true);
}

bool stepsThroughNames(uint32_t mode) {
    return mode >= SCROLL_STEPS_GROUPS && mode <= SCROLL_STEPS_ALL_GROUPS;
}

void onKeyRepeat() {
    const UiKey key = key_GetLastKey();
    if (key != UI_KEY_UP && key != UI_KEY_DOWN) return;
    if (uiCfg_KeyRepeat() && stepsThroughNames(home_Record().params.home.scrollMode))
        home_Scroll(key);
}

void sendRequest() { home_SendRequest(self.request, {.delay = self.requestDelay}); }
void onRequestDue() {
    if (self.requestTimer && !osTimer_IsRunning(self.requestTimer)) sendRequest();
}

void deferRequest(TrunkOperation request, uint32_t delay) {
    self.request = request;
    self.requestDelay = delay;
    if (!self.requestTimer) self.requestTimer = osTimer_CreateCall(home_PostStep<onRequestDue>);
    osTimer_Start(self.requestTimer, REQUEST_DELAY_MS);
}

// --- Trunked operation: messages

void onUnitNotice(const UnitNotice& notice) {
    const bool monitorEnds = notice.subject == UNIT_MONITORS && notice.secondValue == UNIT_ENDS;
    if (monitorEnds) home_StartIdleTimer();
    if (monitorEnds || notice.subject == UNIT_KILLED || notice.subject == UNIT_STUNNED) {
        home_Refresh();
    }
}

void onCallOver() {
    if (const auto callback = std::exchange(self.oneShot, nullptr)) callback();
}

void onDialRefusal(const DialRefusal& refusal) {
    if (refusal.code == 0) return uiEvt_AnswerKey(home_Dismiss());  // "*#" without a call
    call_OnOutcome({.result = refusal.code});
}

void home_OnResult(const TrunkSelectResult& result) {
    if (result.code == TRUNK_SELECT_LIST_FULL) return uiEvt_RejectWithText(TEXT_NO_ROOM_FOR_GROUP);
    switch (result.resultKind) {
        case TRUNK_SWITCHES_ALL:
            if (result.code != TRUNK_SELECT_DONE) return uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
            return popup_ShowText(result.on ? TEXT_GROUP_SCAN_ON : TEXT_GROUP_SCAN_OFF);
        case TRUNK_SWITCHES_ENTRY:
            if (result.code != TRUNK_SELECT_DONE)
                return uiEvt_RejectWithText(TEXT_GROUP_NOT_SWITCHABLE);
            return popup_ShowText(result.on ? TEXT_GROUP_ADDED : TEXT_GROUP_REMOVED);
        case TRUNK_SELECTS_ENTRY:
            if (result.code == TRUNK_SELECT_IS_HOME) uiEvt_RejectWithText(TEXT_GROUP_NOT_AVAILABLE);
    }
}

void onShowGroups() {
    if (!uiMode_Is0()) return uiEvt_PostEvent6();
    msgPage_OpenMessages(nullptr, 1, uiState_GetCurrentUnit());
    uiEvt_Post(EVENT_START, EVENT_SWITCHED_ON);
}

void onNetworkState(const NetworkState& network) {
    if (network.bearerActive) home_Refresh();
}

void onTalkProgress(const TalkProgress& progress) {
    if (progress.code == TALK_NOT_NOW) {
        if (uiState_Emergency() != UI_EMERGENCY_SILENT) uiEvt_RefuseToTalk();
        return;
    }
    if (progress.code == TALK_CALL_ENDS) return home_OnKeyTooLate();
    if (progress.code == TALK_INTERRUPT_UNKNOWN) return status_ShowText(TEXT_NO_INTERRUPT_ON);
    textStatus_OnProgress(progress);
}

void onMarker(const TaskEvent& signal) {
    if (uiMode_Is0()) home_SetMarker(signal.value != 0);
}

void home_OnIdleTimeout() {
    if (home_IdleTimerRunning()) return;  // it has been started again meanwhile
    home_StopIdleTimer();
    home_Refresh();
    if (!uiState_UnitStatusBit(CHANNEL_IS_UNREGISTERED)) return;
    uiEvt_Post(EVENT_START, EVENT_CALL_NOT_ALLOWED);
    popup_ShowText(TEXT_NOT_REGISTERED);
}

void onStepZone(const TaskEvent& signal) {
    if (!uiMode_Is0() || uiState_ScrollOverride()) return uiEvt_PostEvent6();
    homeList_Step(LIST_TRUNK_ZONES, signal.value != 0 ? 1 : -1, HOME_LIST_OF_CURRENT);
    screen_ScheduleRefresh();
}

constexpr MsgRow trunkedMessages[] = {
    on<UnitNotice::ID, onUnitNotice>,
    on<JobNotice::ID, call_OnProgress>,
    on<CallNotice::ID, call_OnRecord>,
    on<RequestLockFree::ID, onCallOver>,
    on<TextSettings::ID, home_Refresh>,
    on<CallPresentation::ID, textStatus_OnText>,
    on<CallTimer::ID, textStatus_OnTimer>,
    on<GroupScanStatus::ID, home_OnScanStatus>,
    on<PowerIndication::ID, uiState_ShowPowerIndication>,
    on<DialAnswer::ID, call_OnOutcome>,
    on<DialRefusal::ID, onDialRefusal>,
    on<FunctionAnswer::ID, home_FollowFunctions>,
    on<FunctionIndication::ID, home_FollowFunctions>,
    on<DialEnded::ID, home_ShowExtra>,
    on<NetworkState::ID, onNetworkState>,
    on<TrunkSelectResult::ID, home_OnResult>,
    on<TrunkListShown::ID, onShowGroups>,
    on<TrunkStatus::ID, [](const TrunkStatus& status) { names_OnRecord(status, self.window); }>,
    on<PreemptNotice::ID, home_OnPreempt>,
    on<TalkProgress::ID, onTalkProgress>,
    on<BearerNotice::ID, home_Refresh>,
    on<StatusRead::ID, call_OnRecordCleared>,
    on<SIGNAL_KEY_REPEAT, onKeyRepeat>,
    on<SIGNAL_MARKER, onMarker>,
    on<SIGNAL_HOME_IDLE, home_OnIdleTimeout>,
    on<SIGNAL_TALK_STATUS_OVER, textStatus_OnTimeout>,
    on<SIGNAL_STEP_ZONE, onStepZone>,
};

// --- The window

void onFocus() {
    if (!isOperating()) {
        statusBanner_Hide();
        return widget_HideSoftKeyBar();
    }
    statusBanner_Show();
    widget_ShowSoftKeyBar();
    widget_StartTimeout();  // what came meanwhile has its minute now
    uiState_ReloadParty(home_Record().params.home.entryScreen);
    if (statusBanner_TimerPending()) statusBanner_RestartTimer();
    home_Update();  // what has come since may not have got here
    home_DrawRows();
}

// Before the radio operates and while it restarts, it only carries popups.
bool onMessage(const PwEvent& event) {
    const TaskMessageBody& message = *event.message;
    if (message.id == PopupRequest::ID) {
        popup_OnRequest(static_cast<const PopupRequest&>(message), screen_GetTopWindow());
        return true;
    }
    if (!isOperating()) return false;
    if (homeList_HandleMessage(message) || osMsg_Dispatch<commonMessages>(message)) return true;
    return uiState_IsTrunked() ? home_HandleEvent(event) : mmi_HandleHomeEvent(event);
}

// What stands there for a while would stay: its timers find no home screen.
void forgetPassing() {
    homeList_Cancel();
    mmi_ForgetTexts();
    textStatus_Release();
    textStatus_ClearFlags();
    home_StopHoldTimer();
    home_StopPartyTimer();
    call_GiveUp();
    uiCall_SetOnHome(false);
}

bool onEvent(const PwEvent& event) {
    HomeRecord& home = home_Record();
    switch (event.kind) {
        case PW_EVENT_KEY:
        case PW_EVENT_KEY_RELEASE:
            if (!isOperating()) break;
            return uiState_IsTrunked() ? home_HandleEvent(event) : mmi_HandleHomeEvent(event);
        case PW_EVENT_MESSAGE:
            return onMessage(event);
        case PW_EVENT_REFRESH:
            if (!screen_IsReturn(event)) break;
            screen_CloseOverlays();
            screen_Focus(event.window);
            home_DrawRows();
            uiNotice_AskIfWell();
            break;
        case PW_EVENT_FOCUS_IN:
            onFocus();
            break;
        case PW_EVENT_DESTROY:
            forgetPassing();
            screen_DestroyWindow(event.window);
            self.window = nullptr;
            break;
        case PW_EVENT_COLOURS:
            home.colourA = disp_GetColour(COLOUR_HOME_BACKGROUND);
            home.colourB = disp_GetColour(COLOUR_HOME_TEXT);
            break;
        case PW_EVENT_FOCUS_OUT:
            break;
    }
    return true;
}

}  // namespace

PwWindow* home_Create(PwWindow* parent, ScreenId screen, uintptr_t argument, uint32_t unit) {
    if (self.window) {  // there is only one
        screen_ScheduleRefresh();
        return nullptr;
    }
    ScreenDescriptor descriptor;
    screen_InitDescriptor(descriptor, argument, unit);
    screen_FillDescriptor(descriptor, screen);
    descriptor.colourA = disp_GetColour(COLOUR_HOME_BACKGROUND);
    descriptor.colourB = disp_GetColour(COLOUR_HOME_TEXT);
    self.window = screen_CreateWindowLike(parent, descriptor, sizeof(HomeRecord));
    screen_SetCallbacks(self.window, paint, onEvent);
    homeList_Init();
    widget_ResetRows();
    if (isOperating() && uiState_IsTrunked() && !std::exchange(self.initDone, true)) {
        home_InitOnFirstMessage();
    }
    home_Update();
    return self.window;
}

PwWindow* home_Window() { return self.window; }
HomeRecord& home_Record() { return screen_GetPrivate<HomeRecord>(self.window); }

void home_ShowRestart(PwWindow*, bool restarts) {
    home_Record().screenId = SCREEN_RESTARTING;
    home_Record().emphasis = false;
    widget_ResetRows();
    if (restarts) widget_SetSingleTextRow(TEXT_RESTARTING);
    onFocus();
}

void home_Update() {
    if (!self.window || !isOperating()) return;
    if (uiState_IsTrunked()) return home_Refresh();
    mmi_ComposeHomeScreen();
}

void home_DrawRows() { screen_Redraw(self.window); }

void uiState_SetScroll(bool up, bool down) {
    HomeRecord& home = home_Record();
    home.scrollUp = up;
    home.scrollDown = down;
    home.entryFlag = up || down;
}

void home_RunStep(void (*step)()) {
    const PwEventScope scope;
    if (self.window && isOperating()) step();
}

void home_CollectDigit(UiKey key) {
    DigitSequence sequence = DIGITS_NONE;
    const bool isUsed = digit_Collect(&sequence, key_ToDigit(key), true);
    const bool isMeant = sequence != DIGITS_HASH || screen_Shows(UI_KEY_RIGHT);
    uiEvt_AnswerKey(isUsed && isMeant && digit_Submit(uiState_GetUiMode(), sequence));
}

bool home_HandleEvent(const PwEvent& event) {
    if (event.kind == PW_EVENT_KEY) onKey(event.value);
    if (event.kind == PW_EVENT_KEY_RELEASE) home_OnActivity();
    if (event.kind == PW_EVENT_MESSAGE) osMsg_Dispatch<trunkedMessages>(*event.message);
    return true;
}

void home_CallGroup(uint32_t source) {
    if (!self.window || uiState_Key23Blocked()) return;
    // He talks in its call, of which nobody here knows.
    if (uiMode_Is0() && uiState_Emergency() == UI_EMERGENCY_SILENT) return;
    home_OnActivity();
    homeList_CloseAfterStatus();
    home_FlushRequest();
    if (!uiState_CallKeyLocked()) home_CallKey(source, false);
}

void home_InitOnFirstMessage() {
    home_StartIdleTimer();
    if (uiCfg_HomeStyle() == HOME_STYLE_STORED_NUMBER && hal_HasSideKeys()) {
        uiReq_Send({.operation = TRUNK_LIST_EDIT_ENDS});
    }
}

void home_SetOneShotCallback(void (*callback)()) {
    if (std::exchange(self.oneShot, callback) && callback) sysErr_Record(1503);
}

void home_Scroll(UiKey key) {
    const HomeRecord& home = home_Record();
    const bool down = key == UI_KEY_DOWN;
    if (uiMode_Is0() && uiState_ScrollsUnread())
        return down ? uiState_ScrollDown() : uiState_ScrollUp();
    const ScreenId target = home.params.home.scrollTarget;
    const uint32_t mode = home.params.home.scrollMode;
    const bool isName = target == SCREEN_TRUNK_ZONES || target == SCREEN_TRUNK_GROUPS;
    const bool isOffered =
        target == SCREEN_TRUNK_ZONES ? names_SideAOffered() : names_SideBOffered();
    if (!home.entryFlag || mode == SCROLL_NOTHING || (isName && !isOffered))
        return uiEvt_PostEvent6();

    const int16_t step = down ? 1 : -1;
    if (target == SCREEN_STORED_CALLS && hal_HasSideKeys()) {
        return homeList_Step(LIST_TRUNK_NUMBERS, step, 1);
    }
    const uint32_t argument = isName && mode != SCROLL_STEPS_ALL_GROUPS ? HOME_LIST_OF_CURRENT : 0;
    if (stepsThroughNames(mode)) {
        homeList_Step(mode == SCROLL_STEPS_ZONES ? LIST_TRUNK_ZONES : LIST_TRUNK_GROUPS, step,
                      argument);
        if (mode == SCROLL_STEPS_ALL_GROUPS) home_DeferRequestB(1);
        return;
    }
    if (target == SCREEN_TRUNK_STATUSES && !menu_Screen93Available()) return uiEvt_PostEvent6();
    if (isName) page_SetReadMove(down ? DIRECTION_DOWN : DIRECTION_UP);
    screen_OpenNow(self.window, target, argument);
    uiEvt_PostEvent5();
}

bool home_MayRetry() { return !uiState_UnitLastCallEmpty() && !uiState_LastCall().valid; }

void home_StartIdleTimer() {
    if (uiState_IdleTimerInhibited()) return;
    if (!self.idleTimer) self.idleTimer = osTimer_CreateEvent(SIGNAL_HOME_IDLE);
    osTimer_Start(self.idleTimer, OWN_NAME_MS);
}
void home_StopIdleTimer() { ui_DeleteTimer(&self.idleTimer); }
bool home_IdleTimerRunning() { return self.idleTimer && osTimer_IsRunning(self.idleTimer); }

void home_DeferRequestB(uint32_t delay) {
    const bool onlyOther = !names_SideBOffered() && names_SideAOffered();
    deferRequest(onlyOther ? TRUNK_REPAIR_GROUP : TRUNK_REPAIR_ZONE, delay);
}
void home_FlushRequest() {
    if (!home_RequestWaits()) return;
    ui_DeleteTimer(&self.requestTimer);
    sendRequest();
}
bool home_SeekZoneNow() {
    if (!home_RequestWaits() || !names_PairIsMissing()) return false;
    home_FlushRequest();
    return true;
}
bool home_RequestWaits() { return self.requestTimer && osTimer_IsRunning(self.requestTimer); }
