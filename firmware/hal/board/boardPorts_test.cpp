#include "hal/board/boardPorts.h"

#include <gtest/gtest.h>

#include <string>

#include "hal/board/spi.h"
#include "hal/serial/serialInterrupt.h"
#include "platform/kernel.h"
#include "sim/board/buttons.h"
#include "sim/board/headChip.h"
#include "sim/sim.h"

namespace {

std::string seen;

void onButtons(uint32_t value) { seen += " buttons " + std::to_string(value); }
void onPresent(uint32_t value) { seen += " present " + std::to_string(value); }
void onBluetooth(uint32_t value) { seen += " bluetooth " + std::to_string(value); }

}  // namespace

TEST(BoardPorts, EachNameSwitchesItsOwnOutputs) {
    const struct {
        void (*step)();
        uint8_t ports[4];
    } steps[] = {
        {portOut_BacklightOn, {1, 0, 0, 0}},
        {[] { portOut_IndicatorB(true); }, {3, 0, 0, 0}},
        {[] { portOut_IndicatorA(true); }, {7, 0, 0, 0}},
        {[] { portOut_IndicatorB(false); }, {5, 0, 0, 0}},
        {portOut_AudioSwitchStart, {5, 5, 0, 0}},
        {[] { portOut_AudioSwitch(AUDIO_SWITCH_A); }, {5, 7, 0, 0}},
        {[] { portOut_AudioSwitch(AUDIO_SWITCH_B); }, {5, 13, 0, 0}},
        {portOut_GnssEnable, {5, 13, 4, 0}},
        {btPower_Sequence, {5, 13, 4, 2 | 8}},
    };
    spi_Init();
    portOut_Init();
    for (const auto& row : steps) {
        SCOPED_TRACE(&row - steps);
        row.step();
        for (unsigned port = 0; port < 4; port++) EXPECT_EQ(headChip_Port(port), row.ports[port]);
    }
    EXPECT_DEATH(portOut_Write(4, 0, 0), "");
}

TEST(BoardInput, ReportsTheFieldsThatChange) {
    const struct {
        void (*step)();
        const char* seen;
    } steps[] = {
        {[] { buttons_Press(3, true); }, " buttons 8"},
        {[] { buttons_Press(3, true); }, ""},
        {[] { buttons_PlugAccessory(true); }, " present 1"},
        {[] { buttons_Press(3, false); }, " buttons 0"},
        {[] { buttons_BluetoothRequest(true); }, " bluetooth 1"},
        {[] { buttons_PlugAccessory(false); }, " present 0 bluetooth 1"},  // it still asks
    };
    hal_InstallSerialInterrupts();
    spi_Init();
    boardInput_Start();
    EXPECT_EQ(boardInput_SetCallback(BOARD_INPUT_BUTTONS, onButtons), 0u);
    boardInput_SetCallback(BOARD_INPUT_ACCESSORY_PRESENT, onPresent);
    boardInput_SetCallback(BOARD_INPUT_BLUETOOTH_REQUEST, onBluetooth);
    for (const auto& row : steps) {
        SCOPED_TRACE(&row - steps);
        row.step();
        sim_RunFor(0);
        EXPECT_EQ(std::exchange(seen, {}), row.seen);
    }
    {
        const SchedulerLock lock;  // what changes before the radio looks comes as one reading
        buttons_Press(1, true);
        buttons_Press(0, true);
        buttons_PlugAccessory(true);
    }
    EXPECT_EQ(seen.substr(0, 10), " buttons 2");
    EXPECT_NE(seen.find(" buttons 3 present 1"), std::string::npos);
}
