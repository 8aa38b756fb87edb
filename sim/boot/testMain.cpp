// Runs tests inside the radio's kernel: a test's body is a thread of priority 30, so whatever it
// sends runs at once. Memory, time and timers stand; everything else a test starts itself.
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/kernel.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osHiRes.h"
#include "platform/osTimer.h"
#include "sim/board/board.h"
#include "sim/kernel/scheduler.h"

namespace {

KernelThread thread;

void runTests(uintptr_t) { exit(RUN_ALL_TESTS()); }

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    board_PowerOn();
    osHeap_InitStatistics();
    osClock_Init();
    osTimer_Init();
    osHiRes_Init();
    cyg_thread_create(30, runTests, 0, "test", nullptr, 0, &thread);
    cyg_thread_resume(&thread);
    scheduler_Start();
}
