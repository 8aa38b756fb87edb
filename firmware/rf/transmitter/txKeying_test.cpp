#include "rf/transmitter/txKeying.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <random>
#include <utility>

#include "platform/osClock.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/baseband.h"
#include "rf/transmitter/vcoCal.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

constexpr struct {
    TxResult result;
    TxReason reason;
    const char* word;
} words[] = {
    {TX_RESULT_OFF, TX_REASON_NONE, "stopped"},
    {TX_RESULT_OFF, TX_REASON_NOT_READY, "not-ready"},
    {TX_RESULT_ENDED, TX_REASON_NONE, "ended"},
    {TX_RESULT_PREPARED, TX_REASON_NONE, "prepared"},
    {TX_RESULT_PREPARED, TX_REASON_NOT_KEYED, "inhibited"},
    {TX_RESULT_SUPERSEDED, TX_REASON_NONE, "superseded"},
    {TX_RESULT_KEYED, TX_REASON_NONE, "keyed"},
    {TX_RESULT_NOT_STARTED, TX_REASON_NOT_STARTED, "not-started"},
    {TX_RESULT_REPLACED, TX_REASON_OTHER_OBJECT, "replaced"},
    {TX_RESULT_OTHER_OBJECT, TX_REASON_OTHER_OBJECT, "other-object"},
    {TX_RESULT_INVALID, TX_REASON_NO_OBJECT, "no-object"},
    {TX_RESULT_INVALID, TX_REASON_NO_FREQUENCY, "no-frequency"},
};

std::string told;  // the answers, and the carrier's edges: "on keyed off stopped "
size_t answers;

void onTx(const TxCompletion& completion) {
    answers++;
    const auto* row = std::find_if(std::begin(words), std::end(words), [&](const auto& entry) {
        return entry.result == completion.result && entry.reason == completion.reason;
    });
    ASSERT_NE(row, std::end(words)) << completion.result << " " << completion.reason;
    told += std::string(row->word) + " ";
}

void watchCarrier() {
    static bool carrier;
    if (rfBlock_OnAir().keyed == carrier) return;
    carrier = !carrier;
    told += carrier ? "on " : "off ";
}

struct TxKeying : testing::Test {
    TxKeying() : a(allocate(440'100'000)), b(allocate(441'000'000)) {
        rfBlock_SetListener(watchCarrier);
    }
    static TxConfigObject* allocate(uint32_t hz) {
        TxConfigObject* object = rf_AllocTxObject({});
        rf_PostTxObjectConfigure(object, nullptr, {hz, 0, 5});
        return object;
    }
    static std::string After(uint32_t ms) {
        sim_RunFor(ms);
        return std::exchange(told, {});
    }
    RunningRf rf;
    TxConfigObject* a;
    TxConfigObject* b;
};

// Letters stand for requests that come at once: K key, P prepare, 0 prepare in mode 0, S stop; in
// capitals with the first object, k and s with the second one.
void request(const char* letters, TxConfigObject* a, TxConfigObject* b) {
    for (; *letters != 0; letters++) {
        switch (*letters) {
            case 'K':
                rf_RequestKey(a, onTx);
                break;
            case 'P':
                rf_RequestPrepare(a, onTx);
                break;
            case '0':
                rf_RequestPrepareMode0(a, onTx);
                break;
            case 'S':
                rf_RequestStop(a, onTx);
                break;
            case 'k':
                rf_RequestKey(b, onTx);
                break;
            case 's':
                rf_RequestStop(b, onTx);
                break;
        }
    }
}

}  // namespace

TEST_F(TxKeying, AnswersEachRequestAndTheCarrierFollows) {
    const struct {
        const char* requests;
        const char* told;
    } steps[] = {
        {"S", "not-started "},                   // nothing to stop
        {"P", "prepared "},                      // ready, without a carrier
        {"K", "on keyed "},                      //
        {"k", "other-object "},                  // the first object has the transmitter
        {"S", "off stopped "},                   //
        {"S", "not-started "},                   //
        {"PK", "superseded on keyed "},          // the key takes the preparation over
        {"SK", "off stopped on keyed "},         //
        {"KKS", "replaced keyed off stopped "},  // it was on
        {"0", "prepared "},
        {"S", "stopped "},
        {"ks", "on keyed off stopped "},
    };
    After(0);
    for (const auto& step : steps) {
        SCOPED_TRACE(step.requests);
        request(step.requests, a, b);
        EXPECT_EQ(After(50), step.told);
    }
    EXPECT_EQ(rf_TxKeyTime(), 0);
}

TEST_F(TxKeying, RefusesWhatCantBeKeyed) {
    rf_RequestKey(nullptr, onTx);
    rf_RequestKey(allocate(0), onTx);
    EXPECT_EQ(After(50), "no-object no-frequency ");
    rf_TxMachineStop();
    rf_RequestKey(a, onTx);
    EXPECT_EQ(After(50), "not-ready ");
}

