#include "hal/board/adc.h"

#include "hal/board/boardId.h"
#include "hal/board/spi.h"
#include "hal/power/supply.h"
#include "platform/BaseLibrary/lerpTable.h"
#include "platform/BaseLibrary/tables.h"
#include "platform/mutexLock.h"
#include "platform/sysErr.h"
#include "settings/board.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t FULL_SCALE_MV = 3000;
constexpr uint32_t FULL_SCALE_COUNTS = 65'535;
constexpr int16_t MOST_OFFSET = 1000;
constexpr uint16_t TEMPERATURE_SAMPLES = 10;
constexpr uint32_t LIGHT_SENSOR_SET_UP = 2;
constexpr uint8_t LEAST_KNOB_RANGE = 247;
constexpr uint8_t KNOB_SETTLING = 2;

struct Channel {
    AdcChannel channel;
    uint8_t input;
    bool cached;
    uint32_t dividerA;  // voltage before the divider: at the converter x B / A
    uint32_t dividerB;
};
constexpr Channel channels[] = {
    {ADC_TEMPERATURE, 0, true, 1, 1},     {ADC_TRANSMIT_SENSE, 1, true, 56, 100},
    {ADC_SUPPLY, 2, true, 82, 262},       {ADC_VCO_TUNE, 3, false, 22, 122},
    {ADC_ACCESSORY_KEYS, 4, false, 1, 1}, {ADC_KNOB, 5, true, 1, 1},
    {ADC_SPARE_6, 6, false, 1, 1},        {ADC_SPARE_7, 7, false, 1, 1},
};
static_assert(table_IsIndexedBy(&Channel::channel, channels));

struct SupplyRange {
    SupplyClass supplyClass;
    uint16_t lowestMv;
    uint16_t highestMv;
};
constexpr SupplyRange supplyRanges[] = {
    {SUPPLY_LOW, 3800, 5750},
    {SUPPLY_NORMAL, 5750, 9000},
    {SUPPLY_HIGH, 9000, 18'000},
};
static_assert(table_IsIndexedBy(&SupplyRange::supplyClass, supplyRanges));

constexpr uint32_t taperX[] = {0, 62, 255};
constexpr uint32_t taperY[] = {0, 150, 255};

// A word of the converter's: the first byte names the input that the next word gives.
struct AdcWord {
    uint8_t bytes[2];
};

constinit struct {
    KernelMutex mutex;  // also the lock of the converter on its bus
    uint16_t cache[ADC_CHANNEL_COUNT];
    int16_t offset;
    int16_t correction;  // counts
    void (*scanHook)();

    uint16_t temperatures[TEMPERATURE_SAMPLES];
    MovingAverage temperature = {.windowSize = TEMPERATURE_SAMPLES};

    LerpRow taper[3];
    bool taperReady;
    uint8_t knobRange = LEAST_KNOB_RANGE;
    uint8_t knobUnsettled = KNOB_SETTLING;
} self{};

AdcWord ask(const Channel& row) { return {{static_cast<uint8_t>(row.input << 3), 0}}; }

uint16_t countsOf(AdcWord word) {
    const int32_t raw = (((word.bytes[0] << 8) + word.bytes[1]) << 4) & 0xFFF0;
    const int32_t corrected = raw + self.correction;
    if (corrected < 0) return 0;
    return static_cast<uint16_t>(corrected > 0xFFFF ? 0xFFFF : corrected);
}

// The words answer the questions of the words before them.
template <size_t Count>
void convert(AdcWord (&words)[Count], size_t used) {
    const MutexLock lock(self.mutex);
    spi_Transfer(words, words, static_cast<uint16_t>(used * sizeof(AdcWord)), SPI_ADC);
}

}  // namespace

void adc_Init() {
    supply_RequestAdc();
    int32_t offset = 0;
    if (paramDb_IsLoaded(0)) {
        offset = static_cast<int32_t>(paramDb_ReadField(converter_offset, 0, 0, PARAM_SIGNED));
    }
    const bool inRange = offset >= -MOST_OFFSET && offset <= MOST_OFFSET;
    adc_SetOffset(inRange ? static_cast<int16_t>(offset) : 0);
    cyg_mutex_init(&self.mutex);
    spi_SetDeviceLock(SPI_ADC, &self.mutex);
}

uint16_t adc_ReadChannel(AdcChannel channel, AdcMode mode, bool force) {
    if (channel == ADC_CHANNEL_COUNT) return 0;
    if (channel > ADC_CHANNEL_COUNT) sysErr_FatalStop(channel, ADC_CHANNEL_COUNT);
    const Channel& row = channels[channel];
    if (force || !row.cached) {
        AdcWord words[2] = {ask(row)};
        convert(words, 2);
        self.cache[channel] = countsOf(words[1]);
    }
    const uint16_t counts = self.cache[channel];
    switch (mode) {
        case ADC_COUNTS:
            return counts;
        case ADC_INPUT_MV:
            return static_cast<uint16_t>(adc_ToInputVoltage(channel, counts));
        case ADC_CONVERTER_MV:
            return adc_ToMillivolts(counts);
    }
    sysErr_FatalStop(mode, ADC_CONVERTER_MV);
}

