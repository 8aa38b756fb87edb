#include "gps/reports/geoZone.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <cstdlib>
#include <optional>
#include <utility>

#include "cp/task/powerDown.h"
#include "gps/receiver/gpsConvert.h"
#include "gps/receiver/gpsRequests.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osHeap.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"

namespace {

constexpr int ERROR_TOO_MANY_ACTIONS = 6, ERROR_TOO_MANY_ZONES = 7;
constexpr size_t KEPT_ZONES = 20, ZONES_AT_ONCE = 10;
constexpr int32_t LEAST_MOVE = 11;  // in 1/10000 minute
constexpr uint32_t EVERY_MS = 1000;

using KeptZones = BoundedList<uint16_t, KEPT_ZONES>;

struct GeoZoneLogEntry {  // a zone stays as it is while the radio is near the place of its change
    uint16_t zone;
    PositionF key;
    bool isConfirmed;
};

struct GeoZoneSavedState {
    struct Angle {
        Be16 degrees, minutes, fraction, spare;
        Be32 hemisphere;
    };
    struct LogEntry {
        Be16 zone, spare;
        Be32 latitude, longitude;  // floats
    };
    Be32 selectionKind;
    Be16 selectionValue;
    Be16 mark;
    Angle longitude, latitude;
    Be16 zones[KEPT_ZONES];
    Be16 zoneCount, spareA;
    LogEntry log[KEPT_ZONES];
    Be16 logCount, spareB;
};
static_assert(sizeof(GeoZoneSavedState) == 320);
constexpr uint16_t SAVED_MARK = 502;

struct MatchJob {
    uintptr_t start;  // the one that it belongs to
    GeoPlace place;
    bool (*test)(const MatchJob& job, const GeoZone& zone, GeoVertex point);
    void (*done)(MatchJob& job);
    uint16_t next;
    std::bitset<GEO_MOST_ZONES> matched;
    uint16_t number, workgroup;  // these of a candidate query
    uint8_t marginKm;
};

struct Run {  // what each start clears
    bool trunked;
    uint8_t system;
    KeptZones current;  // ascending
    KeptZones applied;
    BoundedList<GeoZoneLogEntry, KEPT_ZONES> log;
    bool goesOn;  // behind an engine start
    bool hasChangedZones;
    bool hasFoundSite;  // some seconds behind the start
    bool isFirstChange = true;
    std::optional<GeoPlace> place;
    bool hasFix, isExternalValid, isSiteMatched;
    bool jobRuns, jobPending, awaitsQueue;
    uint16_t site;
    uint16_t request;
};

constinit struct {
    Run run;
    uintptr_t start;
    bool hasReadSaved, stopping;
    GeoZoneSavedState saved;
    KeptZones savedZones;
    void (*answer)(bool isOfUse);
    void (*fallback)(uint16_t number, uint8_t marginKm);
} self{};

template <class List>
bool holds(const List& zones, uint16_t zone) {
    return std::ranges::count(zones, zone) != 0;
}

PositionF keyOf(const GeoPlace& place) {
    PositionFix fix{.position = {.latitude = place.latitude, .longitude = place.longitude}};
    return gps_FixToPositionF(fix);
}

// --- Matching, ten zones at a time

uintptr_t continueJob(uintptr_t address) {
    MatchJob& job = *reinterpret_cast<MatchJob*>(address);
    if (job.start == self.start && !self.stopping) {
        const auto zones = zoneMap_Get()->zones;
        const GeoVertex point = zoneMap_PointOf(job.place);
        while (job.next < zones.size()) {
            job.matched[job.next] = job.test(job, zones[job.next], point);
            if (++job.next % ZONES_AT_ONCE == 0 && osTask_DeferUntilIdle(continueJob, address))
                return 0;
        }
        job.done(job);
    }
    osHeap_Free(&job);
    return 0;
}

void startJob(const MatchJob& wanted) {
    auto* job = osHeap_New<MatchJob>();
    *job = wanted;
    job->start = self.start;
    continueJob(reinterpret_cast<uintptr_t>(job));
}

bool isIn(const MatchJob& job, const GeoZone& zone, GeoVertex point) {
    const bool isSought = self.run.goesOn && !self.run.hasFoundSite;
    if (zone.shape == GeoZone::SITE && isSought) return holds(self.run.current, job.next);
    if (zone.shape == GeoZone::SITE) return zone.site != 0 && zone.site == self.run.site;
    return self.run.place && zoneMap_Contains(zone, point);
}

// --- From the matches to the actions

void logChange(uint16_t zone, const PositionF& key) {
    if (zoneMap_Get()->zones[zone].shape == GeoZone::SITE) return;
    if (self.run.log.full()) self.run.log.dropFirst();
    self.run.log.add({zone, key});
}

GeoZoneList updateCurrentZones(const MatchJob& job) {
    Run& run = self.run;
    const PositionF key = keyOf(job.place);
    run.log.count -=
        std::ranges::remove_if(run.log, [&](const GeoZoneLogEntry& entry) {
            return gps_SquaredDistance(entry.key, key) >= zoneMap_Get()->hysteresisSquared;
        }).size();

    GeoZoneList zones{};
    for (uint16_t zone = 0; zone < job.next; zone++) {
        const bool wasIn = holds(run.current, zone);
        if (!wasIn && !job.matched[zone]) continue;
        const bool stays = std::ranges::count(run.log, zone, &GeoZoneLogEntry::zone) != 0;
        const bool isInNow = (stays ? wasIn : job.matched[zone]) && zones.add(zone);
        if (isInNow != wasIn) logChange(zone, key);
    }
    run.current = {};
    for (const uint16_t zone : zones) run.current.add(zone);
    return zones;
}

struct Change {
    GeoActionList actions;
    KeptZones zones;

