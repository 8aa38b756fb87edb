#include "trunking/reports/trunkedEmergency.h"

#include <gtest/gtest.h>

#include "pers/core/callArbiter.h"
#include "pers/interface/emergencyMessages.h"
#include "settings/systems.h"
#include "settings/trunkOptions.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/simGroups.h"
#include "sim/testing/simSignalling.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/signallingBinding.h"

namespace {

using Change = std::function<void(Personality& pages)>;
const std::string CALL = "call 101 flags 2050 ";

std::string notices;
std::string told() { return std::exchange(notices, ""); }

void run(const std::function<void()>& test, const Change& change = {}) {
    const auto watched = [&] {
        sim_OverhearPers([](const TaskMessageBody& body) {
            const std::map<uint32_t, const char*> names = {
                {0, "begun "},  {2, "over "},    {3, "cycle "},     {4, "refused "},
                {16, "alarm "}, {17, "cancel "}, {19, "countdown "}};
            if (const auto* notice = sim_As<EmergencyNotice>(body))
                notices += names.at(notice->code);
        });
        test();
        EXPECT_FALSE(emerg_IsActive());
    };
    simSignalling_Run(SIM_DMR, watched, change);
}

std::string askedWithin(uint32_t ms) {
    sim_RunFor(ms);
    return simSignalling_Asked();
}
std::string request(EmergencyRequestCode code) {
    pers_Post(EmergencyRequest{.code = code});
    return askedWithin(50);
}
void pressKey() {
    osMsg_Call<[] { emerg_Trigger(true); }>(TASK_ID_PERS);
}
void keepStatusesForAlarms() {
    simSignalling().ops.checkAddress = [](uint8_t status) { return status > 99; };
}

TEST(TrunkedEmergency, CountsDownCallsAndTakesTurnsUntilItIsCancelled) {
    run([] {
        pressKey();
        EXPECT_EQ(askedWithin(1000), "");
        pressKey();
        EXPECT_EQ(askedWithin(3000), "");
        EXPECT_EQ(told(), "countdown over ");

        pressKey();
        EXPECT_EQ(askedWithin(2200), CALL);
        simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_ON_CHANNEL});
        EXPECT_EQ(askedWithin(9000), "down ");
        EXPECT_EQ(request(EMERGENCY_START), "") << "a second start doesn't take its call";
        EXPECT_EQ(askedWithin(2000), "up ");
        hunt_SendCallActivityB(CALL_ACTIVITY_ON);
        EXPECT_EQ(askedWithin(15'000), "") << "the dispatcher speaks";
        hunt_SendCallActivityB(CALL_ACTIVITY_OFF);
        EXPECT_EQ(askedWithin(2500), "down ") << "others may have waited for longer";

        simPanel_Hold("talk", 12'000);
        EXPECT_TRUE(askedWithin(100).ends_with("up ")) << "the user has talked past the turn's end";
        EXPECT_EQ(askedWithin(12'100), "down ");
        for (int touch = 0; touch < 2; touch++) {
            simPanel_Hold("talk", 200);
            sim_RunFor(500);
        }
        EXPECT_TRUE(askedWithin(1500).ends_with("up down ")) << "touches of PTT leave him his turn";
        simPanel_Hold("talk", 2000);
        askedWithin(100);
        EXPECT_EQ(askedWithin(2500), "") << "he hears the answer to what he has said";
        EXPECT_EQ(askedWithin(1000), "down ");
        sim_NewErrors();
        EXPECT_TRUE(request(EMERGENCY_TOGGLE).starts_with("clear "));
        EXPECT_EQ(request(EMERGENCY_CANCEL), "") << "it is ending already";
        EXPECT_EQ(askedWithin(30'000), "");
        EXPECT_EQ(sim_NewErrors(), "");
        EXPECT_EQ(told(), "countdown begun cycle over ");
    });
}

TEST(TrunkedEmergency, HearsAnAnswerBehindTheEndOfTheSitesCarrier) {
    run([] {
        EXPECT_EQ(request(EMERGENCY_START), CALL);
        simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_ON_CHANNEL});
        EXPECT_EQ(askedWithin(2000), "down ");
        simPanel_Hold("talk", 500);
        EXPECT_TRUE(askedWithin(10).ends_with("up "));
        hunt_SendCallActivityB(CALL_ACTIVITY_ON);
        sim_RunFor(50);
        hunt_SendCallActivityB(CALL_ACTIVITY_OFF);
        EXPECT_EQ(askedWithin(300), "");
        EXPECT_EQ(askedWithin(500), "down ");
        request(EMERGENCY_CANCEL);
        askedWithin(30'000);
    });
}

TEST(TrunkedEmergency, UsesTheNextPauseOfAConversationThatHasCoveredIt) {
    const auto hears = [](uint32_t ms) {
        hunt_SendCallActivityB(CALL_ACTIVITY_ON);
        EXPECT_EQ(askedWithin(ms), "");
        hunt_SendCallActivityB(CALL_ACTIVITY_OFF);
    };
    run([&] {
        EXPECT_EQ(request(EMERGENCY_START), CALL);
        simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_ON_CHANNEL});
        EXPECT_EQ(askedWithin(500), "down ");
        simPanel_Hold("talk", 2000);
        askedWithin(100);
        hears(4000);
        EXPECT_EQ(askedWithin(300), "down ");

        simPanel_Hold("talk", 2000);
        askedWithin(1000);
        hears(500);
        EXPECT_EQ(askedWithin(1900), "") << "somebody else may talk on unheard";
        EXPECT_EQ(askedWithin(1500), "down ");
        request(EMERGENCY_CANCEL);
        askedWithin(30'000);
    });
}

TEST(TrunkedEmergency, CountsNoTimeAsItsTurnInWhichOthersTalk) {
    for (const bool isRefused : {true, false}) {
        SCOPED_TRACE(isRefused);
        run([=] {
            EXPECT_EQ(request(EMERGENCY_START), CALL);
            simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_ON_CHANNEL});
            EXPECT_EQ(askedWithin(500), "down ");
            hunt_SendCallActivityB(CALL_ACTIVITY_ON);
            if (isRefused) hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
            EXPECT_EQ(askedWithin(5000), "");
            hunt_SendCallActivityB(CALL_ACTIVITY_OFF);
            EXPECT_EQ(askedWithin(300), "down ");

            simPanel_Hold("talk", 2000);
            askedWithin(100);
            EXPECT_EQ(askedWithin(4000), "down ") << "most of his turn is left";
            request(EMERGENCY_CANCEL);
            askedWithin(30'000);
        });
    }
}

TEST(TrunkedEmergency, EndsATurnInWhichItsUserHasTalkedWithPttThatHePressedAmidOthersSpeech) {
    run([] {
        EXPECT_EQ(request(EMERGENCY_START), CALL);
        simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_ON_CHANNEL});
        EXPECT_EQ(askedWithin(11'000), "down up ");
        hunt_SendCallActivityB(CALL_ACTIVITY_ON);
        panel_Do("key talk down");
        EXPECT_EQ(askedWithin(500), "down ");
        hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
        EXPECT_EQ(askedWithin(1000), "");
        hunt_SendCallActivityB(CALL_ACTIVITY_OFF);
        EXPECT_EQ(askedWithin(2500), "down ");
        panel_Do("key talk up");
        EXPECT_EQ(askedWithin(2500), "up ") << "he hears the answer";
        request(EMERGENCY_CANCEL);
        askedWithin(30'000);
    });
}

TEST(TrunkedEmergency, EndsTheCallInItsWayAndTriesFourTimesWithinEightSeconds) {
    run([] {
        simSignalling_Dial("2003");
        simSignalling_Say({TRUNK_EVENT_CONNECTED});
        simSignalling_Asked();
        EXPECT_EQ(request(EMERGENCY_START), "clear " + CALL);
        const auto refuse = [](std::initializer_list<uint32_t> pausesMs) {
            for (const uint32_t pauseMs : pausesMs) {
                simSignalling_Say({TRUNK_EVENT_FAILED});
                EXPECT_EQ(askedWithin(pauseMs - 100), "") << pauseMs;
                EXPECT_EQ(askedWithin(200), CALL) << pauseMs;
            }
        };
        refuse({500, 2500});
        // Whoever has been heard meanwhile begins to count anew.
        simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_ON_CHANNEL, TRUNK_EVENT_FAILED});
        EXPECT_TRUE(askedWithin(600).ends_with(CALL));
        refuse({500, 2500, 5000});
        simSignalling_Say({TRUNK_EVENT_FAILED});
        EXPECT_EQ(askedWithin(9000), "");
        EXPECT_EQ(told(), "begun cycle refused over ");
    });
}

TEST(TrunkedEmergency, KnowsOnlyOfThePresentCallWhoTalksAndWhoBeganIt) {
    run([] {
        simSignalling_Dial("2003");
        simSignalling_Say({TRUNK_EVENT_CONNECTED});
        hunt_SendCallActivityB(CALL_ACTIVITY_ON);
        pressKey();
        sim_RunFor(1000);
        pressKey();
        sim_RunFor(100);
        EXPECT_TRUE(emerg_OthersTalk()) << "its countdown has been stopped";
        hunt_SendCallActivityB(CALL_ACTIVITY_OFF);
        simSignalling_Say({TRUNK_EVENT_CLEARED});
        simSignalling_Asked();

        EXPECT_EQ(request(EMERGENCY_START), CALL);
        hunt_SendOthersCall();
        simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_ON_CHANNEL, TRUNK_EVENT_FAILED});
        EXPECT_TRUE(askedWithin(1000).ends_with(CALL)) << "the site is back";
        simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_ON_CHANNEL, TRUNK_EVENT_CLEARED});
        sim_RunFor(1000);
        EXPECT_TRUE(told().ends_with("over ")) << "that call was its own";
    });
}

