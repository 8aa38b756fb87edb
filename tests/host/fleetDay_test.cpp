// A day in a fleet. docs/guide/working.md says how to run longer ones.
#include "sim/testing/fleetDay.h"

#include <gtest/gtest.h>

#include "sim/testing/soak.h"

namespace {

uint32_t askedFor(const char* name, uint32_t usually) {
    const char* value = getenv(name);
    return value ? static_cast<uint32_t>(atoi(value)) : usually;
}

}  // namespace

TEST(FleetDay, EveryRadioWorksAfterwards) {
    const uint32_t first = askedFor("SEED", 1), seeds = sim_Times(1);
    for (uint32_t seed = first; seed < first + seeds; seed++) {
        const FleetDay day{seed, askedFor("MINUTES", 5), askedFor("DIARY", 0) != 0};
        EXPECT_TRUE(fleetDay_Run(day)) << "SEED=" << seed << " MINUTES=" << day.minutes;
    }
}
