#include "pers/emergency/alarmMonitor.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "cp/task/radioEvents.h"
#include "pers/channel/activityRequests.h"
#include "pers/core/pausableTimer.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/core/supplyLoss.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/interface/callMessages.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osBoot.h"
#include "platform/osTimer.h"
#include "settings/calls.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

enum : int {
    ERROR_NO_LYING_TIME = 340,
    ERROR_NO_LYING_WARNING = 343,
    ERROR_NO_INACTIVE_TIME = 402,
    ERROR_NO_INACTIVE_WARNING = 405,
    ERROR_MACHINES = 457,
    ERROR_SENSITIVITY = 503,
};
constexpr uint32_t MOTION_TICK_MS = 2000, STATUS_DELAY_MS = 1000;
constexpr uint32_t LONGEST_HOLD_MS = 10'000;

struct Watch {  // of the sensor, or of inactivity
    AlarmTimer timer;
    bool isOn;
    uint32_t timeMs;
    uint32_t warningMs;
    AlarmPhase phase;
    bool awaitsCall;  // its alarm is a trunked call, whose end says how it goes on
};

constinit struct {
    uint16_t record;
    uint32_t feature;
    bool isTrunked;
    bool callsAnswer;
    bool (*trunkHasEmergency)();

    bool isEnabled;
    Watch sensor{ALARM_TIMER_LYING};
    Watch inactivity{ALARM_TIMER_INACTIVE};
    Watch* hasSharedTimer;  // that of the warning, or of the repeat
    AlarmPhase published;
    uint8_t repeatsLeft;

    bool isDown;
    bool isMoving;  // the sensor says so
    bool isInEmergency;
    bool hasCalled;  // for this emergency, in its user's place
    bool isSilent;   // and he doesn't know of it
    bool isHeld;
    bool isAlarmPending;
    bool hasWish;  // to be switched, once the emergency is over
    AlarmEnable wish;

    SoftTimer* motionTick;
    SoftTimer* longestHold;
    SoftTimer* statusDelay;
    AlarmRequest delayedStatus;
} self{};

uint32_t setting(ParamField field) { return paramDb_ReadField(field, self.record); }
Watch& otherOf(const Watch& watch) {
    return &watch == &self.sensor ? self.inactivity : self.sensor;
}

template <class... Phases>
bool isIn(const Watch& watch, Phases... phases) {
    return ((watch.phase == phases) || ...);
}

bool isAllowed() {
    if (!self.isTrunked) return emergency_IsAllowed();
    return setting(manDown_action) == MAN_DOWN_ACTION_TRUNKED_CALL ||
           (self.trunkHasEmergency != nullptr && self.trunkHasEmergency());
}

template <class Value>
Value stored(PersItem item) {
    Value value;
    return persStore_ReadItem(item, &value, sizeof value) ? value : Value{0};
}

template <class Value>
void store(PersItem item, Value value) {
    if (stored<Value>(item) == value || !persStore_BeginWrite()) return;
    persStore_WriteItem(item, &value, sizeof value);
    persStore_EndWrite();
}

void answer(AlarmResult result, uint32_t code) {
    pers_Post(AlarmAnswer{.result = result, .code = code});
}

// --- The two watches

void publish() {
    const AlarmPhase phase = std::max(self.sensor.phase, self.inactivity.phase);
    if (std::exchange(self.published, phase) == phase) return;
    pers_Post(AlarmPhaseNotice{.phase = phase});
    store<Be32>(PERS_ITEM_ALARM_PHASE, phase);
}

void postExpiry(uint32_t timer) {
    const bool isSensor = timer == ALARM_TIMER_LYING ||
                          (timer != ALARM_TIMER_INACTIVE && self.hasSharedTimer == &self.sensor);
    osMsg_SendEvent(TASK_ID_PERS,
                    isSensor ? uint16_t{NOTICE_MOTION_TIMER} : uint16_t{PERS_ALARM_TIMER});
}

void stopTimer(AlarmTimer timer) {
    if (ptmr_IsRunning(timer)) ptmr_Stop(timer);
}

void startTime(const Watch& watch) {
    if (ptmr_IsRunning(watch.timer)) return ptmr_Restart(watch.timer);
    ptmr_Stop(watch.timer);  // the user may have paused it
    ptmr_Start(watch.timer);
}

