#include "gps/reports/remoteUnits.h"

#include <gtest/gtest.h>

#include "personality/pages.h"
#include "settings/radio.h"
#include "sim/sim.h"
#include "sim/testing/simLists.h"

namespace {

void hear(uint32_t unit, uint32_t answerKind = 0) {
    UnitSentences message{.number = unit, .answerKind = answerKind};
    const std::string_view text = "$GPGGA,120000,4731.0,N,00815.0,E,1,08,1,400,M,,,,*00";
    message.sentences.length =
        static_cast<uint16_t>(text.copy(message.sentences.text, text.size()));
    osMsg_Send(TASK_ID_PERS, message);
    sim_RunFor(1000);
}

TEST(RemoteUnits, AreListedTrackedAndMeasured) {
    Personality pages = pages_Default();
    pages.set(options_trackedUnits, 0, 0, 2);
    pages.set(options_shownUnits, 0, 0, 3);
    SimLists radio(pages);
    const auto ask = [&](PositionSubject subject, uint32_t unit) {
        radio.forget();
        pers_Post(PositionRequest{.subject = subject, .value = unit});
        sim_RunFor(50);
        const auto answer = radio.take<TrackingAnswer>().value_or(TrackingAnswer{});
        return std::to_string(answer.result) + "/" + std::to_string(answer.detail);
    };
    EXPECT_EQ(ask(POSITION_TRACK, 101), "6/0");
    EXPECT_EQ(ask(POSITION_TRACK, 101), "7/4");
    EXPECT_EQ(ask(POSITION_TRACK, 121), "6/0");
    EXPECT_EQ(ask(POSITION_TRACK, 103), "7/1");
    for (uint32_t unit = 101; unit <= 121; unit++) hear(unit);
    EXPECT_EQ(radio.items(ListOpenRequest{.type = LIST_TRACKED_UNITS}), "[121], 101");
    EXPECT_EQ(radio.items(ListOpenRequest{.type = LIST_UNTRACKED_UNITS}), "[120], 119, 118");

    ask(POSITION_SELECT, 102);  // the oldest that wasn't tracked has made room
    EXPECT_FALSE(radio.take<UnitPositionNotice>());
    ask(POSITION_SELECT, 101);
    const UnitPosition there = radio.take<UnitPositionNotice>().value().position;
    EXPECT_NEAR(there.distanceM, 1853, 2);
    EXPECT_EQ(there.bearing, 0);
    EXPECT_NEAR(there.ageSeconds, 22, 1);
    EXPECT_EQ(ask(POSITION_UNTRACK, 101), "8/0");
    EXPECT_EQ(ask(POSITION_UNTRACK, 101), "9/5");
}

}  // namespace
