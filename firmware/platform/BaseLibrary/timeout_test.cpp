#include "platform/BaseLibrary/timeout.h"

#include <gtest/gtest.h>

#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "sim/sim.h"

namespace {

TimeoutHolder holder;
unsigned calls;
uint64_t calledAtMs;

void onTimeout(TimeoutHolder* expired) {
    EXPECT_EQ(expired, &holder);
    EXPECT_EQ(osTask_CurrentId(), TASK_ID_CP);
    calls++;
    calledAtMs = osClock_Milliseconds();
}

void arm(uint32_t ms) { baseLib_TimeoutArm(&holder, ms); }
void cancel() { baseLib_TimeoutCancel(&holder); }
void disable() { baseLib_TimeoutDisable(&holder); }

// The time-out's call then lies in the mailbox already.
void busyThenCancel() {
    osClock_BusyWaitUs(100'000);
    cancel();
}

struct Timeout : testing::Test {
    Timeout() {
        sim_StartTask(TASK_ID_CP, nullptr);
        baseLib_TimeoutInit(&holder, onTimeout);
    }
};

}  // namespace

TEST_F(Timeout, CallsBackOnceInItsTask) {
    osMsg_Call<arm>(TASK_ID_CP, 30u);
    sim_RunFor(10);
    const uint64_t armedAtMs = osClock_Milliseconds();
    osMsg_Call<arm>(TASK_ID_CP, 50u);
    sim_RunFor(1000);
    EXPECT_EQ(calls, 1u);
    EXPECT_GE(calledAtMs, armedAtMs + 50);
    EXPECT_LE(calledAtMs, armedAtMs + 70);
}

TEST_F(Timeout, IsSilentOnceStoppedAndGivesItsMemoryBack) {
    const uint32_t blocks = osHeap_statistics.blocks;
    osMsg_Call<arm>(TASK_ID_CP, 30u);
    osMsg_Call<arm>(TASK_ID_CP, 0u);
    sim_RunFor(100);
    osMsg_Call<arm>(TASK_ID_CP, 30u);
    osMsg_Call<disable>(TASK_ID_CP);
    sim_RunFor(100);
    osMsg_Call<arm>(TASK_ID_CP, 30u);
    osMsg_Call<busyThenCancel>(TASK_ID_CP);
    sim_RunFor(100);
    EXPECT_EQ(calls, 0u);
    EXPECT_EQ(osHeap_statistics.blocks, blocks);
}

TEST_F(Timeout, ObeysOnlyItsOwner) {
    osMsg_Call<arm>(TASK_ID_CP, 30u);
    EXPECT_DEATH(cancel(), "");
}
