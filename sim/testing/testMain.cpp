#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "sim/boot/crashReason.h"
#include "sim/cpu/runEnd.h"
#include "sim/sim.h"
#include "sim/testing/failures.h"
#include "storage/config/paramEdit.h"

namespace {

void runTests() {
    paramDb_Init(true);  // a module's test runs without settings unless it loads some
    const bool failed = RUN_ALL_TESTS() != 0 || failures_Count() != 0;
    exit(failed ? EXIT_FAILURE : EXIT_SUCCESS);
}

void explain(RunEnd end) {
    if (end == RUN_END_FATAL_STOP) {
        // Nobody reads where a stop was that the test wants.
        const bool wanted = testing::internal::InDeathTestChild();
        const std::string reason = wanted ? crashReason_Kind() : crashReason_Text();
        fprintf(stderr, "the radio stopped: %s\n", reason.c_str());
    } else {
        fprintf(stderr, "the radio ended: %d\n", end);
    }
}

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    failures_StartCounting();
    runEnd_Watch(explain);
    sim_Begin(runTests);
}
