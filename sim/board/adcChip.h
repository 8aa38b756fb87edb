// The converter that measures the board's voltages.
#pragma once
#include <cstdint>

enum AdcInput : uint32_t {
    ADC_INPUT_TEMPERATURE,
    ADC_INPUT_TRANSMIT_SENSE,
    ADC_INPUT_SUPPLY,
    ADC_INPUT_VCO_TUNE,
    ADC_INPUT_ACCESSORY_KEYS,
    ADC_INPUT_KNOB,
};

void adcChip_PowerOn();
void adcChip_Set(AdcInput input, uint32_t millivolts);  // 3000 is full scale

void adcChip_SetSupply(uint32_t millivolts);  // at the radio's connector
void adcChip_SetTemperature(int degrees);
void adcChip_SetKnob(uint32_t percent);  // 0: off, 100: loudest
uint32_t adcChip_Knob();
