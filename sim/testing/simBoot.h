// Starts of a radio in a test. Each is a process of its own that finds flash and kept RAM as the
// last one left them.
#pragma once
#include <cstdint>
#include <functional>

enum SimEnd {
    SIM_FINISHED,
    SIM_POWER_CUT,
    SIM_STOPPED,    // fatal stop
    SIM_RESTARTED,  // by the radio's own will
    SIM_FAILED,     // an expectation, or a crash
};

// Runs the program; the power fails halfway through its last allowed flash operation. ~0u: never.
SimEnd sim_Boot(unsigned operations, const std::function<void()>& program);

// A number that a program notes, such as how much it was told is safe. The next start reads the
// last one noted before the cut.
void sim_Note(uint32_t number);
uint32_t sim_Noted();
