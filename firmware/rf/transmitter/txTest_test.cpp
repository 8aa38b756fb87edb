#include "rf/transmitter/txTest.h"

#include <gtest/gtest.h>

#include "rf/transmitter/txKeying.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

TEST(TxTest, TransmitsWithoutPower) {
    RunningRf rf;
    TxConfigObject* object = rf_AllocTxObject({});
    rf_PostTxObjectConfigure(object, nullptr, {440'100'000, 0, 5});
    rf_PostTestTransmitB(object);
    rf_RequestKey(object, nullptr);
    sim_RunFor(20);
    EXPECT_TRUE(rfBlock_OnAir().keyed);
    EXPECT_EQ(rfBlock_OnAir().powerMw, 0);
    rf_RequestStop(object, nullptr);
    rf_PostTestTransmitA(true, object);
    rf_RequestKey(object, nullptr);
    sim_RunFor(20);
    EXPECT_EQ(rfBlock_OnAir().powerMw, 5000);
}

TEST(TxTest, APulseEndsByItself) {
    RunningRf rf;
    static bool over;
    EXPECT_FALSE(rf_LevelPulse(1024, nullptr));
    EXPECT_TRUE(rf_LevelPulse(500, [](bool off) { over = off; }));
    EXPECT_EQ(rf_GetLevelRaw(RF_LEVEL_DAC_B), 500);
    sim_RunFor(50);
    EXPECT_FALSE(over);
    sim_RunFor(30);
    EXPECT_TRUE(over);
    EXPECT_EQ(rf_GetLevelRaw(RF_LEVEL_DAC_B), 0);
}