void takeSharedTimer(Watch& watch, AlarmTimer timer, uint32_t ms) {
    self.hasSharedTimer = &watch;
    ptmr_Register(timer, ms, postExpiry, nullptr);
    ptmr_Start(timer);
}

void dropSharedTimer(const Watch& watch) {
    if (self.hasSharedTimer != &watch) return;
    self.hasSharedTimer = nullptr;
    for (const AlarmTimer timer : {ALARM_TIMER_WARNING, ALARM_TIMER_REPEAT}) {
        if (ptmr_HasTimer(timer)) ptmr_Unregister(timer);
    }
}

void setTimers(Watch& watch, AlarmPhase phase) {
    Watch& other = otherOf(watch);
    dropSharedTimer(watch);
    if (phase == ALARM_WATCHING) {
        // While the other one warns, this one's time doesn't run.
        if (self.hasSharedTimer == nullptr) startTime(watch);
    } else {
        stopTimer(watch.timer);
    }
    if (phase == ALARM_WARNING || phase == ALARM_REPEATS) {
        stopTimer(other.timer);
        const bool warns = phase == ALARM_WARNING;
        takeSharedTimer(watch, warns ? ALARM_TIMER_WARNING : ALARM_TIMER_REPEAT,
                        warns ? watch.warningMs : setting(manDown_repeatSeconds) * 1000);
    } else if (isIn(watch, ALARM_WARNING, ALARM_REPEATS) && isIn(other, ALARM_WATCHING)) {
        startTime(other);
    }
}

void step(Watch& watch, AlarmPhase phase) {
    if (self.isAlarmPending || !self.isEnabled || !watch.isOn) return;
    if (phase == ALARM_RAISED) watch.awaitsCall = self.callsAnswer;
    if (phase == ALARM_REPEATS && self.repeatsLeft == 0) phase = ALARM_WATCHING;
    if (phase == ALARM_REPEATS) self.repeatsLeft--;
    if (!isAllowed()) {
        if (phase == ALARM_WATCHING || phase == ALARM_WARNING) phase = ALARM_NOT_ALLOWED;
    } else if (phase == ALARM_NOT_ALLOWED) {
        if (!isIn(watch, ALARM_NOT_ALLOWED)) return;
        phase = ALARM_WATCHING;
    }
    if (isIn(otherOf(watch), ALARM_RAISED)) phase = ALARM_IDLE;
    if (phase == ALARM_RAISED) step(otherOf(watch), ALARM_IDLE);
    setTimers(watch, phase);
    if (isIn(watch, ALARM_WATCHING) && phase != ALARM_WATCHING) {
        self.repeatsLeft = static_cast<uint8_t>(setting(manDown_repeats));
    }
    watch.phase = phase;
    publish();
}

void followPosition() { step(self.sensor, self.isDown ? ALARM_WATCHING : ALARM_IDLE); }

// The one whose alarm is raised goes first: until it has, the other can only be idle.
void stepBoth(AlarmPhase sensor, AlarmPhase inactivity) {
    if (isIn(self.sensor, ALARM_RAISED)) {
        step(self.sensor, sensor);
        step(self.inactivity, inactivity);
    } else {
        step(self.inactivity, inactivity);
        step(self.sensor, sensor);
    }
}

void watchAnew() { stepBoth(self.isDown ? ALARM_WATCHING : ALARM_IDLE, ALARM_WATCHING); }

// --- The alarm

void onHeldTooLong() {
    if (self.isAlarmPending && !osTimer_IsRunning(self.longestHold)) alarmMon_SetHold(false);
}

// The user may lie on his talk key. An emergency ends that transmission, a trunked call can't.
void waitForTransmitter(uint32_t action) {
    if (action == MAN_DOWN_ACTION_TRUNKED_CALL) return;
    if (!self.longestHold)
        self.longestHold = osTimer_CreateFunction([] { osMsg_Call<onHeldTooLong>(TASK_ID_PERS); });
    osTimer_Start(self.longestHold, LONGEST_HOLD_MS);
}

