#include "rf/synth/rfDirection.h"

#include <gtest/gtest.h>

#include "sim/testing/runningRf.h"

TEST(RfDirection, TellsTheDspInOrder) {
    RunningRf rf;
    rf_AudioLevelsInit();
    rf.Traffic();
    const struct {
        void (*turn)();
        const char* sent;
    } cases[] = {
        {rf_LinkHandOver, "4\n6\n"},
        {rf_LinkRestore, "5\n79: 0004 1000 39AE 4CCC 3A98 7333\n"},
        {rf_LinkActivate, "5\n79: 0004 1000 39AE 4CCC 3A98 7333\n"},
    };
    for (const auto& row : cases) {
        row.turn();
        EXPECT_EQ(rf.Traffic(), row.sent);
    }
}