    void add(uint16_t zone, GeoActions ofZone) {
        zones.add(zone);
        if (actions.size() + ofZone.size() > std::size(actions.items)) {
            sysErr_Record(ERROR_TOO_MANY_ACTIONS, zone);
            return;
        }
        for (const GeoAction& action : ofZone) actions.add({action.kind, action.value, zone});
    }
    void restoreOutputs(uint16_t zone, GeoActions ofZone) {
        for (const GeoAction& action : ofZone) {
            const bool lasts = action.kind == GEO_OUTPUT_ON || action.kind == GEO_OUTPUT_OFF ||
                               action.kind == GEO_FLAG_ON || action.kind == GEO_FLAG_OFF;
            if (!lasts || actions.add({action.kind, action.value, zone})) continue;
            sysErr_Record(ERROR_TOO_MANY_ACTIONS, zone);
            return;
        }
    }
    void perform(const GeoPlace& place) const {
        geoZone_ExecuteActions(actions);
        geoZone_QueueMessageActions(actions, place);
    }
    void queueEvents(GeoActionKind event, const GeoPlace& place) const {
        for (const uint16_t zone : zones) geoZone_QueueEvent(event, zone, place);
    }
};

void setApplied(const GeoZoneList& zones) {
    self.run.applied = {};
    for (const uint16_t zone : zones) self.run.applied.add(zone);
}

void onZonesChanged(const MatchJob& job) {
    const auto all = zoneMap_Get()->zones;
    GeoZoneList zones = updateCurrentZones(job);
    const GeoActionList selection = geoZone_BuildSelection(&zones);
    Change entered{}, left{};
    for (const uint16_t zone : zones) {
        if (!holds(self.run.applied, zone)) {
            entered.add(zone, all[zone].entry);
        } else if (self.run.isFirstChange) {
            entered.restoreOutputs(zone, all[zone].entry);
        }
    }
    for (const uint16_t zone : self.run.applied) {
        if (!holds(zones, zone)) left.add(zone, all[zone].exit);
    }
    setApplied(zones);
    self.run.isFirstChange = false;
    self.run.hasChangedZones |= !entered.zones.empty() || !left.zones.empty();

    const GeoActionList bearers = geoZone_ChangedBearers(zones);
    const bool bearersFirst = !bearers.empty() && bearers[0].value == 0;
    if (bearersFirst) geoZone_QueueBearers(bearers, job.place);
    left.perform(job.place);
    left.queueEvents(GEO_ZONE_LEFT, job.place);
    geoZone_QueueSelection(selection, job.place);
    entered.perform(job.place);
    if (!bearersFirst) geoZone_QueueBearers(bearers, job.place);
    entered.queueEvents(GEO_ZONE_ENTERED, job.place);
}

bool hasPosition() {
    return gps_GetMode() == LOCATION_MODE_OWN_FIX ? self.run.hasFix : self.run.isExternalValid;
}

void onAllMatched(MatchJob& job) {
    const auto zones = zoneMap_Get()->zones;
    bool isSiteMatched = false;
    for (uint16_t zone = 0; zone < zones.size(); zone++) {
        isSiteMatched |= job.matched[zone] && zones[zone].shape == GeoZone::SITE;
    }
    // What a site has chosen outlasts the loss of site and position.
    const uint16_t chooser = geoZone_GetActiveSelection().zone;
    if (!hasPosition() && !isSiteMatched && chooser < zones.size() &&
        zones[chooser].shape == GeoZone::SITE) {
        job.matched[chooser] = true;
    }
    if (std::exchange(self.run.isSiteMatched, isSiteMatched) != isSiteMatched && !self.run.hasFix) {
        geoZone_OnLocationKnown(isSiteMatched);
    }
    onZonesChanged(job);
    self.run.awaitsQueue = true;
    geoZone_RunQueue();
}

void requestMatch() {
    Run& run = self.run;
    if (!zoneMap_Get()) return;
    run.jobPending = std::exchange(run.jobRuns, true);
    if (run.jobPending) return;
    startJob({.place = run.place.value_or(GeoPlace{}), .test = isIn, .done = onAllMatched});
}

// --- Positions

bool hasMovedTo(const GeoPlace& place) {
    if (!self.run.place) return true;
    const GeoVertex from = zoneMap_PointOf(*self.run.place), to = zoneMap_PointOf(place);
    return std::max(std::abs(to.longitude - from.longitude),
                    std::abs(to.latitude - from.latitude)) >= LEAST_MOVE;
}

void onLocation(const LocationEvent& event) {
    Run& run = self.run;
    if (event.requestId != run.request || self.stopping) return;
    const PositionBlock& at = event.fix.position;
    const GeoPlace place{at.longitude, at.latitude};
    const bool isValid = at.status == FIX_VALID;
    bool matches = isValid && hasMovedTo(place);
    if (matches) run.place = place;
    if (std::exchange(run.hasFix, isValid) != isValid) {
        if (!run.isSiteMatched) geoZone_OnLocationKnown(isValid);
        geoZone_ReportFixState(isValid);
        matches |= zoneMap_Get()->hasSiteZones;
    }
    if (matches) requestMatch();
}

// --- What outlasts switching off

GeoPosPart partOf(const GeoZoneSavedState::Angle& angle) {
    return {angle.degrees, angle.minutes, angle.fraction,
            static_cast<Hemisphere>(+angle.hemisphere)};
}
GeoZoneSavedState::Angle angleOf(const GeoPosPart& part) {
    return {part.degrees, part.minutes, part.fraction, 0, part.hemisphere};
}

void store() {
    GeoZoneSavedState& saved = self.saved;
    std::ranges::copy(self.savedZones, saved.zones);
    saved.zoneCount = static_cast<uint16_t>(self.savedZones.size());
    uint16_t count = 0;
    for (const GeoZoneLogEntry& entry : self.run.log) {
        if (!entry.isConfirmed) continue;
        saved.log[count++] = {entry.zone, 0, std::bit_cast<uint32_t>(entry.key.latitude),
                              std::bit_cast<uint32_t>(entry.key.longitude)};
    }
    if (zoneMap_Get()) saved.logCount = count;
    persStore_SaveItem(PERS_ITEM_POSITION_REPORTS, &saved, sizeof saved);
}

void save(void (*done)()) {
    self.stopping = true;
    store();
    done();
}

void readSaved() {
    if (std::exchange(self.hasReadSaved, true)) return;
    persStore_ReadItem(PERS_ITEM_POSITION_REPORTS, &self.saved, sizeof self.saved);
    for (size_t i = 0; i < std::min<size_t>(self.saved.zoneCount, KEPT_ZONES); i++) {
        if (self.saved.zones[i] < geoZone_GetZoneCount()) self.savedZones.add(self.saved.zones[i]);
    }
    self.stopping =
        !powerDown_RegisterClient([](void (*done)()) { osMsg_Call<save>(TASK_ID_PERS, done); });
}

bool fitsOperation(uint32_t selectionKind, uint16_t value) {
    uint8_t system;
    uint16_t place;
    switch (selectionKind) {
        case GEO_CONVENTIONAL:
        case GEO_CHANNEL:
        case GEO_SCAN_LIST:
            return !self.run.trunked;
        case GEO_TRUNKED:
            return self.run.trunked;
        case GEO_WORKGROUP:
            return self.run.trunked && dbGet_FindGroupZone(value, &system, &place) &&
                   system == self.run.system;
    }
    return false;
}

void restore() {
    Run& run = self.run;
    const GeoZoneSavedState& saved = self.saved;
    run.current = self.savedZones;
    std::ranges::sort(run.current);
    GeoZoneList zones{};
    for (const uint16_t zone : run.current) zones.add(zone);
    geoZone_BuildSelection(&zones);
    setApplied(zones);
    for (size_t i = 0; i < std::min<size_t>(saved.logCount, KEPT_ZONES); i++) {
        const GeoZoneSavedState::LogEntry& entry = saved.log[i];
        run.log.add(
            {entry.zone,
             {std::bit_cast<float>(+entry.latitude), std::bit_cast<float>(+entry.longitude)},
             true});
    }
}

bool liesInCurrentZones(const GeoPlace& place) {  // in all of them, and in no other
    const auto zones = zoneMap_Get()->zones;
    const GeoVertex point = zoneMap_PointOf(place);
    for (uint16_t zone = 0; zone < zones.size(); zone++) {
        if (zones[zone].shape == GeoZone::SITE) continue;
        if (zoneMap_Contains(zones[zone], point) != holds(self.run.current, zone)) return false;
    }
    return true;
}

void onLoaded() {
    restore();
    geoZone_StartActions(!self.run.trunked);
    if (gps_GetMode() != LOCATION_MODE_OWN_FIX) return;
    // Until the first fix the radio is where a zone has made its last choice, unless it has driven
    // into other zones since.
    const GeoZoneSavedState& saved = self.saved;
    const GeoPlace chosenAt{partOf(saved.longitude), partOf(saved.latitude)};
    if (zoneMap_Get()->hysteresisSquared != 0 && liesInCurrentZones(chosenAt) &&
        fitsOperation(saved.selectionKind, saved.selectionValue)) {
        self.run.place = chosenAt;
        requestMatch();
    }
    self.run.request = gps_AddLocationRequest(gps_PostEvent<onLocation>,
                                              GPS_EVERY_FIX | GPS_USABLE_CHANGED, GPS_NEEDS_RMC);
    gps_SetRequestMinInterval(self.run.request, EVERY_MS, GPS_EVERY_FIX | GPS_USABLE_CHANGED);
}

// --- Candidate queries

void answerNo(uint16_t number, uint8_t marginKm) {
    if (self.fallback) return self.fallback(number, marginKm);
    geoZone_AnswerCandidate(false);
}

bool offersWorkgroup(const MatchJob& job, const GeoZone& zone, GeoVertex point) {
    const auto offers = [&](const GeoAction& action) {
        return action.kind == GEO_WORKGROUP && action.value == job.workgroup;
    };
    return job.matched.none() &&
           (std::ranges::any_of(zone.entry, offers) || std::ranges::any_of(zone.exit, offers)) &&
           zoneMap_Contains(zone, point, job.marginKm * 1000u);
}

void onCandidateMatched(MatchJob& job) {
    if (job.matched.any()) return geoZone_AnswerCandidate(true);
    answerNo(job.number, job.marginKm);
}

void onCandidateQuery(uint16_t number, uint8_t marginKm, void (*answer)(bool)) {
    self.answer = answer;
    const uint16_t workgroup = zoneMap_Get() ? dbGet_OffsetFromBase(number) : PARAM_NO_RECORD;
    if (workgroup == PARAM_NO_RECORD) return answerNo(number, marginKm);
    const GeoSelection& active = geoZone_GetActiveSelection();
    if (active.kind == GEO_WORKGROUP && holds(active.values, workgroup)) return answer(true);
    PositionFix fix;
    if (gps_GetMode() != LOCATION_MODE_OWN_FIX || !gps_GetCurrentFix(&fix))
        return answerNo(number, marginKm);
    startJob({.place = {fix.position.longitude, fix.position.latitude},
              .test = offersWorkgroup,
              .done = onCandidateMatched,
              .number = number,
              .workgroup = workgroup,
              .marginKm = marginKm});
}

}  // namespace

