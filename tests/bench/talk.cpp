// How soon a transmission begins and is heard, and what two radios that talk cost.
#include <sys/mman.h>

#include <cmath>

#include "personality/pages.h"
#include "platform/osClock.h"
#include "sim/air/audioPage.h"
#include "sim/air/inStep.h"
#include "sim/board/buttons.h"
#include "sim/board/rfBlock.h"
#include "sim/powerCut.h"
#include "sim/sim.h"
#include "storage/config/paramFields.h"
#include "tests/bench/bench.h"

namespace {

constexpr uint32_t PRESSED_MS = 3000;

void makeRadio() { sim_StartDatabases(pages_Default()); }
void makeRadioWithTone() {
    Personality radio = pages_Default();
    radio.set(channel_receiveToneKind, 1, 0, 1);
    radio.set(channel_transmitToneKind, 1, 0, 1);
    radio.set(channel_receiveTone, 1, 0, 1);
    radio.set(channel_transmitTone, 1, 0, 1);
    sim_StartDatabases(radio);
}

void runUntil(uint32_t ms) { sim_RunFor(ms - static_cast<uint32_t>(osClock_Milliseconds())); }

double pressToCarrier() {
    static uint64_t pressedUs, keyedUs;
    if (sim_Boot(~0u, makeRadio) != SIM_FINISHED) return NAN;
    sim_StartRadio();
    runUntil(PRESSED_MS);
    rfBlock_SetListener([] {
        if (keyedUs == 0 && rfBlock_OnAir().keyed) keyedUs = osClock_Microseconds();
    });
    pressedUs = osClock_Microseconds();
    buttons_Talk(true);
    sim_RunFor(1000);
    return keyedUs != 0 ? static_cast<double>(keyedUs - pressedUs) / 1000 : NAN;
}

bool talk() {
    sim_StartRadio();
    runUntil(PRESSED_MS);
    buttons_Talk(true);
    sim_RunFor(1000);
    return true;
}

double pressToSpeaker(void (*make)()) {
    auto* opensMs = static_cast<double*>(
        mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    if (opensMs == MAP_FAILED || sim_Boot(~0u, make) != SIM_FINISHED) return NAN;
    const auto listen = [opensMs] {
        sim_StartRadio();
        runUntil(PRESSED_MS);
        const uint64_t pressedUs = osClock_Microseconds();
        for (int i = 0; i < 100 && audioPage_Text() == "speaker closed\n"; i++) sim_RunFor(1);
        *opensMs = static_cast<double>(osClock_Microseconds() - pressedUs) / 1000;
        return true;
    };
    return inStep_Run({talk, listen}).passed ? *opensMs : NAN;
}
double withoutTone() { return pressToSpeaker(makeRadio); }
double withTone() { return pressToSpeaker(makeRadioWithTone); }

double talkingHour() {
    constexpr uint32_t TIMES = 600, SPEECH_MS = 2000, PAUSE_MS = 4000;
    if (sim_Boot(~0u, makeRadio) != SIM_FINISHED) return NAN;
    const auto radio = [](uint32_t turn) {
        return [turn] {
            sim_StartRadio();
            for (uint32_t i = 0; i < TIMES; i++) {
                buttons_Talk(i % 2 == turn);
                sim_RunFor(SPEECH_MS);
                buttons_Talk(false);
                sim_RunFor(PAUSE_MS);
            }
            return true;
        };
    };
    bool passed = true;
    const double ns = bench_NsEach(1, [&] { passed = inStep_Run({radio(0), radio(1)}).passed; });
    return passed ? ns / 1e9 : NAN;
}

constexpr Figure figures[] = {
    {"talk key to carrier, radio's time", "ms", AT_MOST, 10, pressToCarrier},
    {"talk key to the other speaker, radio's time", "ms", AT_MOST, 100, withoutTone},
    {"the same with a tone, radio's time", "ms", AT_MOST, 240, withTone},
    {"an hour of two radios that talk 600 times", "s", AT_MOST, 30, talkingHour},
};

}  // namespace

constinit const std::span<const Figure> talkFigures = figures;
