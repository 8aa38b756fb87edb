#include "platform/osTask.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <utility>

#include "platform/osHiRes.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "sim/sim.h"

namespace {

std::string trace;

void note(const char* what) {
    trace += what;
    trace += std::to_string(osTask_CurrentId()) + ' ';
}

void onCall() { note("call"); }

// Sleeps, as hooks that wait for the hardware do: still nobody else's hook may begin.
template <size_t Id>
void hook() {
    note("init");
    osMsg_Call<onCall>(TASK_ID_DATABASE);
    osMsg_Call<onCall>(TASK_ID_CP);
    if (Id == TASK_ID_DATABASE) osTask_ReleaseStart(TASK_ID_DATABASE);
    cyg_thread_delay(2);
    note("end");
}

template <size_t... Id>
void setHooks(TaskTableRow (&rows)[TASK_COUNT], std::index_sequence<Id...>) {
    ((rows[Id].init = hook<Id>), ...);
}

uintptr_t noteArgument(uintptr_t argument) {
    note(argument ? "one" : "none");
    return argument;
}

}  // namespace

TEST(OsTask, EachInitHookRunsAloneAndOnlyWhoIsNeededServesBeforeTheLast) {
    TaskTableRow rows[TASK_COUNT];
    for (TaskTableRow& row : rows) {
        row = *osTask_Entry(static_cast<TaskId>(&row - rows));
        if (row.loop) row.loop = [] { note("loop"); };
    }
    setHooks(rows, std::make_index_sequence<TASK_COUNT>());
    rows[TASK_ID_WDOG].init = nullptr;  // no mailbox stands yet that it could post to
    std::string expected = "init1 end1 call1 ";
    for (int id = 2; id < TASK_COUNT; id++) {
        const std::string number = std::to_string(id) + ' ';
        expected += "init" + number + "call1 end" + number;
    }
    osTask_StartAll(rows);
    const size_t released = trace.find("loop");
    EXPECT_EQ(trace.substr(0, released), expected);
    // Most urgent first; what was posted to CP has waited.
    std::string calls;
    for (int i = 1; i < TASK_COUNT; i++) calls += "call7 ";
    EXPECT_EQ(trace.substr(released), "loop0 " + calls + "loop15 loop5 ");
}

TEST(OsTask, EverybodyKnowsWhoRuns) {
    sim_StartTask(TASK_ID_CP, nullptr);    // more urgent
    sim_StartTask(TASK_ID_PERS, nullptr);  // than this one
    const struct {
        void (*start)();
        const char* expected;
    } cases[] = {
        {[] { onCall(); }, "call18 "},
        {[] { osMsg_Call<onCall>(TASK_ID_PERS), onCall(); }, "call13 call18 "},
        {[] {
             const SchedulerLock lock;
             osMsg_Call<onCall>(TASK_ID_PERS), osMsg_Call<onCall>(TASK_ID_CP), onCall();
         },
         "call18 call7 call13 "},
        {[] { osMsg_Call<[] { osMsg_Call<onCall>(TASK_ID_CP), onCall(); }>(TASK_ID_PERS); },
         "call7 call13 "},
        {[] { osMsg_Call<[] { osMsg_Call<onCall>(TASK_ID_PERS), onCall(); }>(TASK_ID_CP); },
         "call7 call13 "},
        {[] {
             osTimer_Start(osTimer_CreateFunction([] {
                               osMsg_Call<onCall>(TASK_ID_CP);
                               (void)osTimer_HiResStart(0, onCall);
                               onCall();
                           }),
                           10);
             sim_RunFor(20);
         },
         "call22 call21 call7 "},
        {[] { osTask_ReleaseAll(onCall); }, "call20 "},
    };
    for (const auto& row : cases) {
        row.start();
        EXPECT_EQ(std::exchange(trace, {}), row.expected) << &row - cases;
    }
    EXPECT_EQ(osTask_CheckCurrent(TASK_ID_FOREIGN), TASK_ID_FOREIGN);
    EXPECT_TRUE(sim_StopOf([] { osTask_AssertCurrent(TASK_ID_CP); }).stopped);
}

TEST(OsTask, WorkIsPutOffUntilTheOtherMailboxesAreEmpty) {
    sim_StartTask(TASK_ID_CP, nullptr);
    sim_StartTask(TASK_ID_FS_CLIENT, nullptr);  // less urgent than BUSY_BEE
    sim_StartTask(TASK_ID_BUSY_BEE, nullptr);
    osMsg_Call<[] {
        EXPECT_EQ(osTask_RunWhenIdle(noteArgument, 1), 1u);  // nothing else is pending
        osTask_PostWhenIdle(noteArgument, 0);
        note("still");
    }>(TASK_ID_CP);
    EXPECT_EQ(std::exchange(trace, {}), "one7 still7 none7 ");

    osMsg_Call<[] {
        osMsg_Call<onCall>(TASK_ID_FS_CLIENT);
        EXPECT_EQ(osTask_RunWhenIdle(noteArgument, 1), 0u);
        note("still");
    }>(TASK_ID_CP);
    EXPECT_EQ(std::exchange(trace, {}), "still7 call3 one7 ");

    // At the latest after a tick, when somebody takes long.
    osMsg_Call<[] {
        osMsg_Call<[] { cyg_thread_delay(5), note("slow"); }>(TASK_ID_FS_CLIENT);
        osTask_RunWhenIdle(noteArgument, 1);
    }>(TASK_ID_CP);
    sim_RunFor(100);
    EXPECT_EQ(trace, "one7 slow3 ");
}

TEST(OsTask, EndsAfterWhatWasQueuedBeforeTheStopRequest) {
    sim_StartTask(TASK_ID_CP, nullptr);
    {
        const SchedulerLock lock;
        osMsg_Call<onCall>(TASK_ID_CP);
        osMsg_SendEvent(TASK_ID_CP, OS_MSG_STOP_REQUEST);
        osMsg_Call<onCall>(TASK_ID_CP);
    }
    osTask_WaitStarted();
    EXPECT_EQ(trace, "call7 call7 ");
    EXPECT_TRUE(sim_StopOf([] { osMsg_Call<onCall>(TASK_ID_CP); }).stopped);
}

TEST(OsTask, OnlyCallsReachTheTasksWithoutMessages) {
    sim_StartTask(TASK_ID_BUSY_BEE);
    const SimStop stop = sim_StopOf([] { osMsg_SendEvent(TASK_ID_BUSY_BEE, 0x1234); });
    EXPECT_TRUE(stop.stopped);
    EXPECT_EQ(stop.a, 0x1234u);
}

TEST(OsTask, WhoeverIsEndedLeavesNoLockBehind) {
    static KernelMutex mutex;
    static KernelThread holder;
    cyg_mutex_init(&mutex);
    auto useForEver = [](uintptr_t) {
        for (;;) {
            cyg_mutex_lock(&mutex);
            cyg_thread_delay(3);
            cyg_mutex_unlock(&mutex);
            cyg_thread_delay(1);
        }
    };
    cyg_thread_create(20, useForEver, 0, "holder", nullptr, 0, &holder);
    cyg_thread_resume(&holder);
    EXPECT_EQ(osTask_MutexOwner(&mutex), &holder);
    osTask_KillOthers();
    EXPECT_TRUE(holder.exited);
    EXPECT_EQ(osTask_MutexOwner(&mutex), nullptr);
}
