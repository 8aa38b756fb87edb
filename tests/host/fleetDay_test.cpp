// A day in a fleet. docs/guide/working.md says how to run longer ones.
#include "sim/testing/fleetDay.h"

#include <gtest/gtest.h>

#include "sim/testing/soak.h"

TEST(FleetDay, EveryRadioWorksAfterwards) {
    const uint32_t first = sim_Asked("SEED", 1), seeds = sim_Times(1);
    for (uint32_t seed = first; seed < first + seeds; seed++) {
        const FleetDay day{seed, sim_Asked("MINUTES", 6), sim_Asked("DIARY", 0) != 0};
        EXPECT_TRUE(fleetDay_Run(day)) << "SEED=" << seed << " MINUTES=" << day.minutes;
    }
}
