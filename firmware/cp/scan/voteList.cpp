#include "cp/scan/voteList.h"

#include <algorithm>
#include <utility>

#include "cp/channel/channelBusy.h"
#include "cp/channel/convChan.h"
#include "rf/synth/bands.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t LOOSEST_SQUELCH = 8;
constexpr uint32_t TIGHTEST_SQUELCH = 20;
constexpr uint32_t SQUELCH_STEP = 4;

constinit struct {
    ScanListEntry entries[VOTE_MOST_MEMBERS];
    ScanChannelDescriptor descriptors[VOTE_MOST_MEMBERS];
    ScanMeasurement measurements[VOTE_MOST_MEMBERS];
    uint16_t count;

    uint16_t lastTuned;
    uint16_t entered;
    uint16_t stepCursor;
    uint16_t voteCursor;
} self{};

std::span<ScanListEntry> entries() { return {self.entries, self.count}; }

uint16_t checked(uint16_t place) {
    if (place >= self.count) sysErr_FatalStop(place, self.count);
    return place;
}

// The first one from a place on, round the list.
template <class IsWanted>
uint16_t find(uint16_t from, IsWanted isWanted) {
    for (uint16_t i = 0; i < self.count; i++) {
        const uint16_t place = (from + i) % self.count;
        if (!self.entries[place].deleted && isWanted(self.entries[place])) return place;
    }
    return VOTE_NO_PLACE;
}
bool isAny(const ScanListEntry&) { return true; }

uint16_t visit(uint16_t place) {
    self.stepCursor = place;
    self.entries[checked(place)].visited = true;
    return place;
}

// Its CTCSS or DCS tells its users from noise, so its squelch may be looser than the channel's.
bool scanVote_IsDigitalChannel(RadioChannel channel) {
    const uint16_t profile = dbGet_Profile(channel);
    const bool goesBySquelch = paramDb_ReadField(profile_busyDetection, profile) == 0;
    return goesBySquelch && paramDb_ReadField(channel_receiveToneKind, channel) != 0;
}

ScanChannelDescriptor describe(RadioChannel channel) {
    const uint32_t frequency = paramDb_ReadField(channel_receiveHz, channel);
    const bool invertsRaster = paramDb_ReadField(channel_invertRaster, channel) != 0;
    const bool hasSignal = scanVote_IsDigitalChannel(channel);
    const bool isDmr = dbGet_IsDmrProfile(dbGet_Profile(channel));
    return {
        .channelType = paramDb_ReadField(channel_bandwidth, channel),
        .frequency = frequency,
        .onRaster = rf_IsFrequencyOnRaster(frequency) != invertsRaster,
        .switchOne = paramDb_ReadField(channel_receiverSwitch1, channel) != 0,
        .explicitSquelch = hasSignal,
        .squelchSetting =
            hasSignal ? LOOSEST_SQUELCH : paramDb_ReadField(channel_squelchPreset, channel),
        .enabled = true,
        .signalLevel = isDmr ? chanStat_ThresholdForChannel(channel) : SWEEP_NO_LEVEL,
    };
}

bool countsInVote(const ScanListEntry& entry) {
    return entry.measured && entry.signalValid && entry.level != SWEEP_NO_LEVEL && !entry.deleted;
}

}  // namespace

size_t scanVote_BuildList(uint16_t list) {
    convChan_EmptyCache();
    ScanEntryRef members[VOTE_MOST_MEMBERS];
    self = {.count = static_cast<uint16_t>(convScanList_ReadRing(list, members)),
            .lastTuned = VOTE_NO_PLACE,
            .entered = VOTE_NO_PLACE};
    for (uint16_t place = 0; place < self.count; place++) {
        self.entries[place].channel = members[place].channel;
        self.descriptors[place] = describe(dbGet_ChannelOfEntry(members[place].channel));
    }
    return self.count;
}

const ScanListEntry& scanVote_Entry(uint16_t place) { return self.entries[checked(place)]; }
const ScanChannelDescriptor& scanVote_Descriptor(uint16_t place) {
    return self.descriptors[checked(place)];
}
const ScanMeasurement& scanVote_Measurement(uint16_t place) {
    return self.measurements[checked(place)];
}

