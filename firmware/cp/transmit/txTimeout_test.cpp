#include "cp/transmit/txTimeout.h"

#include <gtest/gtest.h>

#include "sim/sim.h"
#include "sim/testing/runningCp.h"

namespace {

TxTimeLimit limit;

}  // namespace

TEST(TxTimeout, WarnsEndsAndLocksOut) {
    const struct {
        TxTimeLimit limit;
        uint32_t ms;  // until the user lets go
        const char* told;
    } cases[] = {
        {{true, 0, 5}, 60'000, ""},
        {{true, 10, 0}, 11'000, "timeout "},
        {{true, 11, 0}, 1'100, "warning "},
        {{true, 11, 5}, 12'000, "warning timeout lockout+ lockout- "},
        {{true, 11, 5}, 10'000, "warning "},
        {{true, 25, 0}, 1000, ""},
    };
    RunningCp radio;
    radio.Start();
    radio.Told();
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        limit = test.limit;
        osMsg_PostCall(TASK_ID_CP, [] {
            txTimeout_Configure(limit);
            txTimeout_Start();
        });
        sim_RunFor(test.ms);
        osMsg_PostCall(TASK_ID_CP, txTimeout_Stop);
        sim_RunFor(20'000);
        EXPECT_EQ(radio.Told(), test.told);
    }
}

// A user who talks on when his emergency is over.
TEST(TxTimeout, BeginsWhenItIsNoLongerLifted) {
    RunningCp radio;
    radio.Start();
    osMsg_PostCall(TASK_ID_CP, [] {
        txTimeout_Configure({true, 11, 0});
        txTimeout_Clear();
        txTimeout_Start();
    });
    sim_RunFor(20'000);
    radio.Told();
    osMsg_PostCall(TASK_ID_CP, txTimeout_Restore);
    sim_RunFor(12'000);
    EXPECT_EQ(radio.Told(), "warning timeout ");
}
