#include "pers/channel/channelSettings.h"

#include <gtest/gtest.h>

#include <string>

#include "personality/pages.h"
#include "settings/dmrChannels.h"
#include "settings/profiles.h"
#include "sim/sim.h"
#include "sim/testing/wholeRadio.h"

TEST(ChannelSettings, AreThoseOfTheChannelsProfile) {
    constexpr uint16_t ANALOG = 1, DMR = 6;  // channels
    constexpr uint16_t BEYOND = 999;
    Personality radio = pages_Default();
    radio.set(statusRoot_specialStatusA, 0, 0, 17);
    radio.set(profile_statusRoot, 3, 0, 0);
    radio.set(status_action, 1, 0, 25);
    radio.set(status_received, 1, 0, 2);
    sim_StartDatabases(radio);

    EXPECT_EQ(profSet_SpecialStatusA(DMR), 17);
    EXPECT_EQ(profSet_SpecialStatusA(ANALOG), 255);
    EXPECT_EQ(profSet_SpecialStatusA(BEYOND), 255);
    EXPECT_EQ(profSet_StatusMode(BEYOND), 1u);

    constexpr uint16_t LIST = 1;
    EXPECT_EQ(profSet_FindStatus(2, LIST), 1);
    EXPECT_EQ(profSet_FindStatus(999, LIST), PARAM_NO_RECORD);

    CountedText<99> name;
    EXPECT_TRUE(profSet_GroupName(dbGet_Profile(DMR), 101, &name));
    EXPECT_EQ(std::string(name.text, name.length), "Group 101");
    EXPECT_FALSE(profSet_GroupName(dbGet_Profile(DMR), 999, &name));
}

TEST(ChannelSettings, AScanThatTalksNowhereYetNamesNoGroup) {
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        sim_NewErrors();
        CountedText<99> name;
        EXPECT_FALSE(profSet_ReadOtherGroup(ENTRY_NONE, &name));
        EXPECT_EQ(sim_NewErrors(), "");
    }));
}
