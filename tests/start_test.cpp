#include <gtest/gtest.h>

#include <iterator>
#include <random>

#include "platform/crashDump.h"
#include "sim/board/panel.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"

namespace {

constexpr const char* actions[] = {
    "press 1",       "release 1",     "press 30", "release 30", "talk on",
    "talk off",      "selector 3",    "switch 2", "switch 1",   "knob 20",
    "knob 70",       "accessory in",  "temp 60",  "temp 20",    "accessory out",
    "tilt 0 0 256",  "tilt -256 0 0", "line 5 0", "line 5 1",   "carrier 440.1 -80 tone 88.5",
    "carrier 441 0", "carrier off",
};

}  // namespace

// Interrupts at random moments find the races that a real processor has.
class Start : public testing::TestWithParam<unsigned> {
  protected:
    void SetUp() override {
        sim_MakeRadio();
        simClock_Seed(GetParam());
        sim_StartRadio();
    }
    void TearDown() override { EXPECT_EQ(sysErr_FatalCounter(), 0); }
};
TEST_P(Start, IsFollowedByAnHourWithoutAStop) { sim_RunFor(3'600'000); }
TEST_P(Start, IsFollowedByAnHourOfUseWithoutAStop) {
    std::mt19937 random(GetParam());
    for (int i = 0; i < 3600; i++) {
        const char* action = actions[random() % std::size(actions)];
        ASSERT_FALSE(panel_Do(action).refused) << action;
        sim_RunFor(random() % 2000);
    }
}
INSTANTIATE_TEST_SUITE_P(Seeds, Start, testing::Range(1u, 5u));
