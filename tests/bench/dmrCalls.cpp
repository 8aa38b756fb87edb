// How soon a call through a DMR tier III site stands.
#include <sys/mman.h>

#include <cmath>

#include "platform/osClock.h"
#include "sim/testing/dmrCallers.h"
#include "tests/bench/bench.h"

namespace {

// The slowest of six calls, each dialled at another moment of the site's frame.
double slowestGroupCall(TrunkedRadio& radio) {
    double slowest = 0;
    for (uint32_t round = 0; round < 6; round++) {
        simDmr_At(3.01 * round);
        const uint64_t dialledMs = osClock_Milliseconds();
        radio.dial("*1*101");
        while (dmrTch_State() < TCH_JOINED) {
            if (osClock_Milliseconds() > dialledMs + 2000) return NAN;
            radio.listen(5);
        }
        slowest = std::max(slowest, static_cast<double>(osClock_Milliseconds() - dialledMs) / 1000);
        radio.ask("86");
    }
    return slowest;
}

double groupCall() {
    void* shared =
        mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) abort();
    double& seconds = *new (shared) double(NAN);
    const SimSite site("dmr");
    simDmr_Calls(site, {[&](TrunkedRadio& radio) { seconds = slowestGroupCall(radio); }});
    return seconds;
}

constexpr Figure figures[] = {
    {"DMR tier III: dialling to payload channel, radio's time", "s", AT_MOST, 0.5, groupCall},
};

}  // namespace

constinit const std::span<const Figure> dmrCallFigures = figures;
