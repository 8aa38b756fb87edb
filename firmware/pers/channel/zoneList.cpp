#include "pers/channel/zoneList.h"

#include "gps/reports/geoZone.h"
#include "pers/channel/autoZone.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/core/serialReports.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "storage/config/dbGet.h"
#include "storage/config/persStore.h"

namespace {

constexpr uint16_t NO_VALUE = 0xFFFF;
constexpr uint32_t ZONES_MODE_FROM_OUTSIDE = 1;

struct ZoneList {
    ChannelActionKind kind;
    ZoneNumbers values;

    bool isValid() const {
        return kind != CHANNEL_ACTION_NONE && !values.empty() && values[0] != NO_VALUE;
    }
    bool isValidForDmr() const {
        return isValid() &&
               (kind == CHANNEL_ACTION_TRUNK_NUMBER || kind == CHANNEL_ACTION_TRUNK_ZONE);
    }
    bool operator==(const ZoneList& other) const {
        return kind == other.kind && std::ranges::equal(values, other.values);
    }
};

struct StoredZoneList {
    Be32 kind;
    uint8_t count;
    uint8_t status;
    Be16 values[ZONE_LIST_MOST];
    Be16 reserved;
};
static_assert(sizeof(StoredZoneList) == 48);

enum ListState : uint8_t { LIST_UNSET, LIST_SET, LIST_CLEARED, LIST_EXPIRED };
enum Source : uint8_t { SOURCE_NONE, SOURCE_LOCATION, SOURCE_OUTSIDE };

void onHoldOver(TimeoutHolder*);

constinit struct {
    bool started;
    bool enabled;      // the radio follows the list
    bool fromOutside;  // a terminal or a controller may name the place
    bool takesReports;

    ZoneList ofLocation;
    ZoneList ofOutside;
    Source source;
    uint8_t status;

    ZoneList current;
    ListState state;
    bool noticeSent;
    TimeoutHolder holdTimer{.callback = onHoldOver};

    ZoneList pending;  // for DMR: of the location, and the last one from outside
    ZoneList previous;
    ZoneNumbers dmrPlaces;
    void (*dmrListener)(const ZoneNumbers& places);
} self{};

ZoneList load(PersItem item) {
    StoredZoneList stored;
    persStore_ReadItem(item, &stored, sizeof stored);
    ZoneList list{ChannelActionKind{uint32_t{stored.kind}}};
    for (size_t i = 0; i < std::min<size_t>(stored.count, ZONE_LIST_MOST); i++)
        list.values.add(stored.values[i]);
    return list;
}

void store(PersItem item, const ZoneList& list) {
    StoredZoneList stored{
        .kind = list.kind, .count = static_cast<uint8_t>(list.values.size()), .values = {NO_VALUE}};
    std::ranges::copy(list.values, stored.values);
    persStore_SaveItem(item, &stored, sizeof stored);
}

void tellLists() {
    self.noticeSent = true;
    osMsg_Send(TASK_ID_PERS, CandidateZonesNotice{.listKind = self.current.kind,
                                                  .status = self.status,
                                                  .zones = self.current.values});
}

// --- For DMR, which names them to the site by their places

void tellDmr(const ZoneNumbers& places) {
    self.dmrPlaces = places;
    if (self.dmrListener) self.dmrListener(places);
}

ZoneList merged() {
    if (self.pending.kind == CHANNEL_ACTION_NONE) return self.previous;
    ZoneList list = self.pending;
    if (self.previous.kind == list.kind) {
        for (const uint16_t zone : self.previous.values) list.values.add(zone);
    } else if (self.previous.kind != CHANNEL_ACTION_NONE) {
        sysErr_Record(430, list.kind, self.previous.kind);
    }
    return list;
}

void handToDmr() {
    ZoneList list = merged();
    if (list.kind == CHANNEL_ACTION_TRUNK_ZONE) {
        list.kind = CHANNEL_ACTION_TRUNK_NUMBER;
        for (uint16_t& zone : list.values) zone = dbGet_IndexFromBase(zone);
    } else {
        sysErr_Record(389, list.kind, list.values.size());
        list = {};
    }
    store(PERS_ITEM_CANDIDATE_ZONES, list);
    tellDmr(list.values);
}

// --- How long a list holds

bool isConfirmed() {
    return geoZone_IsLocationKnown() || self.ofOutside.kind != CHANNEL_ACTION_NONE;
}

void startHoldTimer() {
    baseLib_TimeoutArm(&self.holdTimer, paramDb_ReadField(options_zoneHoldSeconds) * 1000);
}

// What comes from outside has to be said again and again; location zones say when it ends.
void rearmHoldTimer() {
    if (!isConfirmed()) return;
    if (self.fromOutside && self.enabled && self.ofLocation.kind == CHANNEL_ACTION_NONE)
        return startHoldTimer();
    baseLib_TimeoutCancel(&self.holdTimer);
}

void onHoldOver(TimeoutHolder*) {
    self.state = LIST_EXPIRED;
    self.ofLocation = self.ofOutside = {};
    self.source = SOURCE_NONE;
    self.current.kind = CHANNEL_ACTION_DEFAULT;
    zoneList_Announce(ZONE_LIST_CHANGED);
    self.current = {};
    tellLists();
    store(PERS_ITEM_ZONE_LIST, self.current);
    store(PERS_ITEM_CANDIDATE_ZONES, self.current);
    tellDmr({});
}

void zoneList_Apply(const ZoneList& list, bool isBack = false) {
    if (list.kind == CHANNEL_ACTION_NONE) {
        if (self.state > LIST_SET) return;
        self.state = LIST_CLEARED;
        return startHoldTimer();
    }
    const bool holds = self.state == LIST_SET || (isBack && self.state == LIST_CLEARED);
    if (self.state == LIST_EXPIRED) {
        if (!isConfirmed()) return;
        fn20_PostEnableCheck();
    }
    self.state = LIST_SET;
    rearmHoldTimer();
    const bool isOnlyMode =
        list.kind == CHANNEL_ACTION_TRUNKED || list.kind == CHANNEL_ACTION_CONVENTIONAL;
    fn20_SetKindClass(isOnlyMode ? AUTO_ZONE_OF_MODE : AUTO_ZONE_OF_PLACE);
    if (holds && list == self.current) return;
    self.current = list;
    store(PERS_ITEM_ZONE_LIST, list);
    zoneList_Announce(ZONE_LIST_CHANGED);
    tellLists();
}

// --- The sources

void chooseSource(bool forced) {
    const bool outsideStays =
        self.source == SOURCE_OUTSIDE && !forced && geoZone_PreferCurrentSelection();
    if (self.ofOutside.isValid() && (outsideStays || !self.ofLocation.isValid())) {
        self.source = SOURCE_OUTSIDE;
    } else if (self.ofLocation.isValid()) {
        self.source = SOURCE_LOCATION;
    }
}

ZoneList listOf(ZoneReportKind kind, ChannelActionKind ofZone, uint16_t value) {
    if (kind >= ZONE_REPORT_NOTHING) return {};
    return {kind == ZONE_REPORT_CHANNEL ? CHANNEL_ACTION_NUMBER : ofZone, {{value}, 1}};
}

void onCallManagerReport(ZoneReportKind kind, uint16_t value) {
    if (kind == ZONE_REPORT_ZONE) value = dbGet_OffsetFromBase(value);
    const ZoneList list = listOf(kind, CHANNEL_ACTION_TRUNK_ZONE, value);
    const bool isNews = list != self.ofOutside;
    self.ofOutside = list;
    if (list.isValidForDmr()) {
        self.previous = list;
        handToDmr();
    }
    geoZone_SetExternalPositionValid(list.kind != CHANNEL_ACTION_NONE);
    chooseSource(isNews);
    zoneList_Apply(self.source == SOURCE_LOCATION ? self.ofLocation : self.ofOutside);
}

void zoneList_OnSource2Report(const SerialValue& report) {
    self.ofOutside =
        listOf(ZoneReportKind{report.valueKind}, CHANNEL_ACTION_TRUNK_NUMBER, report.value);
    zoneList_Apply(self.ofOutside);
}

}  // namespace

