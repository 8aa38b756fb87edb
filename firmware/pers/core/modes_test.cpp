#include "pers/core/modes.h"

#include <gtest/gtest.h>

#include <string>

#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "data/sock.h"
#include "hal/board/adc.h"
#include "hal/board/boardPorts.h"
#include "hal/board/gpio.h"
#include "hal/board/spi.h"
#include "hal/controls/boardInputs.h"
#include "hal/power/supply.h"
#include "hal/serial/serialInterrupt.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "personality/pages.h"
#include "sim/board/panel.h"
#include "sim/sim.h"
#include "storage/config/paramDb.h"
#include "storage/flash/clientRegion.h"

namespace {

uint8_t calibrated = 1;
std::string heard;  // what PERS tells of its mode: "status 0" and "mode 1"
bool othersServed;

bool handlePers(const TaskMessageBody& body) {
    if (body.id == ModeStatusNotice::ID) {
        const auto& notice = static_cast<const ModeStatusNotice&>(body);
        heard += "status " + std::to_string(notice.mode) + " ";
    }
    if (body.id == ModeChange::ID) {
        const auto& change = static_cast<const ModeChange&>(body);
        heard += "mode " + std::to_string(change.modeIndex) + "," + std::to_string(change.status);
    }
    if (body.id == PERS_SERIAL_COUNTERS) othersServed = true;
    sysman_OnStartupMessage(body);
    return true;
}

bool handleCp(const TaskMessageBody& body) {
    if (body.id == CP_MSG_START_NORMAL) {
        osMsg_SendEvent(TASK_ID_PERS, CP_RADIO_STARTED, calibrated);
    }
    return true;
}

void startRadio() {
    sim_StartDatabases(pages_Default());
    clientRegion_InitDefault(false);
    paramDb_MarkChecked();
    hal_InstallSerialInterrupts();
    supply_Init();
    gpio_Init();
    spi_Init();
    adc_Init();
    adc_ScanCached(false);
    sim_StartTask(TASK_ID_FILESYSTEM);
    sim_StartTask(TASK_ID_BUSY_BEE);
    sim_StartTask(TASK_ID_FS_CLIENT, nullptr);
    sim_StartTask(TASK_ID_SISCM_LOW_LATENCY, nullptr);
    sock_Init();
    sim_StartTask(TASK_ID_IO_HI, [](const TaskMessageBody&) { return true; });
    sim_StartTask(TASK_ID_CP, handleCp);
    sim_StartTask(TASK_ID_PERS, handlePers);
    boardInput_Start();
    inp_Init();
}

}  // namespace

TEST(Modes, ARadioWithoutCalibrationCanOnlyBeProgrammed) {
    startRadio();
    calibrated = 0;
    osMsg_SendEvent(TASK_ID_PERS, PERS_START_NORMAL, 1);
    sim_RunFor(100);
    EXPECT_EQ(heard, "status 0 status 3 mode 4,2");
    EXPECT_EQ(sysman_GetModeHandlerIndex(), PERS_MODE_MINIMAL);
}

TEST(Modes, TheStartWaitsForTheIgnitionAndHoldsNobodyUp) {
    startRadio();
    panel_Do("ignition off");
    sim_RunFor(300);
    osMsg_SendEvent(TASK_ID_PERS, PERS_START_NORMAL, 1);
    sim_RunFor(60'000);
    osMsg_SendEvent(TASK_ID_PERS, PERS_SERIAL_COUNTERS);
    EXPECT_TRUE(othersServed);
    EXPECT_EQ(heard, "");
    panel_Do("ignition on");
    sim_RunFor(300);
    EXPECT_EQ(heard, "status 0 mode 1,7");
}
