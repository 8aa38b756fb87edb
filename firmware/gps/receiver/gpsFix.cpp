#include "gps/receiver/gpsFix.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "gps/receiver/gpsAiding.h"
#include "gps/receiver/gpsInput.h"
#include "gps/receiver/gpsLink.h"
#include "gps/receiver/gpsRequests.h"
#include "gps/receiver/gpsTimer.h"
#include "hal/board/sysTime.h"
#include "pers/interface/modeMessages.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/kernel.h"
#include "platform/osClock.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"
#include "storage/files/smlogRecords.h"

namespace {

constexpr uint32_t FRESH_MS = 2000;  // also how far apart the two halves of a fix may be
constexpr uint32_t SHORTEST_PERIOD_MS = 3000, SHORTEST_FIRST_PERIOD_MS = 5000;
constexpr uint32_t SHORTEST_LOSS_MS = 180'000;
constexpr uint32_t CLOCK_TRUSTED_MS = 60'000, CLOCK_SET_AGAIN_MS = 10'000;  // before that ends
constexpr uint32_t RECEIVER_INTERNAL = 2;
constexpr size_t SENTENCE_NAME_SIZE = 6;  // "$GPRMC"

enum Reported : uint8_t { REPORTED_NOTHING, REPORTED_LOST, REPORTED_NO_FIX, REPORTED_VALID };

constinit struct {
    bool running;
    bool externalEnable;
    bool dataPending;
    bool everValid;
    bool setsClock;
    Reported reported;
    ReceiverWatch watch;
    uint64_t lastValidAtMs;
    SoftTimer* periodTimer;
    SoftTimer* dataTimer;
    SoftTimer* clockTimer;
    char sentences[3][SENTENCE_SIZE];  // RMC, GGA, GSA
    PositionFix rmc;
    PositionFix gga;
    PositionFix current;
} self{};

void gps_PostReceiverStatus(RadioState state, bool value = false) {
    pers_Post(RadioStateNotice{.state = state, .value = value});
}

// --- From sentences to the fix

void parse(SentenceKind sentenceKind, const char* text, uint64_t nowMs) {
    const bool isRmc = sentenceKind == SENTENCE_RMC;
    PositionFix& record = isRmc ? self.rmc : self.gga;
    gps_ResetFix(&record);
    record.kind = sentenceKind;
    record.receivedAtMs = nowMs;
    (isRmc ? gps_ParseRmc : gps_ParseGga)(text + strnlen(text, SENTENCE_NAME_SIZE), &record);
    char* copy = isRmc ? record.rmcText : record.ggaText;
    baseLib_Strlcpy(copy, text, SENTENCE_SIZE);
    gps_RewriteTalker(copy);
}

bool hasHalf(const PositionFix& fix) {
    return fix.kind != SENTENCE_NONE && fix.kind != SENTENCE_GSA;
}

void addRmc(const PositionFix& from, PositionFix* fix) {
    const PositionBlock& half = from.position;
    PositionBlock& to = fix->position;
    to.year = half.year;
    to.month = half.month;
    to.day = half.day;
    to.speedKnots = half.speedKnots;
    to.speedTenths = half.speedTenths;
    to.courseDegrees = half.courseDegrees;
    to.courseTenths = half.courseTenths;
    to.variationDegrees = half.variationDegrees;
    to.variationTenths = half.variationTenths;
    to.variationDirection = half.variationDirection;
    memcpy(fix->rmcText, from.rmcText, SENTENCE_SIZE);
    fix->hasRmc = true;
}

void addGga(const PositionFix& from, PositionFix* fix) {
    const PositionBlock& half = from.position;
    PositionBlock& to = fix->position;
    to.altitudeMetres = half.altitudeMetres;
    to.altitudeTenths = half.altitudeTenths;
    to.hdop = half.hdop;
    to.hdopTenths = half.hdopTenths;
    to.satellitesUsed = half.satellitesUsed;
    to.satellitesLatest = half.satellitesLatest;
    memcpy(fix->ggaText, from.ggaText, SENTENCE_SIZE);
    fix->hasGga = true;
}

bool isBetter(const PositionFix& fix, unsigned halves) {
    const PositionFix& current = self.current;
    const unsigned currentHalves = current.hasRmc + current.hasGga;
    if (current.position.status == FIX_NONE) return true;
    if (fix.position.status == current.position.status && halves >= currentHalves) return true;
    return fix.position.status == FIX_VALID &&
           (fix.receivedAtMs > current.receivedAtMs || halves > currentHalves);
}

void merge() {
    PositionFix fix;
    const unsigned halves = gps_MergeFixes(self.rmc, self.gga, &fix);
    FixStatus& status = fix.position.status;
    if (status == FIX_VALID) {
        fix.lastValidFixAtMs = fix.receivedAtMs;
        self.everValid = true;
    } else if (!self.everValid) {
        status = FIX_NONE;
    }

    const SchedulerLock lock;
    PositionBlock& current = self.current.position;
    if (isBetter(fix, halves)) {
        self.current = fix;
    } else if (current.status == FIX_VOID) {
        return;
    } else if (status != FIX_VALID) {
        current.status = FIX_STALE;
        self.current.receiverSilent = false;
    }
    current.satellitesLatest = fix.position.satellitesUsed;
}

// --- What the user is told

void reportState(uint64_t nowMs) {
    if (self.current.position.status == FIX_VALID) {
        self.lastValidAtMs = nowMs;
        if (std::exchange(self.reported, REPORTED_VALID) == REPORTED_VALID) return;
        return gps_PostReceiverStatus(RADIO_GPS_FIX, self.watch.fixNoticeValue);
    }
    const uint32_t timeoutMs = self.watch.lostFixTimeoutMs;
    switch (self.reported) {
        case REPORTED_NOTHING:
        case REPORTED_VALID:
            self.reported = REPORTED_NO_FIX;
            return gps_PostReceiverStatus(RADIO_GPS_NO_FIX);
        case REPORTED_NO_FIX:
            if (timeoutMs == 0 || nowMs - self.lastValidAtMs <= timeoutMs) return;
            self.reported = REPORTED_LOST;
            return gps_PostReceiverStatus(RADIO_GPS_FIX_LOST, self.watch.fixNoticeValue);
        case REPORTED_LOST:
            return;
    }
}

void onPeriodOver() {
    if (!self.running || gps_TimerRuns(self.periodTimer)) return;
    {
        const SchedulerLock lock;
        self.current.receiverSilent = true;
    }
    self.dataPending = true;
    gps_OnReceiverSilent();
    gps_DispatchLocationRequests();
    gps_PostReceiverStatus(RADIO_GPS_SILENT, self.watch.silentNoticeValue);
}

void onDataOverdue() {
    if (!self.running || gps_TimerRuns(self.dataTimer)) return;
    if (self.reported != REPORTED_NOTHING && self.reported != REPORTED_VALID) return;
    self.reported = REPORTED_NO_FIX;
    gps_PostReceiverStatus(gps_IsReceiverConfigured() ? RADIO_GPS_NO_FIX : RADIO_GPS_OFF);
}

// --- The radio's clock

tm calendarOf(const PositionBlock& at) {
    return {.tm_sec = at.second,
            .tm_min = at.minute,
            .tm_hour = at.hour,
            .tm_mday = at.day,
            .tm_mon = at.month - 1,
            .tm_year = at.year + 100,
            .tm_isdst = -1};
}

void onClockUntrusted() {
    if (!gps_TimerRuns(self.clockTimer)) sysTime_SetSource(false);
}

void setClock() {
    if (gps_TimerRuns(self.clockTimer) &&
        osTimer_Remaining(self.clockTimer) >= CLOCK_SET_AGAIN_MS) {
        return;
    }
    PositionFix fix;
    const bool isValid = gps_GetCurrentFix(&fix);
    if (!fix.hasRmc || fix.position.day == 0 || (!isValid && sysTime_Get() != -1)) return;
    sysTime_SetSource(sysTime_Set(calendarOf(fix.position)));
    osTimer_Start(gps_Timer<onClockUntrusted>(self.clockTimer), CLOCK_TRUSTED_MS);
}

// --- Event records say where they were written

SmlogFix::Angle angleOf(const GeoPosPart& part) {
    return {part.degrees, part.minutes, part.fraction,
            part.hemisphere == HEMISPHERE_SOUTH || part.hemisphere == HEMISPHERE_WEST};
}

bool readFixForRecord(SmlogFix* out) {
    PositionFix fix;
    gps_GetCurrentFix(&fix);
    *out = {angleOf(fix.position.latitude), angleOf(fix.position.longitude), fix.lastValidFixAtMs};
    return gps_HasPosition(fix);
}

uint32_t atLeast(uint32_t ms, uint32_t leastMs) { return ms == 0 ? 0 : std::max(ms, leastMs); }

}  // namespace

