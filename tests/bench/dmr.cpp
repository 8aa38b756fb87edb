// How soon DMR speech is on the air and heard, and what a received burst costs.
#include <sys/mman.h>

#include <cmath>

#include "platform/osClock.h"
#include "settings/powerUp.h"
#include "sim/air/audioPage.h"
#include "sim/board/buttons.h"
#include "sim/dsp/burstModem.h"
#include "sim/sim.h"
#include "sim/testing/fleet.h"
#include "tests/bench/bench.h"

namespace {

constexpr uint32_t PRESSED_MS = 3000;

void onDirectChannel(Personality& pages) {
    constexpr uint16_t DIRECT = 6;
    pages.set(powerUp_channel, 0, 0, DIRECT);
}

// What the listener measures, while the other radio talks or not.
double byListener(bool talks, const std::function<double()>& measure) {
    auto* result = static_cast<double*>(
        mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    if (result == MAP_FAILED) return NAN;
    const auto start = [] {
        sim_StartRadio();
        sim_RunUntil(PRESSED_MS);
    };
    std::vector<FleetRadio> radios;
    const auto listen = [&] {
        start();
        *result = measure();
    };
    const auto talk = [&] {
        start();
        buttons_Talk(true);
        sim_RunFor(1000);
    };
    radios.push_back({listen, onDirectChannel});
    if (talks) radios.push_back({talk, onDirectChannel});
    return fleet_Run(radios, [] { return true; }).passed ? *result : NAN;
}

double msUntil(bool (*isSo)()) {
    return byListener(true, [isSo]() -> double {
        for (int i = 0; i < 500 && !isSo(); i++) sim_RunFor(1);
        return isSo() ? static_cast<double>(osClock_Milliseconds() - PRESSED_MS) : NAN;
    });
}

double pressToHeader() {
    return msUntil([] { return ear_Connected().listen().level > LEVEL_NOISE; });
}
double pressToSpeaker() {
    return msUntil([] { return audioPage_Text() != "speaker closed\n"; });
}

// Voice headers, which take the longest way. The stand-ins' time is part of it.
double receivedBurst() {
    return byListener(false, [] {
        static constexpr AirBurst header{
            .type = BURST_VOICE_HEADER,
            .sync = SYNC_DATA,
            .colourCode = 1,
            .content = {0, 0, 0, 0, 0, 0x65, 0, 0x07, 0xD2, 0x88, 0xCA, 0x80}};
        const double ns = bench_NsEach(5000, [] {
            burstModem_Hear(header);
            sim_RunFor(1);
        });
        return audioPage_Text() != "speaker closed\n" ? ns / 1e6 : NAN;
    });
}

constexpr Figure figures[] = {
    {"DMR: talk key to the first header, radio's time", "ms", AT_MOST, 100, pressToHeader},
    {"DMR: talk key to the other speaker, radio's time", "ms", AT_MOST, 250, pressToSpeaker},
    {"DMR: a received burst", "ms", AT_MOST, 0.3, receivedBurst},
};

}  // namespace

constinit const std::span<const Figure> dmrFigures = figures;
