#include <gtest/gtest.h>

#include "platform/crashDump.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"

// Interrupts at random moments find the races that a real processor has.
class Start : public testing::TestWithParam<unsigned> {};
TEST_P(Start, IsFollowedByAnHourWithoutAStop) {
    sim_MakeRadio();
    simClock_Seed(GetParam());
    sim_StartRadio();
    sim_RunFor(3'600'000);
    EXPECT_EQ(sysErr_FatalCounter(), 0);
}
INSTANTIATE_TEST_SUITE_P(Seeds, Start, testing::Range(1u, 5u));
