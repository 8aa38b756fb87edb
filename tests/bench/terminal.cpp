// How soon a data terminal has its answers, from a radio that hunts and traces meanwhile.
#include <sys/mman.h>

#include <cmath>

#include "platform/osClock.h"
#include "sim/sim.h"
#include "sim/testing/dataTerminal.h"
#include "sim/testing/fleet.h"
#include "tests/bench/bench.h"

namespace {

// The longest of twenty, from the terminal's first byte to the radio's last, in whole ticks.
double longestAnswerMs(bool framed) {
    void* shared =
        mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) return NAN;
    double& longest = *static_cast<double*>(shared);
    const auto ask = [&] {
        SimDataTerminal terminal(framed);
        sim_StartRadio();
        terminal.listen(3000);
        for (uint32_t i = 0; i < 20; i++) {
            const uint64_t asked = osClock_Milliseconds();
            terminal.send("B000");
            const bool isAnswered = !terminal.await("b0").empty();
            longest =
                std::max<double>(longest, isAnswered ? osClock_Milliseconds() - asked : INFINITY);
            terminal.listen(1000 + 10 * i);
        }
    };
    const auto change = [=](Personality& pages) { sim_PutIntoSystem(pages, SIM_MPT, framed); };
    return fleet_Run({{ask, change}}, [] { return true; }).passed ? longest : NAN;
}

constexpr Figure figures[] = {
    {"a terminal's line to its answer, radio's time", "ms", AT_MOST, 20,
     [] { return longestAnswerMs(false); }},
    {"a terminal's frame to its answer, radio's time", "ms", AT_MOST, 200,
     [] { return longestAnswerMs(true); }},
};

}  // namespace

constinit const std::span<const Figure> terminalFigures = figures;
