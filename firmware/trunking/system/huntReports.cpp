#include "trunking/system/huntReports.h"

#include <algorithm>
#include <cstdlib>

#include "pers/interface/emergencyMessages.h"
#include "pers/interface/serviceMessages.h"
#include "pers/interface/trunkMessages.h"
#include "storage/files/smlogRecords.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/huntResults.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint16_t NOT_AMONG_THEM = 0xFFFF;
constexpr int TRACED_RSSI_STEP = 3;

struct Site {
    uint16_t key;
    uint16_t system;

    bool operator==(const Site&) const = default;
};

constinit struct {
    NeighbourList found;  // as PERS was last told
    Site reported;
    Site traced;
    uint16_t tracedRssi;

    bool tellsAlarmStatus;
    uint16_t alarmStatuses[2];
} self{};

void markCurrent(Site site, uint16_t rssi) {
    const auto listed =
        std::span(self.found.entries)
            .first(std::min<size_t>(self.found.count, std::size(self.found.entries)));
    const auto entry =
        std::ranges::find_if(listed, [&](auto& it) { return it.channel == site.key; });
    if (entry != listed.end()) {
        self.found.current = entry - listed.begin();
    } else {
        self.found = {.count = 1,
                      .entries = {{site.system, site.key, static_cast<uint16_t>(rssi * 10)}}};
    }
}

BandFrequencies frequenciesOf(uint16_t key) {
    BandFrequencies frequencies{};
    if (key == 0) return {};
    if (!hunt_GetCurrentControlFlag()) {
        return {.rxHz = hunt_GetCurrentDetailB(), .txHz = hunt_GetCurrentDetailA()};
    }
    if (!hunt_ChannelToFrequencies(hunt_ChannelOf(key), &frequencies)) return {};
    return frequencies;
}

uint8_t timeslotOf(uint16_t key) {
    if (key & HUNT_KEY_SLOT_1) return 1;
    return key & HUNT_KEY_SLOT_2 ? 2 : 0;
}

}  // namespace

void hunt_ReportHuntResults() {
    const uint8_t count = hunt_GetResultCount();
    if (count == 0) return;
    self.found = {.count = count, .current = NOT_AMONG_THEM};
    for (uint8_t place = 0; place < count; place++) {
        const HuntResult result = hunt_GetResult(place);
        if (result.key == self.reported.key) self.found.current = place;
        if (place >= std::size(self.found.entries)) continue;
        self.found.entries[place] = {.system = result.protocolValue,
                                     .channel = result.key,
                                     .level = static_cast<uint16_t>(-result.level)};
    }
    pers_Post(self.found);
}

void hunt_ReportCurrentChannel(uint16_t key, uint16_t system, uint16_t rssi, bool tellsPers) {
    const Site site{key, system};
    if (tellsPers && key != self.reported.key) {
        markCurrent(site, rssi);
        pers_Post(self.found);
    }
    if (hunt_IsTraceOutputOn() &&
        (site != self.traced || abs(rssi - self.tracedRssi) > TRACED_RSSI_STEP)) {
        hunt_TraceCurrentChannel(key, system, rssi);
        self.traced = site;
        self.tracedRssi = rssi;
    }
    self.reported = site;
}

void hunt_ReportChannelStatus() {
    pers_Post(SiteStatus{.valid = self.reported.key != 0 && self.reported.system != 0,
                         .system = self.reported.system,
                         .channel = self.reported.key});
}

void hunt_ReportFrequencies() {
    const BandFrequencies frequencies = frequenciesOf(self.reported.key);
    pers_Post(StatusValues{.measurement = MEASURE_FREQUENCIES,
                           .values = {frequencies.rxHz, frequencies.txHz}});
}

void hunt_SetNoticeAddressInfo(bool enabled, uint16_t lowest, uint16_t highest) {
    self.tellsAlarmStatus = enabled;
    self.alarmStatuses[0] = lowest;
    self.alarmStatuses[1] = highest;
}

bool hunt_SendTrunkingNotice(const StatusAction& action, TrunkAddress sender) {
    constexpr uint32_t FIRST_ACTION = 23;
    const auto kind = static_cast<AlarmRequestKind>(action.actionIndex - FIRST_ACTION);
    if (kind > ALARM_TELL_STATUS) {
        sysErr_Record(409, action.status, action.actionIndex);
        return false;
    }
    AlarmRequest request{.requestKind = kind,
                         .system = static_cast<AlarmAskedBy>(hunt_GetTrunkModeIndex())};
    if (kind == ALARM_TELL_STATUS) {
        if (!self.tellsAlarmStatus) return false;
        request.trunkAddress = trunkAddr_Split(sender);
        std::ranges::copy(self.alarmStatuses, request.values);
    }
    pers_Post(request);
    return true;
}

void hunt_LogQos(HuntQosKind kind) {
    const TrunkMode mode = hunt_PeekCurrentChannelKind();
    if (mode != TRUNK_MODE_MPT && mode != TRUNK_MODE_DMR) return;
    SmlogQuality record{.event = kind,
                        .ownAddress = hunt_GetOwnTrunkAddress().value,
                        .system = hunt_GetCurrentSystemNumber(),
                        .level = static_cast<uint16_t>(hunt_GetSignalLevel()),
                        .receiveHz = frequenciesOf(hunt_GetCurrentChannel()).rxHz,
                        .channel = hunt_GetCurrentChannelNumber(),
                        .band = timeslotOf(hunt_GetCurrentChannel()),
                        .quality = hunt_GetRecentB(),
                        .secondQuality = hunt_GetErrorRate(),
                        .status = hunt_IsInService(),
                        .path = !hunt_IsOnControlChannel(),
                        .isDmr = mode == TRUNK_MODE_DMR};
    const size_t count = std::min<size_t>(hunt_GetResultCount(), std::size(record.neighbours));
    for (uint8_t place = 0; place < count; place++) {
        const HuntResult result = hunt_GetResult(place);
        record.neighbours[place] = {result.protocolValue, static_cast<uint16_t>(result.level)};
    }
    smlog_WriteQuality(record);
}
