// The channels that a hunt may try (hunt_): those of the personality, then those that the radio has
// registered on or was told of, the newest first. And the walks over them. In the CP task.
#pragma once
#include <cstdint>
#include <span>

#include "trunking/hunting/huntOps.h"

constexpr uint8_t HUNT_MOST_CHANNELS = 148;
constexpr uint8_t HUNT_NOT_FOUND = 255;

enum HuntChannelSource : uint32_t { HUNT_CH_DATABASE = 1, HUNT_CH_STORED, HUNT_CH_ADJACENT };

void hunt_BuildChannelList(bool skipStored);
void hunt_RebuildChannelList();  // forgets the stored ones
void hunt_PostRebuildChannelList();
void hunt_AddListChannel(uint16_t channel, bool attributeFlag, HuntChannelSource source,
                         uint8_t adjacentInfo);
void hunt_RemoveListChannel(uint16_t channel);  // never the last one
uint8_t hunt_FindListChannel(uint16_t channel);
bool hunt_GetListAttributeFlag(uint16_t channel);
uint8_t hunt_GetListCount();
uint16_t hunt_RandomListChannel();  // 0: the list is empty

enum HuntListFilter : uint8_t { HUNT_LIST_ALL, HUNT_LIST_PLAIN, HUNT_LIST_FLAGGED };
struct HuntNextChannel {
    uint16_t channel;
    bool wrapped;
};
HuntNextChannel hunt_NextListChannel(uint16_t channel, HuntListFilter filter);

// --- Channels on which the radio has registered; they outlive a restart

void hunt_AddStoredChannel(uint16_t channel, bool attributeFlag);
void hunt_PostStoredChannel(uint16_t channel);
void hunt_RemoveStoredChannel(uint16_t channel);  // from any task
void hunt_SaveStoredChannels();

// --- Neighbours of the current site

struct HuntAdjacentReport {
    uint16_t channel;
    bool attributeFlag;
    uint8_t siteInfo;      // priority of the site that says it
    uint8_t adjacentInfo;  // and of the neighbour
};
void hunt_PostAdjacentChannel(const HuntAdjacentReport& report);
void hunt_OnAdjacentChannel(HuntAdjacentReport report);

struct HuntNeighbour {
    uint16_t channel;
    uint8_t adjacentInfo;
};
uint8_t hunt_CollectAdjacentChannels(std::span<HuntNeighbour> neighbours);  // their number
void hunt_ClearAdjacentMark();

// --- The variants of a channel, and walks that try each of them

enum HuntVariant : uint8_t {
    HUNT_VARIANT_NONE,
    HUNT_VARIANT_PLAIN,  // MPT1327
    HUNT_VARIANT_SLOT_1,
    HUNT_VARIANT_SLOT_2,
};
struct HuntVariants {
    HuntVariant first;
    HuntVariant current;
};
// What a try says about the other variants of its channel.
enum HuntLevelClass : uint8_t {
    HUNT_LEVEL_TRY_ALL,
    HUNT_LEVEL_NO_DMR,   // too weak: the other timeslot will be too
    HUNT_LEVEL_NOTHING,  // no carrier at all
};
HuntLevelClass hunt_ClassifyLevel(int16_t level, TrunkMode mode);
HuntVariants hunt_FirstVariant();
void hunt_AdvanceVariant(HuntVariants* variants, HuntLevelClass levelClass);
// Advances. True: the channel has had its turn, and the first variant is the current one again.
bool hunt_CompletesVariants(HuntVariants* variants, HuntLevelClass levelClass);
// The first or next variant that the channel can have. False: it has none.
bool hunt_NextUsableVariant(HuntVariants* variants, uint16_t channel);

struct HuntTarget : HuntTry {
    TrunkMode mode;

    bool is(const HuntTarget& other) const { return key == other.key && mode == other.mode; }
};
HuntTarget hunt_MakeHuntKey(uint16_t channel, HuntVariant variant);

enum HuntCursor : uint8_t { HUNT_CURSOR_LIST = 1, HUNT_CURSOR_BAND = 2 };
HuntTarget hunt_NextListCursor(HuntLevelClass levelClass);  // begins anywhere; channel 0: empty
HuntTarget hunt_NextBandCursor(HuntLevelClass levelClass);
void hunt_ResetCursor(HuntCursor which);
void hunt_SaveListCursor();
void hunt_RestoreListCursor();
void hunt_ClearSavedCursor();

// The user has chosen a control channel: the radio stays there, whatever it hears.
void hunt_SetSiteHunt(bool on, uint16_t key);
bool hunt_IsSiteHuntActive();
