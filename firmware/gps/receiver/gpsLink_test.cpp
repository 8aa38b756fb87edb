#include "gps/receiver/gpsLink.h"

#include <gtest/gtest.h>

#include "gps/receiver/gpsAiding.h"
#include "hal/board/sysTime.h"
#include "pers/interface/modeMessages.h"
#include "personality/pages.h"
#include "settings/position.h"
#include "settings/radio.h"
#include "sim/board/gnssChip.h"
#include "sim/board/panel.h"
#include "sim/sim.h"
#include "sim/simLine.h"
#include "sim/testing/simClient.h"
#include "sim/testing/wholeRadio.h"

namespace {

// What the receiver has got, as class and id with the payload's size; a run of one kind once.
std::string framesSent(bool withAiding = false) {
    std::string text, last;
    for (const auto& frame : gnssChip_TakeFrames()) {
        if (frame[0] == 0x0B && !withAiding) continue;
        char word[16];
        snprintf(word, sizeof word, "%02X%02X:%u ", frame[0], frame[1], frame[2]);
        if (word != std::exchange(last, word)) text += word;
    }
    return text;
}

const std::string FIRST_SET_UP = "0600:20 0624:36 0623:40 0616:8 063E:36 068A:19 0A09:0 ";
const std::string SECOND_SET_UP =
    "068A:9 068A:78 068A:16 068A:9 068A:36 068A:64 068A:9 068A:19 0A38:0 ";

TEST(GpsLink, SetsUpWhicheverReceiverIsFitted) {
    ASSERT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        sim_RunUntil(3000);
        EXPECT_TRUE(gps_HasFreshFix());
        EXPECT_EQ(framesSent(), "0A04:0 " + FIRST_SET_UP);
        EXPECT_EQ(panel_Do("gnss").text, "generation 1, set up, fix 47.50000 8.25000 400 m\n");
        EXPECT_EQ(sysTime_SourceState(), TIME_SOURCE_AUTOMATIC);

        panel_Do("gnss silent");
        sim_RunFor(11'000);
        panel_Do("gnss none");
        sim_RunFor(2000);
        EXPECT_EQ(framesSent(), FIRST_SET_UP);

        panel_Do("gnss type 2");
        panel_Do("gnss fix 1 2");
        sim_RunFor(8000);
        EXPECT_EQ(framesSent(), "0A04:0 " + SECOND_SET_UP);
        EXPECT_TRUE(gps_HasFreshFix());
    }));
    panel_Do("gnss type 2");
    ASSERT_TRUE(sim_WithSameRadio([] {
        sim_RunUntil(3000);
        EXPECT_EQ(framesSent(), SECOND_SET_UP);
        EXPECT_TRUE(gps_HasFreshFix());
    }));
}

TEST(GpsLink, PutsTheInternalReceiverToSleepForAnother) {
    Personality pages = pages_Default();
    pages.set(gps_receiver, 0, 0, 1);
    ASSERT_TRUE(sim_WithNewRadio(pages, [] {
        SimTerminal outside(periph_MapType(1));
        sim_RunFor(1000);
        EXPECT_EQ(framesSent(), "0A04:0 0600:20 0241:8 ");
        outside.type(gnssChip_Sentence("GPRMC,120000,A,0100.0,S,00200.0,W,0,0,010125,,"));
        sim_RunFor(1000);
        EXPECT_TRUE(gps_HasFreshFix());
        EXPECT_EQ(outside.written, "");
    }));
}

TEST(GpsLink, TellsUserAndApplicationsWhatBecomesOfTheFix) {
    panel_Do("gnss none");
    ASSERT_TRUE(sim_WithNewRadio(pages_Default(), [] {
        SimClient client;
        std::vector<RadioState> states;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (auto* notice = sim_As<RadioStateNotice>(body)) states.push_back(notice->state);
        });
        const auto location = [&](const char* command, uint32_t ms) {
            EXPECT_FALSE(panel_Do(command).refused);
            sim_RunFor(ms);
            return sim_Decoded<api_LocationInfo>(client.get("location/v0"));
        };
        EXPECT_EQ(client.get("location/v0"), "5.03 No GPS fix");
        EXPECT_EQ(panel_Do("gnss fix 91 0").text, "a latitude lies between -90 and 90 degrees\n");

        const api_LocationInfo info = location("gnss fix -43.5 -172.25 -3.5", 2000);
        EXPECT_EQ(std::tuple(info.lat, info.lon, info.altitude, info.age),
                  std::tuple(-43.5, -172.25, -3.5f, 0u));
        EXPECT_EQ(location("gnss none", 200'000).age, 200u);
        EXPECT_EQ(location("gnss silent", 20'000).lat, -43.5);
        EXPECT_EQ(location("gnss fix 1 2", 2000).lat, 1);
        EXPECT_EQ(states, (std::vector{RADIO_GPS_FIX, RADIO_GPS_NO_FIX, RADIO_GPS_FIX_LOST,
                                       RADIO_GPS_SILENT, RADIO_GPS_TALKS, RADIO_GPS_FIX}));
    }));
}

TEST(GpsAiding, GivesBackAtTheNextStartWhatWasFetchedWhole) {
    const auto aiding = [](uint32_t untilMs) {
        sim_RunUntil(untilMs);
        const std::string all = framesSent(true);
        return all.substr(all.find("0B01"));
    };
    ASSERT_TRUE(
        sim_WithNewRadio(pages_Default(), [&] { EXPECT_EQ(aiding(8000), "0B01:48 0B31:1 "); }));
    ASSERT_TRUE(
        sim_WithSameRadio([&] { EXPECT_EQ(aiding(30'000), "0B01:48 0B31:1 0B02:0 0B30:1 "); }));
    ASSERT_TRUE(sim_WithSameRadio([&] {
        // The fix comes at once, and the next download waits for the upload's end.
        EXPECT_EQ(aiding(14'000), "0B01:48 0B31:104 0B02:72 0B30:40 0B31:1 ");
        PositionE7 saved;
        ASSERT_TRUE(gps_ReadSavedPosition(&saved));
        EXPECT_EQ(std::pair(saved.latitude, saved.altitudeCm), std::pair(475'000'000, 40'000));
    }));

    GpsWeekTime time;
    ASSERT_TRUE(gps_UtcToGpsWeek({.tm_mday = 1, .tm_year = 117}, LEAP_SECONDS_BY_DATE, &time));
    EXPECT_EQ(time.week, 1930);
    EXPECT_EQ(time.seconds, 18u);
}

}  // namespace
