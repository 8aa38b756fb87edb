#include "rf/synth/rfPath.h"

#include <gtest/gtest.h>

#include "rf/receiver/rxSwitch.h"
#include "rf/synth/bands.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

std::string told;

void onPath(RfPathResult result) {
    constexpr const char* words[] = {"done", "unknown-mode", "refused", "failed"};
    told += std::string("path ") + words[result] + " ";
}
void onTx(const TxCompletion& completion) {
    const bool keyed = completion.result == TX_RESULT_KEYED;
    EXPECT_TRUE(keyed || completion.result == TX_RESULT_OFF) << completion.result;
    told += keyed ? "tx keyed " : "tx off ";
}
void onRx(const RxCompletion& completion) {
    const bool on = completion.kind == RX_IS_ON;
    EXPECT_TRUE(on || completion.kind == RX_IS_OFF) << completion.kind;
    told += on ? "rx on " : "rx off ";
}

struct RfPath : testing::Test {
    RfPath() {
        rf_PostPathConfig({.profile = profile,
                           .params = {.frequency = 440'100'000, .filter = RX_FILTER_KEEP},
                           .object = object,
                           .key = {435'100'000, 0, 5},
                           .mode = TX_PATH_NORMAL,
                           .done = onPath});
        EXPECT_EQ(After(0), "path done ");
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
    EXPECT_EQ(After(20), "path done ");
    const RfOnAir now = rfBlock_OnAir();
    EXPECT_TRUE(now.dspSwitches);
    EXPECT_NEAR(now.transmitHz, 435'100'000, 3);
    EXPECT_NEAR(now.receiveHz, 440'100'000, 3);

    rx_RequestRxOn(profile, onRx);
    rf_RequestKey(object, onTx);
    rf_RequestStop(object, onTx);
    EXPECT_EQ(After(20), "tx keyed tx off ");  // the receiver is the DSP's
    rf_PostPathRequest({TX_PATH_NORMAL, nullptr, false, nullptr, onPath});
    EXPECT_EQ(After(20), "path done rx off ");
    rx_RequestRxOn(profile, onRx);
    EXPECT_EQ(After(20), "rx on ");
    rf_RequestKey(object, onTx);
    EXPECT_EQ(After(20), "tx keyed ");
    EXPECT_TRUE(rfBlock_OnAir().keyed);
}

TEST_F(RfPath, RefusesWhatMakesNoSense) {
    rf_PostPathRequest({TxPathMode{3}, nullptr, false, nullptr, onPath});
    rf_PostPathRequest({TX_PATH_NORMAL, nullptr, true, profile, onPath});
    rf_PostPathRequest({TX_PATH_NORMAL, nullptr, false, nullptr, onPath});
    EXPECT_EQ(After(0), "path unknown-mode path refused path done ");
    rf_RequestKey(object, nullptr);
    sim_RunFor(20);
    rf_PostPathRequest({TX_PATH_DSP, nullptr, false, nullptr, onPath});
    EXPECT_EQ(After(0), "path failed ");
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
