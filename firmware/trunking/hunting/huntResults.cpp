#include "trunking/hunting/huntResults.h"

#include <algorithm>

#include "platform/BaseLibrary/boundedList.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntController.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntReports.h"

namespace {

constexpr uint8_t MOST_MEASUREMENTS = 10;
constexpr HuntResult NO_RESULT{.level = -120};

using HuntResultList = BoundedList<HuntResult, HUNT_MOST_CHANNELS>;

constinit struct {
    HuntResultList results;
    HuntResultList saved;
} self{};

uint32_t hunt_ResultSortKey(const HuntResult& result) {
    return result.status << 16 | (result.level > 0 ? 0xFFFF : -result.level);
}

// Equal ones keep their order.
void sort() {
    for (HuntResult& result : self.results) {
        HuntResult* place = std::ranges::upper_bound(
            self.results.begin(), &result, hunt_ResultSortKey(result), {}, hunt_ResultSortKey);
        std::rotate(place, &result, &result + 1);
    }
}

uint8_t statusOf(const HuntMeasurement& measured) {
    if (!hunt_IsChannelAllowed(measured.target.key)) return HUNT_STATUS_EXCLUDED;
    if (hunt_IsCallServiceChannel(measured.target.key)) return HUNT_STATUS_LACKS_GROUPS;
    if (measured.level < hunt_LowestLevel() || measured.status == 0) return HUNT_STATUS_ORDINARY;
    return measured.status;
}

HuntResult& resultFor(uint16_t key) {
    const uint8_t place = hunt_FindResult(key);
    if (place != HUNT_NOT_FOUND) return self.results[place];
    if (self.results.full()) self.results.count--;
    self.results.add({.key = key});
    return self.results.back();
}

void keep(const HuntMeasurement& measured) {
    HuntResult& result = resultFor(measured.target.key);
    const bool isFirst = result.measurements == 0;
    result.level = isFirst ? measured.level : result.level + measured.level / 2 - result.level / 2;
    result.status = statusOf(measured);
    result.protocolValue = measured.protocolValue;
    result.attributeFlag = measured.target.attributeFlag;
    result.protocol = measured.target.mode;
    if (result.measurements < MOST_MEASUREMENTS) result.measurements++;
    sort();
}

void drop(uint16_t key, HuntLevelClass scope) {
    const auto goes = [=](const HuntResult& result) {
        if (result.key == key) return true;
        if (hunt_ChannelOf(result.key) != hunt_ChannelOf(key)) return false;
        return scope == HUNT_LEVEL_NOTHING ||
               (scope == HUNT_LEVEL_NO_DMR && result.key & HUNT_KEY_SLOTS);
    };
    self.results.count -= std::ranges::remove_if(self.results, goes).size();
}

}  // namespace

void hunt_RecordResult(const HuntMeasurement& measurement) {
    if (measurement.force || measurement.level >= hunt_LowestLevel()) {
        keep(measurement);
    } else {
        drop(measurement.target.key, measurement.removeScope);
    }
    hunt_ReportHuntResults();
}

void hunt_RecordServiceChannel(HuntTraceCode trace, std::optional<uint8_t> status) {
    const auto [key, mode] = hunt_GetLastControlPair();
    const uint16_t system = hunt_GetCurrentSystemNumber();
    const int16_t level = hunt_GetSignalLevel();
    hunt_TraceHuntEvent(trace, key, hunt_TraceRssi(level));
    hunt_RecordResult({.target = {{key, hunt_GetListAttributeFlag(key)}, mode},
                       .level = level,
                       .status = status.value_or(hunt_OpsGetChannelInfo(mode, system).status),
                       .protocolValue = system,
                       .force = true});
}

uint8_t hunt_GetResultCount() { return self.results.size(); }

HuntResult hunt_GetResult(uint8_t place) {
    return place < self.results.size() ? self.results[place] : NO_RESULT;
}

uint8_t hunt_FindResult(uint16_t key) {
    const HuntResult* result = std::ranges::find(self.results, key, &HuntResult::key);
    return result != self.results.end() ? result - self.results.begin() : HUNT_NOT_FOUND;
}

HuntResult hunt_FindResultByChannel(uint16_t channel) {
    for (const HuntResult& result : self.results) {
        if (hunt_ChannelOf(result.key) == hunt_ChannelOf(channel)) return result;
    }
    return NO_RESULT;
}

bool hunt_IsBetterResult(const HuntResult& current, const HuntResult& candidate) {
    const auto clearsLowestBy = [&](int margin) {
        return candidate.level > hunt_LowestLevel() + margin;
    };
    const auto beatsWeakCurrentBy = [&](int margin) {
        return candidate.level - current.level > margin && current.level <= hunt_GoodLevel();
    };

    const bool isExcluded = current.status == HUNT_STATUS_EXCLUDED;
    if (isExcluded != (candidate.status == HUNT_STATUS_EXCLUDED)) {
        return isExcluded && clearsLowestBy(hunt_PreferredMargin());
    }
    const bool isPreferred = current.status <= HUNT_STATUS_LOWEST_PRIORITY;
    if (isPreferred != (candidate.status <= HUNT_STATUS_LOWEST_PRIORITY)) {
        return !isPreferred && clearsLowestBy(hunt_PreferredMargin());
    }
    if (!isPreferred) return beatsWeakCurrentBy(hunt_OrdinaryMargin());
    if (candidate.status == current.status) return beatsWeakCurrentBy(hunt_SamePriorityMargin());
    return candidate.status < current.status && clearsLowestBy(hunt_HigherPriorityMargin());
}

void hunt_FreeResults() { self.results.count = 0; }
void hunt_SaveResults() { self.saved = self.results; }
void hunt_RestoreResults() { self.results = self.saved; }
void hunt_FreeSavedResults() { self.saved.count = 0; }
