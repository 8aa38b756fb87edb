#include "hal/controls/accessory.h"

#include <gtest/gtest.h>

#include <string>

#include "hal/board/adc.h"
#include "hal/board/boardPorts.h"
#include "hal/board/gpio.h"
#include "hal/board/spi.h"
#include "hal/power/supply.h"
#include "hal/serial/serialInterrupt.h"
#include "sim/board/adcChip.h"
#include "sim/board/buttons.h"
#include "sim/board/panel.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "storage/config/paramEdit.h"

namespace {

std::string told;

template <char Name>
void onChange(uint32_t value) {
    told += std::string(1, Name) + std::to_string(value) + ' ';
}

constexpr uint32_t IDLE_MV = 3000, A_MV = 1000, B_MV = 1400, SILENT_MV = 500;

struct Accessory : testing::Test {
    Accessory() {
        paramDb_Init(true);  // no settings
        hal_InstallSerialInterrupts();
        gpio_Init();
        supply_Init();
        spi_Init();
        adc_Init();
        sim_StartTask(TASK_ID_IO_HI, nullptr);
        boardInput_Start();
        acc_Init();
        acc_SetSlotCallback(ACCESSORY_TALK, onChange<'T'>);
        acc_SetSlotCallback(ACCESSORY_KEY_A, onChange<'A'>);
        acc_SetSlotCallback(ACCESSORY_KEY_B, onChange<'B'>);
        acc_SetSlotCallback(ACCESSORY_PRESENT, onChange<'P'>);
    }
};

}  // namespace

TEST_F(Accessory, TellsOfItsKeysOnceItIsPluggedIn) {
    const struct {
        const char* panel;
        uint32_t keyLineMv;
        int polls;
        const char* told;
    } steps[] = {
        {"accessory out", A_MV, 1, ""},
        {"accessory in", IDLE_MV, 1, "P1 "},
        {"talk on", IDLE_MV, 1, "T1 "},
        {"talk off", A_MV, 1, "T0 A1 "},
        {"", B_MV, 1, "A0 B1 "},
        {"", SILENT_MV, 1, ""},             // says nothing of the keys:
        {"line 5 0", SILENT_MV, 1, "A1 "},  // then key A is what the line says
        {"line 5 1", SILENT_MV, 1, "A0 "},
        {"", IDLE_MV, 1, "B0 "},
        {"line 5 0", IDLE_MV, 11, ""},  // a line that stays active is no key
        {"line 5 1", SILENT_MV, 1, ""},
        {"line 5 0", SILENT_MV, 1, ""},
        {"", A_MV, 1, "A1 "},
        {"accessory out", A_MV, 1, "A0 P0 "},
    };
    for (const auto& row : steps) {
        SCOPED_TRACE(&row - steps);
        if (*row.panel != 0) panel_Do(row.panel);
        adcChip_Set(ADC_INPUT_ACCESSORY_KEYS, row.keyLineMv);
        sim_RunFor(50);
        for (int i = 0; i < row.polls; i++) acc_Poll();
        EXPECT_EQ(std::exchange(told, {}), row.told);
    }
}

// It may go at any moment, also while its key line is being measured.
TEST_F(Accessory, LeavesNoKeyDownWhenItIsPulledOut) {
    adcChip_Set(ADC_INPUT_ACCESSORY_KEYS, A_MV);
    for (uint32_t us = 0; us < 3000; us += 100) {
        SCOPED_TRACE(us);
        buttons_PlugAccessory(true);
        sim_RunFor(50);
        static SimEvent pull{.run = [](SimEvent*) { buttons_PlugAccessory(false); }};
        simClock_At(&pull, simClock_Now() + us);
        acc_Poll();
        sim_RunFor(50);
        EXPECT_EQ(acc_SlotValue(ACCESSORY_PRESENT), 0);
        EXPECT_EQ(acc_SlotValue(ACCESSORY_KEY_A), 0);
    }
}
