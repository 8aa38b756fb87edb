#include "trunking/calls/signallingBinding.h"

#include <gtest/gtest.h>

#include "pers/core/everyMode.h"
#include "platform/osClock.h"
#include "settings/trunkOptions.h"
#include "sim/cpu/clock.h"
#include "sim/testing/radioUser.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simSignalling.h"
#include "trunking/calls/callEvents.h"
#include "trunking/calls/callRetry.h"
#include "trunking/calls/svcMode.h"

namespace {

// The last note tells how long the radio took to restart.
uint64_t began;
void noteTime(SimEvent* event) {
    sim_Note(static_cast<uint32_t>(osClock_RawToMs(simClock_Now() - began)));
    simClock_At(event, simClock_Now() + osClock_MsToRaw(10));
}
SimEvent noting{.run = noteTime};

}  // namespace

TEST(SignallingBinding, AHandOverEndsTheCallAndStartsTheOtherSignalling) {
    simSignalling_Run(SIM_MPT, [] {
        EXPECT_EQ(simSignalling().params.signalling, TRUNK_SIGNALLING_MPT);
        simSignalling_Dial("41");
        simSignalling_Say({TRUNK_EVENT_CONNECTED});
        callMgr_SwitchSignalling(TRUNK_MODE_DMR);
        sim_RunFor(100);
        EXPECT_EQ(simSignalling_Asked(), "call 1/201 stop clear ");
        EXPECT_EQ(simSignalling().params.signalling, TRUNK_SIGNALLING_DMR);
        EXPECT_EQ(simSignalling().params.startKind, 0u);
        EXPECT_TRUE(callMgr_IsRunning());
        EXPECT_FALSE(callMgr_HasCall());
        EXPECT_EQ(simSignalling_Dial("41"), TRUNK_ACCEPTED);
        EXPECT_TRUE(callMgr_HasCall());
    });
}

TEST(SignallingBinding, WhatNobodyHasAnsweredGoesOnInTheOtherSignalling) {
    simSignalling_Run(SIM_MPT, [] {
        simSignalling_Dial("41");
        simSignalling_Told();
        callMgr_SwitchSignalling(TRUNK_MODE_DMR);
        sim_RunFor(100);
        EXPECT_EQ(simSignalling_Asked(), "call 1/201 stop call 1/201 ");
        EXPECT_EQ(simSignalling_Told(), "started ");

        // Its user may cancel it before the other one has started, or found a site.
        SimDataTerminal terminal;
        simSignalling().starts = false;
        for (const bool hasStarted : {false, true}) {
            callMgr_SwitchSignalling(TRUNK_MODE_MPT);
            simSignalling_Service(CHANNEL_SERVICE_NONE);
            if (hasStarted) callMgr_PostStartRecord(simSignalling().record);
            sim_RunFor(100);
            EXPECT_NE(user_Waits(500).find("Cancel"), std::string::npos);
            user_Presses("left");
            terminal.listen(100);
            EXPECT_EQ(simSignalling_Told(), "cancelled ");
            EXPECT_NE(terminal.heard().find("a60100c801"), std::string::npos);
            if (!hasStarted) callMgr_PostStartRecord(simSignalling().record);
            simSignalling_Service(CHANNEL_SERVICE_FULL);
            EXPECT_EQ(simSignalling_Asked(), "stop ");
            EXPECT_FALSE(callMgr_HasCall());

            simSignalling_Dial("41");
            simSignalling_Asked();
            simSignalling_Told();
        }

        // It isn't made minutes later, when he no longer thinks of it.
        callMgr_SwitchSignalling(TRUNK_MODE_MPT);
        simSignalling_Service(CHANNEL_SERVICE_NONE);
        sim_RunFor(61'000);
        EXPECT_EQ(simSignalling_Told(), "no service ");
        EXPECT_FALSE(callMgr_HasCall());
    });
}

TEST(SignallingBinding, WhatIsJustBeingWithdrawnIsOverWhenTheOtherSignallingStarts) {
    simSignalling_Run(SIM_MPT, [] {
        static ActivityClient* client = callMgr_RegisterClient([](TrunkActivityResult) {});
        osMsg_Call<[] {
            EXPECT_TRUE(callMgr_RequestActivity(
                TRUNK_PRIORITY_CALL, client, [] { return true; }, 0, 0, false));
        }>(TASK_ID_PERS);
        simSignalling_Say({TRUNK_EVENT_SETUP});
        simSignalling().clears = false;  // it stops before it can say so
        osMsg_Call<[] { callMgr_ReleaseActivity(client); }>(TASK_ID_PERS);
        callMgr_SwitchSignalling(TRUNK_MODE_DMR);
        sim_RunFor(100);
        EXPECT_FALSE(callMgr_HasCall());
    });
}

TEST(SignallingBinding, ANewSignallingLearnsWhatTheRadioTakesThoughThatChangedMeanwhile) {
    const auto test = [] {
        simSignalling().starts = false;
        callMgr_SwitchSignalling(TRUNK_MODE_DMR);
        EXPECT_EQ(simSignalling().params.huntMode, SERVICE_MODE_QUEUING);
        osMsg_Call<svcMode_Request>(TASK_ID_PERS, InboxRoom{});
        osMsg_Call<svcFlag_SetIndications>(TASK_ID_PERS, InboxState{.callsFull = true});
        simSignalling_Settings();
        callMgr_PostStartRecord(simSignalling().record);
        EXPECT_EQ(simSignalling_Settings(), "flags -3 mode 0 full 1 flag 0 ");
    };
    simSignalling_Run(SIM_MPT, test, [](Personality& pages) {
        pages.set(permissions_serviceMode, SIM_MPT, 0, PERMISSIONS_SERVICE_MODE_CALL_BACKS);
    });
}

// Whoever doesn't answer the power-down is waited for 5 s.
TEST(SignallingBinding, TheRadioStopsWithoutDelayWhateverItIsDoing) {
    const struct {
        const char* name;
        void (*before)();
    } cases[] = {
        {"at rest", [] {}},
        {"calling", [] { simSignalling_Dial("2002"); }},
        {"rung",
         [] {
             simSignalling_Ring({TRUNK_SCHEME_LONG, 2002});
         }},
        {"talking",
         [] {
             simSignalling_JoinGroup({TRUNK_SCHEME_LONG, 2002}, {TRUNK_SCHEME_LONG, 101});
             user_Does("key talk down");
         }},
        {"calling in a hand-over",
         [] {
             simSignalling_Dial("2002");
             simSignalling().starts = false;
             callMgr_SwitchSignalling(TRUNK_MODE_DMR);
             sim_RunFor(100);
         }},
        {"in a hand-over",
         [] {
             simSignalling().starts = false;
             callMgr_SwitchSignalling(TRUNK_MODE_DMR);
             sim_RunFor(100);
         }},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        simSignalling_Run(SIM_DMR, [] {});
        const SimEnd end = sim_Boot(~0u, [&] {
            sim_StartRadio();
            sim_RunFor(2000);
            row.before();
            began = simClock_Now();
            noteTime(&noting);
            osMsg_Call<pers_PostRequest1d38>(TASK_ID_PERS, START_MODE_CONVENTIONAL, 0, true);
            sim_RunFor(300);
            if (!simSignalling().starts) callMgr_PostStartRecord(simSignalling().record);
            sim_RunFor(10'000);
        });
        EXPECT_EQ(end, SIM_RESTARTED);
        EXPECT_LT(sim_Noted(), 3000u);
    }
}
