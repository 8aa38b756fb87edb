#include <gtest/gtest.h>

#include <string>

#include "hal/board/spi.h"
#include "platform/osMsg.h"
#include "sim/sim.h"

namespace {

size_t threadsNamed(const std::string& name) {
    size_t count = 0;
    KernelThread* thread = nullptr;
    while ((thread = cyg_thread_next(thread)) != nullptr) count += thread->name == name;
    return count;
}

}  // namespace

TEST(TaskTable, TheRadioStartsAllItsTasksAndForgetsWhoStartedThem) {
    sim_StartRadio();
    sim_RunFor(10);
    EXPECT_EQ(threadsNamed(""), 1u);
    sim_RunFor(5'000);
    EXPECT_EQ(threadsNamed(""), 0u);
    for (uint8_t id = 0; id < TASK_COUNT; id++) {
        EXPECT_EQ(threadsNamed(osTask_Entry(static_cast<TaskId>(id))->name), 1u) << unsigned{id};
    }
}

TEST(TaskTable, TheStartGoesOnAfterACrash) {
    spi_Init();
    osTask_RegisterTask(*osTask_Entry(TASK_ID_FS_CLIENT));  // it never runs: its mail stays
    sim_StartTask(TASK_ID_UIMMI_ENGINE);
    osTask_SendStartNotice(0);
    Mailbox* mailbox = osTask_Mailbox(TASK_ID_FS_CLIENT);
    ASSERT_EQ(mailbox->pending, 1);
    osMsg_ReceiveBody(mailbox);
    EXPECT_EQ(osMsg_CurrentId(mailbox), reinterpret_cast<uintptr_t>(&osTask_FsClientStartStep2));
}
