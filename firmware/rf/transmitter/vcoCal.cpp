#include "rf/transmitter/vcoCal.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "cp/task/cpEvents.h"
#include "hal/board/adc.h"
#include "hal/board/boardId.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"
#include "rf/receiver/noiseSquelch.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/receiver/rxCurves.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/bands.h"
#include "rf/synth/baseband.h"
#include "rf/transmitter/txKeying.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

constexpr size_t POINTS = 9;
constexpr size_t GAINS = 8;
constexpr uint32_t READINGS = 20;
constexpr uint32_t SETTLE_MS = 20;
constexpr uint32_t RETRY_MS = 1000;
constexpr uint8_t STORED_TOLERANCE = 10;     // percent, of this radio's own values
constexpr uint8_t DEFAULT_TOLERANCE = 35;    // of what the personality says of all radios
constexpr uint32_t WITHOUT_MEASUREMENT = 3;  // variant of the hardware

struct GainTable {
    uint32_t midpoints[GAINS];
    uint16_t gains[GAINS];
};

constinit struct {
    // A run, in IO_HI.
    VcoCalCallback callback;
    VcoCalResult* result;
    VcoCalCode code;
    bool passed;
    SoftTimer* settling;
    TxConfigObject* object;
    // In the CP task.
    bool decidesStart;  // from the first run at the radio's start to the last
    SoftTimer* retry;
    RxProfile* testProfile;
} self{};

// --- Which gains the radio knows

bool readFrequencies(uint32_t (&frequencies)[POINTS]) {
    return paramDb_RecordCount(table_band) != 0 &&
           paramDb_FillArray(band_calibrationHz, 0, frequencies);
}

void findMidpoints(const uint32_t (&frequencies)[POINTS], uint32_t (&midpoints)[GAINS]) {
    for (size_t i = 0; i < GAINS; i++) {
        midpoints[i] = baseLib_UDivRound(frequencies[i] + frequencies[i + 1], 2);
    }
}

bool readStored(GainTable* table) {
    Be32 midpoints[GAINS];
    Be16 gains[GAINS];
    const bool stored = persStore_ReadItem(PERS_ITEM_VCO_GAIN, midpoints, sizeof midpoints) &&
                        persStore_ReadItem(PERS_ITEM_VCO_REFERENCE, gains, sizeof gains);
    if (!stored) return false;
    std::copy(std::begin(midpoints), std::end(midpoints), table->midpoints);
    std::copy(std::begin(gains), std::end(gains), table->gains);
    return true;
}

// The radio's own gains; false: those of the personality, because it has none or measured them for
// another band.
bool readGains(const uint32_t (&midpoints)[GAINS], uint16_t (&gains)[GAINS]) {
    GainTable stored;
    if (readStored(&stored) && std::equal(midpoints, midpoints + GAINS, stored.midpoints)) {
        std::copy(std::begin(stored.gains), std::end(stored.gains), gains);
        return true;
    }
    if (!paramDb_FillArray(band_modulationGain, 0, gains)) {
        std::fill(std::begin(gains), std::end(gains), uint16_t{0});  // no measurement will pass
    }
    return false;
}

// --- A run

void end() {
    if (self.settling != nullptr) osTimer_Delete(&self.settling);
    rfMon_Release();
    rf_ClearModulationHold();
    VcoCalResult* result = std::exchange(self.result, nullptr);
    const VcoCalCallback callback = std::exchange(self.callback, nullptr);
    if (callback != nullptr) callback(self.code, self.passed, *result);
    osHeap_Free(result);
}

void recordFailure(const TxCompletion& completion, int invalid, int otherObject, int reason) {
    if (completion.result == TX_RESULT_INVALID) sysErr_Record(invalid);
    if (completion.result == TX_RESULT_OTHER_OBJECT) sysErr_Record(otherObject);
    if (completion.reason != TX_REASON_NONE) {
        sysErr_Record(reason, completion.result, completion.reason);
    }
}

