#include "trunking/calls/callEvents.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "pers/core/callArbiter.h"
#include "pers/interface/callMessages.h"
#include "sim/board/panel.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simSignalling.h"
#include "sim/testing/soak.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/trunkedKeys.h"
#include "trunking/dialling/trunkSettings.h"

namespace {

constexpr auto dial = simSignalling_Dial;
constexpr auto say = simSignalling_Say;
constexpr auto asked = simSignalling_Asked;
constexpr auto told = simSignalling_Told;

TrunkAddress unit(uint16_t ident) { return trunkAddr_Join({TRUNK_SCHEME_MPT, 1, ident}); }

void expectRest() {
    EXPECT_EQ(tcfg_GetCallPhase(), CALL_PHASE_IDLE);
    EXPECT_EQ(callMgr_HeldPriority(), TRUNK_PRIORITY_NONE);
    EXPECT_FALSE(pers_IsRequestLockTaken());
    EXPECT_FALSE(txKey_AnyGranted());
}

void connect() {
    dial("41");
    say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_MAY_TALK});
    asked();
    told();
}

}  // namespace

TEST(TrunkedCalls, EachEndOfASetUpIsToldAndFreesTheRadio) {
    const struct {
        TrunkEvent event;
        const char* told;
    } cases[] = {
        {TRUNK_EVENT_FAILED, "failed "},
        {TRUNK_EVENT_UNOBTAINABLE, "unobtainable "},
        {TRUNK_EVENT_CANCELLED, "cancelled "},
        {TRUNK_EVENT_BUSY, "busy "},
        {TRUNK_EVENT_UNAVAILABLE, "unavailable "},
        {TRUNK_EVENT_CLEARED, "cleared "},
        {TRUNK_EVENT_NO_SERVICE, "no service "},
        {TRUNK_EVENT_WILL_CALL_BACK, "will call back "},
        {TRUNK_EVENT_NOT_SUPPORTED, "not supported "},
    };
    simSignalling_Run(SIM_MPT, [&] {
        for (const auto& row : cases) {
            SCOPED_TRACE(row.told);
            EXPECT_EQ(dial("41"), TRUNK_ACCEPTED);
            EXPECT_EQ(asked(), "call 1/201 ");
            // The last one has crossed the end on its way.
            say({TRUNK_EVENT_QUEUED, TRUNK_EVENT_RINGING, row.event, TRUNK_EVENT_CHANNEL_CHANGED});
            EXPECT_EQ(told(), std::string("started queued ringing ") + row.told);
            expectRest();
        }
    });
}

TEST(TrunkedCalls, OnlyAMessageThatHasArrivedCountsAsSent) {
    const struct {
        TrunkEvent event;
        TrunkOutcome answer;
    } cases[] = {
        {TRUNK_EVENT_STATUS_SENT, TRUNK_STATUS_SENT},
        {TRUNK_EVENT_FAILED, TRUNK_REFUSED},
        {TRUNK_EVENT_BUSY, TRUNK_REFUSED},
        {TRUNK_EVENT_UNAVAILABLE, TRUNK_REFUSED},
        {TRUNK_EVENT_OUTRANKED, TRUNK_REFUSED},
        {TRUNK_EVENT_NO_SERVICE, TRUNK_REFUSED},
        {TRUNK_EVENT_UNOBTAINABLE, TRUNK_REFUSED},
        {TRUNK_EVENT_NOT_SUPPORTED, TRUNK_REFUSED},
        {TRUNK_EVENT_CANCELLED, TRUNK_REFUSED},
    };
    simSignalling_Run(SIM_MPT, [&] {
        for (const auto& row : cases) {
            SCOPED_TRACE(row.event);
            EXPECT_EQ(dial("*05*41"), TRUNK_ACCEPTED);
            told();
            say({row.event});
            const std::string answer = "answer " + std::to_string(row.answer) + " ", heard = told();
            EXPECT_NE(heard.find(answer), std::string::npos) << heard;
            expectRest();
        }
    });
}

TEST(TrunkedCalls, ACallThatRingsIsAnsweredDeclinedOrWithdrawn) {
    simSignalling_Run(SIM_MPT, [] {
        simSignalling_Ring(unit(201));
        EXPECT_TRUE(simPanel_WaitFor("Reject  Answer"));
        simPanel_Press("right");
        EXPECT_EQ(asked(), "answer ");
        say({TRUNK_EVENT_QUEUED, TRUNK_EVENT_CONNECTED, TRUNK_EVENT_CHANNEL_CHANGED,
             TRUNK_EVENT_CLEARED});
        EXPECT_EQ(told(), "rings answered queued connected moved ended ");
        expectRest();

        simSignalling_Ring(unit(202));
        dial("*#");
        EXPECT_EQ(asked(), "decline ");
        expectRest();

        sim_RunFor(2000);
        simSignalling_Ring(unit(202));
        say({TRUNK_EVENT_CANCELLED});
        EXPECT_EQ(told(), "rings withdrawn rings withdrawn ");
        expectRest();
    });
}

