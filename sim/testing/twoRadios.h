// For tests of what passes between radios.
#pragma once
#include <gtest/gtest.h>

#include "sim/testing/fleet.h"

// Each radio runs its part of the test in a process of its own, with the test's state so far. A
// failure in one of them fails the test. Gives what was on the air.
inline std::string sim_TwoRadios(const std::function<void()>& first,
                                 const std::function<void()>& second, uint64_t seed = 0) {
    const auto partOf = [](const std::function<void()>& radio) {
        return [&radio] {
            radio();
            return !testing::Test::HasFailure();
        };
    };
    const AirRun run = inStep_Run({partOf(first), partOf(second)}, seed);
    EXPECT_TRUE(run.passed) << run.air;
    return run.air;
}

// The same for radios that differ: units 1, 2 and so on, as new as they leave the factory.
inline std::string sim_Fleet(const std::vector<FleetRadio>& radios, uint64_t seed = 0) {
    const auto passed = [] { return !testing::Test::HasFailure(); };
    const AirRun run = fleet_Run(radios, passed, seed);
    EXPECT_TRUE(run.passed) << run.air;
    return run.air;
}
