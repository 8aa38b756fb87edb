#include "hal/board/accel.h"

#include <gtest/gtest.h>

#include <string>

#include "hal/board/spi.h"
#include "platform/BaseLibrary/sidata.h"
#include "sim/board/accelChip.h"
#include "sim/sim.h"

namespace {

std::string printed;

bool takeReply(const TaskMessageBody& body) {
    printed += sidata_GetText(static_cast<const TestCommandReply&>(body).result.values);
    return true;
}

void askByConsole() {
    TestCommandBlock command{.commandId = 0xEE, .parameters = {}};
    sidata_Init(command.parameters, sidata_FLAVOUR_NONE);
    TestCommandResult result{};
    accel_TestCommand(command, result);
    EXPECT_EQ(result.status, TEST_STATUS_OK);
}

}  // namespace

TEST(Accel, TwoTasksReadIt) {
    spi_Init();
    sim_StartTask(TASK_ID_PERS, takeReply);
    sim_StartTask(TASK_ID_IO_HI, nullptr);
    sim_StartTask(TASK_ID_CP, nullptr);
    accelChip_Set(-10, 0, 300);
    int16_t xyz[3];
    uint32_t flags;
    EXPECT_EQ(accel_Read(xyz, &flags), ACCEL_NOT_STARTED);
    osMsg_Call<askByConsole>(TASK_ID_CP);
    sim_RunFor(100);
    EXPECT_EQ(printed, "X: 10 Y: 0 Z: -300\r");
    EXPECT_EQ(accel_Read(xyz, &flags), ACCEL_OK);
    EXPECT_EQ(xyz[2], -300);
}