TEST(TrunkedCalls, WhoCallsOnceMoreRightBehindHisDeclinedCallRingsOnlyForHelp) {
    simSignalling_Run(SIM_MPT, [] {
        const auto calls = [](uint16_t flags) {
            simSignalling_Ring(unit(202), flags);
            const std::string answer = asked();
            say({TRUNK_EVENT_CANCELLED});
            return answer + told();
        };
        simSignalling_Ring(unit(202));
        dial("*#");
        EXPECT_EQ(calls(0), "decline decline rings withdrawn ");
        EXPECT_EQ(calls(TRUNK_FLAG_EMERGENCY), "rings withdrawn ");
        EXPECT_EQ(calls(0), "decline ");
        sim_RunFor(2000);
        EXPECT_EQ(calls(0), "rings withdrawn ");
    });
}

TEST(TrunkedCalls, OnlyAnEmergencyTakesTheRadioFromACall) {
    simSignalling_Run(SIM_MPT, [] {
        connect();
        EXPECT_EQ(dial("42"), TRUNK_REFUSED);
        EXPECT_EQ(dial("*77"), TRUNK_INVALID);
        dial("*01*42");
        EXPECT_EQ(asked(), "");
        EXPECT_EQ(tcfg_GetCallPhase(), CALL_PHASE_CONNECTED_OUT);
        told();

        EXPECT_EQ(dial("*9*42"), TRUNK_ACCEPTED);
        EXPECT_EQ(asked(), "clear call 1/202 flags 2000 ");
        EXPECT_EQ(told(), "ended started ");
        EXPECT_TRUE(callMgr_IsEmergencyCall());
        say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_CLEARED});
        expectRest();

        simSignalling_JoinGroup(unit(201), unit(6000));
        dial("42");
        EXPECT_EQ(told(), "connected ended announced connected answer 2 ");
        dial("*9*42");
        EXPECT_EQ(asked(), "clear call 1/202 flags 2000 ");
    });
}

TEST(TrunkedCalls, ACallThatIsWithdrawnBeforeItsTurnIsNoLongerAnnounced) {
    simSignalling_Run(SIM_MPT, [] {
        static SlotClient packet;  // takes its time to give way
        const auto wait = [](const uintptr_t*) {};
        pers_RegisterSlotClient(&packet, wait, wait, wait, 0);
        for (const char* request : {"41", "*05*41"}) {
            pers_PostSlotRequest(&packet, TRUNK_PRIORITY_BLOCK);
            dial(request);
            EXPECT_TRUE(simPanel_WaitFor("Please wait / Cancel"));
            sim_RunFor(500);
            simPanel_Press("left");
            pers_PostSlotRelease(&packet);
            EXPECT_FALSE(simPanel_WaitFor("Not available", 1000));
            EXPECT_EQ(simPanel_Text().find("Please wait"), std::string::npos);
            EXPECT_EQ(asked(), "");
            expectRest();
            sim_RunFor(5000);
        }
    });
}

