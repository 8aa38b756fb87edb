#include "sim/testing/powerCut.h"

#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "sim/cpu/runEnd.h"
#include "sim/testing/failures.h"
#include "storage/flash/flash.h"

namespace {

uint8_t byteAt(uint32_t offset) {
    uint8_t byte;
    flash_ReadOrDie(FLASH_FILES, 0, offset, 1, &byte);
    return byte;
}

void write(uint32_t offset, uint8_t byte) {
    ASSERT_TRUE(flash_Program(FLASH_FILES, 0, offset, 1, &byte));
}

void writeFlagBeforeData() {
    flash_Init();
    write(0, 0);
    write(2, 0x5A);
}

void mendOnlyWhatIsTorn() {  // and forgets that the mending may be torn as well
    flash_Init();
    if (byteAt(0) == 0xFF) return;
    if (byteAt(4) == 0 && byteAt(6) != 0) _exit(1);
    write(4, 0);
    write(6, 0);
}

}  // namespace

TEST(PowerCut, FindsAFaultInTheOrderOfWrites) {
    EXPECT_NONFATAL_FAILURE(sim_CutPowerEverywhere([] {}, writeFlagBeforeData,
                                                   [] {
                                                       flash_Init();
                                                       if (byteAt(0) == 0 && byteAt(2) != 0x5A)
                                                           _exit(1);
                                                   }),
                            "flash operation 1, the program of 2 bytes at 0x60000");
}

TEST(PowerCut, FindsAFaultInARecovery) {
    sim_CutPowerEverywhere([] {}, writeFlagBeforeData, mendOnlyWhatIsTorn);
    EXPECT_NONFATAL_FAILURE(
        sim_CutPowerEverywhere([] {}, writeFlagBeforeData, mendOnlyWhatIsTorn, {.again = true}),
        "left mixed\npower cut in flash operation 1, the program of 2 bytes at 0x60004");
}

TEST(PowerCut, AFailedExpectationIsKnownHoweverTheRunEnds) {
    std::vector<SimEnd> ends;
    for (const RunEnd end : {RUN_END_RESTART, RUN_END_FATAL_STOP, RUN_END_POWER_CUT}) {
        ends.push_back(sim_Boot(~0u, [end] {
            ADD_FAILURE() << "as the test wants";
            runEnd_Leave(end);
        }));
    }
    failures_Forget();
    EXPECT_EQ(ends, std::vector(3, SIM_FAILED));
}

TEST(PowerCut, KeepsWhatWasWrittenAndNoted) {
    const auto writeThree = [] {
        flash_Init();
        for (uint32_t i = 0; i < 3; i++) {
            write(2 * i, 0);
            sim_Note(i + 1);
        }
    };
    EXPECT_EQ(sim_Boot(3, writeThree), SIM_POWER_CUT);
    EXPECT_EQ(sim_Noted(), 2u);
    flash_Init();
    EXPECT_EQ(byteAt(0) | byteAt(2), 0);
    EXPECT_EQ(sim_Boot(4, writeThree), SIM_FINISHED);
}
