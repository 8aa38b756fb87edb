// What the link to the DSP costs.
#include <cmath>

#include "hal/dsp/dspCommands.h"
#include "sim/dsp/dspChip.h"
#include "sim/testing/runningDsp.h"
#include "tests/bench/bench.h"

namespace {

double commandAndAnswer() {
    RunningDsp dsp;
    dspChip_Watch(nullptr);
    bool right = true;
    const double us = bench_NsEach(200'000, [&right] { right &= dsp_Cmd0() == 1; }) / 1000;
    return right ? us : NAN;
}

constexpr Figure figures[] = {
    {"command to the DSP, and its answer", "us", AT_MOST, 3, commandAndAnswer, nullptr, nullptr},
};

}  // namespace

constinit const std::span<const Figure> dspFigures = figures;
