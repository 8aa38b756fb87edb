// Runs tests inside the radio's kernel: a test's body is a thread of priority 30, so whatever it
// sends runs at once.
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/kernel.h"
#include "sim/kernel/scheduler.h"

namespace {

KernelThread thread;

void runTests(uintptr_t) { exit(RUN_ALL_TESTS()); }

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    cyg_thread_create(30, runTests, 0, "test", nullptr, 0, &thread);
    cyg_thread_resume(&thread);
    scheduler_Start();
}
