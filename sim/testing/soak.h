// Tests that play with chance run longer on request: SOAK=100 ./radio test Spoiled
// Where one has failed, SEED=17 plays that seed alone.
#pragma once
#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <string>

#include "sim/board/switchOnDate.h"

// A number from the environment.
inline uint32_t sim_Asked(const char* name, uint32_t usually) {
    const char* value = getenv(name);
    return value ? static_cast<uint32_t>(atoi(value)) : usually;
}

inline uint32_t sim_Times(uint32_t usually) { return usually * sim_Asked("SOAK", 1); }

// Plays so many seeds, until one fails: a fleet that is forked later would know of that failure.
template <class Play>
void sim_PlaySeeds(uint32_t usually, const Play& play) {
    const uint32_t first = sim_Asked("SEED", 1);
    const uint32_t count = sim_Times(getenv("SEED") ? 1 : usually);
    for (uint32_t seed = first; seed < first + count && !testing::Test::HasFailure(); seed++) {
        SCOPED_TRACE("SEED=" + std::to_string(seed));
        switchOnDate_Fix(TEST_DATE + seed);
        play(seed);
    }
}
