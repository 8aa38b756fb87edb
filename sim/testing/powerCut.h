// Power cuts for tests. Each start of the radio is a process of its own that finds flash and kept
// RAM as the last one left them.
#pragma once
#include <cstdint>
#include <functional>

#include "settings/channels.h"  // these two: what tests of interrupted writes change
#include "settings/dmrSystems.h"
#include "sim/board/flashCells.h"

enum SimEnd {
    SIM_FINISHED,
    SIM_POWER_CUT,
    SIM_STOPPED,    // fatal stop
    SIM_RESTARTED,  // by the radio's own will
    SIM_FAILED,     // an expectation, or a crash
};

// Runs the program; the power fails halfway through its last allowed flash operation. ~0u: never.
SimEnd sim_Boot(unsigned operations, const std::function<void()>& program);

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

// A number that a scenario notes, such as how much it was told is safe. The next start reads the
// last one noted before the cut.
void sim_Note(uint32_t number);
uint32_t sim_Noted();
