#include "rf/receiver/squelchResult.h"

#include <gtest/gtest.h>

#include "platform/osClock.h"
#include "platform/osMsg.h"
#include "sim/dsp/dspChip.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

// The DSP's word reaches the CP task while it is at something else.
void hearThenLeaveChannel() {
    dspChip_ReportWords(5, 1);
    osClock_BusyWaitUs(1000);
    rf_ClearSquelchResult();
}

}  // namespace

TEST(SquelchResult, CountsForThePresentChannelOnly) {
    RunningRf rf;
    rf_StartSquelchResult();
    bool open;
    EXPECT_FALSE(rf_ReadSquelchResult(&open));
    for (uint16_t result : {1, 2}) {
        dspChip_ReportWords(5, result);
        sim_RunFor(10);
        EXPECT_TRUE(rf_ReadSquelchResult(&open));
        EXPECT_EQ(open, result == 1);
    }
    osMsg_Call<hearThenLeaveChannel>(TASK_ID_CP);
    sim_RunFor(10);
    EXPECT_FALSE(rf_ReadSquelchResult(&open));
}
