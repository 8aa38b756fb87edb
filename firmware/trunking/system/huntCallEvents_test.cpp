#include "trunking/system/huntCallEvents.h"

#include <gtest/gtest.h>

#include "platform/osHeap.h"
#include "sim/testing/huntScene.h"

TEST(HuntCallEvents, OnlyNewsGoesUpAndANameIsCutBetweenCharacters) {
    huntScene_Start(SIM_DMR);
    static std::string told;
    static constexpr const char* names[] = {"on ", "off ", "refused ", "soon "};
    static constexpr CallMgrPosts posts{
        .text = [](const TalkerRecord& talker) { told.assign(talker.text, talker.textLength); },
        .transmitState =
            [](CallActivity activity) { told += std::string("tx-") + names[activity]; },
        .receiveState =
            [](CallActivity activity) { told += std::string("rx-") + names[activity]; }};
    hunt_SetCallMgrPosts(&posts);
    for (const CallActivity activity : {CALL_ACTIVITY_OFF, CALL_ACTIVITY_ON, CALL_ACTIVITY_ON,
                                        CALL_ACTIVITY_ENDS_SOON, CALL_ACTIVITY_OFF}) {
        hunt_SendCallActivity(activity);
        hunt_SendCallActivityB(activity);
    }
    EXPECT_EQ(told, "tx-on rx-on tx-soon tx-off rx-off ");

    const std::string thirty(30, 'a');
    hunt_SendCallMgrText(thirty + "\u00E9b", {TRUNK_SCHEME_LONG, 2002}, 0, TALKER_TEXT_UTF8);
    EXPECT_EQ(told, thirty);
}

TEST(HuntCallEvents, TheOneGroupThatCountsIsFoundWhereverItStands) {
    huntScene_Start(SIM_DMR);
    auto* groups = static_cast<HuntListedAddress*>(osHeap_Calloc(2, sizeof(HuntListedAddress)));
    groups[0] = {.scheme = TRUNK_SCHEME_LONG, .address = 101};
    groups[1] = {.scheme = TRUNK_SCHEME_LONG, .address = 102, .flag = true};
    hunt_RequestAddressList({groups, 2});
    TrunkAddress single;
    ASSERT_TRUE(hunt_GetSingleFlagged(&single));
    EXPECT_EQ(single.value, 102u);
    groups[0].flag = true;
    EXPECT_FALSE(hunt_GetSingleFlagged(&single));
}
