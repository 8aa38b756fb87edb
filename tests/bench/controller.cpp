// How soon a controller at the serial port has its answers, its news and another radio's data.
#include <sys/mman.h>

#include <cmath>

#include "platform/osClock.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/fleet.h"
#include "sim/testing/simController.h"
#include "tests/bench/bench.h"

namespace {

constexpr uint32_t READY_MS = 2000;

struct Moments {  // shared by the radios, whose clocks go in step
    RawTime cause;
    RawTime effect;
};
Moments* moments;

// Notes when the radio has written a text.
struct WatchingController : SimController {
    explicit WatchingController(const char* text) : awaited(text), plainTake(take) {
        take = [](UartPeer* peer, const uint8_t* data, size_t size) {
            auto& self = static_cast<WatchingController&>(*peer);
            const size_t taken = self.plainTake(peer, data, size);
            const bool hasCome = self.written.find(self.awaited) != std::string::npos;
            if (hasCome && moments->effect == 0) moments->effect = simClock_Now();
            return taken;
        };
        sim_StartRadio();
        sim_RunUntil(READY_MS);
    }
    std::string awaited;
    size_t (*plainTake)(UartPeer* peer, const uint8_t* data, size_t size);
};

double msBetweenMoments(const std::vector<FleetRadio>& radios) {
    void* shared =
        mmap(nullptr, sizeof(Moments), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) return NAN;
    moments = static_cast<Moments*>(shared);
    if (!fleet_Run(radios, [] { return true; }).passed || moments->effect == 0) return NAN;
    return static_cast<double>(osClock_RawToUs(moments->effect - moments->cause)) / 1000;
}

double queryToAnswer() {
    const auto ask = [] {
        WatchingController port("m");
        port.type("q002F");
        sim_RunFor(100);
        port.type("\r");
        moments->cause = simClock_Now() + UART_BYTE_TIME;
        sim_RunFor(100);
    };
    return msBetweenMoments({{ask}});
}

double carrierToBusy() {
    const auto talk = [] {
        WatchingController port("never");
        SimEvent look{.run = [](SimEvent* event) {
            moments->cause = simClock_Now();
            if (!rfBlock_OnAir().keyed) simClock_At(event, simClock_Now() + osClock_UsToRaw(50));
        }};
        look.run(&look);
        port.ask("f91", 500);
    };
    const auto listen = [] {
        WatchingController port("p0205C9");
        sim_RunFor(500);
    };
    return msBetweenMoments({{talk}, {listen}});
}

// From the command's end, on a channel that both have chosen before.
double commandToOtherPort(const char* channel, const char* command, const char* report) {
    const auto send = [=] {
        WatchingController port("never");
        port.ask(channel, 500);
        port.type(command);
        sim_RunFor(100);
        port.type("\r");
        moments->cause = simClock_Now() + UART_BYTE_TIME;
        sim_RunFor(3000);
    };
    const auto receive = [=] {
        WatchingController port(report);
        port.ask(channel, 3600);
    };
    return msBetweenMoments({{send}, {receive}});
}

double shortMessageToPort() {  // with a lead-in of 100 ms
    return commandToOtherPort("g1", "s0F0500002002Hello3A", "s05Hello34\r");
}
double callToPort() {
    return commandToOtherPort("g010005", "d0C012346-12345CD", "r0C00000FF12345A0\r");
}

double transparentBytesPerSecond() {
    constexpr size_t BYTES = 500;
    const auto send = [] {
        WatchingController port("never");
        port.ask("t+", 500);
        moments->cause = simClock_Now();
        port.type(std::string(BYTES - 1, 'x') + "$");
        sim_RunFor(8000);
    };
    const auto receive = [] {
        WatchingController port("x$");
        port.ask("t+", 8500);
    };
    return BYTES * 1000 / msBetweenMoments({{send}, {receive}});
}

constexpr Figure figures[] = {
    {"serial query to its answer, radio's time", "ms", AT_MOST, 2, queryToAnswer},
    {"a carrier to 'busy' at the port, radio's time", "ms", AT_MOST, 40, carrierToBusy},
    {"a short message to the other port, radio's time", "ms", AT_MOST, 500, shortMessageToPort},
    {"a selective call to the other port, radio's time", "ms", AT_MOST, 1600, callToPort},
    {"transparent data, radio's time", "bytes/s", AT_LEAST, 110, transparentBytesPerSecond},
};

}  // namespace

constinit const std::span<const Figure> controllerFigures = figures;
