#include "trunking/hunting/huntList.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "settings/hunting.h"
#include "settings/systems.h"
#include "sim/testing/huntScene.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/hunting/huntAdjacent.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntResults.h"

namespace {

// Announced neighbours have a star.
std::string listed() {
    HuntNeighbour neighbours[HUNT_MOST_CHANNELS];
    const std::span marked(neighbours, hunt_CollectAdjacentChannels(neighbours));
    std::string text;
    for (HuntNextChannel next{};
         !(next = hunt_NextListChannel(next.channel, HUNT_LIST_ALL)).wrapped;) {
        const bool isMarked = std::ranges::count(marked, next.channel, &HuntNeighbour::channel);
        text += std::to_string(next.channel) + (isMarked ? "* " : " ");
    }
    return text;
}

void record(uint16_t key, int16_t level, uint8_t status = 0, HuntLevelClass scope = {}) {
    hunt_RecordResult({.target = {{key}}, .level = level, .status = status, .removeScope = scope});
}

std::string results() {
    std::string text;
    for (uint8_t place = 0; place < hunt_GetResultCount(); place++) {
        const HuntResult result = hunt_GetResult(place);
        text += hunt_FormatChannelText(result.key).text + 3 + std::to_string(result.level) + " ";
    }
    return text;
}

}  // namespace

TEST(HuntList, TheNewestStandsFirstBehindThoseOfThePagesAlsoAfterARebuild) {
    huntScene_Start(SIM_MPT);
    hunt_BuildChannelList(false);
    for (const uint16_t channel : {30, 31, 32, 30, 5, 99}) hunt_AddStoredChannel(channel, false);
    hunt_AddListChannel(40, false, HUNT_CH_ADJACENT, 0);
    hunt_AddListChannel(21, false, HUNT_CH_ADJACENT, 0);
    EXPECT_EQ(listed(), "5 21* 40* 30 32 31 ");
    hunt_ClearAdjacentMark();
    EXPECT_EQ(listed(), "5 21 30 32 31 ");
    hunt_BuildChannelList(false);
    EXPECT_EQ(listed(), "5 21 30 32 31 ");
    hunt_RebuildChannelList();
    hunt_RemoveListChannel(5);
    hunt_RemoveListChannel(21);
    EXPECT_EQ(listed(), "21 ");
}

TEST(HuntList, AFullListLetsItsOldestLearnedChannelGo) {
    huntScene_Start(SIM_MPT, [](Personality& pages) {
        std::vector<uint16_t> channels(130);
        std::iota(channels.begin(), channels.end(), 1);
        huntScene_SetList(pages, SIM_MPT, channels);
        pages.set(trunkBand_lastChannel, 1, 0, 400);
    });
    hunt_BuildChannelList(false);
    EXPECT_EQ(sim_NewErrors(), "287(0x81,0x0) 287(0x82,0x0) ");
    for (uint16_t channel = 200; channel <= 220; channel++) {
        hunt_AddListChannel(channel, false, HUNT_CH_ADJACENT, 0);
    }
    EXPECT_EQ(hunt_FindListChannel(220), 128);
    EXPECT_EQ(hunt_FindListChannel(201), 147);
    EXPECT_EQ(hunt_FindListChannel(200), HUNT_NOT_FOUND);
}

TEST(HuntList, AWalkOnAMixedSystemLeavesOutWhatCannotBeThere) {
    huntScene_Start(SIM_MPT, [](Personality& pages) {
        pages.set(system_type, SIM_MPT, 0, SYSTEM_TYPE_BOTH);
        pages.set(trunkBand_firstChannel, 1, 0, 1021);
        pages.set(trunkBand_lastChannel, 1, 0, 1024);
    });
    const struct {
        HuntLevelClass lastTry;
        uint16_t key;
    } steps[] = {
        {HUNT_LEVEL_TRY_ALL, 1021},
        {HUNT_LEVEL_TRY_ALL, 1021 | HUNT_KEY_SLOT_1},
        {HUNT_LEVEL_TRY_ALL, 1021 | HUNT_KEY_SLOT_2},
        {HUNT_LEVEL_TRY_ALL, 1022},
        {HUNT_LEVEL_TRY_ALL, 1022 | HUNT_KEY_SLOT_1},
        {HUNT_LEVEL_NO_DMR, 1023},
        {HUNT_LEVEL_NOTHING, 1024 | HUNT_KEY_SLOT_1},  // MPT1327 has no such channel
        {HUNT_LEVEL_NO_DMR, 1021},
    };
    for (const auto& step : steps) EXPECT_EQ(hunt_NextBandCursor(step.lastTry).key, step.key);
}