void raiseAlarm() {
    const uint32_t action = setting(manDown_action);
    self.isAlarmPending = self.isHeld;
    if (self.isHeld) return waitForTransmitter(action);
    if (action == MAN_DOWN_ACTION_TRUNKED_CALL)
        return osMsg_SendEvent(TASK_ID_PERS, PERS_ALARM_CALL, self.repeatsLeft);
    self.hasCalled = true;
    self.isSilent = action == MAN_DOWN_ACTION_SILENT_EMERGENCY;
    // Not the request of the emergency key, which would end an emergency that runs already.
    pers_PostFor(
        {3, 0}, EmergencyRequest{.code = self.isSilent ? EMERGENCY_START_SILENT : EMERGENCY_START});
}

void onTimer(Watch& watch) {
    if (self.published == ALARM_SUSPENDED || self.isAlarmPending) return;
    if (self.isInEmergency) return step(watch, ALARM_RAISED);
    // A sign of life may have overtaken the timer's message.
    if (ptmr_IsRunning(watch.timer) || ptmr_IsRunning(ALARM_TIMER_WARNING) ||
        ptmr_IsRunning(ALARM_TIMER_REPEAT))
        return;
    if (isIn(watch, ALARM_WATCHING)) {
        step(watch, ALARM_WARNING);
    } else if (isIn(watch, ALARM_WARNING, ALARM_REPEATS)) {
        step(watch, ALARM_RAISED);
        raiseAlarm();
    } else if (isIn(watch, ALARM_RAISED) && !watch.awaitsCall) {
        watchAnew();
    }
}

// The alarm's call is over, or hasn't come about.
void onAlarmEnded(bool hasFailed, bool isForced) {
    for (Watch* watch : {&self.sensor, &self.inactivity}) {
        if (!std::exchange(watch->awaitsCall, false) && !isForced) continue;
        if (self.isInEmergency || !isIn(*watch, ALARM_RAISED, ALARM_SUSPENDED)) continue;
        const bool isSensor = watch == &self.sensor;
        const bool repeats = hasFailed && self.repeatsLeft != 0 && (self.isDown || !isSensor);
        if (!repeats) {
            watchAnew();
        } else {
            stepBoth(isSensor ? ALARM_REPEATS : ALARM_IDLE,
                     isSensor ? ALARM_WATCHING : ALARM_REPEATS);
        }
    }
}

// --- On and off

// Where both are watched, whoever moves needs no other sign of life. The sensor tells changes
// alone, so the ticks go on and off with the watch, and also during an emergency.
void followMotion() {
    const bool counts = setting(manDown_machines) == MAN_DOWN_MACHINES_MOTION_AND_INACTIVITY;
    if (counts && self.isEnabled && self.isMoving) {
        osTimer_StartPeriodic(self.motionTick, MOTION_TICK_MS);
    } else {
        osTimer_Stop(self.motionTick);
    }
}

void storeEnabled() {
    store<uint8_t>(PERS_ITEM_ALARM_ON, self.isEnabled);
    const bool startsOff = self.feature == MAN_DOWN_FEATURE_SWITCHABLE &&
                           setting(manDown_startState) == MAN_DOWN_START_STATE_OFF;
    supplyLoss_Outlast(SUPPLY_LOSS_ALARM, self.isEnabled && startsOff);
}

void setEnabled(bool isEnabled, uint32_t code) {
    const auto isAlarming = [](const Watch& watch) {
        return isIn(watch, ALARM_RAISED, ALARM_REPEATS);
    };
    if (!isEnabled && (isAlarming(self.sensor) || isAlarming(self.inactivity)))
        return answer(ALARM_IS_BUSY, code);
    if (isEnabled) {
        self.isEnabled = true;
        watchAnew();
    } else {
        stepBoth(ALARM_IDLE, ALARM_IDLE);
        self.isEnabled = false;
    }
    followMotion();
    storeEnabled();
    answer(isEnabled ? ALARM_IS_ON : ALARM_IS_OFF, code);
    radioSvc_BroadcastEvent(isEnabled ? RADIO_EVENT_ALARM_ON : RADIO_EVENT_ALARM_OFF);
}