void adc_ScanCached(bool notify) {
    AdcWord words[ADC_CHANNEL_COUNT + 1]{};
    size_t count = 0;
    for (const Channel& row : channels) {
        if (row.cached) words[count++] = ask(row);
    }
    convert(words, count + 1);
    const AdcWord* answer = &words[1];
    for (const Channel& row : channels) {
        if (row.cached) self.cache[row.channel] = countsOf(*answer++);
    }
    if (notify && self.scanHook != nullptr) self.scanHook();
}

void adc_SetScanHook(void (*hook)()) { self.scanHook = hook; }

void adc_SetOffset(int16_t offset) {
    self.offset = offset < -MOST_OFFSET || offset > MOST_OFFSET ? int16_t{0} : offset;
    self.correction = static_cast<int16_t>(int64_t{self.offset} * 5'373'870 / 786'000);
}

int16_t adc_Offset() { return self.offset; }

uint16_t adc_ToMillivolts(uint16_t counts) {
    return static_cast<uint16_t>(counts * FULL_SCALE_MV / FULL_SCALE_COUNTS);
}

uint16_t adc_FromMillivolts(uint16_t millivolts) {
    if (millivolts > FULL_SCALE_MV) return 0xFFFF;
    return static_cast<uint16_t>(millivolts * FULL_SCALE_COUNTS / FULL_SCALE_MV);
}

uint32_t adc_ToInputVoltage(uint32_t channel, uint16_t counts) {
    if (channel >= ADC_CHANNEL_COUNT) return counts;
    const Channel& row = channels[channel];
    const uint64_t scaled = uint64_t{counts} * FULL_SCALE_MV * row.dividerB;
    return static_cast<uint32_t>(scaled / (uint64_t{row.dividerA} * FULL_SCALE_COUNTS));
}

bool adc_SampleTemperature() {
    self.temperature.newSample = adc_ReadChannel(ADC_TEMPERATURE, ADC_COUNTS, false);
    baseLib_MovingAverageAdd(self.temperatures, &self.temperature);
    return self.temperature.full;
}

bool adc_AverageTemperatureCounts(uint16_t* counts) {
    *counts = self.temperature.average;
    return self.temperature.full;
}

bool adc_Temperature(int16_t* degrees) {
    const int32_t millivolts = adc_ToMillivolts(self.temperature.average);
    *degrees = static_cast<int16_t>((185'770 - 100 * millivolts) / 1'177);
    return self.temperature.full;
}

int adc_TemperatureToCounts(int16_t degrees, uint16_t* counts) {
    if (counts == nullptr) {
        sysErr_Record(139);
        return 2;
    }
    const int32_t millivolts = (185'770 - 1'177 * degrees) / 100;
    *counts = millivolts < 0 ? uint16_t{0} : adc_FromMillivolts(static_cast<uint16_t>(millivolts));
    return millivolts < 0 ? 1 : 0;
}

bool adc_SupplyClass(SupplyClass* supplyClass) {
    const uint16_t millivolts = adc_ReadChannel(ADC_SUPPLY, ADC_INPUT_MV, false);
    const SupplyRange& range = supplyRanges[*supplyClass];
    if (millivolts < range.lowestMv && *supplyClass != SUPPLY_LOW) {
        *supplyClass = supplyRanges[*supplyClass - 1].supplyClass;
    } else if (millivolts > range.highestMv && *supplyClass != SUPPLY_HIGH) {
        *supplyClass = supplyRanges[*supplyClass + 1].supplyClass;
    } else {
        return false;
    }
    return true;
}

bool adc_ReadKnob(uint8_t* position) {
    if (!self.taperReady) self.taperReady = baseLib_LerpTableInit(3, taperX, taperY, self.taper);
    if (hal_LightSensorSetUp() != LIGHT_SENSOR_SET_UP) sysErr_Record(145);
    // The loudest position has the lowest voltage; the highest one seen so far is off.
    const uint32_t reading = adc_ReadChannel(ADC_KNOB, ADC_COUNTS, false) >> 8;
    if (reading > self.knobRange) self.knobRange = static_cast<uint8_t>(reading);
    const uint32_t turned = 255 - (reading * 255 + self.knobRange / 2) / self.knobRange;
    *position = static_cast<uint8_t>(baseLib_LerpTableEval(turned, 3, self.taper));

    if (!supply_IsOn()) {
        self.knobUnsettled = KNOB_SETTLING;
    } else if (self.knobUnsettled > 0) {
        self.knobUnsettled--;
    }
    return self.knobUnsettled == 0;
}
