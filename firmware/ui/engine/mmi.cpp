#include "ui/engine/mmi.h"

#include <utility>

#include "cp/speaker/audioChan.h"
#include "cp/speaker/speakerDemand.h"
#include "cp/task/powerDown.h"
#include "hal/controls/backlight.h"
#include "hal/controls/volume.h"
#include "pers/core/activityReport.h"
#include "pers/core/relay.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/controllerMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/modeMessages.h"
#include "platform/crashDump.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "settings/ports.h"
#include "storage/config/paramDb.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiLink.h"
#include "ui/engine/uiNotices.h"
#include "ui/engine/uiState.h"
#include "ui/entry/partyRequests.h"
#include "ui/home/homeContent.h"
#include "ui/home/homeNames.h"
#include "ui/pages/listQuery.h"
#include "ui/popups/dialogs.h"
#include "ui/popups/popup.h"
#include "ui/screens/widgets.h"
#include "ui/window/draw.h"
#include "ui/window/drawLink.h"
#include "ui/window/surface.h"

namespace {

constexpr uint32_t REFRESH_PERIOD_MS = 100;

constinit struct {
    MmiState state;
    bool started;
    bool hasMode;
    bool hasEntered;
    ModeStatus mode = MODE_STATUS_OTHER;
    bool ready;
    bool refreshed;

    uint32_t holds;  // of the screen's timeout
    SoftTimer* refreshTimer;
    bool refreshWaits;
} self{};

// --- States

bool isInOperation() {
    return self.mode == MODE_STATUS_CONVENTIONAL || self.mode == MODE_STATUS_TRUNKED;
}

MmiState wantedState() {
    if (!self.started) return MMI_OFF;
    if (!self.hasMode || !self.hasEntered) return MMI_WELCOME;
    if (self.mode == MODE_STATUS_MINIMAL) return MMI_FAULT;
    if (self.mode == MODE_STATUS_RESTRICTED) return MMI_RESTRICTED;
    if (!isInOperation() || !self.ready) return MMI_SERVICE;
    return uiState_NoticeA() ? MMI_DISABLED : MMI_OPERATING;
}

void followRadio() {
    if (self.state != MMI_SWITCHING_OFF) mmi_SetState(wantedState());
}

// --- What the radio waits for, whatever is on the screen

// Nobody has to read the news of a crash before the radio goes on.
void onStartNotice(const StartNotice& notice) {
    if (notice.code == 0) osMsg_Call<osTask_FsClientStartStep2>(TASK_ID_FS_CLIENT);
}

void onMode(const ModeNotice& notice) {
    self.mode = notice.mode;
    self.hasMode = true;
}

// What needs the radio in operation begins: updates over the air, zones, Bluetooth.
void onModeEntered(const ModeEntered& entered) {
    self.hasEntered = true;
    self.ready = entered.status == MODE_READY;
    if (!self.ready || !isInOperation() || std::exchange(self.refreshed, true)) return;
    osMsg_SendEvent(TASK_ID_PERS, PERS_REQUEST_REFRESH);
    if (paramDb_RecordCount(table_bluetooth) != 0) {
        pers_Post(BluetoothRequest{.operation = BT_MENU_START});
    }
}

void onChannelDial(const ChannelDial& dial) {
    pers_Post(ChannelDialAnswer{.zone = dial.zone, .channel = dial.channel});
}

void goDark() {
    screen_DisableDrawing();
    disp_TearDownSurface();
}

void goDarkAndTell(void (*done)()) {
    goDark();
    done();
}

void registerPowerDown() {  // in PERS
    const auto client = [](void (*done)()) {
        osMsg_Call<goDarkAndTell>(TASK_ID_UIMMI_ENGINE, done);
    };
    if (!powerDown_RegisterClient(client)) osMsg_Call<goDark>(TASK_ID_UIMMI_ENGINE);
}

void switchOff(bool supplyFails) {
    pers_Post(PowerDownReady{.confirmed = 1});
    if (self.state == MMI_SWITCHING_OFF) return;
    mmi_SetState(MMI_SWITCHING_OFF);
    if (!supplyFails) return popup_Show(SCREEN_SWITCHING_OFF);
    // The user has been warned for 3 s, and now no client of the power-down is asked any more.
    popup_ShowText(TEXT_BATTERY_EMPTY);
    goDark();
}
void onPowerDown(const PowerDownRequest& request) {
    switchOff(request.reason == POWER_DOWN_SUPPLY);
}

constexpr MsgRow duties[] = {
    on<StartNotice::ID, onStartNotice>,
    on<PowerDownRequest::ID, onPowerDown>,
    on<RestartRequest::ID, [] { switchOff(false); }>,
    on<ModeNotice::ID, onMode>,
    on<ModeEntered::ID, onModeEntered>,
    on<OtapNotice::ID, dlg_OnUpdateNotice>,
    on<ChannelDial::ID, onChannelDial>,
};

// --- The engine's own signals

void onCaptureRequest(const ScreenCaptureRequest& request) {
    if (request.mode == SCREEN_CAPTURE_OFF) return uiCapture_SetAll(false);
    if (request.mode == SCREEN_CAPTURE_ALWAYS) uiCapture_SetAll(true);
    if (request.mode != SCREEN_CAPTURE_ONCE && request.mode != SCREEN_CAPTURE_ALWAYS) return;
    pers_Post(ScreenCaptureBegins{});
    screen_Repaint(true);
}

void onCaptureDone(const TaskEvent& done) {
    const bool overflowed = done.value == CAPTURE_PAINTED && draw_CaptureOverflowed();
    draw_CaptureStop();
    pers_Post(ScreenCaptureEnds{.overflowed = overflowed});
}

void onScreenTimeout(const TaskMessageBody& signal) {
    if (self.holds != 0 || !screen_IsUiRunning()) return;
    if (uiMode_Is0()) uiEvt_StopCurrent();
    screen_ForwardSignal(signal);
}

void onContrastStep(const DisplayContrastNotice& step) { uiEvt_AnswerKey(step.changed); }

constexpr MsgRow signals[] = {
    on<ScreenCaptureRequest::ID, onCaptureRequest>,
    on<UI_STARTED_WITHOUT_CRASH, [] {}>,
    on<SIGNAL_SCREEN_TIMEOUT, onScreenTimeout>,
    on<SIGNAL_REPAINT, [](const TaskEvent& signal) { screen_Repaint(signal.value != 0); }>,
    on<SIGNAL_CAPTURE_DONE, onCaptureDone>,
    on<DisplayContrastNotice::ID, onContrastStep>,
};

// What would be lost or stay open if no window took it.
constexpr MsgRow leftOver[] = {
    on<GroupScanStatus::ID, home_OnScanStatus>,
    on<DialServices::ID, [](const DialServices& services) { uiState_TakeUnitStatus(services); }>,
    on<ListOpenAnswer::ID, listQuery_CloseUnwanted>,
    on<FunctionAnswer::ID, home_FollowFunctions>,
    on<FunctionIndication::ID, home_FollowFunctions>,
    on<EmergencyNotice::ID, home_FollowFunctions>,
    on<TrunkStatus::ID, [](const TrunkStatus& status) { names_OnRecord(status, nullptr); }>,
    on<PreemptNotice::ID, home_OnPreempt>,
    on<ScreenOpenRequest::ID, [](const ScreenOpenRequest& open) { osHeap_Free(open.record); }>,
};

void onRefreshDue() {
    if (std::exchange(self.refreshWaits, false)) mmi_OnPositionTick();
}

// --- The start

void onVolume(uint8_t level, VolumeSource source) {  // in HAL or PERIODIC_INDICATOR
    if (source == VOLUME_CHANGED) osMsg_Call<actRep_ReportActivity>(TASK_ID_PERS);
    pers_Post(VolumeRequest{.unit = baseLib_OwnUnitAddress(), .level = level});
    pers_Post(VolumeNotice{.level = level});
}

void takeSpeaker(bool open) {
    uiState_SetSpeakerOpen(open);
    element_RefreshAll();
}
void onAudio(bool, bool) {  // in CP. The radio's own tones aren't shown.
    constexpr uint32_t RECEPTION = 3;
    osMsg_Call<takeSpeaker>(TASK_ID_UIMMI_ENGINE, audioChan_IsActive(RECEPTION));
}

void start() {
    const PwEventScope scope;
    pers_Post(UserInterfaceStarted{});
    hal_PostVolumeConfig(0, 0, onVolume);
    key_Start();
    osMsg_Call<registerPowerDown>(TASK_ID_PERS);
    self.started = true;
    followRadio();
}

}  // namespace

