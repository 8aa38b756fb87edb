// Power cuts for tests, in each flash operation of a start.
#pragma once
#include "settings/channels.h"  // these three: what tests of interrupted writes change
#include "settings/dmrSystems.h"
#include "settings/zones.h"
#include "sim/board/flashCells.h"
#include "sim/testing/simBoot.h"

struct PowerCuts {
    // Which flash operations are cut; null: every one. For long scenarios.
    bool (*chosen)(const FlashStep& step) = nullptr;
    // Only so many of these, by chance; 0: all.
    uint32_t most = 0;
    uint32_t seed = 0;
    // Cuts the power a second time, in each flash operation of the start after the first cut.
    bool again = false;
};

// On new chips: runs setup, then the scenario with the power cut in each flash operation in turn,
// in every way that a torn operation can end. check runs after each, as the next start.
void sim_CutPowerEverywhere(const std::function<void()>& setup,
                            const std::function<void()>& scenario,
                            const std::function<void()>& check, const PowerCuts& cuts = {});
