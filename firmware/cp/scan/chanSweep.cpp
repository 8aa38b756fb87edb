#include "cp/scan/chanSweep.h"

#include <algorithm>
#include <utility>

#include "cp/channel/channelBusy.h"
#include "cp/channel/contextSwitch.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osHeap.h"
#include "rf/receiver/noiseSquelch.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/squelchResult.h"

namespace {

constexpr uint32_t LONGEST_MEASURING_MS = 100;
constexpr uint32_t LONGEST_TUNING_MS = 5000;
constexpr uint32_t RETRY_MS = 100;

enum State : uint8_t {
    IDLE,
    TUNING,
    MEASURING,
    STOPPED,
    WAITING,  // for its next pass, or until the radio may be tuned
};

constinit struct {
    State state;
    uint32_t run;  // what is still on its way from an earlier one doesn't count
    SweepParams params;
    SweepCallbacks callbacks;
    void (*finished)();
    TimeoutHolder timer;

    ScanChannelDescriptor* channels;
    ScanMeasurement* measurements;
    uint16_t count;
    uint16_t current;
    uint16_t next;  // where the search for the next channel begins

    ContextRecord probes[2];  // the one that is left and the one that is entered
    bool secondProbe;
    bool hasDetectors;
} self{};

const ScanChannelDescriptor& channel() { return self.channels[self.current]; }
ScanMeasurement& measurement() { return self.measurements[self.current]; }
std::span<ScanMeasurement> measurements() { return {self.measurements, self.count}; }
uint16_t behindCurrent() { return (self.current + 1) % self.count; }

void stepOn();
void onLevel(int16_t level, uint32_t frequency);
void onSquelch(bool open);
void postLevel(int16_t level, uint32_t frequency, RxDetector, RxDetectorState) {
    osMsg_Call<onLevel>(TASK_ID_CP, level, frequency);
}

// --- The end

void tellFound(uint32_t run, uint16_t index, int16_t level) {
    if (run == self.run && self.callbacks.found) self.callbacks.found(index, level);
}
void postFound() { osMsg_Call<tellFound>(TASK_ID_CP, self.run, self.current, measurement().level); }

void tellEnd(uint32_t run, void (*callback)()) {
    if (run == self.run && callback) callback();
}

void chanSweep_Finish(void (*callback)()) {
    self.state = IDLE;
    baseLib_TimeoutCancel(&self.timer);
    rx_RemoveLevelListener(postLevel);
    rx_RemoveSquelchListener(onSquelch);
    osHeap_Free(std::exchange(self.channels, nullptr));
    self.measurements = nullptr;
    self.finished = nullptr;
    osMsg_Call<tellEnd>(TASK_ID_CP, self.run, callback);
}

// --- Measuring

bool isEnough(int16_t level) {
    const int16_t enough = self.params.relative ? chanStat_Threshold(channel().squelchSetting)
                                                : static_cast<int16_t>(10 * self.params.enoughDbm);
    return self.params.useLevel && enough != SWEEP_NO_LEVEL && level > enough;
}

void record(bool signal) {
    ScanMeasurement& result = measurement();
    result.valid = true;
    result.signal = signal ? SWEEP_YES : SWEEP_NO;
    result.again = self.callbacks.decided && self.callbacks.decided(self.current);
}

bool goesByLevel() { return channel().signalLevel != SWEEP_NO_LEVEL; }
bool needsLevel() { return self.params.useLevel || goesByLevel(); }

// False: something is still missing.
bool decide() {
    const ScanMeasurement& result = measurement();
    if (needsLevel() && result.level == SWEEP_NO_LEVEL) return false;
    const bool needsSquelch = self.params.useSquelch && !goesByLevel();
    if (needsSquelch && result.squelchOpen == SWEEP_UNKNOWN) return false;
    const bool enough = isEnough(result.level);
    const bool signal = enough || (goesByLevel() ? result.level > channel().signalLevel
                                                 : result.squelchOpen == SWEEP_YES);
    record(signal);
    if (enough) {
        postFound();
        chanSweep_Finish(self.callbacks.ended);
    } else if (signal && self.callbacks.found) {
        self.state = STOPPED;
        baseLib_TimeoutDisable(&self.timer);
        postFound();
    } else {
        stepOn();
    }
    return true;
}

void onLevel(int16_t level, uint32_t frequency) {
    if (self.state != MEASURING || frequency != channel().frequency) return;
    measurement().level = level;
    decide();
}

void onSquelch(bool open) {
    if (self.state != MEASURING) return;
    measurement().squelchOpen = open ? SWEEP_YES : SWEEP_NO;
    decide();
}

// --- A probe: a context that only receives

ContextRecord* createProbe() {
    self.secondProbe = !self.secondProbe;
    ContextRecord& probe = self.probes[self.secondProbe];
    probe = {.contextKind = CONTEXT_CONVENTIONAL,
             .channelType = channel().channelType,
             .rxFrequency = channel().frequency,
             .onRaster = channel().onRaster,
             .switchOne = channel().switchOne};
    return &probe;
}

void prepareProbe(ContextRecord*) {
    if (!std::exchange(self.hasDetectors, true)) {
        rx_ApplyDetectorConfig({.useBandLevels = true}, channel().frequency);
        rx_AddLevelListener(postLevel, 0, RX_DETECTOR_CHANNEL, false);
    }
    if (!self.params.useSquelch) return;
    rx_ApplyNoiseSquelch(
        {.frequency = channel().frequency,
         .channelKind = channel().channelType,
         .mode = channel().explicitSquelch ? NOISE_SQUELCH_EXPLICIT : NOISE_SQUELCH_PRESET,
         .setting = channel().squelchSetting});
    rx_AddSquelchListener(onSquelch);
}

void onProbeEntered(ContextRecord*) {
    if (self.state != TUNING) sysErr_FatalStop(5, self.state);
    chanStat_Stop(true);  // it starts with every receiver, but this is nobody's channel
    if (self.finished) return chanSweep_Finish(self.finished);
    rx_RestartLevelMonitor();
    if (self.params.useSquelch) rx_RestartNoiseSquelch();
    self.state = MEASURING;
    baseLib_TimeoutArm(&self.timer, LONGEST_MEASURING_MS);
}

bool releaseProbe(ContextRecord*, void (*)()) {
    chanStat_Stop(true);
    rx_StopLevelMonitor();
    rx_StopNoiseSquelch();
    return true;
}

constexpr ChannelHandlerSet probeHandlers{
    .create = createProbe,
    .prepare = prepareProbe,
    .entered = onProbeEntered,
    .release = releaseProbe,
};

// --- From channel to channel

void wait() {
    self.state = WAITING;
    baseLib_TimeoutArm(&self.timer, RETRY_MS);
}

void tune() {
    measurement() = {.repeated = measurement().repeated};
    self.state = TUNING;
    baseLib_TimeoutArm(&self.timer, LONGEST_TUNING_MS);
    if (ctxSw_RequestSwitch(CONTEXT_ENTER, probeHandlers) != CONTEXT_SWITCHES) return wait();
    self.next = behindCurrent();
}

// False: all have been measured.
bool findUnmeasured() {
    for (uint16_t i = 0; i < self.count; i++) {
        const uint16_t index = (self.next + i) % self.count;
        if (!self.channels[index].enabled || self.measurements[index].valid) continue;
        self.current = self.next = index;
        return true;
    }
    return false;
}

void giveSecondChances() {
    for (ScanMeasurement& result : measurements()) {
        if (result.again && !result.repeated) result = {.repeated = true};
    }
}

void stepOn() {
    if (findUnmeasured()) return tune();
    giveSecondChances();
    if (findUnmeasured()) return tune();
    if (self.params.passes == 1) return chanSweep_Finish(self.callbacks.ended);
    if (self.params.passes != 0) self.params.passes--;
    for (ScanMeasurement& result : measurements())
        result.valid = result.again = result.repeated = false;
    if (findUnmeasured()) return tune();
    wait();
}

void onTimer(TimeoutHolder*) {
    switch (self.state) {
        case TUNING:
            sysErr_FatalStop(8, self.state);
        case MEASURING:
            record(false);
            return stepOn();
        case WAITING:
            return stepOn();
        case IDLE:
        case STOPPED:
            return;
    }
}

uint16_t indexOf(SweepStart start) {
    switch (start) {
        case SWEEP_AT_FIRST:
            return 0;
        case SWEEP_HERE:
            return self.current;
        case SWEEP_AT_NEXT:
            return behindCurrent();
        case SWEEP_AT_START_INDEX:
            if (self.params.startIndex < self.count) return self.params.startIndex;
    }
    sysErr_FatalStop(start, self.params.startIndex);
}

// The receiver has been there long enough to know.
void measureAtOnce() {
    measurement() = {};
    if (needsLevel()) measurement().level = rx_ReadDspLevel();
    if (bool open; self.params.useSquelch && rf_ReadSquelchResult(&open)) {
        measurement().squelchOpen = open ? SWEEP_YES : SWEEP_NO;
    }
    if (!decide()) stepOn();
}

}  // namespace