bool gps_IsEnabled() { return gps_IsReceiverConfigured() || self.externalEnable; }

bool gps_GetCurrentFix(PositionFix* out) {
    const uint64_t nowMs = osClock_Milliseconds();
    const SchedulerLock lock;
    if (!self.running) {
        if (out) gps_ResetFix(out);
        return false;
    }
    const bool isValid = self.current.position.status == FIX_VALID;
    const bool isFresh = isValid && nowMs <= self.current.lastValidFixAtMs + FRESH_MS;
    if (out) {
        *out = self.current;
        out->checksumErrors = gps_ChecksumErrorCount();
        if (isValid && !isFresh) out->position.status = FIX_STALE;
    }
    return isFresh;
}

bool gps_GetFixDateTime(tm* out) {
    *out = {};
    const bool followsFix = sysTime_SourceState() == TIME_SOURCE_AUTOMATIC;
    PositionFix fix;
    if (!followsFix && gps_GetCurrentFix(&fix) && fix.hasRmc) {
        *out = calendarOf(fix.position);
        return true;
    }
    return sysTime_Get(out) != -1 && followsFix;
}

void gps_ResetFix(PositionFix* fix) { *fix = {.position = {.status = FIX_NONE}}; }

unsigned gps_MergeFixes(const PositionFix& rmc, const PositionFix& gga, PositionFix* out) {
    const bool isGgaNewer = gga.receivedAtMs > rmc.receivedAtMs || !hasHalf(rmc);
    const PositionFix& newer = isGgaNewer ? gga : rmc;
    const PositionFix& older = isGgaNewer ? rmc : gga;
    if (!hasHalf(newer)) {
        gps_ResetFix(out);
        out->parseError = true;
        return 0;
    }
    *out = newer;
    if (!hasHalf(older) || older.position.status == FIX_NONE ||
        newer.receivedAtMs - older.receivedAtMs > FRESH_MS) {
        return 1;
    }
    (isGgaNewer ? addRmc : addGga)(older, out);
    return 2;
}

