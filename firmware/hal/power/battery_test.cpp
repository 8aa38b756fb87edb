#include "hal/power/battery.h"

#include <gtest/gtest.h>

#include "hal/board/adc.h"
#include "hal/board/spi.h"
#include "hal/power/supply.h"
#include "sim/board/adcChip.h"
#include "storage/config/paramEdit.h"

namespace {

bool external;

void read(uint32_t supplyMv, int degrees) {
    adcChip_SetSupply(supplyMv);
    adcChip_SetTemperature(degrees);
    adc_ScanCached(false);
    while (!adc_SampleTemperature()) continue;
    for (int i = 0; i < 10; i++) adc_SampleTemperature();
}

}  // namespace

TEST(Battery, ChargeFollowsFromVoltageAndTemperature) {
    const struct {
        uint32_t supplyMv;
        int degrees;
        uint8_t percent;
        bool present;
        bool inRange;
    } cases[] = {
        {7500, 20, 30, true, true},  {7500, -20, 30, true, true}, {7200, 20, 10, true, true},
        {7450, -20, 17, true, true}, {8400, 20, 100, true, true}, {7590, 20, 43, true, true},
        {2900, 20, 0, false, false}, {5900, 20, 0, true, false},  {9100, 20, 100, true, false},
    };
    paramDb_Init(true);  // no settings
    supply_Init();
    spi_Init();
    adc_Init();
    batt_Init({.preRead = nullptr, .externalSupply = [](uint32_t) { return external; }});
    BattStatus status;
    EXPECT_FALSE(batt_GetStatus(&status));
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        read(row.supplyMv, row.degrees);
        for (int i = 0; i < 200; i++) batt_Evaluate();  // one of them looks
        ASSERT_TRUE(batt_GetStatus(&status));
        EXPECT_NEAR(status.percentage, row.percent, 1);
        EXPECT_EQ(status.present, row.present);
        EXPECT_EQ(batt_InRange(), row.inRange);
    }
    external = true;  // its voltage says nothing of the battery
    read(5900, -20);
    for (int i = 0; i < 200; i++) batt_Evaluate();
    batt_GetStatus(&status);
    EXPECT_EQ(status.percentage, 100);
    EXPECT_TRUE(batt_InRange());
}