TEST(TrunkedEmergency, IsNotWithdrawnLikeACallThatWaitsForItsTurn) {
    const auto test = [] {
        static SlotClient packet;  // takes its time to give way
        const auto wait = [](const uintptr_t*) {};
        pers_RegisterSlotClient(&packet, wait, wait, wait, 0);
        pers_PostSlotRequest(&packet, TRUNK_PRIORITY_BLOCK);
        EXPECT_EQ(request(EMERGENCY_START), "");
        EXPECT_TRUE(simPanel_WaitFor("Please wait / Cancel"));
        simPanel_Press("left");
        pers_PostSlotRelease(&packet);
        EXPECT_EQ(askedWithin(1000), CALL);
        request(EMERGENCY_CANCEL);
        sim_RunFor(5000);
        EXPECT_EQ(told(), "begun over ");
    };
    run(test, [](Personality& pages) { pages.set(trunkEmergency_repeats, 0, 0, 0); });
}

TEST(TrunkedEmergency, EndsWhenNobodyCanBeCalled) {
    const auto starts = [](const char* expected) {
        return [expected] {
            simSignalling().ops.call = nullptr;
            EXPECT_EQ(request(EMERGENCY_START), "");
            sim_RunFor(9000);
            EXPECT_EQ(told(), expected);
        };
    };
    run(starts("begun refused over "));
    run(starts("refused over "),
        [](Personality& pages) { pages.set(numbering_emergencyUnit, 0, 0, 0); });
}