void onEnableRequest(bool isWanted, uint32_t code) {
    if (self.feature == (isWanted ? MAN_DOWN_FEATURE_OFF : MAN_DOWN_FEATURE_ON)) {
        if (code == ALARM_SWITCHED_BY_USER) answer(ALARM_IS_FIXED, code);
        return;
    }
    // A zone says it once, and holds for the channels to come, too.
    if (self.feature != MAN_DOWN_FEATURE_OFF && !isAllowed() && code != ALARM_SWITCHED_BY_ZONE)
        return answer(ALARM_IS_NOT_FOR_CHANNEL, code);
    const bool isBusy = self.isInEmergency || self.published == ALARM_SUSPENDED;
    self.hasWish = isWanted != self.isEnabled && code == ALARM_SWITCHED_BY_ZONE &&
                   (isBusy || self.published == ALARM_RAISED);
    self.wish = {.enabled = isWanted, .code = code};
    if (isWanted == self.isEnabled) return answer(isWanted ? ALARM_IS_ON : ALARM_IS_OFF, code);
    if (!isBusy) return setEnabled(isWanted, code);
    if (!self.hasWish) answer(ALARM_IS_BUSY, code);
}

void resume() {
    if (self.feature == MAN_DOWN_FEATURE_OFF) return;
    watchAnew();
    if (std::exchange(self.hasWish, false)) setEnabled(self.wish.enabled, self.wish.code);
    answer(self.isEnabled ? ALARM_IS_ON : ALARM_IS_OFF, ALARM_SWITCHED_BY_EMERGENCY);
}

void tellPermission() {
    answer(isAllowed() ? ALARM_CHANNEL_ALLOWS : ALARM_CHANNEL_FORBIDS, ALARM_SWITCHED_BY_CHANNEL);
}

void alarmMon_OnChannelSelected() {
    tellPermission();
    for (Watch* watch : {&self.sensor, &self.inactivity}) {
        if (isIn(*watch, ALARM_WATCHING, ALARM_WARNING, ALARM_NOT_ALLOWED))
            step(*watch, ALARM_NOT_ALLOWED);
    }
}

// --- A dispatcher asks whether it is on

// The sensor's time runs only while the user lies.
bool isReady() {
    return self.isEnabled && self.sensor.isOn && isAllowed() && isIn(self.sensor, ALARM_IDLE) &&
           isIn(self.inactivity, ALARM_IDLE);
}

void sendStatus(const AlarmRequest& request) {
    const uint16_t status = request.values[alarmMon_IsOn() ? 0 : 1];
    if (request.system == ALARM_ASKED_ON_CHANNEL) {
        return pers_Post(CallTypeRequest{.callType = REQUESTED_STATUS,
                                         .channel = request.channel,
                                         .number = request.address,
                                         .status = status});
    }
    pers_Post(
        TrunkStatusSend{.address = request.trunkAddress, .status = static_cast<uint8_t>(status)});
}

void sendDelayedStatus() { sendStatus(self.delayedStatus); }

// --- The table

uint16_t findRecord(bool isTrunked) {
    for (uint16_t record = 0; record < paramDb_RecordCount(table_manDown); record++) {
        if (paramDb_ReadField(manDown_trunked, record) == isTrunked) return record;
    }
    return 0;
}

uint32_t durationMs(ParamField seconds, int error) {
    if (setting(seconds) == 0) sysErr_Record(error);
    return setting(seconds) * 1000;
}

void startSensor(bool watchesTilt) {
    constexpr struct {
        uint8_t down, up;  // degrees
    } angles[] = {{60, 45}, {60, 55}, {45, 40}, {30, 25}};
    uint32_t sensitivity = setting(manDown_sensitivity);
    if (sensitivity >= std::size(angles)) {
        sysErr_Record(ERROR_SENSITIVITY, sensitivity);
        sensitivity = 0;
    }
    pers_Post(MotionConfig{.detector = watchesTilt ? MOTION_MODE_TILT : MOTION_MODE_STILLNESS,
                           .firstAngle = angles[sensitivity].down,
                           .secondAngle = angles[sensitivity].up});
}

