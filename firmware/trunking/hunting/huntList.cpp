#include "trunking/hunting/huntList.h"

#include <algorithm>

#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/hunting.h"
#include "settings/trunkOptions.h"
#include "trunking/hunting/huntAdjacent.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint8_t MOST_OF_DATABASE = 128;
constexpr uint16_t LAST_MPT_CHANNEL = 1023;
constexpr int VARIANTS = 3;

struct HuntChannelEntry {
    uint16_t channel;
    bool attributeFlag;
    bool adjacentMark;
    HuntChannelSource source;
    uint8_t adjacentInfo;
};
using Entry = HuntChannelEntry;

struct Cursor {
    bool started;
    uint16_t channel;
    HuntVariants variants;
};

constinit struct {
    BoundedList<Entry, HUNT_MOST_CHANNELS> list;
    Cursor listCursor;
    Cursor savedCursor;
    Cursor bandCursor;
    bool siteHunt;
} self{};

Entry* find(uint16_t channel) {
    Entry* entry = std::ranges::find(self.list, hunt_ChannelOf(channel), &Entry::channel);
    return entry != self.list.end() ? entry : nullptr;
}

void erase(Entry* entry) {
    std::shift_left(entry, self.list.end(), 1);
    self.list.count--;
}

// Of a full list the oldest one goes; those of the database never fill it.
Entry* insertBehindDatabase(const Entry& entry) {
    if (self.list.full()) self.list.count--;
    self.list.add(entry);
    Entry* place = std::ranges::find_if(
        self.list, [](const Entry& other) { return other.source != HUNT_CH_DATABASE; });
    if (place == self.list.end()) return &self.list.back();
    std::rotate(place, self.list.end() - 1, self.list.end());
    return place;
}

void addFromDatabase(HuntChannelSetting setting) {
    if (!hunt_IsChannelInBandPlan(setting.channel)) return;
    const bool attributeFlag = setting.attribute == 1;
    if (Entry* known = find(setting.channel)) {
        known->attributeFlag = attributeFlag;
    } else if (self.list.size() >= MOST_OF_DATABASE) {
        sysErr_Record(287, setting.channel);
    } else {
        self.list.add({.channel = hunt_ChannelOf(setting.channel),
                       .attributeFlag = attributeFlag,
                       .source = HUNT_CH_DATABASE});
    }
}

void removeStored(uint16_t channel) {
    hunt_RemoveListChannel(channel);
    hunt_SaveStoredChannels();
}

HuntVariant configuredSlot() {
    return hunt_ControlTimeslot() == HUNTING_OPTIONS_CONTROL_TIMESLOT_SECOND ? HUNT_VARIANT_SLOT_2
                                                                             : HUNT_VARIANT_SLOT_1;
}
bool takesEitherSlot() { return hunt_ControlTimeslot() == HUNTING_OPTIONS_CONTROL_TIMESLOT_EITHER; }

HuntVariant nextOnDmr(HuntVariants variants, HuntLevelClass levelClass) {
    if (!takesEitherSlot()) return configuredSlot();
    if (levelClass != HUNT_LEVEL_TRY_ALL) return variants.first;
    return variants.current == HUNT_VARIANT_SLOT_1 ? HUNT_VARIANT_SLOT_2 : HUNT_VARIANT_SLOT_1;
}

HuntVariant nextOnMixed(HuntVariants variants, HuntLevelClass levelClass) {
    if (levelClass == HUNT_LEVEL_NOTHING) return variants.first;
    if (variants.current == HUNT_VARIANT_PLAIN) return configuredSlot();
    const bool triesOtherSlot = takesEitherSlot() && levelClass == HUNT_LEVEL_TRY_ALL &&
                                variants.current == HUNT_VARIANT_SLOT_1;
    return triesOtherSlot ? HUNT_VARIANT_SLOT_2 : HUNT_VARIANT_PLAIN;
}

bool canHave(uint16_t channel, HuntVariant variant) {
    return variant != HUNT_VARIANT_PLAIN || channel <= LAST_MPT_CHANNEL;
}

HuntTarget walk(Cursor& cursor, HuntLevelClass levelClass, uint16_t (*first)(),
                uint16_t (*next)(uint16_t channel)) {
    for (int attempt = 1;; attempt++) {
        if (!cursor.started) {
            cursor = {.started = true, .channel = first(), .variants = hunt_FirstVariant()};
        } else if (hunt_CompletesVariants(&cursor.variants, levelClass)) {
            cursor.channel = next(cursor.channel);
        }
        if (canHave(cursor.channel, cursor.variants.current)) break;
        if (attempt == VARIANTS) {
            sysErr_Record(163, cursor.channel);
            break;
        }
        levelClass = HUNT_LEVEL_TRY_ALL;  // what was measured says nothing about this channel
    }
    return hunt_MakeHuntKey(cursor.channel, cursor.variants.current);
}

}  // namespace

