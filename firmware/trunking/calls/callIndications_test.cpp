#include "trunking/calls/callIndications.h"

#include <gtest/gtest.h>

#include <cstring>

#include "pers/interface/textMessages.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simSignalling.h"
#include "trunking/system/huntCallEvents.h"

namespace {

constexpr auto dial = simSignalling_Dial;
constexpr auto say = simSignalling_Say;
constexpr auto asked = simSignalling_Asked;

void receive(ReceivedBlockKind kind, const std::string& data) {
    ReceivedContent content{.dataLength = static_cast<uint16_t>(data.size())};
    memcpy(content.data, data.data(), data.size());
    hunt_SendCallMgrBlock(INBOX_ADDS, kind, content, 0, trunkAddr_Join({TRUNK_SCHEME_MPT, 1, 201}));
    say({});
}

}  // namespace

TEST(TrunkedIndications, StatusesAndTextsReachTheDisplay) {
    simSignalling_Run(SIM_MPT, [] {
        receive(RECEIVED_STATUS, "\x03");
        EXPECT_TRUE(simPanel_WaitFor("Finished")) << simPanel_Text();
        receive(RECEIVED_TEXT, "Come in");
        EXPECT_TRUE(simPanel_WaitFor("Come in")) << simPanel_Text();
    });
}

TEST(TrunkedIndications, ALongTextIsCutToItsMessage) {
    simSignalling_Run(SIM_MPT, [] {
        size_t length = 0;
        sim_OverhearPers([&](const TaskMessageBody& body) {
            if (const auto* message = sim_As<TextReceived>(body)) length = message->text.length;
        });
        receive(RECEIVED_TEXT, std::string(200, 'x'));
        EXPECT_EQ(length, 160u);
        EXPECT_EQ(sim_NewErrors(), "1379(0xa0,0xc8) ");
    });
}

TEST(TrunkedIndications, AStunnedRadioDialsNothingUntilItIsRevived) {
    simSignalling_Run(SIM_MPT, [] {
        hunt_SendCallMgrWordA(STUN_WORD_STUN);
        sim_RunFor(500);
        EXPECT_EQ(dial("41"), TRUNK_NOT_POSSIBLE);
    });
    EXPECT_TRUE(sim_WithSameRadio([] {
        EXPECT_EQ(dial("41"), TRUNK_NOT_POSSIBLE);
        hunt_SendCallMgrWordA(STUN_WORD_REVIVE);
        sim_RunFor(500);
        dial("41");
        EXPECT_EQ(asked(), "call 1/201 ");
    }));
}

TEST(TrunkedIndications, ADiversionIsShownUntilItIsCancelledOrACallComes) {
    const auto divert = [](const char* code, TrunkEvent answer) {
        dial(code);
        say({answer});
        return user_Waits(10'000);
    };
    const auto isShown = [](const std::string& screen) {
        return screen.find("diverted") != screen.npos;
    };
    simSignalling_Run(SIM_MPT, [&] {
        EXPECT_FALSE(isShown(divert("*411*42", TRUNK_EVENT_UNOBTAINABLE)));
        EXPECT_FALSE(isShown(divert("*44*41*42", TRUNK_EVENT_DIVERSION_SET)));
        EXPECT_EQ(divert("*412*42", TRUNK_EVENT_DIVERSION_SET),
                  "Data diverted / Unit 202 / Groups  Menu");
        EXPECT_FALSE(isShown(divert("#41#", TRUNK_EVENT_DIVERSION_CANCELLED)));
        divert("*41*42", TRUNK_EVENT_DIVERSION_SET);
        EXPECT_EQ(divert("#44*41", TRUNK_EVENT_DIVERSION_CANCELLED),
                  "All diverted / Unit 202 / Groups  Menu");
        EXPECT_EQ(divert("#412#", TRUNK_EVENT_DIVERSION_CANCELLED),
                  "Calls diverted / Unit 202 / Groups  Menu");
        divert("*411*42", TRUNK_EVENT_DIVERSION_SET);
    });
    EXPECT_TRUE(sim_WithSameRadio([&] {
        EXPECT_EQ(user_Waits(10'000), "Calls diverted / Unit 202 / Groups  Menu");
        simSignalling_Ring(trunkAddr_Join({TRUNK_SCHEME_MPT, 1, 202}));
        say({TRUNK_EVENT_CANCELLED});
        EXPECT_TRUE(isShown(user_Waits(10'000))) << "it leads to this caller";
        simSignalling_Ring(trunkAddr_Join({TRUNK_SCHEME_MPT, 1, 201}));
        say({TRUNK_EVENT_CANCELLED});
        EXPECT_FALSE(isShown(user_Waits(10'000)));
    }));
}

TEST(TrunkedIndications, DoNotDisturbInterruptsTheQueuingOfCalls) {
    const struct {
        const char* code;
        TrunkOutcome outcome;
        const char* settings;
    } steps[] = {
        {"#48#", TRUNK_QUEUING_OFF, "mode 0 "},
        {"*48#", TRUNK_QUEUING_ON, "mode 1 "},
        {"*492#", TRUNK_QUIET_ON, "flags -2 flags +1 "},
        {"*491#", TRUNK_QUIET_ON, "flags -1 flags +2 mode 0 "},
        {"#49#", TRUNK_QUIET_OFF, "flags -3 mode 1 "},
    };
    simSignalling_Run(
        SIM_MPT,
        [&] {
            simSignalling_Settings();
            for (const auto& step : steps) {
                EXPECT_EQ(dial(step.code), step.outcome) << step.code;
                EXPECT_EQ(simSignalling_Settings(), step.settings) << step.code;
            }
        },
        [](Personality& pages) { pages.set(permissions_serviceMode, 1, 0, 2); });
}

TEST(TrunkedIndications, DoNotDisturbIsShownUntilNothingIsRefused) {
    simSignalling_Run(SIM_MPT, [] {
        for (const auto& [code, isShown] : {std::pair{"*49#", true},
                                            {"#492#", true},
                                            {"#491#", false},
                                            {"*491#", true},
                                            {"#49#", false}}) {
            dial(code);
            EXPECT_EQ(user_Waits(10'000).starts_with("Do not disturb"), isShown) << code;
        }
    });
}

TEST(TrunkedIndications, TheStatusOfTheStartIsSentUnseenUntilItArrives) {
    simSignalling_Run(
        SIM_MPT,
        [] {
            EXPECT_EQ(asked(), "status 2 to 1/201 ");
            say({TRUNK_EVENT_FAILED});
            sim_RunFor(2100);
            EXPECT_EQ(asked(), "status 2 to 1/201 ");

            dial("42");
            EXPECT_EQ(asked(), "clear call 1/202 ");
            sim_RunFor(5000);
            say({TRUNK_EVENT_BUSY});
            sim_RunFor(6100);
            EXPECT_EQ(asked(), "status 2 to 1/201 ");
            say({TRUNK_EVENT_STATUS_SENT});
            sim_RunFor(20'000);
            EXPECT_EQ(asked(), "");
            EXPECT_EQ(simSignalling_Told(), "started busy ");
        },
        [](Personality& pages) { pages.set(numbering_startStatus, 1, "*02*41"); });
}