void loadWatches() {
    const uint32_t machines = setting(manDown_machines);
    if (machines > MAN_DOWN_MACHINES_MOTION_AND_INACTIVITY) {
        sysErr_Record(ERROR_MACHINES, machines);
        return;
    }
    self.sensor.isOn = machines != MAN_DOWN_MACHINES_INACTIVITY;
    self.sensor.timeMs = durationMs(manDown_lyingSeconds, ERROR_NO_LYING_TIME);
    self.sensor.warningMs = durationMs(manDown_lyingWarnSeconds, ERROR_NO_LYING_WARNING);
    self.inactivity.isOn = machines >= MAN_DOWN_MACHINES_INACTIVITY;
    self.inactivity.timeMs = durationMs(manDown_inactiveSeconds, ERROR_NO_INACTIVE_TIME);
    self.inactivity.warningMs = durationMs(manDown_inactiveWarnSeconds, ERROR_NO_INACTIVE_WARNING);
    for (const Watch* watch : {&self.sensor, &self.inactivity}) {
        ptmr_Register(watch->timer, watch->timeMs, postExpiry, nullptr);
    }
    if (!self.sensor.isOn) return;
    startSensor(machines == MAN_DOWN_MACHINES_TILT ||
                machines == MAN_DOWN_MACHINES_TILT_AND_INACTIVITY);
}

bool startsEnabled() {
    if (self.feature != MAN_DOWN_FEATURE_SWITCHABLE) return self.feature == MAN_DOWN_FEATURE_ON;
    uint8_t wasOn = 0;
    const bool isKnown = persStore_ReadItem(PERS_ITEM_ALARM_ON, &wasOn, sizeof wasOn);
    if (isKnown && osTask_HasRestarted()) return wasOn != 0;  // its user hasn't switched it on
    const uint32_t start = setting(manDown_startState);
    return start == MAN_DOWN_START_STATE_ON || (start == MAN_DOWN_START_STATE_LAST && wasOn != 0);
}

}  // namespace

void alarmMon_Configure(bool callsAnswer, bool isTrunked) {
    if (paramDb_RecordCount(table_manDown) == 0) return;
    self.callsAnswer = callsAnswer;
    self.isTrunked = isTrunked;
    self.record = findRecord(isTrunked);
    self.feature = setting(manDown_feature);
    self.published = static_cast<AlarmPhase>(uint32_t{stored<Be32>(PERS_ITEM_ALARM_PHASE)});
    self.isEnabled = startsEnabled();
    storeEnabled();
    const bool exists = self.feature != MAN_DOWN_FEATURE_OFF;
    pers_Post(AlarmSetup{.feature = self.feature,
                         .machines = setting(manDown_machines),
                         .action = setting(manDown_action),
                         .inactiveMs = exists ? setting(manDown_inactiveSeconds) * 1000 : 0,
                         .statusFlagA = setting(manDown_statusFlagA) != 0,
                         .isEnabled = self.isEnabled,
                         .statusFlagB = setting(manDown_statusFlagB) != 0,
                         .formerPhase = self.published});
    if (exists) {
        self.motionTick = osTimer_CreateEvent(PERS_MOTION_TICK);
        loadWatches();
        tellPermission();
        if (!isTrunked) pers_SetProfileHook(alarmMon_OnChannelSelected);
        watchAnew();
    }
    if (self.isEnabled) radioSvc_BroadcastEvent(RADIO_EVENT_ALARM_ON);
    publish();
}

void alarmMon_SetTrunkedQuery(bool (*hasEmergency)()) { self.trunkHasEmergency = hasEmergency; }

bool alarmMon_IsOn() { return alarmMon_IsMonitoring() || isReady(); }
bool alarmMon_IsMonitoring() {
    return self.isEnabled && (isIn(self.sensor, ALARM_WATCHING, ALARM_WARNING) ||
                              isIn(self.inactivity, ALARM_WATCHING, ALARM_WARNING));
}

bool alarmMon_IsAlarming() {
    const auto isAlarming = [](const Watch& watch) {
        return isIn(watch, ALARM_WARNING, ALARM_RAISED, ALARM_REPEATS);
    };
    return isAlarming(self.sensor) || isAlarming(self.inactivity);
}

bool alarmMon_HasCalledForHelp() { return self.hasCalled; }
bool alarmMon_HasCalledSilently() { return self.hasCalled && self.isSilent; }
void alarmMon_GoOnSilently() { self.hasCalled = self.isSilent = true; }

void alarmMon_OnSensor(MotionState state) {
    if (state == MOTION_UNKNOWN) return;
    self.isDown = state == MOTION_MAN_DOWN;
    self.isMoving = !self.isDown;
    followMotion();
    if (!self.isEnabled || self.isInEmergency) return;
    if (self.isDown) {
        if (isIn(self.sensor, ALARM_IDLE, ALARM_STOPPED)) step(self.sensor, ALARM_WATCHING);
        return;
    }
    if (!isIn(self.sensor, ALARM_RAISED, ALARM_SUSPENDED)) watchAnew();
}

