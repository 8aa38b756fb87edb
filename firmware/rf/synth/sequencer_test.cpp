#include "rf/synth/sequencer.h"

#include <gtest/gtest.h>

#include "platform/hw.h"
#include "sim/sim.h"

TEST(Sequencer, GivesEachOfItsBanksOnce) {
    rf_SeqReset();
    for (uint8_t bank = 1; bank <= 15; bank++) EXPECT_EQ(rf_SeqAllocBank(), bank);
    EXPECT_EQ(rf_SeqAllocBank(), NO_BANK);
    EXPECT_FALSE(rf_RxSlotAlloc(3));
    rf_SeqFreeBank(0);
    EXPECT_EQ(rf_SeqAllocBank(), NO_BANK);
    rf_SeqFreeBank(9);
    EXPECT_FALSE(rf_SeqWriteBankReg(9, 0, 1));
    EXPECT_TRUE(rf_RxSlotAlloc(3));
    EXPECT_EQ(hw_Read32(0x80000800), 0x9000);
    EXPECT_FALSE(rf_RxSlotAlloc(3));  // has one
    uint32_t value;
    EXPECT_FALSE(rf_SeqReadBankField(0, {3, 16, 17}, &value));
}

TEST(Sequencer, TakesBytesWithTheLowestFirst) {
    rf_SeqReset();
    const SeqBytes bytes = {1, 2, 3, 4};
    const uint8_t handle = rf_SeqHandleCreate(bytes);
    EXPECT_EQ(rf_SeqHandleBank(handle), 1);
    EXPECT_EQ(hw_Read32(0x80000840), 67'305'985);
    rf_SeqHandleRelease(handle);
    EXPECT_FALSE(rf_SeqHandleUpdate(handle, bytes));
    EXPECT_TRUE(sim_StopOf([] { rf_SeqHandleRelease(8); }).stopped);
}