void mmi_UiLowTaskStart() {}
void mmi_UiLowHandleMessage(const TaskMessageBody& body) {
    switch (body.id & 0xFC00) {
        case 0x1C00:
            return avail_ForwardUiRequest(body);
        case 0x2400:
            return avail_RouteTaps(body);
    }
}

void mmi_TaskInit() {
    dispHal_Start();
    uiEvt_Start();
    cp_SetAudioIndication(onAudio);
    sysErr_KeepWords(CRASH_WORDS_UI_ENGINE, &self.state);
}

// It gets a copy of everything that PERS is told or tells. What nobody takes is dropped.
void mmi_TaskHandleMessage(const TaskMessageBody& body) {
    const PwEventScope scope;
    if (key_HandleMessage(body) || osMsg_Dispatch<signals>(body) || uiCall_IsSecret(body)) return;

    uiState_Take(body);
    osMsg_Dispatch<duties>(body);
    followRadio();
    if (body.id == ChannelStatusAnswer::ID) uiMode_OnAnswer(body);
    if (self.state == MMI_OPERATING) uiNotice_Announce(body);
    uiLink_HandleMessage(body);
    const bool taken = screen_IsUiRunning() && screen_ForwardSignal(body);
    if (!taken) osMsg_Dispatch<leftOver>(body);
    element_RefreshAll();
}

