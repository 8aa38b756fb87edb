// How soon a call for help is on the air.
#include <cmath>

#include "personality/pages.h"
#include "platform/osClock.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/simController.h"
#include "tests/bench/bench.h"

namespace {

double requestToCarrierMs() {
    static uint64_t keyedUs;
    sim_MakeRadio(pages_Default());
    sim_StartRadio();
    sim_RunFor(2000);
    SimController port;
    port.ask("g010005", 500);
    rfBlock_SetListener([] {
        if (keyedUs == 0 && rfBlock_OnAir().keyed) keyedUs = osClock_Microseconds();
    });
    const uint64_t askedUs = osClock_Microseconds();
    port.ask("f20", 1000);
    return keyedUs == 0 ? NAN : static_cast<double>(keyedUs - askedUs) / 1000;
}

constexpr Figure figures[] = {
    {"emergency: command to carrier, radio's time", "ms", AT_MOST, 100, requestToCarrierMs},
};

}  // namespace

constinit const std::span<const Figure> emergencyFigures = figures;