TEST(TrunkedCalls, WhatIsTakenBackAndAskedForAgainAtOnceGoesOutOnce) {
    simSignalling_Run(SIM_MPT, [] {
        static uint32_t attempts;
        static ActivityClient* client = callMgr_RegisterClient([](TrunkActivityResult) {});
        static constexpr auto ask = [] {
            return callMgr_RequestActivity(
                TRUNK_PRIORITY_CALL, client, [] { return ++attempts != 0; }, 0, 0, false);
        };
        osMsg_Call<[] {
            EXPECT_TRUE(ask());
            callMgr_ReleaseActivity(client);
            EXPECT_TRUE(ask());
        }>(TASK_ID_PERS);
        sim_RunFor(20);
        EXPECT_EQ(attempts, 1u);
        callMgr_ReleaseActivity(client);
        sim_RunFor(10'000);
        expectRest();
    });
}

TEST(TrunkedCalls, ASignallingMayBeginLateButNotHoldTheRadio) {
    simSignalling_Run(SIM_MPT, [] {
        simSignalling().begins = false;
        dial("41");
        sim_RunFor(600);
        expectRest();
        told();

        dial("41");
        sim_RunFor(300);  // the end of a message is still on the air
        say({TRUNK_EVENT_SETUP, TRUNK_EVENT_RINGING, TRUNK_EVENT_BUSY});
        EXPECT_EQ(told(), "started ringing busy ");
        expectRest();

        simSignalling().begins = true;
        simSignalling().clears = false;
        connect();
        dial("*9*42");
        sim_RunFor(3900);
        EXPECT_EQ(asked(), "clear ");
        sim_RunFor(200);
        EXPECT_EQ(asked(), "call 1/202 flags 2000 ");
    });
}

TEST(TrunkedCalls, WhatTheSystemCannotDoIsAnswered) {
    simSignalling_Run(SIM_MPT, [] {
        simSignalling_Service(CHANNEL_SERVICE_FULL, false);
        told();
        dial("41");
        EXPECT_EQ(told(), "answer 10 ");
        dial("*9*41");
        EXPECT_EQ(asked(), "call 1/201 flags 2000 ");
        say({TRUNK_EVENT_FAILED});

        simSignalling().ops.status = nullptr;
        simSignalling().ops.serviceRequest = nullptr;
        EXPECT_EQ(dial("*01*41"), TRUNK_LACKS_STATUS);
        EXPECT_EQ(dial("*41*41"), TRUNK_LACKS_DIVERSION);
        expectRest();
    });
}

TEST(TrunkedCalls, ACallLastsAsLongAsThePersonalityOrTheSiteSays) {
    const auto expectEndAfter = [](uint32_t seconds) {
        connect();
        sim_RunFor(seconds * 1000 - 100);
        EXPECT_EQ(asked(), "");
        sim_RunFor(200);
        EXPECT_EQ(asked(), "time over ");
        say({TRUNK_EVENT_CLEARED});
        EXPECT_TRUE(simPanel_WaitFor("Last call")) << simPanel_Text();
        expectRest();
    };
    simSignalling_Run(SIM_MPT, [&] {
        simSignalling().clears = false;
        expectEndAfter(180);
        hunt_SendCallMgrQuery({0xFFFF, 0xFFFF, 20, 0xFFFF});
        expectEndAfter(20);

        connect();
        say({TRUNK_EVENT_CLEARED});
        dial("41");
        sim_RunFor(30'000);
        EXPECT_EQ(asked(), "call 1/201 ") << "the last call's time still runs";
    });
}

TEST(TrunkedCalls, ARedirectedRequestGoesOutAgain) {
    simSignalling_Run(SIM_MPT, [] {
        dial("41");
        say({TRUNK_EVENT_DIVERTED});
        hunt_SendCallMgrListEntry(TERM_CLASS_CALL, trunkAddr_Block(unit(6001)), false);
        say({});
        EXPECT_EQ(asked(), "call 1/201 call 1/6001 flags 40 ");
        say({TRUNK_EVENT_CONNECTED, TRUNK_EVENT_CLEARED});
        EXPECT_EQ(told(), "started diverted started connected ended ");
        expectRest();
    });
}

TEST(TrunkedCalls, ADivertedOneIsNamedAndCalledAgainByWhomItHasReached) {
    const auto callsFromContacts = [] {
        user_Chooses("Contacts/Base");
        user_Presses("right");
    };
    const auto dials = [] { dial("41"); };  // a stored number: Base, too
    for (const std::function<void()>& begins :
         {std::function(callsFromContacts), std::function(dials)}) {
        simSignalling_Run(SIM_MPT, [&] {
            begins();
            say({TRUNK_EVENT_DIVERTED});
            hunt_SendCallMgrListEntry(TERM_CLASS_CALL, trunkAddr_Block(unit(202)), false);
            say({TRUNK_EVENT_CONNECTED});
            EXPECT_EQ(asked(), "call 1/201 call 1/202 ");
            say({TRUNK_EVENT_CLEARED});
            EXPECT_TRUE(simPanel_WaitFor("Last call / Unit 202 ")) << simPanel_Text();
            panel_Do("talk on");
            sim_RunFor(500);
            EXPECT_EQ(asked(), "call 1/202 ");
        });
    }
}

TEST(TrunkedCalls, NoOrderOfEventsKeysAndNumbersLeavesTheRadioStuck) {
    constexpr const char* numbers[] = {"41", "*9*42", "*01*41", "*0*41", "*41*42", "*#", "*77"};
    constexpr const char* panel[] = {"key talk down", "key talk up", "talk on", "talk off"};
    sim_PlaySeeds(4, [&](uint32_t seed) {
        simSignalling_Run(SIM_MPT, [&] {
            std::mt19937 random(seed);
            for (int step = 0; step < 500; step++) {
                const uint32_t what = random() % 10;
                if (what < 5) say({static_cast<TrunkEvent>(random() % TRUNK_EVENT_EMERGENCY_OVER)});
                if (what == 5) simSignalling_Ring(unit(201));
                if (what == 6) simSignalling_JoinGroup(unit(202), unit(6000));
                if (what == 7) panel_Do(panel[random() % std::size(panel)]);
                if (what >= 8) dial(numbers[random() % std::size(numbers)]);
            }
            panel_Do("key talk up");
            panel_Do("talk off");
            sim_RunFor(5000);
            say({TRUNK_EVENT_CANCELLED});
            say({TRUNK_EVENT_CLEARED});
            sim_NewErrors();  // events out of turn
            expectRest();
            asked();
            dial("42");
            EXPECT_EQ(asked(), "call 1/202 ");
        });
    });
}