void mmi_PostUiStart() { osMsg_Call<start>(TASK_ID_UIMMI_ENGINE); }

MmiState mmi_GetState() { return self.state; }
bool mmi_IsInOperation() { return isInOperation(); }

void mmi_SetState(MmiState state) {
    if (state == self.state) return;
    if (state == MMI_SWITCHING_OFF) {  // its popup stands over what was there
        self.state = state;
        screen_FlushRefresh();
        return element_RefreshAll();
    }
    const bool wasWelcome = self.state == MMI_WELCOME;
    self.state = MMI_BETWEEN;
    screen_StopUi();
    uiEvt_StopCurrent();
    uiNotice_OnScreensClosed();
    self.state = state;
    if (!screen_StartUi(state)) return;
    disp_LightUp();
    if (state == MMI_WELCOME) screen_OpenNow(nullptr, SCREEN_WELCOME);
    if (state == MMI_OPERATING) uiNotice_OnOperating(wasWelcome);
    element_RefreshAll();
}

void mmi_RestartIdleTimer(bool lightsUp) {
    if (lightsUp && uiState_Emergency() != UI_EMERGENCY_SILENT) disp_LightUp();
    widget_StartTimeout();
}
void mmi_RestartIdleTimerDefault() { mmi_RestartIdleTimer(); }

void uiState_HoldProgress() { self.holds++; }
void uiState_ReleaseProgress() {
    if (self.holds != 0 && --self.holds == 0) mmi_RestartIdleTimerDefault();
}

void mmi_OnPositionTick() {
    if (!self.refreshTimer) {
        self.refreshTimer =
            osTimer_CreateFunction([] { osMsg_Call<onRefreshDue>(TASK_ID_UIMMI_ENGINE); });
    }
    self.refreshWaits = osTimer_IsRunning(self.refreshTimer);
    if (self.refreshWaits) return;
    ui_Signal(SIGNAL_REFRESH_LATE);
    osTimer_Start(self.refreshTimer, REFRESH_PERIOD_MS);
}