void geoZone_Start(bool trunked, uint8_t system, bool goesOn) {
    gps_RemoveLocationRequest(self.run.request);
    geoZone_ResetActions();
    zoneMap_Clear();
    self.start++;
    self.run = {.trunked = trunked, .system = system, .goesOn = goesOn};
    if (geoZone_GetZoneCount() == 0) return;
    readSaved();
    if (!goesOn) geoZone_ChooseAnew();  // also if the engine starts before the first fix
    zoneMap_Load(onLoaded);
}

void geoZone_ChooseAnew() { self.saved.mark = 0; }

LocationMode gps_GetMode() {
    const uint32_t setting = paramDb_ReadField(options_zonesMode);
    if (setting == 1) return LOCATION_MODE_OUTSIDE;
    return setting == 0 && geoZone_GetZoneCount() != 0 ? LOCATION_MODE_OWN_FIX : LOCATION_MODE_OFF;
}

uint16_t geoZone_GetZoneCount() {
    return std::min(paramDb_RecordCount(table_locationZone), GEO_MOST_ZONES);
}
bool geoZone_IsLocationKnown() { return self.run.isSiteMatched || self.run.hasFix; }
bool geoZone_PreferCurrentSelection() { return zoneMap_Get() && zoneMap_Get()->prefersCurrent; }