TEST(HuntResults, StatusRanksBeforeLevelAndAWeakTryTakesItsVariantsAlong) {
    huntScene_Start(SIM_MPT);
    hunt_UpdateExcludedChannel(false, 4);
    record(4, -500, 1);
    record(1, -600);
    record(2, -700);
    record(3, -1000, HUNT_STATUS_REGISTERED);
    record(1, -900);
    EXPECT_EQ(results(), "0003-1000 0002-700 0001-750 0004-500 ");

    hunt_FreeResults();
    for (const uint16_t key : {7, 7 | HUNT_KEY_SLOT_2, 8 | HUNT_KEY_SLOT_1}) record(key, -800);
    record(7 | HUNT_KEY_SLOT_1, -1200, 0, HUNT_LEVEL_NO_DMR);
    EXPECT_EQ(results(), "0007-800 10008-800 ");
    record(8, -1200, 0, HUNT_LEVEL_NOTHING);
    EXPECT_EQ(results(), "0007-800 ");
}

TEST(HuntResults, ABetterSiteHasAHigherPriorityOrBeatsAWeakOneByItsMargin) {
    huntScene_Start(SIM_MPT, [](Personality& pages) {  // L0 -110, L2 -100
        pages.set(hunting_ordinaryMargin, SIM_MPT, 0, 3);
        pages.set(hunting_samePriorityMargin, SIM_MPT, 0, 6);
        pages.set(hunting_preferredMargin, SIM_MPT, 0, 9);
        pages.set(hunting_higherPriorityMargin, SIM_MPT, 0, 12);
    });
    constexpr int16_t NEVER = 0;
    const struct {
        uint8_t status;
        int16_t level;
        uint8_t otherStatus;
        int16_t needed;
    } cases[] = {
        {12, -1000, 11, -969},  {12, -999, 12, NEVER}, {3, -1000, 3, -939},   {12, -500, 10, -1009},
        {3, -500, 2, -979},     {3, -1090, 4, NEVER},  {3, -1090, 11, NEVER}, {14, -500, 13, -1009},
        {12, -1090, 14, NEVER}, {14, -1000, 14, -969},
    };
    for (const auto& row : cases) {
        int16_t level = -1100;
        while (level != NEVER &&
               !hunt_IsBetterResult({.level = row.level, .status = row.status},
                                    {.level = level, .status = row.otherStatus})) {
            level++;
        }
        EXPECT_EQ(level, row.needed) << int{row.status} << " against " << int{row.otherStatus};
    }
}

TEST(HuntAdjacent, EachSystemLearnsInItsShareAndEachSiteTwentyNeighbours) {
    huntScene_Start(SIM_DMR);
    const HuntSite site{0x1237, 5 | HUNT_KEY_SLOT_1, TRUNK_MODE_DMR};
    for (uint16_t channel = 5; channel <= 26; channel++)
        hunt_LearnAdjacentChannel(site, 2, {channel, 3});
    hunt_LearnAdjacentChannel(site, 0, {6, 0});
    hunt_LearnAdjacentChannel(site, 0, {7, 4});
    for (uint16_t n = 1; n <= 100; n++) {
        hunt_LearnAdjacentChannel({static_cast<uint16_t>(n * 4), 9, TRUNK_MODE_DMR}, 1, {10});
    }
    hunt_LoadLearnedChannels();

    HuntNeighbour learned[30];
    ASSERT_EQ(hunt_QueryLearnedAdjacent({0x1235, 5 | HUNT_KEY_SLOT_2, TRUNK_MODE_DMR}, learned),
              20);
    EXPECT_EQ(std::pair(learned[0].channel, learned[0].adjacentInfo),
              std::pair(uint16_t{6}, uint8_t{3}));
    EXPECT_EQ(learned[1].adjacentInfo, 4);
    EXPECT_EQ(hunt_LearnedSiteInfo(site), 2);
    EXPECT_EQ(hunt_LearnedSiteInfo({0x1234, 5, TRUNK_MODE_MPT}), 0);
    EXPECT_EQ(hunt_LearnedSiteInfo({99 * 4, 9, TRUNK_MODE_DMR}), 1);
    EXPECT_EQ(hunt_LearnedSiteInfo({100 * 4, 9, TRUNK_MODE_DMR}), 0);
}