TEST(TrunkedEmergency, ItsStatusesGoBeforeAndBehindIt) {
    const std::string alarm = "status 126 to 101 flags 2050 ",
                      cancel = "status 124 to 101 flags 2040 ";  // its user may give that up
    const auto mode = [](uint32_t value) {
        return [value](Personality& pages) { pages.set(numbering_emergencyStatus, 0, 0, value); };
    };
    run(
        [&] {
            keepStatusesForAlarms();
            EXPECT_EQ(request(EMERGENCY_START), alarm);
            simSignalling_Say({TRUNK_EVENT_STATUS_SENT});
            EXPECT_EQ(askedWithin(5000), "");
            EXPECT_EQ(request(EMERGENCY_CANCEL), cancel);
            simSignalling_Say({TRUNK_EVENT_STATUS_SENT});
            EXPECT_EQ(told(), "alarm cancel over ");
        },
        mode(NUMBERING_EMERGENCY_STATUS_IN_PLACE_OF_CALL));
    run(
        [&] {
            keepStatusesForAlarms();
            EXPECT_EQ(request(EMERGENCY_START), alarm);
            simSignalling_Say({TRUNK_EVENT_UNOBTAINABLE});
            EXPECT_EQ(askedWithin(100), CALL) << "although the status was refused";
            simSignalling_Say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_CLEARED});
            EXPECT_EQ(askedWithin(100), cancel);
            simSignalling_Say({TRUNK_EVENT_STATUS_SENT});
            EXPECT_EQ(told(), "begun over ");
        },
        mode(NUMBERING_EMERGENCY_STATUS_WITH_CALL));
}

TEST(TrunkedEmergency, MayGoToTheCurrentGroup) {
    run(
        [] {
            sim_Select({.operation = TRUNK_SELECT_GROUP, .group = SIM_GROUP_103});
            EXPECT_EQ(request(EMERGENCY_START), "call 103 flags 2050 ");
            request(EMERGENCY_CANCEL);
        },
        [](Personality& pages) { pages.set(numbering_emergencyToCurrent, 0, 0, 1); });
}

}  // namespace