void onTxOff(const TxCompletion& completion) {
    recordFailure(completion, 427, 429, 430);
    end();
}

void fail(VcoCalCode code) {
    self.code = code;
    self.passed = false;
    if (self.object != nullptr) {
        rf_RequestStop(self.object, onTxOff);
    } else {
        end();
    }
}

void onTransmits(const TxCompletion& completion) {
    recordFailure(completion, 386, 388, 389);
    osTimer_Start(self.settling, SETTLE_MS);
}

void transmitAt(uint32_t frequency) {
    if (self.object == nullptr) self.object = rf_AllocTxObject({});
    if (self.object == nullptr) {
        sysErr_Record(95);
        fail(VCO_CAL_NO_RECORD);
        return;
    }
    rf_PostTxObjectConfigure(self.object, nullptr, {.frequency = frequency});
    rf_RequestPrepareMode0(self.object, onTransmits);
}

uint16_t readTuningVoltage() {
    uint32_t sum = 0;
    for (uint32_t i = 0; i < READINGS; i++) {
        sum += adc_ReadChannel(ADC_VCO_TUNE, ADC_INPUT_MV, true);
    }
    return static_cast<uint16_t>(sum / READINGS);
}

// Hz for each mV.
int16_t gainBetween(const VcoCalResult& result, size_t point) {
    const int32_t rise = result.readings[point + 1] - result.readings[point];
    if (rise == 0) return -1;
    const auto step =
        static_cast<int32_t>(result.frequencies[point + 1] - result.frequencies[point]);
    return static_cast<int16_t>(baseLib_DivRound(step, rise));
}

bool isWithin(uint8_t percent, int32_t gain, int32_t reference) {
    const int32_t tolerance = percent * reference;
    return gain * 100 <= reference * 100 + tolerance && gain * 100 >= reference * 100 - tolerance;
}

void evaluate(VcoCalResult* result) {
    self.passed = true;
    for (size_t i = 0; i < GAINS; i++) {
        result->gains[i] = gainBetween(*result, i);
        if (!isWithin(result->tolerance, result->gains[i], result->references[i])) {
            self.passed = false;
        }
    }
}

void measure() {
    if (self.result == nullptr) return;  // the run has ended meanwhile
    if (rf_ReadBasebandField(BB_TX_STATUS_5) == 0) {
        fail(VCO_CAL_NO_LOCK);
        return;
    }
    VcoCalResult* result = self.result;
    result->readings[result->point++] = readTuningVoltage();
    if (result->point < POINTS) {
        transmitAt(result->frequencies[result->point]);
        return;
    }
    evaluate(result);
    rf_RequestStop(self.object, onTxOff);
}

void start(VcoCalCallback callback, uint8_t tolerance) {
    if (self.callback != nullptr) sysErr_Record(256);
    self.callback = callback;
    if (self.result != nullptr) {
        sysErr_Record(260);
    } else {
        self.result = osHeap_New<VcoCalResult>();
    }
    VcoCalResult* result = self.result;
    *result = {};
    self.code = VCO_CAL_DONE;
    rfMon_Hold();
    rf_SetModulationHold();
    if (!readFrequencies(result->frequencies)) {
        fail(VCO_CAL_NO_DATABASE);
        return;
    }
    findMidpoints(result->frequencies, result->midpoints);
    result->referencesAreStored = readGains(result->midpoints, result->references);
    result->tolerance = result->referencesAreStored ? tolerance : DEFAULT_TOLERANCE;
    if (self.settling == nullptr) {
        self.settling = osTimer_CreateFunction([] { osMsg_Call<measure>(TASK_ID_IO_HI); });
    }
    transmitAt(result->frequencies[0]);
}

// --- At the radio's start, in the CP task

void finishStart(bool passed, const VcoCalResult& result) {
    if (passed) vcoCal_Store(result.midpoints, result.gains);
    self.decidesStart = false;
    vcoCal_Report(passed);
}

