#include "rf/receiver/oscMeasure.h"

#include <cstdlib>
#include <utility>

#include "hal/dsp/dspCommands.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/osHiRes.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/receiver/rxCurves.h"
#include "rf/receiver/rxProfile.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/bands.h"
#include "rf/synth/baseband.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t SAMPLES = 500;
constexpr uint32_t SAMPLE_PERIOD_US = 2000;
constexpr uint32_t SETTLE_MS = 20;
constexpr uint32_t TOO_STRONG_MV = 2000;  // level of the gain: the receiver is overdriven
constexpr uint32_t DEFAULT_TOLERANCE = 1000;
constexpr uint32_t WIDE_CHANNEL = 2;

// Mode A finds out how far the crystal is off, mode B whether corrections for it are right.
enum State : uint8_t { IDLE, TUNE_A, SAMPLE_A, REPORT_A, TUNE_B, SAMPLE_B, CHECK_B, FAILED };
enum Event : uint8_t {
    START_A,
    START_B,
    RECEIVER_READY,
    RECEIVER_LOST,
    SAMPLED,
    TOO_STRONG,
    OUT_OF_TOLERANCE,
    DONE,
};

struct Request {
    OscReportCallback report;
    OscResultCallback result;
    uint32_t frequency;  // mode B: that of the latest mode A
    int32_t rxCorrection;
    int32_t txCorrection;
};

constinit struct {
    Machine machine;
    Request asked;
    Request now;
    OscSumCallback onSum;
    RxProfile* profile;
    SoftTimer* settling;
    bool samples;
    bool sampleIsDue;
    int32_t sum;
    uint16_t count;
} self{};

void step(Event event);

// --- Tuning

void onReceiverReady() {
    osTimer_Delete(&self.settling);
    step(RECEIVER_READY);
}

void onTuned(RxCompletion completion) {
    if (completion.kind == RX_REJECTED) sysErr_Record(516);
    if (completion.kind == RX_UPDATED) sysErr_Record(518);
    if (completion.result != RX_RESULT_DONE) {
        sysErr_Record(519, completion.kind, completion.result);
    }
    if (self.settling == nullptr) {
        self.settling = osTimer_CreateFunction([] { osMsg_Call<onReceiverReady>(TASK_ID_CP); });
    }
    osTimer_Start(self.settling, SETTLE_MS);
}

void tune() {
    rfMon_Hold();
    const Request& now = self.now;
    rf_SetOscillatorCorrection(false, now.rxCorrection, now.frequency);
    rf_SetOscillatorCorrection(true, now.txCorrection, now.frequency);
    if (self.profile == nullptr) {
        self.profile = rx_AllocProfile({.channelType = WIDE_CHANNEL, .filter = RX_FILTER_KEEP});
        if (self.profile == nullptr) sysErr_Record(694);
    }
    rx_UpdateProfile(
        self.profile, nullptr,
        {.frequency = now.frequency, .channelType = WIDE_CHANNEL, .filter = RX_FILTER_KEEP});
    rx_RequestRxOn(self.profile, [](const RxCompletion& completion) {
        osMsg_Call<onTuned>(TASK_ID_CP, completion);
    });
}

// --- Sampling

void takeSample();

void armSampling() {
    if (self.sampleIsDue) return;
    self.sampleIsDue = true;
    if (osTimer_HiResStart(SAMPLE_PERIOD_US, [] { osMsg_Call<takeSample>(TASK_ID_CP); }) != 0) {
        sysErr_FatalStop();
    }
}

void endSampling(Event outcome) {
    self.samples = false;
    if (auto* onSum = std::exchange(self.onSum, nullptr)) onSum(outcome == SAMPLED, self.sum);
    step(outcome);
}

void sample() {
    if (rf_GetLevelMillivolts(RF_LEVEL_GAIN) > TOO_STRONG_MV) return endSampling(TOO_STRONG);
    self.sum = 0;
    self.count = 0;
    self.samples = true;
    armSampling();
}

void takeSample() {
    self.sampleIsDue = false;
    if (!self.samples) return;
    if (rf_ReadBasebandField(BB_RX_LOCKED) == 0) return endSampling(RECEIVER_LOST);
    self.sum += static_cast<int16_t>(dsp_Cmd76());
    if (++self.count < SAMPLES) {
        armSampling();
        return;
    }
    endSampling(SAMPLED);
}

void measure() {
    if (self.profile == nullptr) {
        step(RECEIVER_LOST);
    } else {
        sample();
    }
}

// --- What the sum means

struct Fraction {
    int64_t numerator;
    int64_t denominator;
};

// Short enough to be multiplied by another one.
Fraction product(const RfRatio& a, const RfRatio& b) {
    Fraction result{a.numerator * b.numerator, a.denominator * b.denominator};
    baseLib_ScalePairToWidth(&result.numerator, &result.denominator, 31);
    return result;
}