uint32_t chanSweep_Start(const SweepParams& params, std::span<const ScanChannelDescriptor> channels,
                         ScanMeasurement* results, const SweepCallbacks& callbacks) {
    uint32_t refusals = 0;
    if (chanSweep_IsRunning()) refusals |= SWEEP_RUNS_ALREADY;
    if (channels.empty()) refusals |= SWEEP_WITHOUT_CHANNELS;
    if (ctxSw_IsChanging()) refusals |= SWEEP_WHILE_CHANGING;
    if (ctxKind_IsBusy()) refusals |= SWEEP_WHILE_TRANSMITTING;
    if (refusals != 0) return refusals;

    if (!self.timer.callback) baseLib_TimeoutInit(&self.timer, onTimer);
    self.run++;
    self.params = params;
    self.callbacks = callbacks;
    self.count = static_cast<uint16_t>(channels.size());
    self.channels = static_cast<ScanChannelDescriptor*>(osHeap_Alloc(channels.size_bytes()));
    std::ranges::copy(channels, self.channels);
    self.measurements = results;
    std::ranges::fill(measurements(), ScanMeasurement{});
    self.hasDetectors = false;
    self.current = self.next = indexOf(SWEEP_AT_START_INDEX);
    stepOn();
    return 0;
}

bool chanSweep_Restart(const SweepRestart& restart) {
    if (self.state != STOPPED || ctxSw_IsChanging() || ctxKind_IsBusy()) return false;
    self.run++;
    if (restart.params) self.params = *restart.params;
    if (restart.callbacks) self.callbacks = *restart.callbacks;
    if (restart.forgets) std::ranges::fill(measurements(), ScanMeasurement{});
    self.next = indexOf(restart.start);
    measureAtOnce();
    return true;
}

void chanSweep_FinishWith(void (*finished)()) {
    self.run++;
    if (self.state == TUNING) {
        self.finished = finished;
    } else {
        chanSweep_Finish(finished);
    }
}

bool chanSweep_IsRunning() { return self.state != IDLE; }
bool chanSweep_IsStopped() { return self.state == STOPPED; }
