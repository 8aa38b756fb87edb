#include "hal/serial/timedCall.h"

#include <gtest/gtest.h>

#include "sim/sim.h"

namespace {

uintptr_t calls;
void count(uintptr_t step) { calls += step; }

}  // namespace

TEST(TimedCall, RunsOnceAtItsLevelOrTime) {
    constexpr uint16_t INITIAL = 600;
    const struct {
        uint16_t before;
        uint16_t threshold;
        uint16_t holdMs;
        uint16_t fed;  // after 100 ms
        uintptr_t atOnce;
        uintptr_t whenFed;
        uintptr_t in1s;
    } cases[] = {
        {3, 10, 500, 12, 0, 1, 1},
        {3, 10, 500, 9, 0, 0, 1},
        {3, 10, 0, 9, 0, 0, 0},
        {15, 10, 500, 20, 1, 1, 1},
        {0, TIMED_CALL_WHEN_INITIAL, 0, 400, 0, 0, 0},
        {0, TIMED_CALL_WHEN_INITIAL, 0, INITIAL, 0, 1, 1},
    };
    TimedCallback call;
    dev_TimedCallbackInit(&call, INITIAL);
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        dev_TimedCallbackArm(&call, count, 300, 1000, 100);  // replaced, with its time
        dev_TimedCallbackUpdate(&call, row.before);
        calls = 0;
        dev_TimedCallbackArm(&call, count, row.holdMs, row.threshold, 1);
        EXPECT_EQ(calls, row.atOnce);
        sim_RunFor(100);
        dev_TimedCallbackUpdate(&call, row.fed);
        EXPECT_EQ(calls, row.whenFed);
        sim_RunFor(1000);
        EXPECT_EQ(calls, row.in1s);
        dev_TimedCallbackCancel(&call);
    }
    EXPECT_TRUE(sim_StopOf([&call] { dev_TimedCallbackArm(&call, count, 0, 0, 1); }).stopped);
    dev_TimedCallbackDelete(&call);
    EXPECT_TRUE(sim_StopOf([&call] { dev_TimedCallbackUpdate(&call, 1); }).stopped);
}
