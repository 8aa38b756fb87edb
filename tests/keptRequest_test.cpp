// What a driver has asked for goes out, though he starts his engine before it is through.
#include <gtest/gtest.h>

#include "settings/channels.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/eachStart.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/scanScene.h"
#include "sim/testing/simApplication.h"
#include "sim/testing/simController.h"
#include "sim/testing/twoRadios.h"

namespace {

constexpr uint32_t ASKS_MS = 7000, STARTS_MS = 9000, ARRIVES_MS = 35'000;
constexpr uint16_t CALLS_PROFILE = 2, DMR_DIRECT = 6, TRACKING = 12;

struct Request {
    uint16_t channel;
    void (*ask)();
    const char* shown;
};

void callColleague() {
    SimController port;
    port.send("d012346-123451");
    sim_RunFor(500);
}
template <uint16_t Channel>
void sendText() {
    simDmr_SendText(ChannelEntry{Channel}, 2002, "hello");
}
void sendStatus() {
    SimController port;
    port.send("d98200201");
    sim_RunFor(500);
}

constexpr Request requests[] = {
    {SELECTIVE, callColleague, "12345 / On site"},
    {TRACKING, sendText<TRACKING>, "hello"},
    {DMR_DIRECT, sendText<DMR_DIRECT>, "hello"},
    {DMR_DIRECT, sendStatus, "On site"},
};

}  // namespace

TEST(KeptRequest, GoesOutBehindAnEngineStartOnceOthersHaveFinished) {
    for (const Request& request : requests) {
        SCOPED_TRACE(testing::Message() << &request - requests);
        const auto driver = [&] {
            if (fleetUser_NowMs() >= STARTS_MS) return sim_RunFor(ARRIVES_MS - STARTS_MS);
            sim_RunUntil(ASKS_MS);
            request.ask();
            sim_RunUntil(STARTS_MS);
            eachStart_GoOff("ignition off 700");
        };
        const auto colleague = [&] {
            sim_StartRadio();
            simDmr_Talk(ASKS_MS - 2000, STARTS_MS + 6000);
            EXPECT_TRUE(simPanel_WaitFor(request.shown, 15'000)) << simPanel_Text();
            sim_RunUntil(ARRIVES_MS);
        };
        const auto there = [&](Personality& pages) {
            pages.set(powerUp_channel, 0, 0, request.channel);
            pages.set(channel_busyLockout, SELECTIVE, 0, CHANNEL_BUSY_LOCKOUT_BUSY);
            pages.set(profile_waitsForFreeChannel, CALLS_PROFILE, 0, 1);
        };
        sim_Fleet({{[&] { eachStart_Run(driver); }, there}, {colleague, there}});
    }
}

// An alert rang when the text went out, and still rings.
TEST(KeptRequest, WhatHasArrivedDoesNotComeAgain) {
    const auto driver = [&] {
        if (fleetUser_NowMs() >= STARTS_MS) return sim_RunFor(ARRIVES_MS - STARTS_MS);
        sim_RunUntil(5000);
        sendText<DMR_DIRECT>();
        sim_RunUntil(STARTS_MS);
        EXPECT_EQ(simPanel_Text(), "Call alert / Base / End  Answer");
        eachStart_GoOff("ignition off 700");
    };
    const auto colleague = [] {
        sim_StartRadio();
        sim_RunUntil(3000);
        SimController port;
        port.send("d912001");
        EXPECT_TRUE(simPanel_WaitFor("hello", 6000)) << simPanel_Text();
        sim_RunUntil(STARTS_MS);
        simPanel_Press("left");
        sim_RunUntil(ARRIVES_MS);
        EXPECT_EQ(simPanel_Text(), "DMR direct / Digital / Zones  Menu");
    };
    const auto there = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, DMR_DIRECT); };
    sim_Fleet({{[&] { eachStart_Run(driver); }, there}, {colleague, there}});
}

// It would send them anew, and take the outcome of the old one for that of its next one.
TEST(KeptRequest, AnApplicationsTextsStayBehindSinceItReadsThatTheyHaveFailed) {
    const auto driver = [] {
        SimApplication application;
        if (fleetUser_NowMs() >= STARTS_MS) {
            sim_RunUntil(20'000);
            EXPECT_EQ(application.text("text-msg/v0/messages/send?id=1").substr(0, 6), "failed");
            return sim_RunUntil(ARRIVES_MS);
        }
        sim_RunUntil(ASKS_MS);
        application.sendText("dmr-unit:2002", "hello");
        sim_RunUntil(STARTS_MS);
        eachStart_GoOff("ignition off 700");
    };
    const auto colleague = [] {
        sim_StartRadio();
        simDmr_Talk(ASKS_MS - 2000, STARTS_MS + 6000);
        EXPECT_FALSE(simPanel_WaitFor("hello", 15'000));
        sim_RunUntil(ARRIVES_MS);
    };
    const auto there = [](Personality& pages) { pages.set(powerUp_channel, 0, 0, DMR_DIRECT); };
    sim_Fleet({{[&] { eachStart_Run(driver); }, there}, {colleague, there}});
}
