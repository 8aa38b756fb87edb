#include "gps/reports/reportTriggers.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "cp/task/powerDown.h"
#include "cp/task/radioEvents.h"
#include "cp/task/statusInputs.h"
#include "gps/receiver/gpsLink.h"
#include "gps/receiver/gpsRequests.h"
#include "gps/receiver/gpsTimer.h"
#include "hal/board/rtc.h"
#include "pers/interface/controllerMessages.h"
#include "platform/BaseLibrary/lerpTable.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "settings/calls.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "storage/config/dbGet.h"

namespace {

enum Error {
    ERROR_SPEEDS_FALL = 74,
    ERROR_NO_EVENTS = 172,
    ERROR_SHORT_INTERVAL = 424,
    ERROR_SHORT_OTHER_INTERVAL = 431,
    ERROR_NO_CHANNEL_EVENTS = 458,
    ERROR_NO_DISTANCE = 899,
};

constexpr uint32_t SHORTEST_INTERVAL_S = 5, RETRY_SOON_MS = 2000, RETRY_LATER_MS = 15'000;
constexpr uint32_t RETRY_IN_PAUSE_MS = 200;  // in a lively conversation they are short
constexpr uint32_t LAST_REPORT_MS = 3000;    // leaves time to sign off at the site
constexpr uint32_t REASON_NONE = 8;
constexpr uint32_t OF_SWITCHING =
    LOCREP_TRIGGER_POWER_ON | LOCREP_TRIGGER_SERVICE | LOCREP_TRIGGER_POWER_OFF;

constexpr uint32_t EVENT_FIRST_REASON = RADIO_EVENT_REGISTERED;
constexpr uint8_t reasonsOfEvents[] = {0, 1, 2, 3, 7, 4, 5, 5, 6, 6, 7};

constinit struct {
    bool active;
    bool hasProfile;
    LocationProfile profile;
    const LocationSink* sink;
    uint32_t pending;
    uint32_t inFlight;
    uint32_t reason = REASON_NONE;
    std::optional<uint64_t> lastReportMs;

    bool readyA, readyB, suspended, inEmergency, usesAltInterval;
    bool hasDelivered, repeatsPowerOn, holds;
    bool isPutOff;     // since others were talking, there was no service, or the last one was near
    bool awaitsPause;  // of others, as somebody in need
    PositionFix savedFix;
    void (*emergencyReported)();
    void (*poweredDown)();
    void (*lastReportSent)();
    SoftTimer* lastReportTimer;

    uint16_t speedRequest;  // chooses the distance
    uint16_t movementRequest;
    uint32_t movementTriggers;
    BoundedList<LerpRow, LOCREP_DISTANCES> distances;
    SoftTimer* periodTimer;
    SoftTimer* holdTimer;

    BoundedList<LocationHistoryRecord, 2> history;
    bool historyInFlight, retriesHistory;
    std::optional<uint64_t> lastHistoryMs;
    SoftTimer* historyTimer;
} self{};

void locRep_TrySend();
void locRep_Stop();

uint32_t bitIf(bool isSet, uint32_t bit) { return isSet ? bit : 0; }
bool isReady() { return (self.readyA || self.readyB) && !self.suspended; }
uint32_t msOf(uint32_t seconds) { return std::min(seconds, UINT32_MAX / 1000 - 1) * 1000; }

// Of a pause that began then; 0: it is over.
uint32_t remainderMs(std::optional<uint64_t> sinceMs, uint32_t pauseMs) {
    const uint64_t passedMs = sinceMs ? osClock_Milliseconds() - *sinceMs : pauseMs;
    return passedMs < pauseMs ? static_cast<uint32_t>(pauseMs - passedMs) : 0;
}

void tellEmergency() {
    if (self.emergencyReported) self.emergencyReported();
}

void locRep_OnExternalTrigger(uint32_t triggers) {
    if (!self.active) return;
    self.pending |= triggers;
    locRep_TrySend();
}

// --- The history of channel events

void locRep_FlushHistory() {
    if (!self.sink || !self.sink->sendHistory || self.history.empty() || !isReady()) return;
    const uint32_t waitMs = remainderMs(self.lastHistoryMs, self.profile.historySpacingMs);
    if (std::exchange(self.retriesHistory, false) || (!self.historyInFlight && waitMs == 0)) {
        self.historyInFlight = true;
        self.lastHistoryMs = osClock_Milliseconds();
        self.sink->sendHistory(self.history[0], *self.lastHistoryMs);
    } else if (waitMs != 0 && !gps_TimerRuns(self.historyTimer)) {
        osTimer_Start(gps_Timer<locRep_FlushHistory>(self.historyTimer), waitMs);
    }
}

void openHistoryRecord(uint16_t value) {
    if (!self.history.full()) self.history.add({});
    LocationHistoryRecord& record = self.history.back();
    gps_GetCurrentFix(&record.fix);
    record.isTimeValid = gps_GetFixDateTime(&record.calendar);
    record.seconds = static_cast<uint32_t>(rtc_SecondsOf(record.calendar));
    record.value = value;
}

void locRep_OnChannelEvent(StatusInputs status) {
    const auto eventKind = static_cast<uint8_t>(status.changed - 1);
    if (!self.sink || !self.sink->sendHistory || eventKind >= LOCREP_EVENT_KINDS) return;
    if (self.profile.historyKinds & 1u << eventKind) openHistoryRecord(status.inputs);
    if (self.history.empty()) return;
    auto& entries = self.history.back().entries;
    entries.count -=
        std::ranges::remove(entries, eventKind, &LocationHistoryRecord::Entry::eventKind).size();
    const uint8_t* codes =
        status.active ? self.profile.historyOnCodes : self.profile.historyOffCodes;
    entries.add({eventKind, codes[eventKind]});
    locRep_FlushHistory();
}

void postChannelEvent(const StatusInputs& status) {
    osMsg_Call<locRep_OnChannelEvent>(TASK_ID_PERS, status);
}

void locRep_OnHistoryResult(LocationDelivery status) {
    if (!self.historyInFlight || status == LOCREP_UNDER_WAY) return;
    if (status == LOCREP_RETRY_SOON) {
        self.retriesHistory = true;
        if (gps_TimerRuns(self.historyTimer)) return;
        return osTimer_Start(gps_Timer<locRep_FlushHistory>(self.historyTimer), RETRY_SOON_MS);
    }
    self.historyInFlight = false;
    self.history.dropFirst();
    locRep_FlushHistory();
}

void clearHistory() {
    self.history.count = 0;
    self.historyInFlight = self.retriesHistory = false;
    self.lastHistoryMs.reset();
    gps_DeleteTimer(self.historyTimer);
}

// --- Time and movement

bool isPeriodic() {
    return self.profile.interval != 0 || (self.profile.altInterval != 0 && self.usesAltInterval);
}

void locRep_OnPeriodicTimer();

void locRep_RestartPeriodicTimer() {
    const LocationProfile& profile = self.profile;
    const bool isAltShorter = profile.altInterval != 0 && profile.altInterval < profile.interval;
    const bool takesAlt = profile.interval == 0 || (self.usesAltInterval && isAltShorter);
    uint32_t ms = msOf(takesAlt ? profile.altInterval : profile.interval);
    if (ms == 0) return gps_DeleteTimer(self.periodTimer);
    if (profile.jitter) ms += baseLib_Random(1000) - 500;
    osTimer_Start(gps_Timer<locRep_OnPeriodicTimer>(self.periodTimer), ms);
}

// Distance, speed and heading count from the last report.
void armMovementRequest() {
    const bool armsItself = self.movementTriggers & GPS_DISTANCE_AGAIN;
    const bool anew = isPeriodic() || !armsItself || self.history.empty();
    gps_SetRequestTriggers(self.movementRequest,
                           self.movementTriggers | bitIf(anew, GPS_TAKE_REFERENCES));
}
void locRep_ArmMovementRequest() {
    armMovementRequest();
    locRep_RestartPeriodicTimer();
}

void locRep_OnPeriodicTimer() {
    if (!self.periodTimer) return;
    // One that was put off may just be under way. Two in a row would only cover more speech.
    if (self.inFlight & LOCREP_TRIGGER_PERIODIC) return locRep_RestartPeriodicTimer();
    if (isPeriodic()) return locRep_OnExternalTrigger(LOCREP_TRIGGER_PERIODIC);
    locRep_ArmMovementRequest();
}

uint32_t distanceAt(uint32_t knots) {
    if (self.distances.size() < 2) return self.distances.empty() ? 0 : self.distances[0].y;
    return baseLib_LerpTableEval(knots, self.distances.size(), self.distances.items);
}

void locRep_BuildDistanceTable() {
    uint32_t knots[LOCREP_DISTANCES], metres[LOCREP_DISTANCES];
    size_t count = 0;
    for (const auto& pair : self.profile.distancePairs) {
        if (pair.metres == 0 || (count > 0 && pair.knots == 0)) break;
        knots[count] = pair.knots;
        metres[count++] = pair.metres;
    }
    self.distances.count = count;
    if (count == 1) self.distances[0] = {knots[0], metres[0]};
    if (count > 1 && !baseLib_LerpTableInit(count, knots, metres, self.distances.items)) {
        sysErr_Record(ERROR_SPEEDS_FALL);
        self.distances.count = 0;
    }
}

void locRep_OnSpeedChange(const LocationEvent& event) {
    if (event.requestId != self.speedRequest) return;
    const uint32_t metres = distanceAt(static_cast<uint32_t>(event.fix.position.speedKnots));
    if (metres == 0) {
        sysErr_Record(ERROR_NO_DISTANCE);
        return;
    }
    gps_SetRequestDistance(self.movementRequest, metres);
    if (self.movementTriggers & GPS_DISTANCE) return;
    self.movementTriggers |= GPS_DISTANCE | GPS_DISTANCE_AGAIN;
    gps_SetRequestTriggers(self.movementRequest, self.movementTriggers | GPS_TAKE_REFERENCES);
}

void locRep_OnMovementTrigger(const LocationEvent& event) {
    const uint32_t fired = event.firedTriggers & ~GPS_TAKE_REFERENCES;
    if (event.requestId != self.movementRequest || fired == 0) return;
    const bool isLost = (fired & GPS_USABLE_CHANGED) && !gps_IsGoodFix(event.fix);
    locRep_OnExternalTrigger(bitIf(isLost, LOCREP_TRIGGER_FIX_CHANGE) |
                             bitIf(fired & GPS_STATIONARY, LOCREP_TRIGGER_NO_FIX) |
                             bitIf(fired & GPS_SPEED, LOCREP_TRIGGER_SPEED) |
                             bitIf(fired & GPS_HEADING, LOCREP_TRIGGER_HEADING) |
                             bitIf(fired & GPS_DISTANCE, LOCREP_TRIGGER_DISTANCE));
}

void removeRequests() {
    gps_RemoveLocationRequest(std::exchange(self.movementRequest, 0));
    gps_RemoveLocationRequest(std::exchange(self.speedRequest, 0));
}

void addRequests() {
    constexpr uint32_t DISTANCE_CHOSEN_EVERY_MS = 5000;
    const LocationProfile& profile = self.profile;
    if (distanceAt(0) != 0) {
        self.speedRequest = gps_AddLocationRequest(
            gps_PostEvent<locRep_OnSpeedChange>, GPS_TAKE_REFERENCES | GPS_SPEED | GPS_SPEED_AGAIN,
            GPS_NEEDS_RMC);
        gps_SetRequestSpeedThreshold(self.speedRequest, 1);
        gps_SetRequestMinInterval(self.speedRequest, DISTANCE_CHOSEN_EVERY_MS, GPS_SPEED);
    }
    self.movementTriggers = GPS_USABLE_CHANGED | bitIf(profile.noFixTime, GPS_STATIONARY) |
                            bitIf(profile.speedStep, GPS_SPEED | GPS_TAKE_REFERENCES) |
                            bitIf(profile.headingStep, GPS_HEADING | GPS_TAKE_REFERENCES);
    const uint16_t id = self.movementRequest = gps_AddLocationRequest(
        gps_PostEvent<locRep_OnMovementTrigger>, self.movementTriggers, GPS_NEEDS_RMC);
    gps_SetRequestStationaryTime(id, static_cast<uint16_t>(profile.noFixTime));
    gps_SetRequestSpeedThreshold(id, profile.speedStep);
    gps_SetRequestHeadingThreshold(id, profile.headingStep);
}

// --- Sending

uint32_t disabledTriggers(bool isGoodFix) {
    const LocationProfile& profile = self.profile;
    return bitIf(!profile.emergencyEnable, LOCREP_TRIGGER_EMERGENCY) |
           bitIf(!profile.powerOnEnable, LOCREP_TRIGGER_POWER_ON) |
           bitIf(!profile.powerOffEnable, LOCREP_TRIGGER_POWER_OFF) |
           bitIf(!profile.serviceEnable, LOCREP_TRIGGER_SERVICE) |
           bitIf(!profile.fixChangeEnable || isGoodFix, LOCREP_TRIGGER_FIX_CHANGE) |
           bitIf(profile.interval == 0 && profile.altInterval == 0, LOCREP_TRIGGER_PERIODIC) |
           bitIf(profile.noFixTime == 0, LOCREP_TRIGGER_NO_FIX) |
           bitIf(self.distances.empty(), LOCREP_TRIGGER_DISTANCE);
}

bool hasReason(bool isGoodFix) {
    if (isGoodFix || self.profile.anyFixEnable) return self.pending != 0;
    return self.pending & (LOCREP_TRIGGER_EMERGENCY | LOCREP_TRIGGER_FIX_CHANGE |
                           bitIf(self.profile.noFixOverride, OF_SWITCHING));
}

void onHoldOver() {
    self.repeatsPowerOn = false;
    locRep_TrySend();
}

void hold(uint32_t ms) { osTimer_Start(gps_Timer<onHoldOver>(self.holdTimer), ms); }
void holdUnlessHeld(uint32_t ms) {
    if (!gps_TimerRuns(self.holdTimer)) hold(ms);
}

void locRep_SendReport() {
    PositionFix fix;
    gps_GetCurrentFix(&fix);
    const bool isGoodFix = gps_IsGoodFix(fix);
    const bool owesEmergency = self.inEmergency && (self.pending & LOCREP_TRIGGER_EMERGENCY);
    self.pending &= ~disabledTriggers(isGoodFix);
    const bool goes = hasReason(isGoodFix) && isReady();
    if (owesEmergency && (!goes || !self.profile.emergencyEnable)) tellEmergency();
    if (!goes) {
        self.isPutOff |= self.pending & LOCREP_TRIGGER_PERIODIC;
        return;
    }

    const uint32_t waitMs = remainderMs(self.lastReportMs, msOf(self.profile.minSpacing));
    const bool isUrgent = self.pending & (LOCREP_TRIGGER_EMERGENCY | OF_SWITCHING);
    if (waitMs != 0 && !isUrgent) {
        self.isPutOff |= self.pending & LOCREP_TRIGGER_PERIODIC;
        return hold(waitMs);
    }
    if (self.inFlight != 0) return;

    self.inFlight = std::exchange(self.pending, 0);
    self.lastReportMs = osClock_Milliseconds();
    osMsg_Send(TASK_ID_PERS, PositionTriggers{.mask = self.inFlight});
    armMovementRequest();
    // Else all who have waited for the same speech, or the same site, would report at the same
    // moment from then on.
    const bool wasPutOff =
        std::exchange(self.isPutOff, false) || (self.inFlight & LOCREP_TRIGGER_SERVICE);
    if (!wasPutOff || !gps_TimerRuns(self.periodTimer)) locRep_RestartPeriodicTimer();
    self.sink->send({self.inFlight, self.reason},
                    self.inFlight & LOCREP_TRIGGER_EMERGENCY ? self.savedFix : fix);
}

void locRep_TrySend() {
    if (self.sink && self.sink->send) locRep_SendReport();
    const bool comesLater = self.pending & LOCREP_TRIGGER_PERIODIC;
    if (comesLater && !gps_TimerRuns(self.periodTimer)) locRep_RestartPeriodicTimer();
}

void onFailure(uint32_t triggers) {
    const uint32_t emergency = bitIf(!self.inEmergency, triggers & LOCREP_TRIGGER_EMERGENCY);
    if (self.pending != 0) return locRep_OnExternalTrigger(emergency);
    if (emergency != 0) {
        self.pending = emergency;
        hold(RETRY_SOON_MS);
    } else if ((triggers & LOCREP_TRIGGER_POWER_ON) && !self.repeatsPowerOn && !self.holds) {
        self.pending = LOCREP_TRIGGER_POWER_ON;
        self.repeatsPowerOn = self.holds = true;
        hold(RETRY_SOON_MS);
    }
}

void locRep_OnDeliveryResult(LocationDelivery status) {
    if (!self.active) return;
    // Together they would keep whoever talks next from being heard.
    constexpr uint32_t APART_MS = 500, APART_BEHIND_CALL_MS = 10'000;
    const bool isInCall = status == LOCREP_RETRY_AFTER_CALL;
    const uint32_t retryMs =
        RETRY_SOON_MS + baseLib_Random(isInCall ? APART_BEHIND_CALL_MS : APART_MS);
    if (isInCall) status = LOCREP_RETRY_SOON;
    // While others talk nobody would hear the call for help either: it waits for the place.
    const bool isForHelp = self.inEmergency && (self.inFlight & LOCREP_TRIGGER_EMERGENCY);
    if (isForHelp && status != LOCREP_RETRY_SOON) {
        self.inFlight &= ~LOCREP_TRIGGER_EMERGENCY;
        tellEmergency();
    }
    if (status == LOCREP_UNDER_WAY) return;
    // Reports keep their distance from one that went out, not from a try.
    self.isPutOff = status == LOCREP_RETRY_SOON || status == LOCREP_RETRY_LATER;
    if (self.isPutOff) self.lastReportMs.reset();
    const uint32_t triggers = std::exchange(self.inFlight, 0);
    // A radio that goes off tries in each pause, for as long as it stays on.
    const bool triesOn = self.isPutOff && self.poweredDown;
    if ((triggers & LOCREP_TRIGGER_POWER_OFF) && !triesOn) return locRep_Stop();
    if (status == LOCREP_DELIVERED) {
        self.holds = false;
        self.hasDelivered = true;
        if (triggers & LOCREP_TRIGGER_SERVICE) self.reason = 0;
        locRep_TrySend();
        // Others may have talked over it in the same pause, so it goes out again behind the call.
        if (isForHelp && self.awaitsPause) self.pending |= LOCREP_TRIGGER_EMERGENCY;
    } else if (status == LOCREP_RETRY_SOON || triesOn) {
        self.pending |= triggers;
        self.awaitsPause |= isForHelp;
        if (isForHelp || triesOn) {
            hold(RETRY_IN_PAUSE_MS);
        } else {
            holdUnlessHeld(retryMs);
        }
    } else if (status == LOCREP_RETRY_LATER) {
        self.pending |= triggers;
        self.holds = !self.holds;
        if (self.holds) holdUnlessHeld(RETRY_LATER_MS);
    } else {
        onFailure(triggers);
    }
    if (self.poweredDown && self.inFlight == 0 && !triesOn) locRep_Stop();
}

// --- What happens to the radio

void useAltInterval(bool on) {
    const bool isNews = std::exchange(self.usesAltInterval, on) != on;
    if (!isNews || !self.sink || self.profile.altInterval == 0) return;
    self.inFlight &= ~LOCREP_TRIGGER_PERIODIC;
    self.isPutOff = false;  // the clock is another one
    if (!on) return locRep_ArmMovementRequest();
    locRep_RestartPeriodicTimer();
    osMsg_Call<locRep_OnPeriodicTimer>(TASK_ID_PERS);
}

// True: reports may be due now.
bool noteEvent(uint32_t event) {
    switch (event) {
        case RADIO_EVENT_NEW_CHANNEL:
            self.pending |=
                bitIf(self.profile.serviceEnable, LOCREP_TRIGGER_SERVICE) |
                bitIf(self.profile.powerOnEnable && !self.hasDelivered, LOCREP_TRIGGER_POWER_ON);
            return true;
        case RADIO_EVENT_IN_SERVICE:
        case RADIO_EVENT_OUT_OF_SERVICE:
            return self.readyA = event == RADIO_EVENT_IN_SERVICE;
        case RADIO_EVENT_READY_B:
        case RADIO_EVENT_NOT_READY_B:
            return self.readyB = event == RADIO_EVENT_READY_B;
        case RADIO_EVENT_EMERGENCY_POSITION:
            self.inEmergency = true;
            self.awaitsPause = false;
            self.pending |= LOCREP_TRIGGER_EMERGENCY;
            gps_GetCurrentFix(&self.savedFix);
            return true;
        case RADIO_EVENT_EMERGENCY_CALLS:
            self.suspended = true;
            gps_GetCurrentFix(&self.savedFix);
            return false;
        case RADIO_EVENT_EMERGENCY_CYCLES_OVER:
        case RADIO_EVENT_EMERGENCY_OVER: {
            // An emergency may have been cancelled before it suspended the reports.
            const bool hasReported = std::exchange(self.inEmergency, false);
            if (event == RADIO_EVENT_EMERGENCY_OVER) self.pending &= ~LOCREP_TRIGGER_EMERGENCY;
            if (!std::exchange(self.suspended, false)) return false;
            self.pending |= bitIf(!hasReported, LOCREP_TRIGGER_EMERGENCY);
            return true;
        }
    }
    const uint32_t place = event - EVENT_FIRST_REASON;
    if (place < std::size(reasonsOfEvents) && (place != 0 || self.reason == REASON_NONE)) {
        self.reason = reasonsOfEvents[place];
    }
    return false;
}

void locRep_OnRadioEvent(RadioEvent event) {
    if (event == RADIO_EVENT_ALARM_ON || event == RADIO_EVENT_ALARM_OFF) {
        return useAltInterval(event == RADIO_EVENT_ALARM_ON);
    }
    if (!self.active || !noteEvent(event)) return;
    locRep_TrySend();
    locRep_FlushHistory();
}

void postRadioEvent(RadioEvent event) {
    if (event < EVENT_FIRST_REASON + std::size(reasonsOfEvents)) {
        osMsg_Call<locRep_OnRadioEvent>(TASK_ID_PERS, event);
    }
}

void clearProfile() {
    self.hasProfile = false;
    self.profile = {};
    self.pending = self.inFlight = self.movementTriggers = 0;
    self.distances.count = 0;
    self.reason = REASON_NONE;
    self.lastReportMs.reset();
    clearHistory();
    removeRequests();
    gps_DeleteTimer(self.periodTimer);
    gps_DeleteTimer(self.holdTimer);
    cp_RemoveListener(postChannelEvent);
}

void locRep_Stop() {
    clearProfile();
    self.sink = nullptr;
    self.active = self.hasDelivered = self.readyA = self.readyB = self.suspended = false;
    gps_DeleteTimer(self.lastReportTimer);
    if (self.poweredDown) std::exchange(self.poweredDown, nullptr)();
    if (self.lastReportSent) std::exchange(self.lastReportSent, nullptr)();
}

void locRep_OnPowerDown(void (*done)()) {
    self.poweredDown = done;
    if (!self.sink || !self.profile.powerOffEnable) return locRep_Stop();
    radioSvc_RemoveEventListener(postRadioEvent);
    locRep_OnExternalTrigger(LOCREP_TRIGGER_POWER_OFF);
    if (self.inFlight == 0) return locRep_Stop();  // it can't be sent
    osTimer_Start(gps_Timer<locRep_Stop>(self.lastReportTimer), LAST_REPORT_MS);
}

// --- The settings

void readDistances(LocationProfile* profile, uint8_t key) {
    const bool isImperial = paramDb_ReadField(options_imperial) != 0;
    uint16_t record = 0, end = paramDb_RecordCount(table_reportDistance);
    if (end == 0 || !paramDb_FindValue(nullptr, reportDistance_key, key, &record, &end)) return;
    for (auto& pair : profile->distancePairs) {
        if (record == end) return;
        const uint32_t speed = paramDb_ReadField(reportDistance_speed, record);
        const uint32_t distance = paramDb_ReadField(reportDistance_distance, record++);
        pair = {static_cast<uint32_t>(speed * (isImperial ? 0.868976 : 0.539957)),
                static_cast<uint32_t>(distance * (isImperial ? 0.9144 : 1.0))};
    }
}

void readTriggers(LocationProfile* profile, uint16_t record) {
    const auto read = [record](ParamField field) { return paramDb_ReadField(field, record); };
    profile->emergencyEnable = read(reportTriggers_emergency);
    profile->fixChangeEnable = read(reportTriggers_lostFix);
    profile->anyFixEnable = read(reportTriggers_withoutFix);
    profile->interval = read(reportTriggers_everySeconds);
    profile->altInterval = read(reportTriggers_otherSeconds);
    profile->jitter = read(reportTriggers_jitter);
    profile->minSpacing = read(reportTriggers_spacingSeconds);
    profile->noFixTime = read(reportTriggers_standingSeconds);
    profile->speedStep = static_cast<uint16_t>(read(reportTriggers_speedStep));
    profile->headingStep = static_cast<uint16_t>(read(reportTriggers_headingStep));
    profile->flag136 = read(reportTriggers_carriedFlagA);
    profile->flag137 = read(reportTriggers_carriedFlagB);
    profile->receiverMode = read(reportTriggers_receiverMode) == GNSS_MODE_GLONASS;
}

void raiseInterval(uint32_t& seconds, Error error) {
    if (seconds == 0 || seconds >= SHORTEST_INTERVAL_S) return;
    sysErr_Record(error, seconds, SHORTEST_INTERVAL_S);
    seconds = SHORTEST_INTERVAL_S;
}

}  // namespace

