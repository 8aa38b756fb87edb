#include "cp/task/cpTask.h"

#include <gtest/gtest.h>

#include "cp/task/cpMessages.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

struct CpTask : testing::Test {
    std::string After(uint16_t id, uint8_t value = 0) {
        osMsg_SendEvent(TASK_ID_CP, id, value);
        sim_RunFor(400);
        return radio.Told();
    }
    RunningCp radio;
};

}  // namespace

TEST_F(CpTask, ServesBetweenStartAndStop) {
    constexpr uint16_t UNKNOWN = 0x1002;
    EXPECT_EQ(After(UNKNOWN), "");
    EXPECT_EQ(After(CP_MSG_TX_ABORT_ALL), "tx-off ");
    EXPECT_EQ(After(CP_MSG_START_NORMAL), "started ");
    EXPECT_EQ(After(CP_MSG_TX_SENSE_ALARM), "sense-alarm ");
    EXPECT_EQ(After(CP_MSG_RESERVED_CHANNEL_REQUEST) + After(CP_MSG_RESERVED_NOTICE), "");
    EXPECT_EQ(sim_StopOf([this] { After(UNKNOWN); }).a, UNKNOWN);
    EXPECT_EQ(sim_StopOf([this] { After(CP_MSG_START_NORMAL); }).a, CP_MSG_START_NORMAL);
    EXPECT_EQ(After(CP_MSG_STOP), "stopped ");
    EXPECT_EQ(After(CP_MSG_TX_SENSE_ALARM), "");
}

TEST_F(CpTask, LateTimersOfConventionalChannelsDoNoHarmInTrunkedOperation) {
    After(CP_MSG_START_MPT);
    EXPECT_EQ(After(CP_MSG_DATA_RX_HOLD) + After(CP_MSG_DATA_TX_WATCHDOG), "");
    EXPECT_EQ(After(PrioritySample::ID), "");
}

TEST_F(CpTask, StopsWhenTheDspReportsAFault) {
    constexpr uint16_t FAULT = 7;
    constexpr uint8_t STATUS = 91;
    dspChip_ReportWords(STATUS, FAULT);
    sim_RunFor(11'000);  // nobody cares before the start
    After(CP_MSG_START_NORMAL);
    dspChip_ReportWords(STATUS, 2);  // this hardware
    const SimStop stop = sim_StopOf([] {
        dspChip_ReportWords(STATUS, FAULT);
        sim_RunFor(11'000);
    });
    EXPECT_EQ(stop.a, FAULT);
}
