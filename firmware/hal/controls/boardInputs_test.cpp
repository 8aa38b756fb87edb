#include "hal/controls/boardInputs.h"

#include <gtest/gtest.h>

#include <string>

#include "hal/board/boardPorts.h"
#include "hal/board/gpio.h"
#include "hal/board/spi.h"
#include "hal/serial/serialInterrupt.h"
#include "sim/board/panel.h"
#include "sim/sim.h"

namespace {

std::string seen;

void onInput(uint32_t input, bool active) {
    seen += " " + std::to_string(input) + (active ? "+" : "-");
}

void onSelector(uint32_t channel, uint8_t position, SelectorDirection direction, uint8_t steps) {
    constexpr const char* directions[] = {"=", "up", "down"};
    seen += " " + std::to_string(channel) + ":" + std::to_string(position) + directions[direction] +
            std::to_string(steps);
}

struct Inputs : testing::Test {
    Inputs() {
        hal_InstallSerialInterrupts();
        gpio_Init();
        spi_Init();
        sim_StartTask(TASK_ID_PERS, nullptr);
        sim_StartTask(TASK_ID_IO_HI, nullptr);
        boardInput_Start();
        sel_Init();
        inp_Init();
        inp_SetListener(onInput);
    }
    std::string seenAfter(const char* command) {
        EXPECT_FALSE(panel_Do(command).refused) << command;
        sim_RunFor(300);
        return std::exchange(seen, {});
    }
};

}  // namespace

TEST_F(Inputs, AListenerHearsOfButtonsAndIgnition) {
    EXPECT_EQ(periph_InputTest(0), INPUT_UNWIRED);
    EXPECT_EQ(periph_InputTest(INPUT_IGNITION), INPUT_ACTIVE);
    EXPECT_EQ(seenAfter("press 5"), " 1-");  // a button that is down reads as 1, which is inactive
    EXPECT_EQ(seenAfter("release 5"), " 1+");
    EXPECT_EQ(seenAfter("press 0"), " 23-");
    EXPECT_EQ(seenAfter("release 0"), " 23+");
    EXPECT_EQ(seenAfter("ignition off"), " 26+ 27-");
    EXPECT_EQ(periph_InputTest(INPUT_IGNITION), INPUT_INACTIVE);
}

TEST_F(Inputs, AButtonIsToldOnceThoughPersIsBusy) {
    for (const uint32_t heldMs : {10, 70}) {  // shorter and longer than the time between two polls
        SCOPED_TRACE(heldMs);
        osMsg_PostCall(TASK_ID_PERS, [] { osTask_SleepMs(300); });
        sim_RunFor(10);
        panel_Do("press 5");
        for (uint32_t ms = 0; ms < 500; ms += 10) {
            if (ms == heldMs) panel_Do("release 5");
            if (ms % 50 == 30) inp_Poll();
            cyg_thread_delay(1);
        }
        EXPECT_EQ(std::exchange(seen, {}), " 1- 1+");
    }
}

TEST_F(Inputs, ASelectorIsReportedOnceItRests) {
    EXPECT_EQ(sel_Position(SELECTOR_ROTARY), 1);
    sel_SetListener(onSelector);
    EXPECT_EQ(std::exchange(seen, {}), " 1:1=0 0:1=0");
    EXPECT_EQ(seenAfter("selector 3"), " 0:3up2");
    EXPECT_EQ(seenAfter("selector 15"), " 0:15down4");  // the shorter way round, past 1
    EXPECT_EQ(seenAfter("selector 2"), " 0:2up3");
    panel_Do("switch 3");
    sim_RunFor(200);
    EXPECT_EQ(seenAfter("switch 2"), " 1:2=0");
    sel_Refresh(SELECTOR_SWITCH);
    sim_RunFor(300);
    EXPECT_EQ(seen, " 1:2=0");
}
