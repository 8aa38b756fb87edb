#include "rf/transmitter/txHardware.h"

#include <gtest/gtest.h>

#include "rf/synth/baseband.h"
#include "rf/synth/sequencer.h"

TEST(TxHardware, TimersKeepTheirLimits) {
    rf_SeqReset();
    const struct {
        uint32_t timer;
        uint32_t us;
        HardwareTimerResult result;
        int32_t readBack;
    } cases[] = {
        {TX_HV_ENABLE_ASSERT_DELAY, 5333, HARDWARE_TIMER_DONE, 5333},
        {TX_HV_ENABLE_ASSERT_DELAY, 5334, HARDWARE_TIMER_OUT_OF_RANGE, 5333},
        {TX_ENABLE_ASSERT_DELAY, 500, HARDWARE_TIMER_DONE, 500},
        {TX_ENABLE_ASSERT_DELAY, 4001, HARDWARE_TIMER_OUT_OF_RANGE, 500},
        {110, 5334, HARDWARE_TIMER_NOT_WRITTEN, 0},
        {110, 5, HARDWARE_TIMER_DONE, 5},
        {300, 5, HARDWARE_TIMER_NOT_WRITTEN, -1},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        EXPECT_EQ(rf_SetHardwareTimer(row.timer, row.us), row.result);
        int32_t us;
        EXPECT_EQ(rf_GetHardwareTimer(row.timer, &us),
                  row.readBack < 0 ? HARDWARE_TIMER_UNKNOWN : HARDWARE_TIMER_DONE);
        EXPECT_EQ(us, row.readBack);
    }
}

TEST(TxHardware, IsReleasedWhenTheLastHoldEnds) {
    rf_TxHold(TX_HOLD_INHIBITED | TX_HOLD_PREPARED);
    rf_TxRelease(TX_HOLD_BLOCK_OFF | TX_HOLD_PREPARED);
    EXPECT_EQ(rf_ReadBasebandField(BB_TX_RELEASE), 0);
    rf_TxRelease(TX_HOLD_INHIBITED);
    EXPECT_EQ(rf_ReadBasebandField(BB_TX_RELEASE), 1);
}