void geoZone_SetSiteValue(uint16_t site) {
    const bool differs = std::exchange(self.run.site, site) != site;
    self.run.hasFoundSite |= site != 0;
    if (differs && zoneMap_Get() && zoneMap_Get()->hasSiteZones) requestMatch();
}

void geoZone_SetExternalPositionValid(bool isValid) {
    if (gps_GetMode() != LOCATION_MODE_OUTSIDE) return;
    const bool differs = std::exchange(self.run.isExternalValid, isValid) != isValid;
    if (differs || geoZone_GetActiveSelection().kind != GEO_NOTHING) requestMatch();
}

void geoZone_PostCandidateQuery(uint16_t number, uint8_t marginKm, void (*answer)(bool isOfUse)) {
    osMsg_Call<onCandidateQuery>(TASK_ID_PERS, number, marginKm, answer);
}
void geoZone_RegisterCandidateFallback(void (*ask)(uint16_t number, uint8_t marginKm)) {
    self.fallback = ask;
}
void geoZone_AnswerCandidate(bool isOfUse) {
    if (self.answer) self.answer(isOfUse);
}

bool geoZone_HasFix() { return self.run.hasFix; }
bool geoZone_HasBeenPlaced() { return self.run.place.has_value(); }

void geoZone_OnZoneConfirmed(uint16_t zone, bool isInside) {
    for (GeoZoneLogEntry& entry : self.run.log) entry.isConfirmed |= entry.zone == zone;
    self.savedZones.count -= std::ranges::remove(self.savedZones, zone).size();
    if (isInside && !self.savedZones.add(zone)) sysErr_Record(ERROR_TOO_MANY_ZONES, zone);
    store();  // a power cut may come, and then the zone of the last switch-off would count
}

