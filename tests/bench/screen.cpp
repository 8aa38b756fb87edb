// How soon the display follows, and that the talk key doesn't wait for it.
#include <algorithm>
#include <cmath>

#include "platform/osClock.h"
#include "sim/board/buttons.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/board/screenText.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "tests/bench/bench.h"

namespace {

constexpr uint32_t SETTLED_MS = 4000;

// The milliseconds until the display has these words.
double until(const char* words) {
    const uint64_t beginUs = osClock_Microseconds();
    for (int tick = 0; tick < 500; tick++) {
        if (screenText_Read().find(words) != std::string::npos) {
            return static_cast<double>(osClock_Microseconds() - beginUs) / 1000;
        }
        sim_RunFor(0);
    }
    return NAN;
}

void start() {
    sim_MakeRadio();
    sim_StartRadio();
}

double switchOnToName() {
    start();
    return std::isnan(until("Simplex")) ? NAN : static_cast<double>(osClock_Microseconds()) / 1e6;
}

// The second key comes just after a frame, and so has to wait for the next.
double keyToPixels() {
    start();
    sim_RunFor(SETTLED_MS);
    panel_Do("key right");
    const double first = until("[Channels]");
    sim_RunFor(70);
    panel_Do("key down");
    return std::max(until("[Zones]"), first);
}

// The slowest of presses at each millisecond of a repaint and the frame's way to the display.
double pressToCarrierInRepaint() {
    static uint64_t pressedUs, keyedUs;
    static SimEvent press{.run = [](SimEvent*) {
        pressedUs = osClock_Microseconds();
        buttons_Talk(true);
    }};
    start();
    sim_RunFor(SETTLED_MS);
    rfBlock_SetListener([] {
        if (keyedUs == 0 && rfBlock_OnAir().keyed) keyedUs = osClock_Microseconds();
    });
    uint64_t slowestUs = 0;
    for (RawTime ms = 1; ms < 40; ms++) {
        keyedUs = 0;
        simClock_At(&press, simClock_Now() + ms * SIM_TICK / 10);
        panel_Do("key right");
        sim_RunFor(500);
        buttons_Talk(false);
        sim_RunFor(2000);
        if (keyedUs == 0) return NAN;
        slowestUs = std::max(slowestUs, keyedUs - pressedUs);
    }
    return static_cast<double>(slowestUs) / 1000;
}

constexpr Figure figures[] = {
    {"switch-on to the channel's name, radio's time", "s", AT_MOST, 2, switchOnToName},
    {"a key to the changed pixels, radio's time", "ms", AT_MOST, 250, keyToPixels},
    {"talk key to carrier in a repaint, radio's time", "ms", AT_MOST, 10, pressToCarrierInRepaint},
};

}  // namespace

constinit const std::span<const Figure> screenFigures = figures;
