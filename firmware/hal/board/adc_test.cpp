#include "hal/board/adc.h"

#include <gtest/gtest.h>

#include "hal/board/spi.h"
#include "hal/power/supply.h"
#include "sim/board/adcChip.h"
#include "sim/board/panel.h"

namespace {

struct Adc : testing::Test {
    Adc() {
        supply_Init();
        spi_Init();
        adc_Init();
    }
};

}  // namespace

TEST_F(Adc, TheSupplyIsClassifiedAStepAtATime) {
    const struct {
        const char* supply;
        SupplyClass from;
        SupplyClass to;
    } cases[] = {
        {"supply 5740", SUPPLY_NORMAL, SUPPLY_LOW},  {"supply 5760", SUPPLY_LOW, SUPPLY_NORMAL},
        {"supply 7500", SUPPLY_HIGH, SUPPLY_NORMAL}, {"supply 7500", SUPPLY_NORMAL, SUPPLY_NORMAL},
        {"supply 12000", SUPPLY_LOW, SUPPLY_NORMAL}, {"supply 12000", SUPPLY_NORMAL, SUPPLY_HIGH},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        panel_Do(row.supply);
        adc_ScanCached(false);
        SupplyClass supplyClass = row.from;
        EXPECT_EQ(adc_SupplyClass(&supplyClass), row.from != row.to);
        EXPECT_EQ(supplyClass, row.to);
    }
}

TEST_F(Adc, MeasuresTheTemperatureAsAnAverageOfTen) {
    for (int degrees : {25, -20, 80}) {
        panel_Do(("temp " + std::to_string(degrees)).c_str());
        adc_ScanCached(false);
        for (int i = 0; i < 10; i++) adc_SampleTemperature();
        int16_t measured;
        EXPECT_TRUE(adc_Temperature(&measured));
        EXPECT_NEAR(measured, degrees, 1);
        uint16_t counts;
        EXPECT_EQ(adc_TemperatureToCounts(measured, &counts), 0);
        EXPECT_NEAR(counts, adc_ReadChannel(ADC_TEMPERATURE, ADC_COUNTS, false), 300);
    }
}

TEST_F(Adc, TheKnobIsSettledAtTheSecondReading) {
    uint8_t position;
    const struct {
        const char* knob;
        uint8_t position;
    } cases[] = {{"knob 0", 0}, {"knob 25", 152}, {"knob 100", 255}};
    EXPECT_FALSE(adc_ReadKnob(&position));
    for (const auto& row : cases) {
        panel_Do(row.knob);
        adc_ScanCached(false);
        EXPECT_TRUE(adc_ReadKnob(&position));
        EXPECT_NEAR(position, row.position, 1) << row.knob;
    }
    supply_Init();  // off for everybody
    EXPECT_FALSE(adc_ReadKnob(&position));
}

TEST_F(Adc, TheOffsetCorrectsWithoutWrapping) {
    const struct {
        int16_t offset;
        uint32_t millivolts;
        uint16_t counts;
    } cases[] = {
        {0, 3000, 0xFFF0}, {1000, 3000, 0xFFFF}, {1000, 0, 6836}, {-1000, 0, 0}, {1001, 0, 0}};
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        adc_SetOffset(row.offset);
        adcChip_Set(ADC_INPUT_ACCESSORY_KEYS, row.millivolts);
        EXPECT_EQ(adc_ReadChannel(ADC_ACCESSORY_KEYS, ADC_COUNTS, true), row.counts);
    }
}
