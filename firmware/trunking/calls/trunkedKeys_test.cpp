#include "trunking/calls/trunkedKeys.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "cp/task/stunKill.h"
#include "settings/controls.h"
#include "settings/dmrSystems.h"
#include "settings/trunkOptions.h"
#include "sim/air/audioPage.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simSignalling.h"
#include "trunking/calls/callEvents.h"

namespace {

constexpr auto say = simSignalling_Say;
constexpr auto asked = simSignalling_Asked;

void key(uint32_t source, bool pressed) {
    osMsg_Send(TASK_ID_PERS,
               TransmitKey{.keyKind = TRANSMIT_KEY_PRESS, .pressed = pressed, .source = source});
    sim_RunFor(100);
}

void connect(const char* number) {
    simSignalling_Dial(number);
    asked();
    say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_MAY_TALK});
}

}  // namespace

TEST(TrunkedKeys, TheHighestKeyTalksAndTheLastOneEndsIt) {
    const auto allWired = [](Personality& pages) { pages.set(transmitKey_audio, 2, 0, 1); };
    simSignalling_Run(
        SIM_MPT,
        [] {
            connect("41");
            uint32_t order[] = {0, 1, 2};  // by priority
            do {
                for (int i = 0; i < 3; i++) {
                    key(order[i], true);
                    EXPECT_EQ(txKey_BestSource(), *std::min_element(order, order + i + 1));
                }
                EXPECT_EQ(asked(), "down down down ");
                for (int i = 0; i < 2; i++) {
                    key(order[i], false);
                    EXPECT_EQ(txKey_BestSource(), *std::min_element(order + i + 1, order + 3));
                }
                EXPECT_EQ(asked(), "");
                key(order[2], false);
                EXPECT_EQ(asked(), "up ");
            } while (std::ranges::next_permutation(order).found);
        },
        allWired);
}

TEST(TrunkedKeys, AKeyThatIsHeldThroughTheSetUpTalksAtOnce) {
    simSignalling_Run(SIM_MPT, [] {
        EXPECT_TRUE(simPanel_WaitFor("Group 6000", 10'000));
        user_Does("key talk down");
        EXPECT_EQ(asked(), "call 1/6000 flags 40 ");
        say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_MAY_TALK});
        EXPECT_EQ(asked(), "down ");
        say({TRUNK_EVENT_CLEARED});
        user_Does("key talk up");
        EXPECT_FALSE(txKey_AnyGranted());
    });
}

TEST(TrunkedKeys, APressThatWaitsDoesntCountOnceTheRadioIsDisabled) {
    simSignalling_Run(
        SIM_MPT,
        [] {
            for (const bool isDisabled : {false, true}) {
                connect("41");
                hunt_SendCallActivity(CALL_ACTIVITY_ON);
                key(0, true);
                EXPECT_EQ(asked(), "");
                if (isDisabled) radioSvc_SetStunKillState(RADIO_STUNNED, {});
                hunt_SendCallActivity(CALL_ACTIVITY_OFF);
                sim_RunFor(500);
                EXPECT_EQ(asked(), isDisabled ? "" : "down ");
                key(0, false);
                say({TRUNK_EVENT_CLEARED});
            }
        },
        [](Personality& pages) { pages.set(transmitKey_callOption, 0, 0, 0); });
}

TEST(TrunkedKeys, ATerminalNeitherCutsOffTheUserNorChoosesFromHisList) {
    simSignalling_Run(SIM_DMR, [] {
        SimDataTerminal terminal;
        terminal.listen(5000);
        const auto begin = [](auto press) {
            press();
            sim_RunFor(1000);
            EXPECT_EQ(asked(), "call 101 flags 40 ");
            say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_MAY_TALK});
            EXPECT_EQ(asked(), "down ");
        };
        begin([] { user_Does("key talk down"); });
        for (const char* message : {"B203", "B202"}) {
            terminal.send(message);
            terminal.listen(500);
            EXPECT_EQ(asked(), "");
        }
        user_Does("key talk up");
        say({TRUNK_EVENT_CLEARED});
        sim_RunFor(10'000);
        asked();
        user_Presses("left down");  // the list of groups
        begin([&] { terminal.send("B203"); });
        const auto applicationTalks = [&](bool on) {
            pers_PostFor({baseLib_OwnUnitAddress(), TALK_HOST_APPLICATION},
                         TalkRequest{.released = !on, .source = TALK_KEY_ACCESSORY});
            terminal.listen(500);
            EXPECT_EQ(asked(), "") << "one cuts the other one off";
        };
        applicationTalks(true);
        applicationTalks(false);
        applicationTalks(true);
        for (const char* message : {"B202", "B203"}) {
            terminal.send(message);
            terminal.listen(500);
            EXPECT_EQ(asked(), "");
        }
        applicationTalks(false);
    });
}

TEST(TrunkedKeys, WhoPressesPttAmidANameHearsThatHeDoesntTalk) {
    simSignalling_Run(SIM_DMR, [] {
        user_Chooses("My contacts/No contacts yet");
        user_Presses("4");
        sim_RunFor(1000);
        EXPECT_EQ(audioPage_Text().find("an alert"), std::string::npos);
        panel_Do("key talk down");
        sim_RunFor(100);
        EXPECT_NE(audioPage_Text().find("an alert"), std::string::npos) << audioPage_Text();
        EXPECT_EQ(asked(), "");
    });
}

TEST(TrunkedKeys, AKeyedBroadcastEndsWithItsKey) {
    simSignalling_Run(
        SIM_DMR,
        [] {
            connect("*11*101");
            key(0, true);
            key(0, false);
            EXPECT_EQ(asked(), "down clear ");
            EXPECT_FALSE(callMgr_HasCall());
        },
        [](Personality& pages) { pages.set(permissions_keyedCalls, 0, 0, 1); });
}

TEST(TrunkedKeys, ARadioThatIsListenedToTalksForItsTimeAndThenClears) {
    simSignalling_Run(
        SIM_DMR,
        [] {
            hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
            hunt_SendCallMgrRecord({.holdsRadio = true,
                                    .caller = trunkAddr_Block({TRUNK_SCHEME_LONG, 2002}),
                                    .flags = TRUNK_FLAG_GUARDED});
            say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_ON_CHANNEL});
            hunt_SendCallActivity(CALL_ACTIVITY_ON);
            sim_RunFor(5000);
            osMsg_Send(TASK_ID_PERS, TransmitKey{.keyKind = TRANSMIT_KEYS_BARRED, .pressed = 1});
            sim_RunFor(4800);
            EXPECT_EQ(asked(), "down ") << "it isn't its user who talks";
            sim_RunFor(400);
            EXPECT_EQ(asked(), "up ");
            hunt_SendCallActivity(CALL_ACTIVITY_OFF);
            say({});
            EXPECT_EQ(asked(), "clear ");
        },
        [](Personality& pages) {
            pages.set(dmrCalls_holdSeconds, 0, 0, 10);
            pages.set(transmitKey_maybeBarred, 0, 0, 1);
        });
}
