// What the whole radio costs.
#include <ctime>

#include "sim/board/panel.h"
#include "sim/sim.h"
#include "tests/bench/bench.h"
#include "tests/host/slowTerminal.h"

namespace {

constexpr uint32_t HOUR_MS = 3'600'000;

double startTime() {
    sim_MakeRadio();
    const clock_t begin = clock();
    sim_StartRadio();
    return static_cast<double>(clock() - begin) * 1000 / CLOCKS_PER_SEC;
}

double idleHour() {
    sim_MakeRadio();
    sim_StartRadio();
    return bench_NsEach(1, [] { sim_RunFor(HOUR_MS); }) / 1e9;
}

double standbyHour() {
    panel_Do("ignition off");
    return idleHour();
}

double slowTerminal() { return slowTerminal_Echo(FLOW_CONTROL_XON_XOFF); }

constexpr Figure figures[] = {
    {"start, up to the last task's init hook", "ms", AT_MOST, 30, startTime, nullptr, nullptr},
    {"an idle hour of the whole radio", "s", AT_MOST, 2, idleHour, nullptr, nullptr},
    {"an hour of standby", "s", AT_MOST, 2, standbyHour, nullptr, nullptr},
    {"of 200 KB each way with a slow terminal, arrive", "%", AT_LEAST, 100, slowTerminal},
};

}  // namespace

constinit const std::span<const Figure> radioFigures = figures;