void onSecondResult(VcoCalCode code, bool passed, VcoCalResult result) {
    finishStart(passed && code == VCO_CAL_DONE, result);
}

void runAgain() {
    osTimer_Delete(&self.retry);
    vcoCal_Run(
        [](VcoCalCode code, bool passed, const VcoCalResult& result) {
            osMsg_Call<onSecondResult>(TASK_ID_CP, code, passed, result);
        },
        STORED_TOLERANCE);
}

void onFirstResult(VcoCalCode code, bool passed, VcoCalResult result) {
    if (passed && code == VCO_CAL_DONE) {
        finishStart(true, result);
        return;
    }
    self.retry = osTimer_CreateFunction([] { osMsg_Call<runAgain>(TASK_ID_CP); });
    osTimer_Start(self.retry, RETRY_MS);
}

void begin() {
    vcoCal_Run(
        [](VcoCalCode code, bool passed, const VcoCalResult& result) {
            osMsg_Call<onFirstResult>(TASK_ID_CP, code, passed, result);
        },
        STORED_TOLERANCE);
}

}  // namespace

void vcoCal_Run(VcoCalCallback callback, uint8_t tolerance) {
    if (hal_HardwareVariant() == WITHOUT_MEASUREMENT) {
        callback(VCO_CAL_DONE, true, {});
        return;
    }
    osMsg_Call<start>(TASK_ID_IO_HI, callback, tolerance);
}

bool vcoCal_IsBusy() { return self.decidesStart || self.callback != nullptr; }

void vcoCal_StartFromCp() {
    self.decidesStart = true;
    rx_TuneTestProfile(rf_SegmentLower(0),
                       [](const RxCompletion&) { osMsg_Call<begin>(TASK_ID_CP); });
}

void vcoCal_LoadFromCp() {
    vcoCal_ApplyStored();
    vcoCal_Report(true);
}

void vcoCal_ApplyStored() {
    if (self.callback != nullptr) sysErr_Record(367);
    GainTable table{};
    uint32_t frequencies[POINTS];
    if (readFrequencies(frequencies)) {
        findMidpoints(frequencies, table.midpoints);
        readGains(table.midpoints, table.gains);
    } else if (!readStored(&table)) {
        return;
    }
    rf_SetVcoGainTable(table.midpoints, table.gains);
}

void vcoCal_Report(bool passed) {
    osMsg_SendEvent(TASK_ID_PERS, CP_RADIO_STARTED, passed && !rx_NoiseSquelchUsesDefaults());
}

void vcoCal_Store(const uint32_t (&midpoints)[8], const int16_t (&gains)[8]) {
    Be32 storedMidpoints[GAINS];
    Be16 storedGains[GAINS];
    uint16_t values[GAINS];
    std::copy(std::begin(midpoints), std::end(midpoints), storedMidpoints);
    std::copy(std::begin(gains), std::end(gains), values);
    std::copy(std::begin(values), std::end(values), storedGains);
    if (persStore_BeginWrite()) {
        persStore_WriteItem(PERS_ITEM_VCO_REFERENCE, storedGains, sizeof storedGains);
        persStore_WriteItem(PERS_ITEM_VCO_GAIN, storedMidpoints, sizeof storedMidpoints);
        persStore_EndWrite();
    }
    rf_SetVcoGainTable(midpoints, values);
}

void vcoCal_ReadTable(uint16_t (&gains)[8]) { rf_GetVcoGains(gains); }

void rx_TuneTestProfile(uint32_t frequency, RxCallback callback) {
    if (self.testProfile == nullptr) {
        self.testProfile = rx_AllocProfile({.filter = RX_FILTER_KEEP});
        if (self.testProfile == nullptr) sysErr_Record(78);
    }
    rx_UpdateProfile(self.testProfile, nullptr, {.frequency = frequency, .filter = RX_FILTER_KEEP});
    rx_RequestRxOn(self.testProfile, callback);
}

void rx_RetuneTestProfile(RxCallback callback) { rx_RequestRxOn(self.testProfile, callback); }
