#include "rf/synth/rfPath.h"

#include <gtest/gtest.h>

#include "rf/receiver/rxSwitch.h"
#include "rf/synth/bands.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

std::string told;

void onPath(RfPathResult result) { told += "path " + std::to_string(result) + " "; }
void onTx(const TxCompletion& completion) {
    told += "tx " + std::to_string(completion.result) + " ";
}
void onRx(const RxCompletion& completion) { told += "rx " + std::to_string(completion.kind) + " "; }

struct RfPath : testing::Test {
    RfPath() {
        rf_PostPathConfig({.profile = profile,
                           .params = {.frequency = 440'100'000, .filter = RX_FILTER_KEEP},
                           .object = object,
                           .key = {435'100'000, 0, 5},
                           .mode = TX_PATH_NORMAL,
                           .done = onPath});
        EXPECT_EQ(After(0), "path 0 ");
    }
    static std::string After(uint32_t ms) {
        sim_RunFor(ms);
        return std::exchange(told, {});
    }
    RunningRf rf;
    RxProfile* profile = rx_AllocProfile({});
    TxConfigObject* object = rf_AllocTxObject({});
};

}  // namespace

TEST_F(RfPath, TheDspGetsBothFrequenciesAndNobodyStaysWithoutAnAnswer) {
    rf_PostPathRequest({TX_PATH_DSP, object, false, profile, onPath});
    EXPECT_EQ(After(20), "path 0 ");
    const RfOnAir now = rfBlock_OnAir();
    EXPECT_TRUE(now.dspSwitches);
    EXPECT_NEAR(now.transmitHz, 435'100'000, 3);
    EXPECT_NEAR(now.receiveHz, 440'100'000, 3);

    rx_RequestRxOn(profile, onRx);
    rf_RequestKey(object, onTx);
    rf_RequestStop(object, onTx);
    EXPECT_EQ(After(20), "tx 5 tx 0 ");  // the receiver is the DSP's
    rf_PostPathRequest({TX_PATH_NORMAL, nullptr, false, nullptr, onPath});
    EXPECT_EQ(After(20), "path 0 rx 0 ");
    rx_RequestRxOn(profile, onRx);
    EXPECT_EQ(After(20), "rx 3 ");
    rf_RequestKey(object, onTx);
    EXPECT_EQ(After(20), "tx 5 ");
    EXPECT_TRUE(rfBlock_OnAir().keyed);
}

TEST_F(RfPath, RefusesWhatMakesNoSense) {
    rf_PostPathRequest({TxPathMode{3}, nullptr, false, nullptr, onPath});
    rf_PostPathRequest({TX_PATH_NORMAL, nullptr, true, profile, onPath});
    rf_PostPathRequest({TX_PATH_NORMAL, nullptr, false, nullptr, onPath});
    EXPECT_EQ(After(0), "path 1 path 2 path 0 ");
    rf_RequestKey(object, nullptr);
    sim_RunFor(20);
    rf_PostPathRequest({TX_PATH_DSP, nullptr, false, nullptr, onPath});
    EXPECT_EQ(After(0), "path 3 ");
    EXPECT_TRUE(rfBlock_OnAir().keyed);
}

TEST_F(RfPath, OnlyTheLastToWaitForIoHiIsCalled) {
    {
        const SchedulerLock lock;
        rf_SyncWithIoHi([] { told += "a"; });
        rf_SyncWithIoHi([] { told += "b"; });
        rf_PostSelectAllSegments();
    }
    EXPECT_EQ(After(0), "b");
    EXPECT_TRUE(rf_InRangeListB(435'100'000));
}
