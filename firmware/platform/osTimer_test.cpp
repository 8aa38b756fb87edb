#include "platform/osTimer.h"

#include <gtest/gtest.h>

#include "platform/osClock.h"
#include "sim/sim.h"

namespace {

RawTime expiredAt;
unsigned expiries;
TaskId seenTask;

void onExpiry() {
    expiredAt = osClock_RawNow();
    expiries++;
    seenTask = osTask_CurrentId();
}

SoftTimer* deletedInside;

}  // namespace

TEST(OsTimer, IsNeverEarlyAndAtMostTwoTicksLate) {
    SoftTimer* timer = osTimer_CreateFunction(onExpiry);
    for (uint32_t phase = 0; phase < 10'240; phase += 93) {
        for (const uint32_t ms : {0, 1, 10, 11, 250}) {
            cyg_thread_delay(1);
            osClock_BusyWaitRaw(osClock_RawNow() / 10'240 * 10'240 + phase);
            const RawTime started = osClock_RawNow();
            osTimer_Start(timer, ms);
            cyg_thread_delay(ms / 10 + 3);
            ASSERT_GE(expiredAt, started + osClock_MsToRaw(ms)) << phase << ' ' << ms;
            ASSERT_LE(expiredAt, started + osClock_MsToRaw(ms + 20)) << phase << ' ' << ms;
        }
    }
    EXPECT_EQ(seenTask, TASK_ID_TIMER);
}

TEST(OsTimer, KeepsItsPaceForADay) {
    SoftTimer* timer = osTimer_CreateFunction(onExpiry);
    const RawTime started = osClock_RawNow();
    osTimer_StartPeriodic(timer, 1'000);
    sim_RunFor(24 * 3'600 * 1'000);
    EXPECT_EQ(expiries, 24u * 3'600);
    EXPECT_LE(expiredAt - started, osClock_MsToRaw(24 * 3'600 * 1'000 + 20));
}

TEST(OsTimer, CanBeStoppedRestartedAndDeletedAtAnyTime) {
    SoftTimer* timer = osTimer_CreateFunction(onExpiry);
    const TimerStatistics before = osTimer_statistics;
    osTimer_Start(timer, 50);
    sim_RunFor(30);
    osTimer_Start(timer, 50);  // anew, and counted once
    EXPECT_EQ(osTimer_statistics.running, before.running + 1);
    sim_RunFor(30);
    EXPECT_EQ(expiries, 0u);
    EXPECT_EQ(osTimer_Remaining(timer), 20u);
    EXPECT_TRUE(osTimer_Stop(timer));
    sim_RunFor(100);
    EXPECT_EQ(expiries, 0u);
    EXPECT_EQ(osTimer_Remaining(timer), 0u);

    osTimer_Start(timer, 10);
    sim_RunFor(10);
    EXPECT_EQ(expiries, 1u);
    EXPECT_FALSE(osTimer_IsRunning(timer));
    EXPECT_FALSE(osTimer_Stop(timer));

    deletedInside = osTimer_CreateCallbackArg(
        [](const uintptr_t* argument) {
            osTimer_Delete(&deletedInside);
            expiries += static_cast<uint32_t>(*argument);
        },
        40);
    osTimer_StartPeriodic(deletedInside, 10);
    sim_RunFor(100);
    EXPECT_EQ(expiries, 41u);
    EXPECT_EQ(deletedInside, nullptr);
    EXPECT_EQ(osTimer_statistics.deleted, 1u);
    osTimer_StartPeriodic(timer, 10);
    osTimer_Housekeeping();
    EXPECT_EQ(osTimer_statistics.deleted, 0u);
    EXPECT_EQ(osTimer_statistics.running, 0u);
    EXPECT_TRUE(osTimer_IsValid(timer));
}

TEST(OsTimer, MisuseIsRecordedOrStopsTheRadio) {
    SoftTimer* none = nullptr;
    EXPECT_FALSE(osTimer_Stop(none));
    osTimer_Delete(&none);
    EXPECT_EQ(osTimer_Remaining(none), 0u);
    EXPECT_TRUE(sim_StopOf([] { osTimer_Start(nullptr, 10); }).stopped);
    // A timer's function belongs to no task that an event could go to.
    EXPECT_TRUE(sim_StopOf([] {
                    osTimer_Start(osTimer_CreateFunction([] { osTimer_CreateEvent(0x1234); }), 10);
                    sim_RunFor(10);
                }).stopped);
}
