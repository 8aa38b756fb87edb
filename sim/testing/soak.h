// Tests that play with chance run longer on request: SOAK=100 ./radio test Spoiled
#pragma once
#include <cstdint>
#include <cstdlib>

inline uint32_t sim_Times(uint32_t usually) {
    const char* factor = getenv("SOAK");
    return factor ? usually * static_cast<uint32_t>(atoi(factor)) : usually;
}
