#include "pers/lines/alertPattern.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "cp/task/stunKill.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/lines/functionSwitch.h"
#include "pers/lines/inputFunctions.h"
#include "pers/lines/outputFunctions.h"
#include "platform/osTimer.h"
#include "settings/calls.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "storage/config/dbGet.h"

namespace {

constexpr int ERROR_NO_PULSES = 321;
constexpr uint32_t LEAST_DELAY_MS = 500;

enum Which : uint8_t { HORN, LIGHTS };
constexpr OutputFunction outputOf[] = {OUTPUT_FN_HORN, OUTPUT_FN_LIGHTS};

// What has come. The others are the call types of a received call.
enum AlertKind : uint32_t { ALERT_1 = 1, ALERT_2 = 2, ALERT_HORN = 14, ALERT_LIGHTS, ALERT_BOTH };
bool isByStatus(uint32_t kind) { return kind >= ALERT_HORN && kind <= ALERT_BOTH; }

struct Rhythm {
    uint32_t code;  // the lower one wins
    uint32_t onMs;
    uint32_t offMs;  // 0: it stays on
    uint32_t pulses;
    uint32_t pauseMs;
};

enum Phase : uint8_t { PHASE_IDLE, PHASE_DELAY, PHASE_ON, PHASE_OFF, PHASE_PAUSE };

struct Pattern {
    uint32_t delayMs = LEAST_DELAY_MS;
    uint32_t durationMs = 1000;  // 0: until it is stopped
    SoftTimer* phaseTimer;
    SoftTimer* durationTimer;
    Rhythm rhythm;
    Phase phase;
    uint32_t pulsesLeft;
};

constinit struct {
    Pattern patterns[2];
    bool isQuietWhenPresent;
    bool isActive;
    bool isForHelp;
    bool isCallTakenUp;  // with the next one, the user has come back
    bool hasSeenUser;
} self{};

// --- One pattern

void enter(Which which, Phase phase, uint32_t ms) {
    self.patterns[which].phase = phase;
    osTimer_Start(self.patterns[which].phaseTimer, ms);
    outFn_Request(outputOf[which], phase == PHASE_ON);
}

void stop(Which which) {
    Pattern& pattern = self.patterns[which];
    if (pattern.phase == PHASE_IDLE) return;
    pattern.phase = PHASE_IDLE;
    osTimer_Stop(pattern.phaseTimer);
    osTimer_Stop(pattern.durationTimer);
    outFn_Request(outputOf[which], false);
}

void tellOver() { osMsg_SendEvent(TASK_ID_PERS, PERS_ALERT_PATTERN_OVER); }

void finish(Which which) {
    if (self.patterns[which].phase == PHASE_IDLE) return;
    stop(which);
    if (alert_NoneRunning()) tellOver();
}

void beginGroup(Which which) {
    Pattern& pattern = self.patterns[which];
    pattern.pulsesLeft = pattern.rhythm.pulses;
    enter(which, PHASE_ON, pattern.rhythm.onMs);
}

void onPhaseOver(Which which) {
    Pattern& pattern = self.patterns[which];
    if (osTimer_IsRunning(pattern.phaseTimer)) return;  // another pattern has begun meanwhile
    switch (pattern.phase) {
        case PHASE_IDLE:
            return;
        case PHASE_DELAY:
            if (self.isQuietWhenPresent && inFn_IsDriverPresent()) return finish(which);
            if (pattern.durationMs != 0) osTimer_Start(pattern.durationTimer, pattern.durationMs);
            return beginGroup(which);
        case PHASE_ON:
            if (pattern.rhythm.offMs != 0) enter(which, PHASE_OFF, pattern.rhythm.offMs);
            return;
        case PHASE_OFF:
            if (pattern.pulsesLeft <= 1) return enter(which, PHASE_PAUSE, pattern.rhythm.pauseMs);
            pattern.pulsesLeft--;
            return enter(which, PHASE_ON, pattern.rhythm.onMs);
        case PHASE_PAUSE:
            return beginGroup(which);
    }
}

void onDurationOver(Which which) {
    if (self.patterns[which].phase != PHASE_DELAY) finish(which);
}

void alertPat_Start(Which which, const Rhythm& rhythm, uint32_t delayMs) {
    Pattern& pattern = self.patterns[which];
    if (pattern.phase != PHASE_IDLE && pattern.rhythm.code < rhythm.code) return;
    if (rhythm.pulses == 0 && rhythm.offMs != 0) sysErr_Record(ERROR_NO_PULSES, rhythm.code);
    pattern.rhythm = rhythm;
    osTimer_Stop(pattern.durationTimer);
    enter(which, PHASE_DELAY, delayMs);
}

template <Which W>
void load() {
    Pattern& pattern = self.patterns[W];
    pattern.phaseTimer = osTimer_CreateFunction([] { osMsg_Call<onPhaseOver>(TASK_ID_PERS, W); });
    pattern.durationTimer =
        osTimer_CreateFunction([] { osMsg_Call<onDurationOver>(TASK_ID_PERS, W); });
    for (uint16_t record = 0; record < paramDb_RecordCount(table_outputAlert); record++) {
        if (paramDb_ReadField(outputAlert_output, record) != W) continue;
        pattern.delayMs =
            paramDb_ReadField(outputAlert_delaySeconds, record) * 1000 + LEAST_DELAY_MS;
        pattern.durationMs = paramDb_ReadField(outputAlert_seconds, record) * 1000;
    }
}

// --- Which one

ParamField settingsFieldOf(uint32_t kind) {
    switch (kind) {
        case CALL_TYPE_EMERGENCY:
        case CALL_TYPE_GROUP_EMERGENCY:
            return profile_callSettingsOfEmergency;
        case CALL_TYPE_GROUP:
        case CALL_TYPE_BROADCAST:
            return profile_callSettingsOfGroup;
        case CALL_TYPE_PRIORITY:
            return profile_callSettingsOfPriority;
        case CALL_TYPE_SECOND_ADDRESS:
            return profile_callSettingsOfSecondAddress;
        case CALL_TYPE_ALL:
            return profile_callSettingsOfAll;
    }
    return profile_callSettings;
}

// 0: none.
uint32_t codeOf(Which which, uint32_t kind, uint16_t profile) {
    constexpr ParamField ofKind1[] = {profile_hornPattern1, profile_lightsPattern1};
    constexpr ParamField ofKind2[] = {profile_hornPattern2, profile_lightsPattern2};
    constexpr ParamField ofSettings[] = {callSettings_hornPattern, callSettings_lightsPattern};
    if (isByStatus(kind)) return kind == (which == HORN ? ALERT_LIGHTS : ALERT_HORN) ? 0 : 1;
    if (profile >= paramDb_RecordCount(table_profile)) return 0;
    if (kind == ALERT_1) return paramDb_ReadField(ofKind1[which], profile);
    if (kind == ALERT_2) return paramDb_ReadField(ofKind2[which], profile);
    const auto settings = static_cast<uint16_t>(paramDb_ReadField(settingsFieldOf(kind), profile));
    if (settings >= paramDb_RecordCount(table_callSettings)) return 0;
    return paramDb_ReadField(ofSettings[which], settings);
}

std::optional<Rhythm> alertPat_Lookup(Which which, uint32_t code) {
    constexpr uint32_t UNIT_MS = 10;
    for (uint16_t record = paramDb_RecordCount(table_outputPattern); code != 0 && record-- > 0;) {
        const auto read = [record](ParamField field) { return paramDb_ReadField(field, record); };
        if (read(outputPattern_output) != which || read(outputPattern_code) != code) continue;
        return Rhythm{code, read(outputPattern_onTime) * UNIT_MS,
                      read(outputPattern_offTime) * UNIT_MS, read(outputPattern_pulses),
                      read(outputPattern_pause) * UNIT_MS};
    }
    return std::nullopt;
}

void start(uint32_t kind, uint32_t value, uint16_t profile) {
    constexpr uint32_t AT_ONCE = 2;  // the earlier of the two; the other keeps its distance
    if (radioSvc_IsStunnedOrKilled()) return;  // its user couldn't end it
    self.isCallTakenUp = self.hasSeenUser = false;
    const bool isForHelp = settingsFieldOf(kind) == profile_callSettingsOfEmergency;
    self.isForHelp = isForHelp || (self.isForHelp && !alert_NoneRunning());
    const uint32_t earlierMs = std::min(self.patterns[HORN].delayMs, self.patterns[LIGHTS].delayMs);
    const uint32_t savedMs = isByStatus(kind) && value == AT_ONCE ? earlierMs - LEAST_DELAY_MS : 0;
    for (const Which which : {HORN, LIGHTS}) {
        const std::optional<Rhythm> rhythm = alertPat_Lookup(which, codeOf(which, kind, profile));
        if (rhythm) alertPat_Start(which, *rhythm, self.patterns[which].delayMs - savedMs);
    }
}

// --- What starts it

void onCall(const RxCallNotice& call) {
    if (self.isActive) {
        start(call.callType, call.callClass, call.profile);
        self.isCallTakenUp = call.isOnlySeen;
    } else if (alert_NoneRunning()) {
        tellOver();
    }
}

void onStatus(const OutsideAlertRequest& request) {
    start(request.alertKind, request.value, request.profile);
}

void onReport(const CallReport& report) {
    if (!self.isActive || report.source != CALL_REPORT_OF_P25 ||
        report.addressee != CALL_REPORT_TO_THIS_RADIO)
        return;
    if (report.reportType == CALL_REPORT_CALL) start(ALERT_1, report.emergency, report.alertCode);
    if (report.reportType == CALL_REPORT_ALERT) start(ALERT_2, report.emergency, report.alertCode);
}

void toggle() {
    if (self.isActive) return alert_Deactivate();
    alert_Activate(true);
}

// --- What ends it

void stopIfUserIsBack() {
    if (self.isCallTakenUp && self.hasSeenUser) alert_StopAll();
}

void onActivity() {
    self.hasSeenUser = true;
    stopIfUserIsBack();
}

void onCallTakenUp() {
    self.isCallTakenUp = true;
    stopIfUserIsBack();
}

void onJob(const JobNotice& notice) {
    constexpr uint32_t CODE_STILL_RINGS = 34;
    const uint32_t code = notice.result.code;
    switch (notice.result.jobClass) {
        case JOB_CONNECTED:
            return onCallTakenUp();
        case JOB_CLEARED:
            if (code == JOB_CALL_TAKEN) break;
            if (code == JOB_CALL_OVER || code == JOB_CANCELLED) onCallTakenUp();
            return;
        case JOB_ANSWERED:
            if (code == CODE_STILL_RINGS) return;
            break;
        case JOB_CHANNEL_STATE:
        case JOB_PRESENTED:
            return;
        case JOB_FAILED:
            break;
    }
    // A call for help is mostly taken without its user, who may be outside. So are other calls that
    // come meanwhile.
    if (self.isForHelp) return onCallTakenUp();
    alert_StopAll();
}

void onCallType(const CallTypeEvent& event) {
    if (event.callType == REQUESTED_SPEECH) alert_StopAll();
}

void onUnitNotice(const UnitNotice& notice) {
    const bool isOfStun = notice.subject == UNIT_KILLED || notice.subject == UNIT_STUNNED;
    if (isOfStun && notice.secondValue == UNIT_BEGINS) alert_StopAll();
}

constexpr MsgRow messages[] = {
    on<ActivityNotice::ID, onActivity>,
    on<UnitNotice::ID, onUnitNotice>,
    on<JobNotice::ID, onJob>,
    on<CallTypeEvent::ID, onCallType>,
    on<RxCallNotice::ID, onCall>,
    on<NOTICE_OUTSIDE_ALERT_TOGGLE, toggle>,
    on<OutsideAlertRequest::ID, onStatus>,
    on<CallReport::ID, onReport>,
};

}  // namespace