bool gps_IsReceiverConfigured() { return paramDb_ReadField(gps_on) != 0; }
bool gps_IsInternalReceiver() { return gps_ReadReceiverKind() == RECEIVER_INTERNAL; }
uint32_t gps_ReadReceiverKind() { return paramDb_ReadField(gps_receiver); }
uint16_t gps_ReadReceiverPortSetting() {
    return static_cast<uint16_t>(paramDb_ReadField(gps_speed));
}

void gps_StartReceiverProcessing(const ReceiverWatch& watch) {
    gps_StopReceiverProcessing();
    memset(self.sentences, 0, sizeof self.sentences);
    self.running = self.dataPending = true;
    self.everValid = false;
    self.reported = REPORTED_NOTHING;
    self.lastValidAtMs = 0;
    self.watch = watch;
    self.watch.updatePeriodMs = atLeast(watch.updatePeriodMs, SHORTEST_PERIOD_MS);
    self.watch.lostFixTimeoutMs = atLeast(watch.lostFixTimeoutMs, SHORTEST_LOSS_MS);
    if (const uint32_t firstMs = atLeast(watch.updatePeriodMs, SHORTEST_FIRST_PERIOD_MS)) {
        osTimer_Start(gps_Timer<onPeriodOver>(self.periodTimer), firstMs);
    }
    osTimer_Start(gps_Timer<onDataOverdue>(self.dataTimer), FRESH_MS);
    smlog_SetFixReader(readFixForRecord);
}

void gps_StartFromSettings() {
    const uint32_t msPerSecond = gps_IsReceiverConfigured() ? 1000 : 0;
    gps_StartReceiverProcessing(
        {.updatePeriodMs = paramDb_ReadField(gps_updateSeconds) * msPerSecond,
         .silentNoticeValue = paramDb_ReadField(gps_notice) != 0,
         .lostFixTimeoutMs = paramDb_ReadField(gps_lostSeconds) * msPerSecond,
         .fixNoticeValue = paramDb_ReadField(gps_lostNotice) != 0});
}

void gps_StopReceiverProcessing() {
    self.running = false;
    gps_DeleteTimer(self.periodTimer);
    gps_DeleteTimer(self.dataTimer);
    gps_ResetCurrentFix();
}

void gps_SetExternalEnable() { self.externalEnable = true; }

void gps_ReadClockSetting() {
    self.setsClock = paramDb_IsLoaded(1) && paramDb_ReadField(gps_setsClock) != 0;
    sysTime_SetEnabled(self.setsClock);
}

void gps_HandleSentence(SentenceKind sentenceKind, const char* text) {
    if (std::exchange(self.dataPending, false)) gps_PostReceiverStatus(RADIO_GPS_TALKS);
    if (self.periodTimer) osTimer_Start(self.periodTimer, self.watch.updatePeriodMs);
    if (self.dataTimer) osTimer_Start(self.dataTimer, FRESH_MS);
    if (sentenceKind == SENTENCE_NONE) return;
    char* sentence = self.sentences[std::countr_zero(uint32_t{sentenceKind})];
    baseLib_Strlcpy(sentence, text, SENTENCE_SIZE);
    if (sentenceKind == SENTENCE_GSA) return;

    const uint64_t nowMs = osClock_Milliseconds();
    parse(sentenceKind, sentence, nowMs);
    merge();
    if (sentenceKind == SENTENCE_RMC && self.setsClock) setClock();
    if (sentenceKind == SENTENCE_GGA && gps_IsInternalReceiver()) {
        gps_StoreLastPosition(gps_FixToPositionE7(self.gga));
    }
    reportState(nowMs);
    gps_DispatchLocationRequests();
}

void gps_ResetCurrentFix() {
    gps_ResetFix(&self.rmc);
    gps_ResetFix(&self.gga);
    const SchedulerLock lock;
    gps_ResetFix(&self.current);
}

const char* gps_ReceiverText(uint32_t index) {
    return index < std::size(self.sentences) ? self.sentences[index] : "";
}
