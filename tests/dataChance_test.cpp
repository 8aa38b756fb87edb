// Three radios on an analog channel, whose controllers send short messages, streams and blocks, and
// break them off by whatever else a radio does. Afterwards each still reaches the next one.
#include "cp/task/stunKill.h"
#include "pers/calls/serviceWords.h"
#include "pers/channel/channelUsers.h"
#include "settings/links.h"
#include "settings/profiles.h"
#include "settings/radio.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/controllerUser.h"
#include "sim/testing/twoRadios.h"
#include "sim/testing/wholeRadio.h"

namespace {

constexpr unsigned UNITS = 3;
constexpr uint32_t PLAYS_MS = 60'000, EXAMINED_MS = 160'000, TURN_MS = 20'000;

struct User : ControllerUser {
    using ControllerUser::ControllerUser;

    std::string other() { return "000" + oneOf(UNITS); }
    void types(const std::string& bytes) {
        note("types " + bytes);
        port.type(bytes);
    }
    // Into a stream and out of it again.
    void streams() {
        asks("t+");
        for (uint32_t parts = upTo(3); parts > 0; parts--) {
            sim_RunFor(10 * upTo(100));
            types(std::string(1 + upTo(150), 'x'));
        }
        endStream();
    }
    void endStream() {
        sim_RunFor(1200);
        types("+++");
        sim_RunFor(2500);
        types("\r");
    }
    std::string hears(uint32_t ms) {
        port.heard();
        sim_RunFor(ms);
        const std::string heard = port.heard();
        note("hears " + heard);
        return heard;
    }
};

constexpr void (*happenings[])(User& user) = {
    [](User& user) { user.asks("s05" + user.other() + "Hello"); },
    [](User& user) { user.asks("s0F" + user.other() + "Hello"); },
    [](User& user) { user.asks("a052040" + user.other().substr(1) + std::string(100, 'l')); },
    [](User& user) { user.streams(); },
    [](User& user) { user.asks("z001"); },
    [](User& user) { user.asks("z001"); },
    [](User& user) { user.asks("z1010123456789"); },
    [](User& user) { user.asks("z1010123456789"); },
    [](User& user) { user.asks("z1010123456789"); },
    [](User& user) { user.asks("z201"); },
    [](User& user) { user.does("talk on"); },
    [](User& user) { user.does("talk off"); },
    [](User& user) { user.does("talk off"); },
    [](User& user) { user.asks("f91"); },
    [](User& user) { user.asks("f90"); },
    [](User& user) { user.asks("f90"); },
    [](User& user) { user.asks(user.upTo(1) ? "g3" : "g6"); },
    [](User& user) { user.asks("g1"); },
    [](User& user) { user.asks("g1"); },
    [](User& user) { user.asks("d1123"); },
    [](User& user) { user.asks("d012346-12345"); },
    [](User& user) { user.asks("c"); },
    [](User& user) { user.asks(user.upTo(3) ? "f22" : "f20"); },
    [](User& user) { user.asks("g020001"); },
    [](User& user) { user.asks("d7" + user.other().substr(4)); },
    [](User& user) { user.asks("g010003"); },
    [](User& user) {
        const bool on = user.upTo(2) == 0;
        user.note(on ? "stunned" : "revived");
        osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, on ? RADIO_STUNNED : RADIO_ENABLED);
    },
    [](User& user) { user.scans(user.upTo(1)); },
};

void play(User& user) {
    while (osClock_Milliseconds() < PLAYS_MS) {
        happenings[user.chance() % std::size(happenings)](user);
        sim_RunFor(10 * user.upTo(user.upTo(2) == 0 ? 300 : 20));
    }
}

void calmDown(User& user) {
    user.does("talk off");  // no acknowledgement goes out meanwhile, and no escape is heard
    sim_RunFor(15'000);     // for what still goes out
    user.endStream();
    osMsg_Call<persona_SetStunKill>(TASK_ID_PERS, RADIO_ENABLED);
    for (const char* command : {"f90", "f22", "c", "z201"}) user.port.ask(command, 500);
    user.scans(false);
    sim_RunFor(30'000);
    user.does("key left");  // another one's alarm sounds until somebody clears it
    user.asks("c");
    user.asks("g010001");
    sim_RunUntil(EXAMINED_MS);
}

void expectSilence() {
    EXPECT_FALSE(rfBlock_OnAir().keyed) << "it transmits";
    EXPECT_FALSE(pers_ChanUserAnyActive()) << "somebody still wants to transmit";
}

void examine(User& user) {
    const std::string next = "0000200" + std::to_string(user.unit % UNITS + 1);
    expectSilence();
    for (unsigned turn = 1; turn <= UNITS; turn++) {
        sim_RunUntil(EXAMINED_MS + turn * TURN_MS);
        if (turn != user.unit) continue;
        user.asks("s0F" + next + "Hello");
        EXPECT_NE(user.hears(5000).find("p1D1"), std::string::npos) << "its message is lost";
        user.asks("z001");
        EXPECT_NE(user.hears(1000).find("p22010B"), std::string::npos) << "it gets no channel";
        user.asks("z1010123456789");
        EXPECT_NE(user.hears(2000).find("p220108"), std::string::npos) << "its block stays";
        user.asks("z201");
        EXPECT_NE(user.hears(1000).find("p220105"), std::string::npos) << "it isn't closed";
        user.does("carrier 440.1 -70");
        sim_RunFor(1000);
        EXPECT_NE(panel_Do("audio").text.find("speaker open"), std::string::npos)
            << panel_Do("audio").text;
        user.does("carrier off");
    }
    sim_RunUntil(EXAMINED_MS + (UNITS + 1) * TURN_MS);
}

void program(Personality& pages) {
    pages.set(dataLink_driver, 1, 0, DATA_LINK_DRIVER_FRAMED);
    pages.set(dataLink_syncWord, 1, 0, 0xB433);
    pages.set(dataLink_frameLength, 1, 0, 5);
    pages.set(dataLink_leadInMs, 1, 0, 100);
    for (uint32_t profile = 0; profile < pages.records.at(table_profile).size(); profile++) {
        pages.set(profile_timeoutSeconds, profile, 0, 12);
    }
}

}  // namespace

TEST(DataChance, WhateverIsBrokenOffLeavesTheModemFree) {
    sim_PlaySeeds(2, [](uint32_t seed) {
        std::vector<FleetRadio> radios;
        for (unsigned unit = 1; unit <= UNITS; unit++) {
            const auto run = [seed, unit] {
                sim_StartRadio();
                sim_RunUntil(2000);
                sim_NewErrors();
                User user(seed, unit);
                play(user);
                calmDown(user);
                examine(user);
                EXPECT_EQ(sim_NewErrors(), "");
            };
            radios.push_back({run, program});
        }
        sim_Fleet(radios, seed);
    });
}
