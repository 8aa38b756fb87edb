#include "cp/scan/freqSampler.h"

#include <utility>

#include "hal/dsp/dspCommands.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/baseband.h"

namespace {

// One answer that is lost must not leave the radio deaf.
constexpr uint32_t LONGEST_WAIT_MS = 200;

enum State : uint8_t { IDLE, STARTING, TUNING, MEASURING, RESTORING, FINISHING, REPORTING, STATES };
enum Event : uint8_t { GO_ON, QUEUED, GRANTED, DENIED, SWITCHED, MEASURED, LATE, EVENTS };

struct Job : SampleRequest {
    Job* next;
};

constinit struct {
    Machine machine;
    Job* job;  // the others wait behind it
    RxProfile* profile;
    TimeoutHolder limit;

    bool awaitsLevel;
    bool awaitsSquelch;
    int16_t level;
    bool squelchOpen;

    bool hasSquelch;
    NoiseSquelchConfig formerSquelch;
} self{};

void step(Event event) { machine_Step(self.machine, event); }

// --- What the receiver reports

bool listens() { return self.machine.state == TUNING || self.machine.state == MEASURING; }

void checkComplete() {
    if (!self.awaitsLevel && !self.awaitsSquelch) step(MEASURED);
}

void onLevel(int16_t level, uint32_t frequency, RxDetectorState threshold) {
    if (!self.job || frequency != self.job->frequency) return;
    if (!listens()) sysErr_Record(616, self.machine.state);
    self.awaitsLevel = false;
    self.level = level;
    if (threshold == RX_DETECTOR_CLOSED) self.awaitsSquelch = false;  // too weak to be anybody
    checkComplete();
}
void cp_SamplerLevelReport(int16_t level, uint32_t frequency, RxDetector, RxDetectorState state) {
    osMsg_Call<onLevel>(TASK_ID_CP, level, frequency, state);
}

void onSquelch(bool open) {
    if (!listens()) return;
    self.squelchOpen = open;
    self.awaitsSquelch = false;
    checkComplete();
}
void cp_SamplerSquelchReport(bool open) { osMsg_Call<onSquelch>(TASK_ID_CP, open); }

void cp_SamplerRxDone(const RxCompletion&) { osMsg_Call<step>(TASK_ID_CP, SWITCHED); }

void onLate(TimeoutHolder*) {
    self.level = SAMPLE_NO_LEVEL;
    self.squelchOpen = false;
    step(LATE);
}

// --- What the states do

void rest() {}

void start() {
    self.awaitsLevel = true;
    self.awaitsSquelch = self.job->withSquelch;
    self.level = SAMPLE_NO_LEVEL;
    self.squelchOpen = false;
    // On a DMR channel the DSP has the receiver, and nobody else can tune it.
    const bool isOurs = rf_GetTxPathMode() == TX_PATH_NORMAL;
    if (self.job->frequency == 0 || !self.profile || !isOurs) return step(DENIED);
    baseLib_TimeoutArm(&self.limit, LONGEST_WAIT_MS);
    if (!self.job->asksDsp) return step(GO_ON);
    dsp_Cmd84();
}

void tune() {
    const Job& job = *self.job;
    rx_UpdateProfile(
        self.profile, nullptr,
        {.frequency = job.frequency, .channelType = job.channelType, .filter = RX_FILTER_KEEP});
    rx_AddLevelListener(cp_SamplerLevelReport, job.frequency, RX_DETECTOR_THRESHOLD, true);
    rx_RequestPriorityRxOn(self.profile, cp_SamplerRxDone);
}

void measure() {
    const Job& job = *self.job;
    self.hasSquelch = job.withSquelch;
    if (self.hasSquelch) {
        rx_StopNoiseSquelch();
        self.formerSquelch = rx_GetNoiseSquelchConfig();
        rx_ApplyNoiseSquelch({.frequency = job.frequency,
                              .channelKind = job.channelType,
                              .mode = job.squelchMode,
                              .setting = job.squelchSetting});
        rx_AddSquelchListener(cp_SamplerSquelchReport);
        rx_RestartNoiseSquelch();
    }
    checkComplete();
}

void restore() {
    baseLib_TimeoutArm(&self.limit, LONGEST_WAIT_MS);
    rx_RemoveLevelListener(cp_SamplerLevelReport);
    rx_RequestPriorityRxOff(self.profile, cp_SamplerRxDone);
}

void finish() {
    dsp_Cmd85();
    if (std::exchange(self.hasSquelch, false)) {
        rx_StopNoiseSquelch();
        rx_RemoveSquelchListener(cp_SamplerSquelchReport);
        const bool hadNone = self.formerSquelch.frequency == 0;  // its channel goes by level
        if (!hadNone) rx_ApplyNoiseSquelch(self.formerSquelch);
        rx_RestartNoiseSquelch();
    }
    step(GO_ON);
}

void report() {
    baseLib_TimeoutCancel(&self.limit);
    Job* job = self.job;
    job->done(job->key, job->squelchSetting, self.squelchOpen, self.level);
    self.job = job->next;
    osHeap_Free(job);
    step(self.job ? QUEUED : GO_ON);
}

constexpr MachineAction entered[] = {rest, start, tune, measure, restore, finish, report};

constexpr uint8_t no = MACHINE_IGNORE;
constexpr uint8_t bad = MACHINE_ERROR;
// clang-format off
constexpr uint8_t next[STATES][EVENTS] = {
    // go on    queued    granted denied     switched   measured   late
    {no,        STARTING, bad,    bad,       bad,       no,        no},         // IDLE
    {TUNING,    no,       TUNING, REPORTING, bad,       no,        FINISHING},  // STARTING
    {no,        no,       bad,    bad,       MEASURING, no,        RESTORING},  // TUNING
    {no,        no,       bad,    bad,       bad,       RESTORING, RESTORING},  // MEASURING
    {no,        no,       bad,    bad,       FINISHING, no,        FINISHING},  // RESTORING
    {REPORTING, no,       bad,    bad,       bad,       no,        no},         // FINISHING
    {IDLE,      STARTING, bad,    bad,       bad,       no,        no},         // REPORTING
};
// clang-format on
constexpr MachineTable table = machine_Table(next, entered, 256);

void prepareOnce() {
    if (self.machine.table) return;
    self.profile = rx_AllocProfile({.filter = RX_FILTER_KEEP});
    if (!self.profile) sysErr_Record(455);
    baseLib_TimeoutInit(&self.limit, onLate);
    machine_Start(self.machine, table);
}

}  // namespace

void cp_QueueSample(const SampleRequest& request) {
    prepareOnce();
    Job** end = &self.job;
    while (*end) end = &(*end)->next;
    *end = osHeap_New<Job>();
    **end = {request, nullptr};
    if (*end == self.job) step(QUEUED);
}

bool cp_SamplerBusy() { return self.machine.state != IDLE; }
void cp_SamplerDspEvent57() { step(GRANTED); }
void cp_SamplerDspEvent58() { step(DENIED); }
