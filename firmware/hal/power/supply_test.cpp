#include "hal/power/supply.h"

#include <gtest/gtest.h>

#include "hal/board/gpio.h"
#include "sim/board/pins.h"

TEST(Supply, IsOnWhileAnybodyNeedsIt) {
    const struct {
        void (*step)();
        bool on;
    } steps[] = {
        {supply_Init, false},
        {supply_RequestRf, true},
        {supply_RequestGnss, true},
        {supply_ReleaseRf, true},
        {supply_ReleaseGnss, false},
        {supply_ReleaseGnss, false},
        {supply_RequestBluetooth, true},
        {supply_RequestGnss, true},
        {supply_ReleaseGnss, true},
        {supply_RequestAdc, true},
        {supply_Shutdown, false},
    };
    for (const auto& row : steps) {
        SCOPED_TRACE(&row - steps);
        row.step();
        EXPECT_EQ(pins_Driven(GPIO_SWITCHED_SUPPLY), row.on);
    }
}
