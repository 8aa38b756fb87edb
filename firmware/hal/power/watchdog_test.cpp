#include "hal/power/watchdog.h"

#include <gtest/gtest.h>

#include "platform/sysErr.h"
#include "sim/sim.h"

namespace {

void block(uint32_t ms) { osTask_SleepMs(ms); }

}  // namespace

TEST(Watchdog, TellsOfTasksThatAreLateAndStopsForOneThatIsStuck) {
    sim_StartErrorLog();
    for (uint8_t task = TASK_ID_IO_HI; task < TASK_COUNT; task++) {
        if (osTask_HasMailbox(static_cast<TaskId>(task))) {
            sim_StartTask(static_cast<TaskId>(task), nullptr);
        }
    }
    sim_StartTask(TASK_ID_WDOG);
    const struct {
        TaskId task;
        uint32_t seconds;
        int mostRecords;  // one for each half second in which nobody was ever as late
    } steps[] = {
        {TASK_ID_CP, 9, 0},  // nobody is asked in the first ten seconds
        {TASK_ID_PERS, 20, 39},
        {TASK_ID_CP, 5, 0},
        {TASK_ID_BLUETOOTH_MAIN, 29, 0},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.seconds);
        const int before = sysErr_LogRecordCount();
        osMsg_Call<block>(step.task, step.seconds * 1000);
        sim_RunFor(step.seconds * 1000 + 1000);
        const int records = sysErr_LogRecordCount() - before;
        EXPECT_LE(records, step.mostRecords);
        EXPECT_GE(records, step.mostRecords - 12);  // eleven others may have their turn first
    }

    const SimStop stop = sim_StopOf([] {
        osMsg_Call<block>(TASK_ID_BLUETOOTH_MAIN, 60'000);
        sim_RunFor(60'000);
    });
    EXPECT_TRUE(stop.stopped);
    EXPECT_EQ(stop.a, TASK_ID_BLUETOOTH_MAIN);
    EXPECT_NE(stop.b, 0u);
}