// The received frequency is the crystal's, multiplied by the synthesizer, plus or minus the
// intermediate one, which comes from the sample clock and so from the crystal too.
int32_t crystalError(int32_t doubledSum) {
    const int64_t offsetHz = baseLib_DivRound64(int64_t{doubledSum} * 10'275, 32'767'000);
    const SynthRecord& record = self.profile->record;
    const RfRatio crystalToClock = rf_SampleClockRatio();
    const RfRatio clockToCrystal{crystalToClock.denominator, crystalToClock.numerator};
    const Fraction between = product(clockToCrystal, rf_IfNcoRatio(record));
    const Fraction oscillator = product(rf_SynthRatio(record), rf_ReferenceRatio(record.reference));
    int64_t multiple =
        oscillator.denominator * between.numerator + between.denominator * oscillator.numerator;
    int64_t divisor = oscillator.denominator * between.denominator;
    baseLib_ScalePairToWidth(&multiple, &divisor, 32);
    const int64_t crystal =
        baseLib_DivRound64((self.profile->params.frequency - offsetHz) * divisor, multiple);
    return static_cast<int16_t>(crystal - rf_InputOscillatorFrequency());
}

// --- States

void becomeIdle() {
    self.samples = false;
    rx_ReleaseProfile(self.profile);
    self.profile = nullptr;
    rfMon_Release();
}

void tuneForA() {
    self.now = self.asked;
    self.now.rxCorrection = self.now.txCorrection = 0;
    tune();
}

void reportA() {
    rfMon_Release();
    const uint32_t frequency = self.now.frequency;
    const ReferencePart& reference = self.profile->record.reference;
    self.now.report({
        .referenceWord = reference.word,
        .txCorrection = rf_OscillatorCorrection(true, frequency),
        .rxCorrection = rf_OscillatorCorrection(false, frequency),
        .referenceOffset = reference.offset,
        .frequency = frequency,
        .doubledSum = 2 * self.sum,
        .zero = 0,
        .inputOscillator = rf_InputOscillatorFrequency(),
        .secondReference = rf_TargetReference(),
        .error = crystalError(2 * self.sum),
    });
}

void tuneForB() {
    const uint32_t frequency = self.now.frequency;
    self.now = self.asked;
    self.now.frequency = frequency;
    tune();
}

void checkB() {
    if (!paramDb_IsLoaded(0)) sysErr_FatalStop();
    const int32_t error = 2 * self.sum - rf_RxFrequencyCorrection(*self.profile);
    const uint32_t divisor = rf_ReadBandFieldNotZero(band_toleranceDivisor, 0, DEFAULT_TOLERANCE);
    if (static_cast<uint32_t>(std::abs(error)) > self.now.frequency / divisor) {
        step(OUT_OF_TOLERANCE);
        return;
    }
    self.now.result(true, self.now.txCorrection, self.now.rxCorrection, error);
    step(DONE);
}

void fail() {
    self.samples = false;
    self.now.result(false, self.now.txCorrection, self.now.rxCorrection, 0);
    step(DONE);
}

constexpr uint8_t NO = MACHINE_IGNORE;
constexpr uint8_t ERR = MACHINE_ERROR;
constexpr uint8_t next[][8] = {
    // start A, start B; receiver ready, lost; sampled, too strong, out of tolerance, done
    {TUNE_A, TUNE_B, NO, NO, NO, ERR, ERR, ERR},               // idle
    {FAILED, FAILED, SAMPLE_A, NO, NO, ERR, ERR, ERR},         // tune A
    {FAILED, FAILED, NO, FAILED, REPORT_A, FAILED, ERR, ERR},  // sample A
    {TUNE_A, TUNE_B, NO, NO, NO, ERR, ERR, ERR},               // report A
    {FAILED, FAILED, SAMPLE_B, NO, NO, ERR, ERR, ERR},         // tune B
    {FAILED, FAILED, NO, FAILED, CHECK_B, FAILED, ERR, ERR},   // sample B
    {ERR, ERR, ERR, ERR, ERR, ERR, FAILED, IDLE},              // check B
    {ERR, ERR, ERR, ERR, ERR, ERR, ERR, IDLE},                 // failed
};
constexpr MachineAction entered[] = {
    becomeIdle, tuneForA, measure, reportA, tuneForB, measure, checkB, fail,
};
constexpr MachineTable table = machine_Table(next, entered, 319);

void step(Event event) {
    if (self.machine.table == nullptr) machine_Start(self.machine, table, IDLE);
    machine_Step(self.machine, event);
}

void startA(OscReportCallback report, OscResultCallback result, uint32_t frequency) {
    self.asked = {.report = report, .result = result, .frequency = frequency};
    step(START_A);
}

void startB(OscReportCallback report, OscResultCallback result, int32_t rxCorrection,
            int32_t txCorrection) {
    self.asked = {.report = report,
                  .result = result,
                  .rxCorrection = rxCorrection,
                  .txCorrection = txCorrection};
    step(START_B);
}

void sampleFor(OscSumCallback callback) {
    self.onSum = callback;
    sample();
}

}  // namespace

void feMeas_RequestA(OscReportCallback report, OscResultCallback result, uint32_t frequency) {
    osMsg_Call<startA>(TASK_ID_CP, report, result, frequency);
}
void feMeas_RequestB(OscReportCallback report, OscResultCallback result, int32_t rxCorrection,
                     int32_t txCorrection) {
    osMsg_Call<startB>(TASK_ID_CP, report, result, rxCorrection, txCorrection);
}
void feMeas_RequestSumCallback(OscSumCallback callback) {
    osMsg_Call<sampleFor>(TASK_ID_CP, callback);
}
void feMeas_ResetModConstant(void (*callback)(uint32_t code, uint32_t constant)) {
    rf_SetModulationConstant(MODULATION_CONSTANT);
    callback(0, MODULATION_CONSTANT);
}
