#include "pers/channel/posDial.h"

#include <gtest/gtest.h>

#include "pers/channel/userChannel.h"
#include "pers/lists/listSel.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "settings/zones.h"
#include "sim/testing/wholeRadio.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint16_t LOCAL = 1;

// "zone/number" of the user's channel.
std::string place() {
    sim_RunFor(500);
    const ChannelEntry entry = pers_GetUserChannel();
    return std::to_string(dbGet_ZoneOfEntry(entry)) + "/" +
           std::to_string(paramDb_ReadField(channelEntry_number, entry));
}

void dialInPers(uint16_t zone, uint16_t number) { posDial_Dial(zone, number, REQUESTER_UI); }

std::string dial(uint16_t zone, uint16_t number) {
    osMsg_Call<dialInPers>(TASK_ID_PERS, zone, number);
    return place();
}

std::string goTo(uint16_t zone) {
    osMsg_Call<listSel_SelectItem>(TASK_ID_PERS, zone, REQUESTER_UI);
    return place();
}

Personality remembering() {
    Personality pages = pages_Default();
    pages.set(options_remembersPosition, 0, 0, 1);
    return pages;
}

}  // namespace

TEST(PosDial, AZoneKeepsTheChannelThatItHadLast) {
    EXPECT_TRUE(sim_WithNewRadio(remembering(), [] {
        EXPECT_EQ(dial(LOCAL, 3), "1/3");
        EXPECT_EQ(goTo(3), "3/1");
        EXPECT_EQ(dial(3, 2), "3/2");
        EXPECT_EQ(goTo(LOCAL), "1/3");
        sim_RunFor(3000);
    }));
    EXPECT_TRUE(sim_WithSameRadio([] { EXPECT_EQ(goTo(3), "3/2"); }));
    EXPECT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        dial(LOCAL, 3);
        goTo(3);
        EXPECT_EQ(goTo(LOCAL), "1/1");
    }));
}

TEST(PosDial, ASelectorKnobMeansAChannelInEachZone) {
    constexpr uint16_t KNOB = 7;
    Personality pages = pages_Default();
    for (const auto& [record, zone, number] : {std::tuple{0, 1, 4}, {1, 3, 2}}) {
        pages.set(positionDial_address, record, 0, zone);
        pages.set(positionDial_number, record, 0, KNOB);
        pages.set(positionDial_list, record, 0, number);
    }
    EXPECT_TRUE(sim_WithNewRadio(pages, [] {
        int refusals = 0;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (const auto* progress = sim_As<CallProgress>(body))
                refusals += progress->progressClass == 1;
        });
        pers_Post(SelectionRequest{.subject = SELECT_BY_NUMBER, .value = 2});
        EXPECT_EQ(place(), "1/2");
        pers_Post(SelectionRequest{.subject = SELECT_BY_KNOB, .value = KNOB});
        EXPECT_EQ(place(), "1/4");
        EXPECT_EQ(goTo(3), "3/2");
        pers_Post(SelectionRequest{.subject = SELECT_BY_NUMBER, .value = 77});
        pers_Post(SelectionRequest{.subject = SELECT_BY_KNOB, .value = 1});
        EXPECT_EQ(place(), "3/2");
        EXPECT_EQ(refusals, 2);
    }));
}
