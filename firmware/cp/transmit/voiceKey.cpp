#include "cp/transmit/voiceKey.h"

#include <algorithm>

#include "cp/speaker/outputProfile.h"
#include "cp/task/cpMessages.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "pers/interface/keyMessages.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/controls.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint16_t LOWEST_LEVEL = 6, HIGHEST_LEVEL = 18;  // the lower, the more sensitive
constexpr uint32_t REPEAT_MS = 1000;
constexpr uint32_t NO_SPEECH_MS = 300;  // from the detector's start on
constexpr int ERROR_OPERATION = 476;

enum DetectorState : uint8_t { DETECTOR_OFF, DETECTOR_LISTENS, DETECTOR_HEARS };
enum UsersChoice : uint8_t { NONE_YET, CHOSEN_ON, CHOSEN_OFF };  // since the radio was switched on

constinit struct {
    struct {
        DetectorState state;
        uint64_t startedMs;
        uint16_t limit;
        Be16 level;
        SoftTimer* repeat;
    } cp;
    struct {
        bool isEnabled;
        bool isSuspended;
        bool knowsRange;
        VoiceLevelRange range;
    } pers;
} self{};

template <class Value>
void store(PersItem item, Value value) {
    persStore_SaveItem(item, &value, sizeof value);
}

// --- In the CP task

void report(VoiceDetectorOperation operation, bool wasSoAlready) {
    osMsg_Send(TASK_ID_PERS,
               VoiceDetectorReport{.wasSoAlready = wasSoAlready, .operation = operation});
}

void dspDet_Start() {
    if (self.cp.state != DETECTOR_OFF) return report(VOICE_DETECTOR_STARTS, true);
    self.cp.state = DETECTOR_LISTENS;
    self.cp.startedMs = osClock_Milliseconds();
    Be16 levels[] = {self.cp.limit, self.cp.level};
    dsp_Cmd118(levels);
    dsp_Cmd117();
    audioRoute_TrunkOn();
    audioRoute_Apply();
    radioSvc_OverrideModeOn();
    report(VOICE_DETECTOR_STARTS, false);
}

void dspDet_Stop() {
    if (self.cp.state == DETECTOR_OFF) return report(VOICE_DETECTOR_STOPS, true);
    if (self.cp.state == DETECTOR_HEARS) osMsg_SendEvent(TASK_ID_PERS, CP_VOICE_ENDS);
    self.cp.state = DETECTOR_OFF;
    audioRoute_TrunkOff();
    audioRoute_Apply();
    dsp_Cmd117();
    radioSvc_OverrideModeOff();
    osTimer_Stop(self.cp.repeat);
    report(VOICE_DETECTOR_STOPS, false);
}

void dspDet_PostLevel() {
    osMsg_Send(
        TASK_ID_PERS,
        VoiceLevelRange{
            .level = self.cp.level, .step = 1, .lowest = LOWEST_LEVEL, .highest = HIGHEST_LEVEL});
}

void dspDet_SetLevel(const VoiceDetectorLevel& message) {
    self.cp.level = message.level;
    dsp_Cmd116(message.level);
    store(PERS_ITEM_VOICE_DETECTOR_LEVEL, self.cp.level);
}

void dspDet_ArmRepeat() {
    if (self.cp.state != DETECTOR_OFF) osTimer_Start(self.cp.repeat, REPEAT_MS);
}

void dspDet_OnRepeatTick() {
    if (self.cp.state == DETECTOR_HEARS) osMsg_SendEvent(TASK_ID_PERS, CP_VOICE_BEGINS);
}

constexpr MsgRow messages[] = {
    on<CP_MSG_VOICE_DETECTOR_START, dspDet_Start>,      on<CP_MSG_VOICE_DETECTOR_STOP, dspDet_Stop>,
    on<CP_MSG_VOICE_DETECTOR_REPORT, dspDet_PostLevel>, on<VoiceDetectorLevel::ID, dspDet_SetLevel>,
    on<CP_MSG_VOICE_DETECTOR_REPEAT, dspDet_ArmRepeat>,
};

// --- In PERS

void tellCp(uint16_t event) { osMsg_SendEvent(TASK_ID_CP, event); }
void tellSwitched(bool isOn) {
    pers_Post(DetectorNotice{.operation = DETECTOR_SWITCH, .flag = isOn});
}

// The user's number is the sensitivity, from 0 on.
void answerWithLevel(const DetectorRequest& request) {
    const VoiceLevelRange& range = self.pers.range;
    pers_PostFor(pers_RequesterOf(request),
                 DetectorNotice{.operation = request.operation,
                                .flag = self.pers.knowsRange,
                                .sensitivity = static_cast<uint16_t>(range.highest - range.level),
                                .highest = static_cast<uint16_t>(range.highest - range.lowest),
                                .step = range.step});
}

void setSensitivity(uint16_t sensitivity) {
    VoiceLevelRange& range = self.pers.range;
    if (!self.pers.knowsRange) return;
    range.level = static_cast<uint16_t>(std::max<int>(range.highest - sensitivity, range.lowest));
    osMsg_Send(TASK_ID_CP, VoiceDetectorLevel{.level = range.level});
}