void alarmMon_OnSignOfLife() {
    const auto isBeyondUser = [](const Watch& watch) {
        return isIn(watch, ALARM_RAISED, ALARM_SUSPENDED);
    };
    if (self.isInEmergency || isBeyondUser(self.sensor) || isBeyondUser(self.inactivity)) return;
    step(self.inactivity, ALARM_WATCHING);
    if (isIn(self.sensor, ALARM_WARNING, ALARM_STOPPED)) followPosition();
}

void alarmMon_OnActivityState(const AlarmState& message) {
    if (message.code == ALARM_USER_IS_THERE) return alarmMon_OnSignOfLife();
    if (alarmMon_IsMonitoring()) stepBoth(ALARM_STOPPED, ALARM_STOPPED);
}

void alarmMon_OnEnableMessage(const AlarmEnable& message) {
    onEnableRequest(message.enabled != 0, message.code);
}

void alarmMon_OnRequest(const AlarmRequest& request) {
    switch (request.requestKind) {
        case ALARM_SWITCH_ON:
        case ALARM_SWITCH_OFF:
            return onEnableRequest(request.requestKind == ALARM_SWITCH_ON,
                                   ALARM_SWITCHED_BY_DISPATCHER);
        case ALARM_TELL_STATUS:
            if (request.system != ALARM_ASKED_BY_MPT1327) return sendStatus(request);
            self.delayedStatus = request;
            if (self.statusDelay == nullptr) {
                self.statusDelay =
                    osTimer_CreateFunction([] { osMsg_Call<sendDelayedStatus>(TASK_ID_PERS); });
            }
            return osTimer_Start(self.statusDelay, STATUS_DELAY_MS);
    }
}

void alarmMon_SetHold(bool isHeld) {
    self.isHeld = isHeld;
    // The user may have begun an emergency himself meanwhile.
    if (!isHeld && std::exchange(self.isAlarmPending, false) && !self.isInEmergency) raiseAlarm();
}

void alarmMon_OnEmergencyChannel(const EmergencyChannelNotice& notice) {
    switch (uint32_t{notice.code}) {
        case EMERGENCY_NOTICE_BEGUN:
        case EMERGENCY_NOTICE_BEGUN_SILENT:
        case EMERGENCY_NOTICE_CYCLE:
            return stepBoth(ALARM_SUSPENDED, ALARM_SUSPENDED);
        case EMERGENCY_NOTICE_OVER:
        case EMERGENCY_NOTICE_REFUSED:
        case EMERGENCY_NOTICE_NOT_ALLOWED:
            return resume();
    }
}

void alarmMon_OnEmergencyNotice(const EmergencyNotice& notice) {
    switch (notice.code) {
        case EMERGENCY_NOTICE_BEGUN:  // behind a silent one it is his own
            if (std::exchange(self.isSilent, false)) self.hasCalled = false;
            [[fallthrough]];
        case EMERGENCY_NOTICE_BEGUN_SILENT:
        case EMERGENCY_NOTICE_STATUS_SENT:
        case EMERGENCY_NOTICE_COUNTDOWN:
            self.isInEmergency = true;
            self.isAlarmPending = false;
            return;
        case EMERGENCY_NOTICE_OVER:
        case EMERGENCY_NOTICE_CANCEL_SENT:
            self.isInEmergency = self.hasCalled = false;
            if (notice.code == EMERGENCY_NOTICE_OVER) resume();
            return onAlarmEnded(false, false);
        case EMERGENCY_NOTICE_REFUSED:
        case EMERGENCY_NOTICE_NOT_ALLOWED:
            self.hasCalled = false;
            return onAlarmEnded(true, true);
    }
}

void alarmMon_OnActivityMessage(bool hasFailed) { onAlarmEnded(hasFailed, false); }

void alarmMon_OnSensorTimer() { onTimer(self.sensor); }
void alarmMon_OnInactivityTimer() { onTimer(self.inactivity); }

void alarmMon_OnMotionTick() {
    if (isIn(self.inactivity, ALARM_WATCHING) && self.isMoving)
        step(self.inactivity, ALARM_WATCHING);
}