uint16_t scanVote_FindChannel(ChannelEntry channel) {
    return find(0, [channel](const ScanListEntry& entry) { return entry.channel == channel; });
}

size_t scanVote_UsableCount() {
    return std::ranges::count(entries(), false, &ScanListEntry::deleted);
}

void scanVote_Delete(uint16_t place) {
    self.entries[checked(place)].deleted = true;
    self.descriptors[place].enabled = false;
}

uint32_t scanVote_StartSweep(const SweepParams& params, const SweepCallbacks& callbacks,
                             uint16_t leftOut) {
    for (uint16_t place = 0; place < self.count; place++) {
        self.descriptors[place].enabled = place != leftOut && !self.entries[place].deleted;
    }
    return chanSweep_Start(params, {self.descriptors, self.count}, self.measurements, callbacks);
}

bool scanVote_TuneToEntry(uint16_t place, const ChannelUsageRecord& usage) {
    if (place >= self.count || self.entries[place].deleted) return false;
    convUsage_Set(usage);
    convActivity_Put({.threshold = true,
                      .altKind = self.descriptors[place].explicitSquelch,
                      .altKindValue = self.descriptors[place].squelchSetting});
    convForce_ClearOnce();
    convForce_ClearAlways();
    convAdapt_Tune(self.entries[place].channel);
    self.lastTuned = place;
    return true;
}

void scanVote_NoteEntered() { self.entered = self.lastTuned; }
void scanVote_NoteLeft() { self.entered = VOTE_NO_PLACE; }
uint16_t scanVote_Entered() { return self.entered; }

void scanVote_RaiseDetectSetting(uint16_t place) {
    ScanChannelDescriptor& channel = self.descriptors[checked(place)];
    if (!channel.explicitSquelch) return;
    channel.squelchSetting = std::min(channel.squelchSetting + SQUELCH_STEP, TIGHTEST_SQUELCH);
}

void scanVote_RelaxDetectSettings() {
    for (ScanChannelDescriptor& channel : std::span(self.descriptors, self.count)) {
        if (!channel.explicitSquelch) continue;
        channel.squelchSetting = std::max(channel.squelchSetting - SQUELCH_STEP, LOOSEST_SQUELCH);
    }
}

void scanVote_ForgetLevels() {
    for (ScanListEntry& entry : entries()) {
        entry.measured = entry.signalValid = false;
        entry.level = SWEEP_NO_LEVEL;
    }
}

void scanVote_NoteLevel(uint16_t place, bool signalValid, int16_t level) {
    ScanListEntry& entry = self.entries[checked(place)];
    entry.measured = true;
    entry.signalValid = signalValid;
    entry.level = level;
}

bool scanVote_IsBest(int16_t level) {
    return std::ranges::none_of(entries(), [level](const ScanListEntry& entry) {
        return countsInVote(entry) && entry.level > level;
    });
}

// Of two that are equally strong the earlier one wins.
void scanVote_Rank() {
    for (ScanListEntry& entry : entries()) {
        const auto isBetter = [&](const ScanListEntry& other) {
            const bool winsTie = other.level == entry.level && &other < &entry;
            return countsInVote(other) && (other.level > entry.level || winsTie);
        };
        entry.voteRank = countsInVote(entry) ? 1 + std::ranges::count_if(entries(), isBetter) : 0;
    }
}

uint16_t scanVote_FindRank(uint32_t rank) {
    return find(0, [rank](const ScanListEntry& entry) { return entry.voteRank == rank; });
}

uint16_t scanWalk_Restart() { return visit(find(0, isAny)); }

uint16_t scanWalk_Next() {
    const uint16_t fresh =
        find(self.stepCursor, [](const ScanListEntry& entry) { return !entry.visited; });
    return visit(fresh != VOTE_NO_PLACE ? fresh : find(self.stepCursor + 1, isAny));
}

void scanWalk_ClearVisited() {
    for (ScanListEntry& entry : entries()) entry.visited = false;
}

void scanWalk_BeginVote(uint16_t place) { self.voteCursor = place; }

uint16_t scanWalk_NextVote() {
    return find(self.voteCursor, [](const ScanListEntry& entry) { return !entry.measured; });
}