void alert_Init() {
    self.isQuietWhenPresent = paramDb_IsLoaded(1) && paramDb_ReadField(radio_quietWhenPresent);
    load<HORN>();
    load<LIGHTS>();
}

void alert_OnMessage(const TaskMessageBody& body) { osMsg_Dispatch<messages>(body); }

void alert_Activate(bool isToBeShown) {
    self.isActive = true;
    pers_PostIndicationEvent(FUNCTION_OUTSIDE_ALERT, FUNCTION_IS_ON, 0, isToBeShown);
    dbGet_StoreAlertIsOn(1);
}

void alert_Deactivate() {
    self.isActive = false;
    alert_StopAll();
    pers_PostIndicationEvent(FUNCTION_OUTSIDE_ALERT, FUNCTION_IS_OFF, 0, 1);
    dbGet_StoreAlertIsOn(0);
}

bool alert_IsInactive() { return !self.isActive; }

bool alert_NoneRunning() {
    return self.patterns[HORN].phase == PHASE_IDLE && self.patterns[LIGHTS].phase == PHASE_IDLE;
}

void alert_StopAll() {
    stop(HORN);
    stop(LIGHTS);
}

void alert_AbortIf(bool isDriverPresent) {
    if (!isDriverPresent || !self.isQuietWhenPresent) return;
    finish(HORN);
    finish(LIGHTS);
}
