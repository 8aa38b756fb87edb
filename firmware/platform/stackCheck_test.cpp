#include "platform/stackCheck.h"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/osMsg.h"
#include "sim/sim.h"

namespace {

constexpr uint32_t DEEP = 20'000;

[[gnu::noinline]] void useStack() {
    volatile char bytes[DEEP];
    for (volatile char& byte : bytes) byte = 1;
}

bool onEvent(const TaskMessageBody& body) {
    if (body.id == 0x142E) osTask_StackCheckStep();
    return body.id == 0x142E;
}

uint32_t usedBy(const char* name) {
    uint16_t count;
    const StackUse* records = osTask_StackCheckTable(&count);
    for (const StackUse* record = records; record < records + count; record++) {
        if (record->name && !strcmp(record->name, name)) {
            EXPECT_LT(record->used, record->size);
            return record->used;
        }
    }
    return 0;
}

}  // namespace

TEST(StackCheck, MeasuresAThreadASecondAndKeepsTheMost) {
    sim_StartTask(TASK_ID_PERS, onEvent);
    sim_StartTask(TASK_ID_CP, nullptr);
    osTask_StackCheckInit(23, 0x142E, TASK_ID_PERS);
    sim_RunFor(20'000);
    const uint32_t before = usedBy("CP task");
    EXPECT_GT(before, 0u);
    EXPECT_LT(before, DEEP);
    osMsg_Call<useStack>(TASK_ID_CP);
    sim_RunFor(20'000);
    EXPECT_GE(usedBy("CP task"), DEEP);
    EXPECT_LT(usedBy("PERS task"), DEEP);
}
