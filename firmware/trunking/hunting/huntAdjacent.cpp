#include "trunking/hunting/huntAdjacent.h"

#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/boundedList.h"
#include "settings/systems.h"
#include "storage/config/persStore.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntSurvey.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr size_t LEARNED_SITES = 200, LEARNED_NEIGHBOURS = 20;

enum LearnedFlag : uint16_t { LEARNED_IN_USE = 0x01, LEARNED_DMR = 0x02 };
struct LearnedSite {
    Be16 system;
    Be16 flags;
    Be16 controlChannel;
    uint8_t siteInfo;
    uint8_t unused;
    Be16 channels[LEARNED_NEIGHBOURS];  // 0: a free place
    uint8_t infos[LEARNED_NEIGHBOURS];
};
static_assert(sizeof(LearnedSite) == 68);

constinit struct {
    BoundedList<HuntNeighbour, HUNT_MOST_CHANNELS + 1> candidates;
    uint8_t place;  // of the one being measured
    HuntVariants variants;

    LearnedSite store[LEARNED_SITES];
    std::span<LearnedSite> share;  // of this system; empty: it learns nothing
} self{};

// --- The hunt

HuntTarget currentTarget() {
    return hunt_MakeHuntKey(self.candidates[self.place].channel, self.variants.current);
}

bool nextCandidate(HuntLevelClass levelClass, HuntTarget* target) {
    if (hunt_CompletesVariants(&self.variants, levelClass)) self.place++;
    if (self.place == self.candidates.size()) return false;
    *target = currentTarget();
    return true;
}

uint8_t statusOf(const HuntReport& report) {
    return hunt_TakesPriorities() ? self.candidates[self.place].adjacentInfo : report.status;
}

void fail() {
    hunt_StopAdjacentHunt();
    hunt_OnHuntFinished(HUNT_OUTCOME_NOT_FOUND, 0, TRUNK_MODE_NONE, HUNT_KIND_ADJACENT);
}

constexpr HuntSurvey survey{.kind = HUNT_KIND_ADJACENT,
                            .trace = HUNT_TRACE_ADJACENT_HUNT,
                            .next = nextCandidate,
                            .status = statusOf,
                            .exhausted = fail,
                            .reportError = 262,
                            .stopError = 430};

// The site that was lost gets its chance beside its neighbours.
void collectCandidates() {
    self.candidates.count = hunt_CollectAdjacentChannels(self.candidates.items);
    const auto [key, mode] = hunt_GetLastControlPair();
    if (self.candidates.empty() || key == 0) return;
    self.candidates.add({key, hunt_LearnedSiteInfo({hunt_GetCurrentSystemNumber(), key, mode})});
}

// --- The store

// The two lowest bits of a DMR system code are the partition, which a site may change.
LearnedSite headOf(HuntSite site) {
    const bool isDmr = site.mode == TRUNK_MODE_DMR;
    return {.system = static_cast<uint16_t>(isDmr ? site.system & ~3 : site.system),
            .flags = static_cast<uint16_t>(isDmr ? LEARNED_IN_USE | LEARNED_DMR : LEARNED_IN_USE),
            .controlChannel = hunt_ChannelOf(site.controlChannel)};
}

bool isSite(HuntSite site) {
    return site.controlChannel != 0 && (site.mode == TRUNK_MODE_MPT || site.mode == TRUNK_MODE_DMR);
}

LearnedSite* findSite(HuntSite site) {
    if (!isSite(site)) return nullptr;
    const LearnedSite head = headOf(site);
    for (LearnedSite& record : self.share) {
        if (memcmp(&record, &head, offsetof(LearnedSite, siteInfo)) == 0) return &record;
    }
    return nullptr;
}

LearnedSite* addSite(HuntSite site) {
    for (LearnedSite& record : self.share) {
        if (record.flags & LEARNED_IN_USE) continue;
        record = headOf(site);
        return &record;
    }
    return nullptr;
}

void noteNeighbour(LearnedSite& record, uint16_t channel, uint8_t info) {
    for (size_t place = 0; place < LEARNED_NEIGHBOURS; place++) {
        if (record.channels[place] != 0 && record.channels[place] != channel) continue;
        record.channels[place] = channel;
        if (info != 0) record.infos[place] = info;
        return;
    }
}

void save() { persStore_SaveItem(PERS_ITEM_LEARNED_CHANNELS, self.store, sizeof self.store); }

}  // namespace

void hunt_StartAdjacentHunt() {
    hunt_StopAdjacentHunt();
    hunt_SetKind(HUNT_KIND_ADJACENT);
    hunt_SetPhase(HUNT_PHASE_SEARCHING);
    collectCandidates();
    self.variants = hunt_FirstVariant();
    if (self.variants.first == HUNT_VARIANT_NONE) sysErr_Record(189);
    if (self.candidates.empty() || self.variants.first == HUNT_VARIANT_NONE) {
        hunt_TraceHuntEvent(HUNT_TRACE_ADJACENT_HUNT);
        return fail();
    }
    hunt_StartSurvey(survey, currentTarget());
}

void hunt_OnAdjacentReport(const HuntReport& report) { hunt_OnSurveyReport(survey, report); }
void hunt_ContinueAdjacentHunt() { hunt_ContinueSurvey(survey); }

void hunt_StopAdjacentHunt() {
    hunt_StopSurvey(survey);
    self.candidates.count = 0;
    self.place = 0;
}

void hunt_LoadLearnedChannels() {
    self.share = {};
    if (!hunt_LearnsNeighbours()) return;
    persStore_ReadItem(PERS_ITEM_LEARNED_CHANNELS, self.store, sizeof self.store);
    const size_t sites = LEARNED_SITES / paramDb_RecordCount(table_system);
    self.share = {self.store + sites * hunt_FindSystemTableRecord(system_number, 0), sites};
}

void hunt_LearnAdjacentChannel(HuntSite site, uint8_t siteInfo, HuntNeighbour neighbour) {
    const uint16_t channel = hunt_ChannelOf(neighbour.channel);
    if (!isSite(site) || channel == 0 || channel == hunt_ChannelOf(site.controlChannel)) return;
    LearnedSite* record = findSite(site);
    if (!record) record = addSite(site);
    if (!record) return;

    const LearnedSite before = *record;
    if (siteInfo != 0) record->siteInfo = siteInfo;
    noteNeighbour(*record, channel, neighbour.adjacentInfo);
    if (memcmp(&before, record, sizeof before) != 0) save();
}

uint8_t hunt_LearnedSiteInfo(HuntSite site) {
    const LearnedSite* record = findSite(site);
    return record ? record->siteInfo : 0;
}

uint8_t hunt_QueryLearnedAdjacent(HuntSite site, std::span<HuntNeighbour> neighbours) {
    const LearnedSite* record = findSite(site);
    const size_t most = record ? std::min(neighbours.size(), LEARNED_NEIGHBOURS) : 0;
    uint8_t count = 0;
    for (; count < most && record->channels[count] != 0; count++) {
        neighbours[count] = {record->channels[count], record->infos[count]};
    }
    return count;
}

void hunt_QueryLearnedChannels(HuntSite site) {
    HuntNeighbour learned[LEARNED_NEIGHBOURS];
    for (const auto [channel, info] :
         std::span(learned, hunt_QueryLearnedAdjacent(site, learned))) {
        hunt_AddListChannel(channel, false, HUNT_CH_ADJACENT, info);
    }
}
