// The ADC: voltages on the board, and what follows from them: temperature, class of the supply,
// position of the volume knob.
#pragma once
#include <cstdint>

enum AdcChannel : uint32_t {
    ADC_TEMPERATURE,
    ADC_TRANSMIT_SENSE,
    ADC_SUPPLY,
    ADC_VCO_TUNE,
    ADC_ACCESSORY_KEYS,
    ADC_KNOB,
    ADC_SPARE_6,
    ADC_SPARE_7,
    ADC_CHANNEL_COUNT,  // reads 0
};

enum AdcMode : uint32_t {
    ADC_COUNTS,        // 16 bits, the upper 12 significant
    ADC_INPUT_MV,      // before the board's divider
    ADC_CONVERTER_MV,  // at the converter
};

void adc_Init();
// The temperature, the supply, the knob and the transmit sense answer from the last scan, unless
// a conversion is forced.
uint16_t adc_ReadChannel(AdcChannel channel, AdcMode mode, bool force);
void adc_ScanCached(bool notify);
void adc_SetScanHook(void (*hook)());  // runs after a scan with notify

void adc_SetOffset(int16_t offset);
int16_t adc_Offset();
uint16_t adc_ToMillivolts(uint16_t counts);
uint16_t adc_FromMillivolts(uint16_t millivolts);
uint32_t adc_ToInputVoltage(uint32_t channel, uint16_t counts);

// Averages of ten samples; false until there were ten.
bool adc_SampleTemperature();
bool adc_AverageTemperatureCounts(uint16_t* counts);
bool adc_Temperature(int16_t* degrees);
// 0: done; 1: below the sensor's range, counts 0; 2: no counts given.
int adc_TemperatureToCounts(int16_t degrees, uint16_t* counts);

enum SupplyClass : uint32_t { SUPPLY_LOW, SUPPLY_NORMAL, SUPPLY_HIGH };
// Moves the given class by one step at most; true when it moved.
bool adc_SupplyClass(SupplyClass* supplyClass);

bool adc_ReadKnob(uint8_t* position);  // false: the reading hasn't settled yet