// Each request gets one answer, whatever it meets; after the last one the transmitter is off, and
// it keys again.
TEST_F(TxKeying, NeverStaysOnWhateverIsAsked) {
    std::mt19937 random(1);
    simClock_Seed(1);
    for (int i = 0; i < 1000; i++) {
        std::string asked;
        answers = 0;
        for (size_t count = random() % 6; asked.size() < count;) {
            asked += "KP0S"[random() % 4];
            request(&asked.back(), a, b);
            osClock_BusyWaitUs(random() % 9000);
            if (random() % 4 == 0) rf_RekeyForPowerChange();
        }
        SCOPED_TRACE(asked);
        request("S", a, b);
        After(100);
        EXPECT_EQ(answers, asked.size() + 1);
        ASSERT_EQ(rfBlock_States().transmitter, RF_STATE_OFF);
        request("KS", a, b);
        ASSERT_EQ(After(20), "on keyed off stopped ");
    }
}

TEST_F(TxKeying, DoesntKeyWhileItIsInhibitedOrLater) {
    uint8_t handle = TX_INHIBIT_NONE;
    rf_ClaimTxInhibit(&handle);
    request("KKPK", a, b);
    EXPECT_EQ(After(60), "replaced superseded inhibited inhibited ");
    rf_ReleaseTxInhibit(&handle, false);
    EXPECT_EQ(After(20), "");
    rf_RequestKey(a, onTx);
    EXPECT_EQ(After(20), "on keyed ");
}

TEST_F(TxKeying, ReportsASynthesizerThatDoesntLock) {
    rfBlock_BreakLock(true);
    rf_RequestKey(a, onTx);
    EXPECT_EQ(After(20), "ended ");
    rf_RequestStop(a, onTx);
    rfBlock_BreakLock(false);
    EXPECT_EQ(After(20), "stopped ");
    rf_RequestKey(a, onTx);
    EXPECT_EQ(After(20), "on keyed ");
}

TEST_F(TxKeying, TheDspTakesTheTransmitterAndGivesItBack) {
    ASSERT_TRUE(rf_SetTxPathMode(TX_PATH_DSP));
    rf_RequestKey(a, onTx);
    rf_RequestStop(a, onTx);
    EXPECT_EQ(After(20), "keyed stopped ");  // it is the DSP's carrier
    ASSERT_TRUE(rf_SetTxPathMode(TX_PATH_NORMAL));
    rf_RequestKey(a, onTx);
    EXPECT_EQ(After(20), "on keyed ");
    EXPECT_FALSE(rf_SetTxPathMode(TX_PATH_DSP));
    EXPECT_EQ(rf_GetTxPathMode(), TX_PATH_NORMAL);
}

TEST_F(TxKeying, WorksAfterAnotherStartOfTheSection) {
    ASSERT_TRUE(rf_SetTxPathMode(TX_PATH_DSP));
    rf_StopLayer();
    rf_StartLayer();
    EXPECT_EQ(rf_GetTxPathMode(), TX_PATH_NORMAL);
    request("KS", a, b);
    EXPECT_EQ(After(50), "on keyed off stopped ");
}

TEST_F(TxKeying, DeviatesAsTheBandwidthAsks) {
    vcoCal_ApplyStored();
    constexpr uint32_t deviations[] = {2500, 4000, 5000};
    for (uint32_t bandwidthClass = 0; bandwidthClass < 3; bandwidthClass++) {
        rf_PostTxObjectConfigure(a, nullptr, {440'100'000, bandwidthClass, 5});
        request("K", a, b);
        sim_RunFor(20);
        EXPECT_NEAR(rfBlock_OnAir().deviationHz, deviations[bandwidthClass], 1);
    }
}

// An interrupt that was lost.
TEST_F(TxKeying, GoesOnAfterACheckOfTheSequencersState) {
    cyg_interrupt_mask(VECTOR_BASEBAND);
    rf_RequestKey(a, onTx);
    EXPECT_EQ(After(20), "on ");
    rf_PostStateCheck();
    EXPECT_EQ(After(0), "keyed ");
    rf_RequestStop(a, onTx);
    EXPECT_EQ(After(20), "off ");
    rf_PostStateCheck();
    EXPECT_EQ(After(0), "stopped ");
}

TEST_F(TxKeying, ChangesThePowerOfARunningTransmission) {
    const auto watts = [] { return rfBlock_OnAir().powerMw / 1000; };
    rf_RequestKey(a, onTx);
    sim_RunFor(20);
    const struct {
        uint32_t row;
        uint32_t watts;
    } steps[] = {{1, 1}, {3, 3}, {0, 0}, {5, 5}, {6, 7}};
    for (const auto& step : steps) {
        rf_PostTxObjectPowerRow(a, nullptr, step.row);
        EXPECT_EQ(watts(), step.watts);
    }
    rf_SetTxPowerRowTimed(3, true);
    EXPECT_EQ(watts(), 3);
    told.clear();
    rf_RekeyForPowerChange();
    EXPECT_EQ(After(50), "off on ");
    sim_RunFor(30'000);
    EXPECT_EQ(watts(), 3);  // not before the transmission has ended
    rf_RequestStop(a, onTx);
    sim_RunFor(20);
    rf_RequestKey(a, onTx);
    sim_RunFor(20);
    EXPECT_EQ(watts(), 7);
}

// A limit may come before the first channel.
TEST(TxPower, ALimitHoldsForObjectsThatComeLater) {
    RunningRf rf;
    rf_SetTxPowerRowTimed(1, false);
    TxConfigObject* object = TxKeying::allocate(440'100'000);
    rf_RequestKey(object, nullptr);
    sim_RunFor(20);
    EXPECT_EQ(rfBlock_OnAir().powerMw, 1000);
}