void hunt_BuildChannelList(bool skipStored) {
    self.list.count = 0;
    for (uint8_t n = 0; n < hunt_ListedChannelCount(); n++) addFromDatabase(hunt_ListedChannel(n));
    for (int place = HUNT_STORED_CHANNELS - 1; place >= 0 && !skipStored; place--) {
        const HuntStoredChannel stored = hunt_GetStoredChannel(place);
        if (stored.channel == HUNT_NO_STORED_CHANNEL) continue;
        hunt_AddListChannel(stored.channel, stored.attributeFlag, HUNT_CH_STORED, 0);
    }
    hunt_SaveStoredChannels();
}
void hunt_RebuildChannelList() { hunt_BuildChannelList(true); }
void hunt_PostRebuildChannelList() { osMsg_Call<hunt_RebuildChannelList>(TASK_ID_CP); }

void hunt_AddListChannel(uint16_t channel, bool attributeFlag, HuntChannelSource source,
                         uint8_t adjacentInfo) {
    if (adjacentInfo != 0 && source != HUNT_CH_ADJACENT) sysErr_Record(307, source, adjacentInfo);
    if (!hunt_IsChannelInBandPlan(channel)) return;
    Entry* entry = find(channel);
    if (!entry || entry->source != HUNT_CH_DATABASE) {
        if (entry) erase(entry);
        entry = insertBehindDatabase(
            {.channel = hunt_ChannelOf(channel), .attributeFlag = attributeFlag, .source = source});
    }
    if (source != HUNT_CH_ADJACENT) return;
    entry->adjacentMark = true;
    entry->adjacentInfo = adjacentInfo;
}

void hunt_RemoveListChannel(uint16_t channel) {
    Entry* entry = find(channel);
    if (entry && self.list.size() > 1) erase(entry);
}

uint8_t hunt_FindListChannel(uint16_t channel) {
    const Entry* entry = find(channel);
    return entry ? entry - self.list.begin() : HUNT_NOT_FOUND;
}

bool hunt_GetListAttributeFlag(uint16_t channel) {
    const Entry* entry = find(channel);
    return entry && entry->attributeFlag;
}

uint8_t hunt_GetListCount() { return self.list.size(); }

uint16_t hunt_RandomListChannel() {
    if (self.list.empty()) return 0;
    return self.list[baseLib_RandomRange(0, self.list.size() - 1)].channel;
}

HuntNextChannel hunt_NextListChannel(uint16_t channel, HuntListFilter filter) {
    const size_t count = self.list.size();
    const size_t first = find(channel) ? hunt_FindListChannel(channel) + 1 : 0;
    for (size_t place = first; place < first + count; place++) {
        const Entry& entry = self.list[place % count];
        if (filter != HUNT_LIST_ALL && entry.attributeFlag != (filter == HUNT_LIST_FLAGGED))
            continue;
        return {.channel = entry.channel, .wrapped = place >= count};
    }
    return {.channel = channel, .wrapped = true};
}

// --- Stored channels

void hunt_AddStoredChannel(uint16_t channel, bool attributeFlag) {
    hunt_AddListChannel(channel, attributeFlag, HUNT_CH_STORED, 0);
    hunt_SaveStoredChannels();
}
void hunt_PostStoredChannel(uint16_t channel) {
    osMsg_Call<hunt_AddStoredChannel>(TASK_ID_CP, channel, false);
}
void hunt_RemoveStoredChannel(uint16_t channel) { hunt_RunInCp<removeStored>(channel); }

void hunt_SaveStoredChannels() {
    BoundedList<HuntStoredChannel, HUNT_STORED_CHANNELS> stored{};
    for (const Entry& entry : self.list) {
        if (entry.source == HUNT_CH_STORED) stored.add({entry.channel, entry.attributeFlag});
    }
    while (!stored.full()) stored.add({.channel = HUNT_NO_STORED_CHANNEL});
    hunt_SetStoredChannels(stored.items);
}

// --- Neighbours

void hunt_PostAdjacentChannel(const HuntAdjacentReport& report) {
    osMsg_Call<hunt_OnAdjacentChannel>(TASK_ID_CP, report);
}

void hunt_OnAdjacentChannel(HuntAdjacentReport report) {
    if (!hunt_IsChannelInBandPlan(report.channel)) return;
    hunt_AddListChannel(report.channel, report.attributeFlag, HUNT_CH_ADJACENT,
                        report.adjacentInfo);
    hunt_LearnAdjacentChannel(
        {hunt_GetCurrentSystemNumber(), hunt_GetCurrentChannel(), hunt_GetCurrentChannelKind()},
        report.siteInfo, {report.channel, report.adjacentInfo});
}

uint8_t hunt_CollectAdjacentChannels(std::span<HuntNeighbour> neighbours) {
    if (neighbours.empty()) sysErr_Record(694);
    uint8_t count = 0;
    for (const Entry& entry : self.list) {
        if (!entry.adjacentMark || count == neighbours.size()) continue;
        neighbours[count++] = {entry.channel, entry.adjacentInfo};
    }
    return count;
}

