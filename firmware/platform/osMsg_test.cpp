#include "platform/osMsg.h"

#include <gtest/gtest.h>

#include <string>

#include "sim/sim.h"

namespace {
std::string trace;
void answer(int n) { trace += "a" + std::to_string(n); }
void ask(int n) {
    trace += "q" + std::to_string(n);
    osMsg_Call<answer>(TASK_ID_CP, n);
}
}  // namespace

TEST(OsMsg, First) {
    sim_StartTask(TASK_ID_CP, nullptr);
    sim_StartTask(TASK_ID_PERS, nullptr);
    osMsg_Call<ask>(TASK_ID_PERS, 5);
    EXPECT_EQ(trace, "q5a5");
    sim_RunFor(100);
}
