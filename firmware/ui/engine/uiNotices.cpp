#include "ui/engine/uiNotices.h"

#include <algorithm>
#include <utility>

#include "cp/audio/alertRecords.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/lineMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/privacyMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/interface/trunkMessages.h"
#include "pers/talk/talkKeys.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"
#include "ui/engine/mmi.h"
#include "ui/engine/uiEvents.h"
#include "ui/engine/uiRequests.h"
#include "ui/engine/uiState.h"
#include "ui/entry/msgEntry.h"
#include "ui/home/homeAlt.h"
#include "ui/popups/dialogs.h"
#include "ui/popups/outcomes.h"
#include "ui/popups/popupReactions.h"
#include "ui/screens/menuActions.h"
#include "ui/screens/widgets.h"

namespace {

struct SpokenName {
    SpokenSubject subject;
    uint16_t number;
    uint16_t zone;

    bool operator==(const SpokenName&) const = default;
};

constinit struct {
    uint32_t expectedFunctions;  // a bit for each
    bool expectsScan;
    bool hasTransmitted;    // since the talk key went down
    bool knowsOfStrangers;  // who have the channel, since he began to speak hands-free
    bool alarmWarns;
    bool cannotDecrypt;
    uint32_t heat;  // 0 to 3
    uint32_t progressKind;
    uint8_t batteryBars = UI_BATTERY_UNKNOWN;
    bool isSupplyLow;   // and the radio goes off, so it no longer transmits
    SpokenName spoken;  // where the radio is, also without a voice slot
    bool speaks;
    bool hidesFullLog;  // a silent emergency keeps it from the user
} self{};

void tellSwitched(bool on, UiText text) {
    uiEvt_Post(EVENT_START, on ? EVENT_SWITCHED_ON : EVENT_SWITCHED_OFF);
    popup_ShowText(text);
}

// --- Functions and scanning

struct FunctionTexts {
    uint32_t function;
    UiText on;
    UiText off;
};
constexpr FunctionTexts functionTexts[] = {
    {FUNCTION_TALK_AROUND, TEXT_TALK_AROUND_ON, TEXT_TALK_AROUND_OFF},
    {FUNCTION_DO_NOT_DISTURB, TEXT_DO_NOT_DISTURB_ON, TEXT_DO_NOT_DISTURB_OFF},
    {FUNCTION_MONITOR_HELD, TEXT_MONITOR_ON, TEXT_MONITOR_OFF},
    {FUNCTION_LOW_POWER, TEXT_LOW_POWER_ON, TEXT_LOW_POWER_OFF},
    {FUNCTION_PRIVACY, TEXT_PRIVACY_ON, TEXT_PRIVACY_OFF},
    {FUNCTION_CALL_QUEUING, TEXT_QUEUING_ON, TEXT_QUEUING_OFF},
    {FUNCTION_ALL_GROUPS, TEXT_SCANNING_ON, TEXT_SCANNING_OFF},
};

void onFunction(const FunctionIndication& indication) {
    for (const FunctionTexts& texts : functionTexts) {
        const uint32_t bit = 1u << texts.function;
        if (texts.function != indication.function || !(self.expectedFunctions & bit)) continue;
        self.expectedFunctions &= ~bit;
        if (indication.state > FUNCTION_IS_OFF) return uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
        const bool on = indication.state == FUNCTION_IS_ON;
        tellSwitched(on, on ? texts.on : texts.off);
    }
}

// The outputs that the user switches. An answer tells how one stands, all else how it has changed.
void onOutput(const OutputReport& report) {
    const auto index = static_cast<uint32_t>(std::ranges::find(SWITCHED_OUTPUTS, report.function) -
                                             SWITCHED_OUTPUTS);
    if (index == std::size(SWITCHED_OUTPUTS)) return;
    char name[sizeof report.name.text];
    uiText_Copy(name, report.name.text);
    if (report.hasChanged && !report.isOn) ui_Signal(SIGNAL_OUTPUT_OFF);
    if (!report.hasChanged) {
        outputs_ShowState(index, report.isOn, name);
    } else if (report.isToBeShown) {
        outputs_ShowChange(index, report.isPress, report.isOn, report.followsPress, name);
    }
}

void onScanResult(const ScanResult& result) {
    if (result.outcome == SCAN_OUTCOME_QUEUED || !std::exchange(self.expectsScan, false)) return;
    if (result.outcome == SCAN_OUTCOME_REFUSED) return uiEvt_RejectWithText(TEXT_CANNOT_SCAN);
    tellSwitched(result.started, result.started ? TEXT_SCANNING_ON : TEXT_SCANNING_OFF);
}

// --- The name of what the user has chosen, where a voice slot has it

void requestSpeech(AlertAction action) {
    const SpokenName& name = self.spoken;
    pers_Post(AlertRequest{.requestKind = ALERT_SPOKEN,
                           .recordType = name.subject,
                           .event = name.number,
                           .subEvent = name.zone,
                           .action = action});
}
void stopSpeaking() {
    if (std::exchange(self.speaks, false)) requestSpeech(ALERT_STOP);
}

// The radio may come back from somewhere else, or tell its channel once more.
void speak(const SpokenName& name, bool byUser) {
    if (name == self.spoken) return;
    stopSpeaking();
    self.spoken = name;
    self.speaks = byUser && uiState_Emergency() != UI_EMERGENCY_SILENT &&
                  alertQ_SlotOf(name.subject, name.number, name.zone) != 0;
    if (self.speaks) requestSpeech(ALERT_START);
}

void onChannelName(const ChannelName& channel) {
    const bool isTrunked = channel.entry == PARAM_NO_RECORD;
    speak({isTrunked ? SPOKEN_SYSTEM : SPOKEN_CHANNEL, static_cast<uint16_t>(channel.position),
           isTrunked ? uint16_t{0} : dbGet_ZoneOfEntry(channel.entry)},
          channel.announced != 0);
}
void onScanBegins(const ScanDetails& scan) {
    const uint16_t number = paramDb_ReadField(scanList_number, scan.list);
    speak({SPOKEN_CHANNEL, number, dbGet_ZoneOfScanList(scan.list)}, scan.byUser != 0);
}
void onTrunkStatus(const TrunkStatus& status) {
    if (status.hasDirectory) speak({SPOKEN_TRUNK_GROUP, status.group}, status.announces);
}

// --- The transmitter

void onTransmit(const TransmitNotice& notice) {
    if (notice.on == TRANSMIT_ON) {
        self.hasTransmitted = true;
        stopSpeaking();
    }
    if (notice.on == TRANSMIT_TIME_NEARLY_OVER) uiEvt_Post(EVENT_START, EVENT_TALK_TIME_ENDS);
}

// Speech holds no key, and asks again each second. Whoever hears the others knows why he isn't on
// the air.
bool isNewSpeechOverStrangers(const TransmitKeyState& key) {
    const bool isOverStrangers = uiState_TalksHandsFree() && key.source == TALK_KEY_HEADSET &&
                                 key.value == KEY_CHANNEL_BUSY && !uiState_IsSpeakerOpen();
    return isOverStrangers && !std::exchange(self.knowsOfStrangers, true);
}

void onTalkKey(const TransmitKeyState& key) {
    if (key.state != KEY_NOT_GRANTED) {
        self.hasTransmitted = self.knowsOfStrangers = false;
        return;
    }
    key_ForgetHolders(key.source);
    // A trunked system's answers are told by the home screen.
    if (key.value == KEY_NO_OBJECTION || uiState_IsTrunked()) return;
    if (!key_IsTalkKeyDown() && !isNewSpeechOverStrangers(key)) return;
    if (uiState_Emergency() == UI_EMERGENCY_SILENT || self.isSupplyLow) return;
    if (key.value == KEY_CHANNEL_BUSY) return uiEvt_PopupWithEvent56(TEXT_CHANNEL_BUSY);
    if (key.value == KEY_CHANNEL_NOT_CHECKED && uiState_SelectionMode())
        return uiEvt_PopupWithEvent56(TEXT_NO_REPEATER);
    if (key.value == KEY_UNIT_NOT_REACHED) return uiEvt_PopupWithEvent56(TEXT_CANNOT_BE_REACHED);
    const bool hasTransmitted = std::exchange(self.hasTransmitted, false);
    if (hasTransmitted && uiState_Emergency() != UI_EMERGENCY_NONE)
        return;  // which has the channel
    if (uiState_LacksPrivacyKey()) return uiEvt_PopupWithEvent56(TEXT_CANNOT_DECRYPT);
    // Whoever was warned may have ended in time, and a lock-out is over some day.
    const bool timedOut = uiState_TalkTimeWasUp() && (hasTransmitted || linkSlot_AreAllBlocked());
    uiEvt_PopupWithEvent56(timedOut ? TEXT_TALKED_TOO_LONG : TEXT_CANNOT_TRANSMIT);
}

// --- Privacy

void onPrivacy(const PrivacyIndication& privacy) {
    const bool wasUnreadable = std::exchange(self.cannotDecrypt, privacy.cannotDecrypt);
    if (privacy.cannotDecrypt && !wasUnreadable) popup_ShowText(TEXT_CANNOT_DECRYPT);
}

void onPrivacyEvent(const PrivacyEvent& event) {
    if (event.code == PRIVACY_CLEAR_SPEECH) uiEvt_PopupWithEvent56(TEXT_NOT_ENCRYPTED);
}

// --- Supply and temperature

void onRadioState(const RadioStateNotice& notice) {
    if (notice.state == RADIO_SUPPLY_LOW) {
        self.isSupplyLow = true;
        return uiEvt_PopupWithEvent56(TEXT_BATTERY_EMPTY);
    }
    if (notice.state == RADIO_TX_SENSE_ALARM) return uiEvt_PopupWithEvent56(TEXT_CHECK_ANTENNA);
    if (notice.state > RADIO_HEAT_NORMAL) return;
    const uint32_t heat = notice.state == RADIO_HEAT_NORMAL ? 0 : notice.state + 1;
    const uint32_t former = std::exchange(self.heat, heat);
    if (heat != 0 && heat >= former) uiEvt_PopupWithEvent56(TEXT_RADIO_HOT);  // else it cools
}

void onBattery() {
    if (uiState_Emergency() == UI_EMERGENCY_SILENT) return;  // until it is over
    const uint8_t former = std::exchange(self.batteryBars, uiState_BatteryBars());
    if (self.batteryBars != 0 || former == 0) return;
    uiEvt_Post(EVENT_START, EVENT_WARNING);
    ui_Signal(SIGNAL_BATTERY_LOW);
}

// --- Emergencies, and the timers that lead to one

void tellFullLog() {
    self.hidesFullLog = false;
    popup_ShowText(TEXT_LOG_FULL);
}

void onEmergency(const EmergencyNotice& notice) {
    switch (uiState_EmergencyStep(notice.code)) {
        case EMERGENCY_STEP_BEGINS:
            screen_ScheduleRefresh();
            mmi_RestartIdleTimer();
            return uiEvt_PostLatched(EVENT_START, EVENT_EMERGENCY);
        case EMERGENCY_STEP_ENDS:
            uiEvt_PostLatched(EVENT_STOP, EVENT_EMERGENCY);
            if (self.hidesFullLog) tellFullLog();
            onBattery();
            return msgEntry_OnEmergencyOver();
        case EMERGENCY_STEP_FAILS:
            return uiEvt_PopupWithEvent56(TEXT_EMERGENCY_FAILED);
        case EMERGENCY_STEP_BEGINS_SILENTLY:
        case EMERGENCY_STEP_GOES_ON:
            return;
    }
}

void onProgress() {
    const uint32_t kind = uiState_ProgressKind();
    if (kind == std::exchange(self.progressKind, kind)) {
        if (kind != 0) dlg_ProgressRedraw();
        return;
    }
    dlg_DismissScreen423();
    uiEvt_Post(kind != 0 ? EVENT_START : EVENT_STOP, EVENT_LONE_WORKER);
    if (kind != 0) dlg_OpenProgress(kind);
}

void onAlarmPhase(const AlarmPhaseNotice& notice) {
    const bool warns = notice.phase == ALARM_WARNING;
    if (warns == std::exchange(self.alarmWarns, warns)) return;
    uiEvt_PostLatched(warns ? EVENT_START : EVENT_STOP, EVENT_LONE_WORKER);
    if (warns) return dlg_OpenScreen148();
    dlg_DismissScreen148();
}

void onAlarmAnswer(const AlarmAnswer& answer) {
    if (answer.code != ALARM_SWITCHED_BY_USER) return;
    if (answer.result > ALARM_IS_ON) return uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
    const bool on = answer.result == ALARM_IS_ON;
    tellSwitched(on, on ? TEXT_ALARM_WATCH_ON : TEXT_ALARM_WATCH_OFF);
}

// --- Calls and messages

void onCall() {
    if (uiCall_IsSignalling()) dlg_ShowCallStatus(uiState_Call());
}
// The display shows it only once it stands, and its user would talk to his group.
bool isLostTelephoneCall(const JobResult& job) {
    const bool isRejected = job.jobClass == JOB_CLEARED && job.code == JOB_NOT_ALLOWED;
    const bool isLost = job.jobClass == JOB_FAILED && job.code == JOB_CALL_NOT_REACHED;
    return (isRejected || isLost) && job.value != JobResult::SECRET && !uiState_IsTrunked();
}

void onJob(const JobNotice& job) {
    const bool isTold = screen_StackHasEither(SCREEN_CALL_DONE, SCREEN_CALL_FAILED);
    // A repeater may bring back the end of the radio's own speech meanwhile, which counts as a
    // call.
    const bool awaitsOutcome = uiCall_IsSignalling() || screen_FindWindow(SCREEN_CALL_STATUS);
    if (!isTold && awaitsOutcome) return dlg_ShowCallResult(job.result);
    if (!isTold && isLostTelephoneCall(job.result) && !key_IsTalkKeyDown())
        uiEvt_PopupWithEvent56(TEXT_CANNOT_BE_REACHED);
}

void onCallLog(const CallLogSnapshot& log) {
    const bool isLost = log.state == CALL_LOG_NO_ROOM;
    if (!(log.isNew || isLost) || log.count == 0) return;
    const bool isFull = isLost || log.state == CALL_LOG_STORED_LAST;
    if (uiState_Emergency() == UI_EMERGENCY_SILENT) {
        self.hidesFullLog |= isFull;
        return;
    }
    mmi_RestartIdleTimer();
    if (isLost || log.sounds) uiEvt_PostSentNotice();
    if (isFull) tellFullLog();
}

void onVolume(const VolumeNotice& notice) { widget_SetLevel(static_cast<uint8_t>(notice.level)); }

void onConnection(const ToneSendState& connection) {
    if (connection.state == 0) popup_WithdrawCallQuestion();
}

constexpr MsgRow notices[] = {
    on<JobNotice::ID, onJob>,
    on<CallNotice::ID, onCall>,
    on<StatusReceived::ID, status_OnTextMessage>,
    on<ToneSendState::ID, onConnection>,
    on<FunctionIndication::ID, onFunction>,
    on<AlarmAnswer::ID, onAlarmAnswer>,
    on<AlarmPhaseNotice::ID, onAlarmPhase>,
    on<RadioStateNotice::ID, onRadioState>,
    on<BatteryNotice::ID, onBattery>,
    on<TransmitKeyState::ID, onTalkKey>,
    on<TransmitNotice::ID, onTransmit>,
    on<ChannelName::ID, onChannelName>,
    on<RadioStatus::ID, homeAlt_OnSignal>,
    on<EmergencyNotice::ID, onEmergency>,
    on<CallLogSnapshot::ID, onCallLog>,
    on<OutputReport::ID, onOutput>,
    on<ScanResult::ID, onScanResult>,
    on<ScanDetails::ID, onScanBegins>,
    on<PrivacyIndication::ID, onPrivacy>,
    on<PrivacyEvent::ID, onPrivacyEvent>,
    on<TrunkStatus::ID, onTrunkStatus>,
    on<VolumeNotice::ID, onVolume>,
    on<BearerNotice::ID, status_OnOutcome>,
    on<PausableTimerNotice::ID, onProgress>,
    on<PausableTimerStatus::ID, onProgress>,
};

}  // namespace