void hunt_ClearAdjacentMark() {
    for (size_t place = self.list.size(); place-- > 0;) {
        Entry& entry = self.list[place];
        entry.adjacentMark = false;
        if (entry.source == HUNT_CH_ADJACENT) hunt_RemoveListChannel(entry.channel);
    }
}

// --- Variants and walks

HuntLevelClass hunt_ClassifyLevel(int16_t level, TrunkMode mode) {
    if (level >= hunt_LowestLevel()) return HUNT_LEVEL_TRY_ALL;
    if (mode != TRUNK_MODE_MPT) return HUNT_LEVEL_NO_DMR;
    return hunt_GetSystemKind() == HUNT_SYSTEM_MPT ? HUNT_LEVEL_TRY_ALL : HUNT_LEVEL_NOTHING;
}

HuntVariants hunt_FirstVariant() {
    const auto from = [](HuntVariant first) { return HuntVariants{first, first}; };
    switch (hunt_GetSystemKind()) {
        case HUNT_SYSTEM_MPT:
            return from(HUNT_VARIANT_PLAIN);
        case HUNT_SYSTEM_DMR:
            return from(configuredSlot());
        case HUNT_SYSTEM_MIXED:
            if (hunt_GetTrunkMode() == TRUNK_MODE_DMR ||
                paramDb_ReadField(airOptions_externalModem)) {
                return from(configuredSlot());
            }
            return from(HUNT_VARIANT_PLAIN);
        case HUNT_SYSTEM_NONE:
            break;
    }
    sysErr_Record(329);
    return {};
}

void hunt_AdvanceVariant(HuntVariants* variants, HuntLevelClass levelClass) {
    switch (hunt_GetSystemKind()) {
        case HUNT_SYSTEM_MPT:
            variants->current = HUNT_VARIANT_PLAIN;
            break;
        case HUNT_SYSTEM_DMR:
            variants->current = nextOnDmr(*variants, levelClass);
            break;
        case HUNT_SYSTEM_MIXED:
            variants->current = nextOnMixed(*variants, levelClass);
            break;
        case HUNT_SYSTEM_NONE:
            sysErr_Record(294);
            variants->current = HUNT_VARIANT_NONE;
            break;
    }
}

bool hunt_CompletesVariants(HuntVariants* variants, HuntLevelClass levelClass) {
    hunt_AdvanceVariant(variants, levelClass);
    return variants->current == variants->first;
}

bool hunt_NextUsableVariant(HuntVariants* variants, uint16_t channel) {
    for (int attempt = 0; attempt < VARIANTS; attempt++) {
        if (variants->first == HUNT_VARIANT_NONE) {
            *variants = hunt_FirstVariant();
        } else {
            hunt_AdvanceVariant(variants, HUNT_LEVEL_TRY_ALL);
        }
        if (canHave(channel, variants->current)) return true;
    }
    return false;
}

HuntTarget hunt_MakeHuntKey(uint16_t channel, HuntVariant variant) {
    HuntTarget target{{hunt_ChannelOf(channel), hunt_GetListAttributeFlag(channel)},
                      TRUNK_MODE_DMR};
    switch (variant) {
        case HUNT_VARIANT_PLAIN:
            target.mode = TRUNK_MODE_MPT;
            break;
        case HUNT_VARIANT_SLOT_1:
            target.key |= HUNT_KEY_SLOT_1;
            break;
        case HUNT_VARIANT_SLOT_2:
            target.key |= HUNT_KEY_SLOT_2;
            break;
        case HUNT_VARIANT_NONE:
            sysErr_Record(213, channel);
            target.mode = TRUNK_MODE_NONE;
            break;
    }
    return target;
}

HuntTarget hunt_NextListCursor(HuntLevelClass levelClass) {
    if (self.list.empty()) return {};
    return walk(self.listCursor, levelClass, hunt_RandomListChannel, [](uint16_t channel) {
        return hunt_NextListChannel(channel, HUNT_LIST_ALL).channel;
    });
}

HuntTarget hunt_NextBandCursor(HuntLevelClass levelClass) {
    return walk(
        self.bandCursor, levelClass, [] { return band_GetFirstChannel(0); }, hunt_NextBandChannel);
}

void hunt_ResetCursor(HuntCursor which) {
    (which == HUNT_CURSOR_LIST ? self.listCursor : self.bandCursor) = {};
}
void hunt_SaveListCursor() { self.savedCursor = self.listCursor; }
void hunt_RestoreListCursor() { self.listCursor = self.savedCursor; }
void hunt_ClearSavedCursor() { self.savedCursor = {}; }

void hunt_SetSiteHunt(bool on, uint16_t key) {
    if (on == self.siteHunt) return;
    self.siteHunt = on;
    hunt_TraceHuntEvent(on ? HUNT_TRACE_SITE_HUNT : HUNT_TRACE_SITE_HUNT_END, key);
}
bool hunt_IsSiteHuntActive() { return self.siteHunt; }
