#include "sim/board/adcChip.h"

#include "sim/board/spiMaster.h"

namespace {

constexpr uint32_t FULL_SCALE_MV = 3000;
constexpr uint32_t KNOB_OFF_MV = 2900;

constinit struct {
    uint32_t millivolts[8] = {1563, 1000, 2347, 540, 3000, 988, 0, 0};
    uint8_t input;   // of the conversion that the present word gives
    uint8_t asked;   // of the next one
    unsigned bytes;  // since the chip was selected
    uint16_t word;
} self{};

uint16_t convert(uint8_t input) {
    const uint32_t counts = (self.millivolts[input] * 4096 + FULL_SCALE_MV / 2) / FULL_SCALE_MV;
    return static_cast<uint16_t>(counts > 4095 ? 4095 : counts);
}

void begin() { self.bytes = 0; }

// Words of two bytes: the first one names the input that the next word gives.
uint8_t exchange(uint8_t byte) {
    if (self.bytes++ % 2 == 0) {
        self.input = self.asked;
        self.asked = byte >> 3 & 7;
        self.word = convert(self.input);
        return static_cast<uint8_t>(self.word >> 8);
    }
    return static_cast<uint8_t>(self.word);
}

constinit SpiChip chip{
    .wires = SPI_WIRES_ADC, .select = 0x0001, .begin = begin, .exchange = exchange};

}  // namespace

void adcChip_PowerOn() { spiMaster_Attach(&chip); }

void adcChip_Set(AdcInput input, uint32_t millivolts) { self.millivolts[input] = millivolts; }

void adcChip_SetSupply(uint32_t millivolts) {
    adcChip_Set(ADC_INPUT_SUPPLY, (millivolts * 82 + 131) / 262);
}

void adcChip_SetTemperature(int degrees) {
    adcChip_Set(ADC_INPUT_TEMPERATURE, static_cast<uint32_t>((185'770 - 1'177 * degrees) / 100));
}

void adcChip_SetKnob(uint32_t percent) {
    adcChip_Set(ADC_INPUT_KNOB, KNOB_OFF_MV * (100 - percent) / 100);
}

uint32_t adcChip_Knob() { return 100 - self.millivolts[ADC_INPUT_KNOB] * 100 / KNOB_OFF_MV; }
