#include "rf/transmitter/txSupervision.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "cp/task/cpEvents.h"
#include "hal/board/adc.h"
#include "hal/board/boardId.h"
#include "hal/power/battery.h"
#include "platform/BaseLibrary/lerpTable.h"
#include "platform/osHiRes.h"
#include "platform/osTimer.h"
#include "rf/synth/bands.h"
#include "rf/synth/baseband.h"
#include "rf/transmitter/txHardware.h"
#include "rf/transmitter/txKeying.h"
#include "settings/board.h"

namespace {

constexpr uint32_t IDLE_PERIOD_MS = 50;
constexpr uint32_t TRANSMIT_PERIOD_MS = 25;
constexpr uint32_t TRANSMIT_CHECK_US = 2000;
constexpr uint8_t MOST_TIMEOUTS = 2;
constexpr uint16_t SENSE_WINDOW = 3;
constexpr uint8_t MEASUREMENTS_AFTER = 3;  // of the end of a transmission
constexpr uint32_t HIGH_POWER_ROW = 4;     // from here on a bad antenna takes power away
constexpr uint16_t NO_SUPPLY_MV = 2999;
constexpr uint32_t SUPPLY_READINGS = 3;
constexpr uint8_t HOT_LIMITS = 4;

// What speaks against full power, and the row that is left. The last one that holds counts.
enum Flag : uint32_t { FLAG_WARM = 1, FLAG_HOT = 2, FLAG_TOO_HOT = 4, FLAG_SENSE = 32 };
constexpr uint32_t TEMPERATURE_FLAGS = FLAG_WARM | FLAG_HOT | FLAG_TOO_HOT;
struct Limit {
    uint32_t flags;
    uint32_t row;
};
constexpr Limit limits[] = {{FLAG_WARM | FLAG_SENSE, 3}, {FLAG_HOT, 1}, {FLAG_TOO_HOT, 0}};

enum SupervisionState : uint8_t {
    SUPERVISION_OFF,
    SUPERVISION_READY,
    SUPERVISION_MEASURES,
    SUPERVISION_TX_STARTED,         // and a measurement with it
    SUPERVISION_TX_STARTED_DURING,  // a measurement; another one was started after it
    SUPERVISION_TX_SECOND,          // the first of the two is over
    SUPERVISION_TX_LATE,            // the next tick came before the measurement
};

enum SupplyResult : uint8_t { SUPPLY_GOOD, SUPPLY_TOO_LOW, SUPPLY_TOO_HIGH };

constinit struct {
    TxSupervisionHooks hooks;
    SupervisionState state;
    SoftTimer* timer;
    uint32_t periodMs;
    uint8_t timeouts;
    bool measuresTx;  // it was on when the measurement began

    uint32_t flags;
    uint32_t block;
    uint8_t inhibit = TX_INHIBIT_NONE;

    bool senses;  // the antenna; until it is found bad
    bool senseTakesPower;
    bool senseOff;
    bool senseWasLow;  // in this transmission
    bool antennaIsBad;
    uint16_t senseSamples[SENSE_WINDOW];
    MovingAverage senseMean{.windowSize = SENSE_WINDOW};

    uint8_t measurementsAfter;
    bool wasTransmitting;

    uint16_t hotCounts[HOT_LIMITS];
    uint32_t hotSteps;  // 0: nothing is known of the limits
    uint32_t temperatureClass;

    uint16_t supplyMv;
    bool supplyArmed;
    bool supplyIgnored;
    uint32_t supplyReadings = SUPPLY_READINGS;  // until a bad one counts
    SupplyResult supply;
    bool supplyReported;

    uint16_t rootOfPower[MOST_BANDS][POWER_ROWS];
    uint8_t power;
    uint32_t powerRow;
    uint32_t powerHz;
} self{};

void tellTemperature(uint32_t temperatureClass) {
    if (self.hooks.temperatureClass != nullptr) self.hooks.temperatureClass(temperatureClass);
}
void tellBlock(uint32_t block) {
    if (self.hooks.blockChanged != nullptr) self.hooks.blockChanged(block);
}
void tellAntenna(bool isBad) {
    if (self.hooks.antennaChanged != nullptr) self.hooks.antennaChanged(isBad);
}

void setBlock(uint32_t bits) {
    const uint32_t block = self.block | bits;
    if (block == self.block) return;
    self.block = block;
    rf_ClaimTxInhibit(&self.inhibit);
    osMsg_Call<tellBlock>(TASK_ID_CP, block);
}

void clearTemperatureBlock() {
    if (!(self.block & TX_BLOCK_HOT)) return;
    self.block &= ~uint32_t{TX_BLOCK_HOT};
    if (self.block == 0) rf_ReleaseTxInhibit(&self.inhibit, true);
    osMsg_Call<tellBlock>(TASK_ID_CP, self.block);
}

void setAntenna(bool isBad) {
    if (std::exchange(self.antennaIsBad, isBad) != isBad) {
        osMsg_Call<tellAntenna>(TASK_ID_CP, isBad);
    }
}

void checkAntenna() {
    if (adc_ReadChannel(ADC_TRANSMIT_SENSE, ADC_INPUT_MV, true) >= hal_LeastTransmitSenseMv()) {
        return;
    }
    self.senses = false;
    self.senseWasLow = true;
    setAntenna(true);
    if (!self.senseTakesPower) return;
    self.flags |= FLAG_SENSE;
    sysErr_Record(1186);
}

void evaluateTransmission() {
    self.wasTransmitting = true;
    self.measurementsAfter = MEASUREMENTS_AFTER;
    batt_SetHold(true);
    if (self.senses && !self.senseOff) checkAntenna();
    self.senseMean.newSample = adc_ReadChannel(ADC_TRANSMIT_SENSE, ADC_INPUT_MV, false);
    baseLib_MovingAverageAdd(self.senseSamples, &self.senseMean);
}

void evaluateSilence() {
    if (self.measurementsAfter == 0 || --self.measurementsAfter != 0) return;
    self.wasTransmitting = false;
    batt_SetHold(false);
    if (!self.senseWasLow && !self.senseOff) setAntenna(false);
    self.senseMean = {.windowSize = SENSE_WINDOW};
}

// The sensor's reading falls as the temperature rises.
uint32_t readTemperatureClass() {
    if (!adc_SampleTemperature()) return 0;
    uint16_t counts;
    uint32_t step = self.temperatureClass;
    if (self.hotSteps == 0 || !adc_AverageTemperatureCounts(&counts)) return step;
    while (step < self.hotSteps && self.hotCounts[step + 1] >= counts) step++;
    while (step > 0 && self.hotCounts[step - 1] <= counts) step--;
    return step;
}

void evaluateTemperature() {
    const uint32_t temperatureClass = readTemperatureClass();
    if (temperatureClass == self.temperatureClass) return;
    self.temperatureClass = temperatureClass;
    self.flags &= ~TEMPERATURE_FLAGS;
    if (temperatureClass != 0) self.flags |= 1u << (temperatureClass - 1);
    if (self.flags & FLAG_TOO_HOT) {
        setBlock(TX_BLOCK_HOT);
    } else {
        clearTemperatureBlock();
    }
    osMsg_Call<tellTemperature>(TASK_ID_CP, temperatureClass);
}

SupplyResult readSupply() {
    self.supplyMv = adc_ReadChannel(ADC_SUPPLY, ADC_INPUT_MV, false);
    if (!self.supplyArmed) return SUPPLY_GOOD;
    SupplyClass fromNormal = SUPPLY_NORMAL;
    const bool good = !adc_SupplyClass(&fromNormal) && batt_InRange();
    if (self.supplyMv <= NO_SUPPLY_MV || good) {
        self.supplyReadings = SUPPLY_READINGS;
        return SUPPLY_GOOD;
    }
    if (self.supplyReadings > 0) self.supplyReadings--;
    if (self.supplyReadings > 0) return SUPPLY_GOOD;
    SupplyClass fromHigh = SUPPLY_HIGH;
    adc_SupplyClass(&fromHigh);
    return fromHigh > SUPPLY_NORMAL ? SUPPLY_TOO_HIGH : SUPPLY_TOO_LOW;
}

void evaluateSupply(bool transmitting) {
    if (self.supplyIgnored) return;
    const SupplyResult supply = readSupply();
    if (supply == self.supply) return;
    self.supply = supply;
    if (supply == SUPPLY_GOOD || self.supplyReported) return;
    self.supplyReported = true;
    if (transmitting) setBlock(TX_BLOCK_SUPPLY);
    osMsg_SendEvent(TASK_ID_PERS, supply == SUPPLY_TOO_LOW ? CP_SUPPLY_LOW : CP_SUPPLY_TOO_HIGH);
}

void decidePowerLimit() {
    uint32_t row = FULL_POWER_ROW;
    for (const Limit& limit : limits) {
        if (self.flags & limit.flags) row = limit.row;
    }
    rf_SetTxPowerRowTimed(row, self.flags == FLAG_SENSE);
    if (!(self.flags & FLAG_SENSE)) return;
    rf_RekeyForPowerChange();
    self.flags &= ~FLAG_SENSE;
}

void evaluate(bool measuredTx) {
    const uint32_t before = self.flags;
    const bool transmitting = measuredTx && rf_TxIsKeyed();
    if (transmitting) {
        evaluateTransmission();
    } else {
        evaluateSilence();
    }
    evaluateTemperature();
    evaluateSupply(transmitting);
    if (self.flags != before) decidePowerLimit();
    self.timeouts = 0;
    self.state = SUPERVISION_READY;
}

void onMeasured() {
    switch (self.state) {
        case SUPERVISION_OFF:
        case SUPERVISION_READY:
            break;
        case SUPERVISION_MEASURES:
            evaluate(self.measuresTx);
            break;
        case SUPERVISION_TX_STARTED_DURING:
            self.state = SUPERVISION_TX_SECOND;
            break;
        case SUPERVISION_TX_STARTED:
        case SUPERVISION_TX_SECOND:
        case SUPERVISION_TX_LATE:
            evaluate(true);
            break;
    }
}

void postMeasured() { osMsg_Call<onMeasured>(TASK_ID_IO_HI); }

void setPeriod(uint32_t ms) {
    self.periodMs = ms;
    osTimer_StartPeriodic(self.timer, ms);
}

void onTick() {
    switch (self.state) {
        case SUPERVISION_OFF:
            break;
        case SUPERVISION_READY:
            self.state = SUPERVISION_MEASURES;
            self.measuresTx = rf_TxIsKeyed();
            if (!self.measuresTx && self.periodMs == TRANSMIT_PERIOD_MS) {
                setPeriod(IDLE_PERIOD_MS);
            }
            adc_ScanCached(true);
            break;
        case SUPERVISION_TX_STARTED:
            self.state = SUPERVISION_TX_LATE;
            break;
        case SUPERVISION_MEASURES:
        case SUPERVISION_TX_STARTED_DURING:
        case SUPERVISION_TX_SECOND:
        case SUPERVISION_TX_LATE:
            if (self.timeouts <= MOST_TIMEOUTS) self.timeouts++;
            if (self.timeouts > MOST_TIMEOUTS) sysErr_Record(784, self.state);
            self.state = SUPERVISION_READY;
            break;
    }
}

void postTick() { osMsg_Call<onTick>(TASK_ID_IO_HI); }

void updatePower() {
    const uint32_t row = txProfile_GetPowerRow(nullptr);
    const uint32_t hz = txProfile_GetFrequency(nullptr);
    if (row == self.powerRow && hz == self.powerHz) return;
    self.powerRow = row;
    self.powerHz = hz;
    const uint16_t segment = rf_FindCalBandIndex(hz);
    const uint32_t root = self.rootOfPower[segment < MOST_BANDS ? segment : 0][row];
    self.power = static_cast<uint8_t>(root * root / 1'000'000);
}

void onTransmitStart() {
    if (self.state == SUPERVISION_READY) {
        self.state = SUPERVISION_TX_STARTED;
    } else if (self.state == SUPERVISION_MEASURES) {
        self.state = SUPERVISION_TX_STARTED_DURING;
    } else {
        return;
    }
    if (!self.wasTransmitting) {  // else it has only changed its power
        self.senses = true;
        self.senseWasLow = false;
    }
    self.senseTakesPower = rf_BoardHasDac() && txProfile_GetPowerRow(nullptr) >= HIGH_POWER_ROW;
    setPeriod(TRANSMIT_PERIOD_MS);
    updatePower();
    adc_ScanCached(true);
}

void postTransmitStart() { osMsg_Call<onTransmitStart>(TASK_ID_IO_HI); }

void loadHotLimits() {
    if (!paramDb_IsLoaded(0)) return;
    uint16_t degrees[HOT_LIMITS];
    const uint16_t count = paramDb_ReadArray(powerBand_hotDegrees, 0, std::span<uint16_t>(degrees));
    if (count != HOT_LIMITS) sysErr_FatalStop(count, HOT_LIMITS);
    for (uint8_t i = 0; i < HOT_LIMITS; i++) {
        const int16_t limit = static_cast<int16_t>(degrees[i]);
        if (adc_TemperatureToCounts(limit, &self.hotCounts[i]) != 0) sysErr_Record(83, i);
    }
    self.hotSteps = HOT_LIMITS - 1;
}

void loadPowers() {
    const uint16_t records = std::min(paramDb_RecordCount(table_powerBand), MOST_BANDS);
    for (uint16_t i = 0; i < records; i++) {
        uint16_t(&roots)[POWER_ROWS] = self.rootOfPower[i];
        const std::span<uint16_t> calibrated(roots + 1, POWER_ROWS - 2);
        const uint16_t count = paramDb_ReadArray(powerBand_rootOfPower, i, calibrated);
        if (count != calibrated.size()) sysErr_FatalStop(count, calibrated.size());
        roots[FULL_POWER_ROW] = roots[FULL_POWER_ROW - 1];
    }
}

void startTimer() { setPeriod(IDLE_PERIOD_MS); }

void ignoreSupply(bool ignored) { self.supplyIgnored = ignored; }

}  // namespace