void locRep_Init() {
    self.active = powerDown_RegisterClient(
        [](void (*done)()) { osMsg_Call<locRep_OnPowerDown>(TASK_ID_PERS, done); });
    if (self.active && !radioSvc_AddEventListener(postRadioEvent)) sysErr_Record(ERROR_NO_EVENTS);
}

void locRep_AwaitLastReport(void (*sent)()) {
    if (!self.active) return sent();
    self.lastReportSent = sent;
}

bool locRep_ReadProfile(LocationProfile* profile, uint8_t key, bool whole, bool withPowerFlags) {
    const uint16_t record = dbGet_FindReportTriggers(key);
    if (record == PARAM_NO_RECORD) return false;
    profile->flag5 = paramDb_ReadField(reportTriggers_indicator, record);
    if (whole) {
        readTriggers(profile, record);
        readDistances(profile, key);
    }
    if (withPowerFlags && (whole || profile->noFixOverride)) {
        profile->powerOnEnable = paramDb_ReadField(reportTriggers_switchOn, record);
        profile->powerOffEnable = paramDb_ReadField(reportTriggers_switchOff, record);
        profile->serviceEnable = paramDb_ReadField(reportTriggers_service, record);
    }
    return true;
}

bool locRep_ApplyProfile(const LocationProfile* profile) {
    if (!self.active) return powerDown_IsUnderway();
    if (!profile) {
        clearProfile();
        return true;
    }
    self.profile = *profile;
    self.hasProfile = true;
    self.reason = REASON_NONE;
    gps_SetGnssMode(profile->receiverMode == 0 ? GNSS_MODE_GPS : GNSS_MODE_GLONASS);
    locRep_BuildDistanceTable();
    removeRequests();
    addRequests();
    raiseInterval(self.profile.interval, ERROR_SHORT_INTERVAL);
    raiseInterval(self.profile.altInterval, ERROR_SHORT_OTHER_INTERVAL);
    locRep_ArmMovementRequest();
    if (profile->historyKinds != 0 && !cp_AddListener(postChannelEvent)) {
        sysErr_Record(ERROR_NO_CHANNEL_EVENTS);
        self.profile.historyKinds = 0;
    }
    return true;
}

bool locRep_AttachSink(const LocationSink& sink) {
    if (!self.active) return powerDown_IsUnderway();
    if (self.sink && self.sink != &sink) return false;
    self.sink = &sink;
    return true;
}

void locRep_DetachSink() {
    if (!self.active) return;
    self.sink = nullptr;
    self.pending |= std::exchange(self.inFlight, 0);
    self.lastReportMs.reset();
    clearHistory();
    if (self.poweredDown) locRep_Stop();
}

bool locRep_CanSendReport() {
    return self.active && self.hasProfile && self.sink && self.sink->send;
}

void locRep_SetEmergencyCallback(void (*reported)()) {
    self.emergencyReported = reported;
    if (!locRep_CanSendReport()) tellEmergency();
}

void locRep_PostExternalTrigger(uint32_t triggers) {
    osMsg_Call<locRep_OnExternalTrigger>(TASK_ID_PERS, triggers);
}
void locRep_PostDeliveryResult(LocationDelivery status) {
    osMsg_Call<locRep_OnDeliveryResult>(TASK_ID_PERS, status);
}
void locRep_PostHistoryResult(LocationDelivery status) {
    osMsg_Call<locRep_OnHistoryResult>(TASK_ID_PERS, status);
}