std::optional<GeoSelection> geoZone_SelectionBeforeStart() {
    const GeoZoneSavedState& saved = self.saved;
    if (!self.run.goesOn || saved.mark != SAVED_MARK) return {};
    return GeoSelection{.kind = static_cast<GeoActionKind>(+saved.selectionKind),
                        .values = {{saved.selectionValue}, 1}};
}

bool geoZone_IsFromBeforeStart(const GeoSelection& selection) {
    const std::optional<GeoSelection> before = geoZone_SelectionBeforeStart();
    if (!before) return false;
    const bool wasWithdrawn = before->kind == GEO_NOTHING;
    if (wasWithdrawn) return !self.run.hasChangedZones;
    return selection.kind == before->kind && selection.firstValue() == before->firstValue();
}

void geoZone_OnSelectionApplied(const GeoSelection& selection) {
    GeoZoneSavedState& saved = self.saved;
    saved.selectionKind = selection.kind;
    saved.selectionValue = selection.firstValue();
    saved.mark = SAVED_MARK;
    saved.longitude = angleOf(selection.place.longitude);
    saved.latitude = angleOf(selection.place.latitude);
}

void geoZone_OnQueueDrained() {
    if (!std::exchange(self.run.awaitsQueue, false)) return;
    self.run.jobRuns = false;
    if (self.run.jobPending) osMsg_Call<requestMatch>(TASK_ID_PERS);
}
