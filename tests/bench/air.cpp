// How soon the radio hears, and how many radios this machine carries.
#include <sched.h>

#include <cmath>

#include "platform/osClock.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/transmitter/vcoCal.h"
#include "sim/air/inStep.h"
#include "sim/sim.h"
#include "sim/testing/fleetDay.h"
#include "sim/testing/runningRf.h"
#include "tests/bench/bench.h"

namespace {

constinit struct { uint64_t endUs; } self{};

// Of the radio's time, in ms; NAN: it hasn't ended within 2 s.
double timeOf(void (*begin)()) {
    const uint64_t startUs = osClock_Microseconds();
    begin();
    for (int i = 0; i < 200 && self.endUs == 0; i++) sim_RunFor(10);
    return self.endUs != 0 ? static_cast<double>(self.endUs - startUs) / 1000 : NAN;
}

double channelChange() {
    RunningRf rf;
    static RxProfile* profile;
    constexpr RxProfileParams before{.frequency = 440'100'000, .filter = RX_FILTER_KEEP};
    profile = rx_AllocProfile(before);
    rx_UpdateProfile(profile, nullptr, before);
    rx_RequestRxOn(profile, nullptr);
    sim_RunFor(100);
    rx_AddLevelListener(
        [](int16_t, uint32_t, RxDetector, RxDetectorState) { self.endUs = osClock_Microseconds(); },
        455'000'000, RX_DETECTOR_CHANNEL, true);
    return timeOf([] {
        rx_UpdateProfile(profile, nullptr, {.frequency = 455'000'000, .filter = RX_FILTER_KEEP});
        rx_RequestRxOn(profile, nullptr);
    });
}

double calibration() {
    RunningRf rf;
    sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody& body) {
        if (osMsg_EventValue(body) != 0) self.endUs = osClock_Microseconds();
        return true;
    });
    return timeOf(vcoCal_StartFromCp);
}

double fiftyRadios() {
    constexpr uint32_t SECONDS = 20;
    const std::function<bool()> idle = [] {
        sim_StartRadio();
        sim_RunFor(SECONDS * 1000);
        return true;
    };
    sim_MakeRadio();
    bool passed = true;
    const double ns = bench_NsEach(1, [&idle, &passed] {
        passed = inStep_Run(std::vector<std::function<bool()>>(50, idle)).passed;
    });
    return passed ? ns / 1e9 / SECONDS : NAN;
}

// The radios take turns. From one processor to another, each turn would take longer.
void stayOnThisProcessor() {
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    sched_setaffinity(0, sizeof one, &one);
}

double hourOfFleet() {
    stayOnThisProcessor();
    bool passed = false;
    const double ns =
        bench_NsEach(1, [&passed] { passed = fleetDay_Run({.seed = 2, .minutes = 60}); });
    return passed ? ns / 1e9 : NAN;
}

constexpr Figure figures[] = {
    {"channel change to the first level, radio's time", "ms", AT_MOST, 35, channelChange},
    {"calibration at the start, radio's time", "ms", AT_MOST, 500, calibration},
    {"a second of 50 idle radios on one air", "s", AT_MOST, 1, fiftyRadios},
    {"an hour of the fleet", "s", AT_MOST, 60, hourOfFleet},
};

}  // namespace

constinit const std::span<const Figure> airFigures = figures;
