// How soon a transmission begins and is heard, and what two radios that talk cost.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>

#include "pers/core/persEvents.h"
#include "personality/pages.h"
#include "platform/osClock.h"
#include "sim/air/audioPage.h"
#include "sim/air/inStep.h"
#include "sim/board/buttons.h"
#include "sim/board/rfBlock.h"
#include "sim/board/stateFiles.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "storage/config/dbGet.h"
#include "tests/bench/bench.h"

namespace {

constexpr uint32_t CHOSEN_MS = 2000, PRESSED_MS = 3000;
constexpr uint16_t PLAIN = 1, WITH_TONE = 3;  // channels of the default radio
constexpr double CHANNEL_HZ = 440'100'000;    // of the first one

// What a first start writes stays in the flash, which all radios of the measurement begin with.
bool makeRadio() {
    stateFiles_Map(STATE_NOR);
    const pid_t factory = fork();
    if (factory == 0) {
        sim_StartDatabases(pages_Default());
        _exit(EXIT_SUCCESS);
    }
    int status;
    return factory > 0 && waitpid(factory, &status, 0) == factory && status == 0;
}

void runUntil(uint32_t ms) { sim_RunFor(ms - static_cast<uint32_t>(osClock_Milliseconds())); }

double switchOnToChannel() {
    static uint64_t hearsUs;
    if (!makeRadio()) return NAN;
    rfBlock_SetListener([] {
        const RfOnAir now = rfBlock_OnAir();
        const bool isTuned = now.receives && fabs(now.receiveHz - CHANNEL_HZ) < 100;
        if (hearsUs == 0 && isTuned) hearsUs = osClock_Microseconds();
    });
    sim_StartRadio();
    sim_RunFor(5000);
    return hearsUs != 0 ? static_cast<double>(hearsUs) / 1e6 : NAN;
}

double pressToCarrier() {
    static uint64_t pressedUs, keyedUs;
    if (!makeRadio()) return NAN;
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

void start(uint16_t entry) {
    sim_StartRadio();
    runUntil(CHOSEN_MS);
    pers_Post(ChannelRequest{.entry = ChannelEntry{entry}});
    runUntil(PRESSED_MS);
}

bool talk(uint16_t entry) {
    start(entry);
    buttons_Talk(true);
    sim_RunFor(1000);
    return true;
}

double pressToSpeaker(uint16_t entry) {
    static double* opensMs;
    static uint64_t pressedUs;
    opensMs = static_cast<double*>(
        mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    if (opensMs == MAP_FAILED || !makeRadio()) return NAN;
    *opensMs = NAN;
    const auto look = [](SimEvent* event) {
        if (audioPage_Text() == "speaker closed\n") {
            simClock_At(event, simClock_Now() + osClock_UsToRaw(1000));
        } else {
            *opensMs = static_cast<double>(osClock_Microseconds() - pressedUs) / 1000;
        }
    };
    const auto listen = [=] {
        start(entry);
        pressedUs = osClock_Microseconds();
        static SimEvent looking{.run = look};
        simClock_At(&looking, simClock_Now());
        sim_RunFor(1000);
        return true;
    };
    return inStep_Run({[=] { return talk(entry); }, listen}).passed ? *opensMs : NAN;
}
double withoutTone() { return pressToSpeaker(PLAIN); }
double withTone() { return pressToSpeaker(WITH_TONE); }

double tenMinutes() {
    constexpr uint32_t TIMES = 100, SPEECH_MS = 2000, PAUSE_MS = 4000;
    if (!makeRadio()) return NAN;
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
    {"switch-on to the first channel, radio's time", "s", AT_MOST, 1.5, switchOnToChannel},
    {"talk key to carrier, radio's time", "ms", AT_MOST, 10, pressToCarrier},
    {"talk key to the other speaker, radio's time", "ms", AT_MOST, 100, withoutTone},
    {"talk key to it with a tone, radio's time", "ms", AT_MOST, 240, withTone},
    {"ten minutes of two radios, 100 talks", "s", AT_MOST, 5, tenMinutes},
};

}  // namespace

constinit const std::span<const Figure> talkFigures = figures;
