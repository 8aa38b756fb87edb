#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "sim/board/switchOnDate.h"
#include "sim/boot/crashReason.h"
#include "sim/cpu/runEnd.h"
#include "sim/sim.h"
#include "sim/testing/eachTest.h"
#include "sim/testing/failures.h"
#include "sim/testing/keptMemory.h"
#include "storage/config/paramEdit.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/lsan_interface.h>
#endif

namespace {

// What is allocated before main() is no leak of a test.
#if defined(__SANITIZE_ADDRESS__)
[[gnu::constructor(101)]] void beginBeforeTests() { __lsan_disable(); }
#endif

CrashPlaces* lastStop;  // shared with the processes of the radios
pid_t testProcess;

// Where a radio stopped is told when the test has failed; many tests want it to.
struct StopTeller : testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { *lastStop = {}; }
    void OnTestEnd(const testing::TestInfo&) override {
        if (failures_Count() == 0 || lastStop->front() == 0) return;
        fprintf(stderr, "the last stop was%s\n", crashReason_Where(*lastStop).c_str());
    }
};

void runTests() {
    testProcess = getpid();
    paramDb_Init(true);  // a module's test runs without settings unless it loads some
    const bool failed = RUN_ALL_TESTS() != 0 || failures_Count() != 0;
    // What a process takes apart at its end, it would do here for each single test.
#if defined(__SANITIZE_ADDRESS__)
    __lsan_do_leak_check();
#endif
    fflush(nullptr);
    _exit(failed ? EXIT_FAILURE : EXIT_SUCCESS);
}

void explain(RunEnd end) {
    if (end == RUN_END_FATAL_STOP) {
        // Without its process no test ends.
        const bool endsTests = getpid() == testProcess;
        const std::string reason = endsTests ? crashReason_Text() : crashReason_Kind();
        fprintf(stderr, "the radio stopped: %s\n", reason.c_str());
        *lastStop = crashReason_Places();
    } else {
        fprintf(stderr, "the radio ended: %d\n", end);
    }
}

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
#if defined(__SANITIZE_ADDRESS__)
    __lsan_enable();
#endif
    keptMemory_Close();
    if (argc > 4 && argv[1] == std::string_view("--each")) {
        eachTest_Fork(static_cast<unsigned>(atoi(argv[2])), argv[3], argv[4]);
    }
    failures_StartCounting();
    switchOnDate_Fix(TEST_DATE);
    void* shared =
        mmap(nullptr, sizeof *lastStop, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) abort();
    lastStop = new (shared) CrashPlaces{};
    testing::UnitTest::GetInstance()->listeners().Append(new StopTeller);
    runEnd_Watch(explain);
    sim_Begin(runTests);
}
