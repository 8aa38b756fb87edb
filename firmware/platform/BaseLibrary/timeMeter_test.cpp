#include "platform/BaseLibrary/timeMeter.h"

#include <gtest/gtest.h>

#include "platform/kernel.h"

TEST(TimeMeter, CountsEachCheckpointOnceARound) {
    const struct {
        uint32_t ticksBefore;
        uint16_t checkpoint;
        bool enabled;
    } steps[] = {
        {5, 3, true},   // no round has started yet
        {0, 0, true},   //
        {2, 3, true},   // 20 ms
        {2, 3, true},   // the same round
        {6, 0, true},   // a round of 100 ms
        {4, 3, true},   // 40 ms
        {1, 1, false},  //
        {15, 0, true},  // none was running
    };
    TimeMeter* meter = nullptr;
    timeMeter_Create(&meter, 4);
    timeMeter_ResetEnable(meter);
    for (const auto& step : steps) {
        cyg_thread_delay(step.ticksBefore);
        if (!step.enabled) timeMeter_Disable(meter);
        timeMeter_Checkpoint(meter, step.checkpoint);
        if (!step.enabled) {
            timeMeter_Enable(meter);
            timeMeter_Checkpoint(meter, 4);  // it has none
        }
    }
    const TimeMeterEntry* entries = timeMeter_Entries(meter);
    EXPECT_EQ(entries[0].samples, 1u);
    EXPECT_EQ(entries[0].average, 100u);
    EXPECT_EQ(entries[1].samples, 0u);
    EXPECT_EQ(entries[1].minimum, UINT32_MAX);
    EXPECT_EQ(entries[3].samples, 2u);
    EXPECT_EQ(entries[3].average, 30u);
    EXPECT_EQ(entries[3].minimum, 20u);
    EXPECT_EQ(entries[3].maximum, 40u);
    EXPECT_EQ(timeMeter_Entry(meter, 4), nullptr);
    timeMeter_Destroy(&meter);
    EXPECT_EQ(timeMeter_Count(meter), 0);
}
