#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include "sim/boot/crashReason.h"
#include "sim/cpu/runEnd.h"
#include "sim/sim.h"
#include "storage/config/paramEdit.h"

namespace {

void runTests() {
    paramDb_Init(true);  // a module's test runs without settings unless it loads some
    exit(RUN_ALL_TESTS());
}

void explain(RunEnd end) {
    if (end == RUN_END_FATAL_STOP) {
        fprintf(stderr, "the radio stopped: %s\n", crashReason_Text().c_str());
    } else {
        fprintf(stderr, "the radio ended: %d\n", end);
    }
}

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    runEnd_Watch(explain);
    sim_Begin(runTests);
}
