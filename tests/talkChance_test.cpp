// Three radios on conventional channels: one that scans, one on a DMR channel, direct or through
// the repeater, one on a channel of selective calls. Their users and controllers start and break
// off whatever they can, at any moment.
#include "cp/task/cpMessages.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/receivedCall.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/channelUsers.h"
#include "pers/talk/transmitting.h"
#include "settings/powerUp.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/controllerUser.h"
#include "sim/testing/dmrRadios.h"
#include "sim/testing/simSite.h"

namespace {

constexpr uint32_t PLAYS_MS = 60'000, CALM_MS = 180'000, EXAMINED_MS = PLAYS_MS + CALM_MS;
constexpr uint32_t TIMEOUT_SECONDS = 12;
constexpr unsigned UNITS = 3;

uint32_t nowMs() { return static_cast<uint32_t>(osClock_Milliseconds()); }

struct User : ControllerUser {
    using ControllerUser::ControllerUser;

    std::string other() { return oneOf(UNITS); }
    void presses(const std::string& key) {
        does("key " + key + " down");
        sim_RunFor(60 + upTo(200));
        does("key " + key + " up");
    }
};

// The DSP keys for the bursts of DMR.
bool transmits() { return rfBlock_OnAir().keyed || pers_IsChannelActivityOn(); }

constexpr void (*happenings[])(User& user) = {
    [](User& user) { user.does("talk on"); },
    [](User& user) { user.does("talk on"); },
    [](User& user) { user.does("talk off"); },
    [](User& user) { user.does("talk off"); },
    [](User& user) { user.does("talk off"); },
    [](User& user) { user.asks("f91"); },
    [](User& user) { user.asks("f90"); },
    [](User& user) { user.asks("f90"); },
    [](User& user) { user.asks("d7" + user.other()); },
    [](User& user) { user.asks("d8102"); },
    [](User& user) { user.asks("d91" + user.other()); },
    [](User& user) { user.asks("d92" + user.other()); },
    [](User& user) { user.asks("d95" + user.other() + "1"); },
    [](User& user) { user.asks("d98" + user.other() + "01"); },
    [](User& user) {
        user.asks("d01234" + std::to_string(5 + user.upTo(2)) + "-1234" + user.other().back());
    },
    [](User& user) { simDmr_SendText(SIM_DMR_DIRECT, 2000 + 1 + user.upTo(2), "Hello"); },
    [](User& user) { user.asks("c"); },
    [](User& user) { user.asks(user.upTo(2) == 0 ? "f20" : "f22"); },
    [](User& user) { user.presses("left"); },
    [](User& user) { user.presses("right"); },
    [](User& user) { user.does(user.upTo(1) ? "carrier 441.5 -70" : "carrier off"); },
    [](User& user) {
        if (user.unit == 1) user.scans(user.upTo(1));
    },
};

void play(User& user) {
    while (nowMs() < PLAYS_MS) {
        happenings[user.chance() % std::size(happenings)](user);
        sim_RunFor(10 * user.upTo(user.upTo(2) == 0 ? 500 : 30));
    }
}

void calmDown(User& user) {
    user.does("talk off");
    user.does("carrier off");
    for (const char* command : {"f90", "f22", "c"}) user.port.ask(command, 500);
    // What has waited for the end of a ringing call goes out after a minute, and may ring
    // elsewhere.
    for (int minute = 0; minute < 2; minute++) {
        sim_RunFor(75'000);
        user.port.ask("c", 500);
    }
    sim_RunUntil(EXAMINED_MS);
}

void examine(User& user) {
    const std::string shown = simPanel_Text();
    EXPECT_FALSE(transmits()) << "it transmits; " << shown;
    EXPECT_FALSE(pers_ChanUserAnyActive()) << "somebody still wants to transmit; " << shown;
    EXPECT_FALSE(rxCall_IsInCall()) << "a call rings; " << shown;
    EXPECT_FALSE(callFlag_IsActive()) << "a call goes on; " << shown;
    EXPECT_FALSE(sigTx_IsBusy()) << "a selective call is being sent; " << shown;
    EXPECT_EQ(shown.find("Cancel"), std::string::npos) << "something is still under way: " << shown;
    if (user.unit != 1) return;
    user.scans(true);
    sim_RunFor(2000);
    scene_Carrier(REPEATER, -60);
    sim_RunFor(4000);
    EXPECT_EQ(scene_Heard(), "Repeater") << "the scan stands still; " << simPanel_Text();
}

void expectTalk(User& user, uint32_t turnMs) {
    sim_RunUntil(turnMs);
    user.port.ask("f91", 2000);
    EXPECT_TRUE(transmits()) << "its controller can't talk; " << simPanel_Text();
    sim_RunFor(TIMEOUT_SECONDS * 1000 + 1000);
    EXPECT_FALSE(transmits()) << "nothing ends its controller's speech";
    user.port.ask("f90", 3000);
}

}  // namespace

TEST(TalkChance, WhateverIsBrokenOffEnds) {
    sim_PlaySeeds(3, [](uint32_t seed) {
        const SimSite repeater("repeater");
        const uint16_t dmr = seed % 4 < 2 ? SIM_DMR_DIRECT : SIM_DMR_REPEATER;
        const auto program = [seed, dmr](Personality& pages) {
            scene_SetMembers(pages, LIST_WATCH, {SIMPLEX, dmr, REPEATER});
            if (seed % 2 != 0) {
                pages.set(scanList_priority1, LIST_WATCH, 0, SCAN_LIST_PRIORITY1_FIXED);
                pages.set(scanList_priorityChannel1, LIST_WATCH, 0, SIMPLEX);
            }
            for (uint32_t profile = 0; profile < pages.records.at(table_profile).size();
                 profile++) {
                pages.set(profile_timeoutSeconds, profile, 0, TIMEOUT_SECONDS);
                pages.set(profile_lockoutSeconds, profile, 0, 2);
            }
            pages.set(profile_callSetup, SIM_DMR_PROFILE, 0, seed / 2 % 2);
            pages.set(profile_monitorAnswered, SIM_DMR_PROFILE, 0, 1);
            pages.set(profile_monitorAllowed, SIM_DMR_PROFILE, 0, 1);
        };
        std::vector<FleetRadio> radios;
        for (unsigned unit = 1; unit <= UNITS; unit++) {
            const auto run = [seed, unit] {
                sim_StartRadio();
                sim_RunUntil(2000);
                User user(seed, unit);
                if (unit == 1) user.scans(true);
                play(user);
                calmDown(user);
                examine(user);
                for (unsigned turn = 2; turn <= UNITS; turn++) {
                    const uint32_t turnMs = EXAMINED_MS + 10'000 + turn * 25'000;
                    if (turn == unit) expectTalk(user, turnMs);
                }
                sim_RunUntil(EXAMINED_MS + 10'000 + (UNITS + 1) * 25'000);
            };
            const uint16_t channel = unit == UNITS ? uint16_t{SELECTIVE} : dmr;
            radios.push_back({run, [program, channel](Personality& pages) {
                                  program(pages);
                                  pages.set(powerUp_channel, 0, 0, channel);
                              }});
        }
        sim_Fleet(radios, seed);
    });
}