void disable() {
    if (self.pers.isEnabled && self.pers.isSuspended)
        tellSwitched(false);  // the CP task has nothing to tell
    dspDet_ResetFlags();
    tellCp(CP_MSG_VOICE_DETECTOR_STOP);
}

}  // namespace

void dspDet_Init() {
    self.cp.limit = static_cast<uint16_t>(50 * paramDb_ReadField(voiceKeying_levelLimit)) / 5;
    persStore_ReadItem(PERS_ITEM_VOICE_DETECTOR_LEVEL, &self.cp.level, sizeof self.cp.level);
    if (self.cp.repeat == nullptr) {
        self.cp.repeat =
            osTimer_CreateFunction([] { osMsg_Call<dspDet_OnRepeatTick>(TASK_ID_CP); });
    }
    dspDet_PostLevel();
}

bool voiceKey_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }

void dspDet_OnDetectStart() {
    if (self.cp.state != DETECTOR_LISTENS) return;
    self.cp.state = DETECTOR_HEARS;
    // What is heard as soon as a talk key is up is its user's last word, or a noisy cab.
    const bool isSpeech = osClock_Milliseconds() - self.cp.startedMs >= NO_SPEECH_MS;
    if (isSpeech) osMsg_SendEvent(TASK_ID_PERS, CP_VOICE_BEGINS);
}

void dspDet_OnDetectEnd() {
    if (self.cp.state != DETECTOR_HEARS) return;
    self.cp.state = DETECTOR_LISTENS;
    osTimer_Stop(self.cp.repeat);
    dsp_Cmd117();
    osMsg_SendEvent(TASK_ID_PERS, CP_VOICE_ENDS);
}

void dspDet_ResetFlags() { self.pers.isEnabled = self.pers.isSuspended = false; }

void dspDet_RestoreAtStart() {
    UsersChoice choice = NONE_YET;
    persStore_ReadItem(PERS_ITEM_VOICE_DETECTOR_ON, &choice, sizeof choice);
    if (choice != NONE_YET && !osTask_HasRestarted()) {  // he has switched the radio off since
        choice = NONE_YET;
        store(PERS_ITEM_VOICE_DETECTOR_ON, choice);
    }
    const bool isSetOn = choice == NONE_YET && paramDb_ReadField(voiceKeying_atStart);
    if (isSetOn || choice == CHOSEN_ON) dspDet_Enable(false);
}

void dspDet_Enable(bool isKept) {
    if (!self.pers.knowsRange) tellCp(CP_MSG_VOICE_DETECTOR_REPORT);
    self.pers.isSuspended = false;
    self.pers.isEnabled = true;
    tellCp(CP_MSG_VOICE_DETECTOR_START);
    if (isKept) store(PERS_ITEM_VOICE_DETECTOR_ON, CHOSEN_ON);
}

void dspDet_Disable() {
    disable();
    store(PERS_ITEM_VOICE_DETECTOR_ON, NONE_YET);
}

void dspDet_Choose(bool on) {
    if (on) return dspDet_Enable(true);
    disable();
    store(PERS_ITEM_VOICE_DETECTOR_ON, CHOSEN_OFF);
}

bool dspDet_IsEnabled() { return self.pers.isEnabled; }

void dspDet_Suspend() {
    if (self.pers.isEnabled && !self.pers.isSuspended) tellCp(CP_MSG_VOICE_DETECTOR_STOP);
    self.pers.isSuspended = true;
}

void dspDet_Resume() {
    if (self.pers.isEnabled && self.pers.isSuspended) tellCp(CP_MSG_VOICE_DETECTOR_START);
}

void dspDet_OnLevelRange(const VoiceLevelRange& range) {
    self.pers.range = range;
    self.pers.knowsRange = true;
}

void dspDet_OnStatus(const VoiceDetectorReport& report) {
    if (report.wasSoAlready) return;
    switch (report.operation) {
        case VOICE_DETECTOR_STARTS:
            if (!self.pers.isSuspended) tellSwitched(true);
            self.pers.isSuspended = false;
            return;
        case VOICE_DETECTOR_STOPS:
            if (!self.pers.isSuspended) tellSwitched(false);
            return;
    }
    sysErr_Record(ERROR_OPERATION, report.operation);
}

void dspDet_OnRequest(const DetectorRequest& request) {
    switch (request.operation) {
        case DETECTOR_SET_LEVEL:
            setSensitivity(request.value);
            return answerWithLevel(request);
        case DETECTOR_ASK_LEVEL:
            return answerWithLevel(request);
        case DETECTOR_ASK_ENABLED:
            return pers_PostFor(
                pers_RequesterOf(request),
                DetectorNotice{.operation = request.operation, .flag = self.pers.isEnabled});
        case DETECTOR_SWITCH:
            return dspDet_Choose(request.value != 0);
    }
}

void dspDet_AskAgain() { tellCp(CP_MSG_VOICE_DETECTOR_REPEAT); }
void dspDet_OnRepeatTimer(const TalkKeyEnded& ended) {
    if (self.pers.isEnabled && ended.source == TALK_KEY_HEADSET) dspDet_AskAgain();
}

void dspDet_PostIndication(bool speaks) {
    pers_PostRequest1c71(
        TransmitKey{.pressed = speaks, .source = TALK_KEY_HEADSET, .secondSwitch = 1});
}