void zoneList_Start(bool enabled) {
    self.enabled = enabled;
    self.fromOutside = paramDb_ReadField(options_zonesMode) == ZONES_MODE_FROM_OUTSIDE;
    self.current = load(PERS_ITEM_ZONE_LIST);
    tellDmr(load(PERS_ITEM_CANDIDATE_ZONES).values);
    zoneList_Announce(ZONE_LIST_AT_START);
    self.started = true;
}

void zoneList_Run() {
    if (!self.started) {
        sysErr_Record(204);
        return;
    }
    self.takesReports = self.fromOutside;
    if (self.fromOutside) {
        sysman_SerialReports().setPassValueConsumer(zoneList_OnSource2Report);
        tellLists();
    }
    fn20_SetKindClass(AUTO_ZONE_OF_NOTHING);
    zoneList_Announce(ZONE_LIST_RUNS);
    if (self.enabled || self.current.kind != CHANNEL_ACTION_NONE) startHoldTimer();
}

bool zoneList_GetState() { return self.state != LIST_EXPIRED; }

void zoneList_Announce(ZoneListReason reason) {
    if (!self.enabled || self.current.kind == CHANNEL_ACTION_NONE) return;
    osMsg_Send(TASK_ID_PERS, ChannelActionRequest{.enabled = reason,
                                                  .action = self.current.kind,
                                                  .run = fn20_GetState(),
                                                  .values = self.current.values});
}

ChannelActionKind zoneList_ActionOf(GeoActionKind selection) {
    constexpr ChannelActionKind actions[] = {
        CHANNEL_ACTION_NONE,  CHANNEL_ACTION_CONVENTIONAL, CHANNEL_ACTION_TRUNKED,
        CHANNEL_ACTION_ENTRY, CHANNEL_ACTION_SCAN_LIST,    CHANNEL_ACTION_TRUNK_ZONE,
    };
    return selection < std::size(actions) ? actions[selection] : CHANNEL_ACTION_NONE;
}

void zoneList_OnLocationReport(const GeoSelection& selection) {
    if (!self.started) return;
    self.ofLocation = {zoneList_ActionOf(selection.kind)};
    if (selection.kind >= GEO_CHANNEL) self.ofLocation.values = selection.values;
    if (sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED) {
        if (self.ofLocation.isValidForDmr() ||
            (gps_GetMode() == LOCATION_MODE_OUTSIDE && self.ofOutside.isValidForDmr())) {
            self.pending = self.ofLocation.isValidForDmr() ? self.ofLocation : ZoneList{};
            handToDmr();
        }
        chooseSource(false);
        if (self.source == SOURCE_OUTSIDE) return zoneList_Apply(self.ofOutside);
    }
    self.status = geoZone_GetZoneCount() != 0;
    zoneList_Apply(self.ofLocation, selection.isBack);
    if (!self.noticeSent) tellLists();
}

bool zoneList_OnCallManagerReport(ZoneReportKind kind, uint16_t value) {
    if (self.takesReports) osMsg_Call<onCallManagerReport>(TASK_ID_PERS, kind, value);
    return self.takesReports;
}

void zoneList_SetDmrListener(void (*listener)(const ZoneNumbers& places)) {
    self.dmrListener = listener;
    listener(self.dmrPlaces);
}