void uiNotice_OnScreensClosed() {
    uiEvt_Post(EVENT_STOP, EVENT_LONE_WORKER);
    stopSpeaking();
    // What was awaited or announced has gone with the screens that said so.
    self = {.batteryBars = self.batteryBars};
}

void uiNotice_OnOperating(bool afterWelcome) {
    infoPage_Request(DETECTOR_ASK_ENABLED);
    // The radio is ready sooner than the welcome can be read.
    if (afterWelcome) screen_OpenNow(nullptr, SCREEN_WELCOME);
    if (uiState_ItemPermissions().asksToActivate) popup_Show(SCREEN_UPDATE_READY);
    // How an update has ended is told at the start, where the welcome has covered it.
    if (afterWelcome && uiSvc_GetSystemNotice().outcome != OTAP_RUNS)
        popup_Show(SCREEN_UPDATE_RESULT);
}

void uiNotice_OnWelcomeRead() {
    if (mmi_GetState() == MMI_OPERATING) onBattery();
}

void uiNotice_Announce(const TaskMessageBody& body) { osMsg_Dispatch<notices>(body); }

void uiNotice_AskIfWell() {
    if (self.alarmWarns) dlg_OpenScreen148();
}
void uiNotice_ExpectFunction(uint32_t function) {
    if (function < 32) self.expectedFunctions |= 1u << function;
}
void uiNotice_ExpectScan() { self.expectsScan = true; }

void uiState_ShowNotice(uint32_t failure) {
    if (failure != CALL_NONE_TO_MAKE) return uiEvt_PopupWithEvent56(TEXT_CALL_FAILED);
    // The talk key needs no call: it transmits all the same.
    if (!key_IsTalkKeyDown()) uiEvt_RejectWithText(TEXT_NOT_AVAILABLE);
}

void uiState_ShowNoticeDefault() {
    if (!uiState_HoldIs5()) uiEvt_StopCurrent();
}
