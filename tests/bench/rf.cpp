// What tuning and keying cost. Times of the RF section are the radio's own.
#include <cmath>

#include "platform/osClock.h"
#include "rf/synth/bands.h"
#include "rf/transmitter/txKeying.h"
#include "sim/board/rfBlock.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"
#include "tests/bench/bench.h"

namespace {

double setting() {
    RunningRf rf;
    SynthRecord record;
    ParamImage image;
    uint32_t hz = 400'000'000;
    return bench_NsEach(1'000'000,
                        [&] {
                            rf_BuildTxSynthRecord(hz, &record);
                            rf_BuildSynthImage(record, &image);
                            hz = hz < 470'000'000 ? hz + 12'500 : 400'000'000;
                        }) /
           1000;
}

uint64_t switchedUs;  // when the antenna last changed sides
bool wasKeyed, wasReceiving;

void watchAntenna() {
    const RfOnAir now = rfBlock_OnAir();
    if (now.keyed == wasKeyed && now.receives == wasReceiving) return;
    wasKeyed = now.keyed;
    wasReceiving = now.receives;
    switchedUs = osClock_Microseconds();
}

double msOf(void (*request)(TxConfigObject*, TxCallback), TxConfigObject* object) {
    const uint64_t start = osClock_Microseconds();
    request(object, nullptr);
    sim_RunFor(50);
    return static_cast<double>(switchedUs - start) / 1000;
}

double press(bool release) {
    RunningRf rf;
    dspChip_Watch(nullptr);
    rfBlock_SetListener(watchAntenna);
    const TxKey key{440'100'000, 0, 5};
    TxConfigObject* object = rf_AllocTxObject(key);
    rf_PostTxObjectConfigure(object, nullptr, key);
    if (!rf_StartReceiver()) return NAN;
    sim_RunFor(50);
    const double toCarrier = msOf(rf_RequestKey, object);
    if (!wasKeyed) return NAN;
    const double toReceiving = msOf(rf_RequestStop, object);
    if (!wasReceiving) return NAN;
    return release ? toReceiving : toCarrier;
}

double toCarrier() { return press(false); }
double toReceiving() { return press(true); }

constexpr Figure figures[] = {
    {"a frequency's synthesizer setting", "us", AT_MOST, 5, setting, nullptr, nullptr},
    {"key request to carrier, radio time", "ms", AT_MOST, 7, toCarrier, nullptr, nullptr},
    {"release to receiving, radio time", "ms", AT_MOST, 7, toReceiving, nullptr, nullptr},
};

}  // namespace

constinit const std::span<const Figure> rfFigures = figures;