void txSup_SetHooks(const TxSupervisionHooks& hooks) { self.hooks = hooks; }

bool txSup_Start() {
    if (self.state != SUPERVISION_OFF) return false;
    self.timer = osTimer_CreateFunction(postTick);
    self.state = SUPERVISION_READY;
    adc_SetScanHook(postMeasured);
    loadHotLimits();
    loadPowers();
    adc_ScanCached(false);
    osMsg_Call<startTimer>(TASK_ID_IO_HI);
    return true;
}

void txSup_ArmSupplyCheck() { self.supplyArmed = true; }

uint32_t txSup_GetBlock() { return self.block; }
bool txSup_IsBlocked() { return self.block != 0; }

uint8_t txSup_GetPowerValue() { return rf_TxIsKeyed() ? self.power : uint8_t{0}; }
bool txSup_WasTransmitting() { return self.wasTransmitting; }
uint16_t txSup_GetSupplyReading() { return self.supplyMv; }

bool txSup_GetSenseMean(uint16_t* mean) {
    *mean = self.senseMean.average;
    return self.senseMean.full;
}

void txSup_OverrideShutdown() { osMsg_Call<ignoreSupply>(TASK_ID_IO_HI, true); }
void txSup_EnableShutdown() { osMsg_Call<ignoreSupply>(TASK_ID_IO_HI, false); }
void txSup_SetTestFlag() { self.senseOff = true; }
bool txSup_GetTestFlag() { return !self.senseOff; }

void txSup_ScheduleTransmitCheck() {
    if (osTimer_HiResStart(TRANSMIT_CHECK_US, postTransmitStart) != 0) sysErr_FatalStop();
}
