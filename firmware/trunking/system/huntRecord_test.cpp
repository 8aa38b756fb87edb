#include "trunking/system/huntRecord.h"

#include <gtest/gtest.h>

#include "settings/dialling.h"
#include "settings/hunting.h"
#include "settings/trunkOptions.h"
#include "sim/testing/huntScene.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/statusAction.h"

TEST(HuntRecord, AnotherSystemReplacesAddressLevelsAndBandPlan) {
    huntScene_Start(SIM_MPT);
    EXPECT_EQ(trunkAddr_Split(hunt_GetOwnTrunkAddress()),
              (TrunkAddressParts{TRUNK_SCHEME_MPT, 1, 200}));
    EXPECT_EQ(hunt_GoodLevel(), -1000);
    EXPECT_EQ(hunt_FindSystemTableRecord(huntChannel_system, 1), 3);
    EXPECT_EQ(hunt_FindSystemTableRecord(huntChannel_system, 2), 0xFFFF);
    EXPECT_FALSE(hunt_IsChannelInBandPlan(100));
    EXPECT_EQ(band_GetDmrParams(0), nullptr);

    hunt_RequestSystemChange(SIM_DMR);
    EXPECT_EQ(hunt_GetOwnTrunkAddress(), (TrunkAddress{TRUNK_SCHEME_LONG, 2001}));
    EXPECT_EQ(hunt_GoodLevel(), -900);
    EXPECT_EQ(hunt_CountSystemTableRecords(mptNetwork_system), 0);
    EXPECT_TRUE(hunt_IsChannelInBandPlan(HUNT_KEY_SLOT_1 | 100));
    EXPECT_EQ(band_GetMptFlags(), nullptr);
}

TEST(HuntRecord, TheOwnAddressMovesOnlyUpwardsAndKeepsItsLowestBits) {
    huntScene_Start(SIM_DMR,
                    [](Personality& pages) { pages.set(airOptions_ownUnitMoves, 0, 0, 1); });
    for (const auto& [offered, own] :
         {std::pair{1997u, 2001u}, {2002, 2001}, {2009, 2009}, {2005, 2005}}) {
        hunt_SetOwnAddressValue(offered);
        EXPECT_EQ(hunt_GetOwnTrunkAddress().value, own) << offered;
    }
    hunt_RestoreOwnAddress();
    EXPECT_EQ(hunt_GetOwnTrunkAddress().value, 2001u);
}

TEST(BandPlan, ChannelsRunFromBandToBandAndSkipTheGap) {
    huntScene_Start(SIM_MPT, [](Personality& pages) {
        pages.set(trunkBand_system, 2, 0, SIM_MPT);
        pages.set(trunkBand_firstChannel, 2, 0, 101);
        pages.set(trunkBand_lastChannel, 2, 0, 110);
        pages.set(trunkBand_receiveHz, 2, 0, 430'000'000);
        pages.set(trunkBand_transmitHz, 2, 0, 440'000'000);
        pages.set(trunkBand_transmitStep, 2, 0, 25'000);
        pages.set(trunkBandSignalling_receiveTone, 1, 0, 7);  // no such kind: it has no tone
    });
    EXPECT_EQ(hunt_NextBandChannel(64), 101);
    EXPECT_EQ(hunt_NextBandChannel(110), 1);
    EXPECT_TRUE(hunt_IsChannelInBandPlan(hunt_NextBandChannel(80)));
    EXPECT_FALSE(band_GetMptParams(1)->receiveTone.on);

    BandFrequencies frequencies;
    ASSERT_TRUE(hunt_ChannelToFrequencies(110, &frequencies));
    EXPECT_EQ(frequencies.rxHz, 430'112'500u);
    EXPECT_EQ(frequencies.txHz, 440'225'000u);
    for (const uint16_t missing : {0, 65, 100, 111}) {
        EXPECT_FALSE(hunt_ChannelToFrequencies(missing, &frequencies)) << missing;
    }
}

TEST(StatusAction, TheSystemsTableSaysWhatAStatusDoes) {
    constexpr uint16_t FIRST_OF_MPT = 3;
    huntScene_Start(SIM_MPT, [](Personality& pages) {
        pages.set(trunkStatus_action, 0, 0, 7);  // the other system's status 1
        for (const auto& [n, action, flags] : {std::tuple{0, 5, 2}, {1, 22, 3}, {2, 8, 4}}) {
            pages.set(trunkStatus_action, FIRST_OF_MPT + n, 0, action);
            pages.set(trunkStatus_actionFlags, FIRST_OF_MPT + n, 0, flags);
        }
    });
    const auto lookUp = [](uint8_t status) {
        const StatusAction action = hunt_LookupStatusAction(status);
        return std::tuple(action.actionClass, action.runAction, action.passToCallManager);
    };
    EXPECT_EQ(lookUp(1), std::tuple(STATUS_ACTION_INDICATOR, true, false));
    EXPECT_EQ(lookUp(2), std::tuple(STATUS_ACTION_NOTICE, true, true));
    EXPECT_EQ(lookUp(3), std::tuple(STATUS_ACTION_ALERT, false, false));
    EXPECT_EQ(lookUp(4), std::tuple(STATUS_ACTION_NONE, false, true));

    static StatusIndication told;
    static constexpr CallMgrPosts posts{.statusIndication = [](auto& it) { told = it; }};
    hunt_SetCallMgrPosts(&posts);
    hunt_RunIndicatorAction(1, 5, {TRUNK_SCHEME_MPT, 8391});
    EXPECT_EQ(std::tuple(told.indicator, told.set, told.sender.value),
              std::tuple(27u, false, 8391u));
}
