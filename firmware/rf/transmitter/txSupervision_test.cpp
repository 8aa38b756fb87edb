#include "rf/transmitter/txSupervision.h"

#include <gtest/gtest.h>

#include <utility>

#include "cp/task/cpEvents.h"
#include "rf/transmitter/txKeying.h"
#include "sim/board/adcChip.h"
#include "sim/board/panel.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

std::string told;

void tellTemperature(uint32_t temperatureClass) {
    constexpr const char* words[] = {"cool ", "warm ", "hot ", "too-hot "};
    told += words[temperatureClass];
}
void tellBlock(uint32_t block) {
    constexpr const char* words[] = {"unblocked ", "blocked-by-heat ", "blocked-by-supply "};
    told += words[block];
}

struct TxSupervision : testing::Test {
    TxSupervision() {
        txSup_SetHooks({
            .temperatureClass = tellTemperature,
            .blockChanged = tellBlock,
            .antennaChanged = [](bool isBad) { told += isBad ? "bad antenna " : "good antenna "; },
        });
        EXPECT_TRUE(txSup_Start());
        EXPECT_FALSE(txSup_Start());
        rf_PostTxObjectConfigure(object, nullptr, {440'100'000, 0, 5});
        sim_RunFor(1000);  // the sensor's average is valid
    }
    static std::string After(const char* change) {
        panel_Do(change);
        sim_RunFor(1000);
        return std::exchange(told, {});
    }
    uint32_t Watts() { return rfBlock_OnAir().keyed ? rfBlock_OnAir().powerMw / 1000 : 0; }
    RunningRf rf;
    TxConfigObject* object = rf_AllocTxObject({});
};

}  // namespace

TEST_F(TxSupervision, HeatTakesPowerAwayAndThenTheTransmitter) {
    rf_RequestKey(object, nullptr);
    const struct {
        const char* change;
        const char* told;
        uint32_t watts;
        bool blocked;
    } steps[] = {
        {"temp 25", "", 5, false},
        {"temp 77", "warm ", 3, false},
        {"temp 72", "", 3, false},  // a little cooler isn't enough
        {"temp 82", "hot ", 1, false},
        {"temp 90", "blocked-by-heat too-hot ", 0, true},
        {"temp 77", "unblocked hot ", 0, false},  // whoever wants to transmit has to ask again
        {"temp 25", "warm cool ", 0, false},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.change);
        EXPECT_EQ(After(step.change), step.told);
        EXPECT_EQ(Watts(), step.watts);
        EXPECT_EQ(txSup_IsBlocked(), step.blocked);
    }
    rf_RequestStop(object, nullptr);
    rf_RequestKey(object, nullptr);
    sim_RunFor(100);
    EXPECT_EQ(Watts(), 5);
    EXPECT_EQ(txSup_GetPowerValue(), 5);
}

TEST_F(TxSupervision, ReportsABadSupplyOnce) {
    sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody& body) {
        told += body.id == CP_SUPPLY_LOW ? "low " : body.id == CP_SUPPLY_TOO_HIGH ? "high " : "? ";
        return true;
    });
    EXPECT_EQ(After("supply 5000"), "");  // nobody wants to know yet
    After("supply 7500");
    txSup_ArmSupplyCheck();
    txSup_OverrideShutdown();
    EXPECT_EQ(After("supply 5000"), "");
    After("supply 7500");
    txSup_EnableShutdown();
    EXPECT_EQ(After("supply 2000"), "");  // no battery at all
    rf_RequestKey(object, nullptr);
    EXPECT_EQ(After("supply 5000"), "blocked-by-supply low ");
    EXPECT_EQ(After("supply 7500"), "");
    EXPECT_EQ(After("supply 9500"), "");
    EXPECT_TRUE(txSup_IsBlocked());  // until the next start
}

TEST_F(TxSupervision, ABadAntennaTakesPowerAwayForAWhile) {
    static uint32_t starts;
    rfBlock_SetListener([] {
        static bool wasKeyed;
        starts += !std::exchange(wasKeyed, rfBlock_OnAir().keyed) && wasKeyed;
    });
    adcChip_Set(ADC_INPUT_TRANSMIT_SENSE, 100);
    rf_RequestKey(object, nullptr);
    EXPECT_EQ(After("temp 25"), "bad antenna ");
    EXPECT_EQ(Watts(), 3);
    adcChip_Set(ADC_INPUT_TRANSMIT_SENSE, 1000);
    sim_RunFor(30'000);
    EXPECT_EQ(Watts(), 3);
    EXPECT_EQ(starts, 2);  // anew once, with less power
    rf_RequestStop(object, nullptr);
    sim_RunFor(1000);
    EXPECT_EQ(told, "");
    rf_RequestKey(object, nullptr);
    sim_RunFor(1000);
    EXPECT_EQ(Watts(), 5);
    rf_RequestStop(object, nullptr);
    sim_RunFor(1000);
    EXPECT_EQ(told, "good antenna ");
}

TEST_F(TxSupervision, FullPowerReturnsHoweverShortTheAntennaWasBad) {
    for (const uint32_t badMs : {8, 12, 20, 50}) {
        SCOPED_TRACE(badMs);
        adcChip_Set(ADC_INPUT_TRANSMIT_SENSE, 100);
        rf_RequestKey(object, nullptr);
        sim_RunFor(badMs);
        adcChip_Set(ADC_INPUT_TRANSMIT_SENSE, 1000);
        sim_RunFor(1000);
        rf_RequestStop(object, nullptr);
        sim_RunFor(31'000);
        rf_RequestKey(object, nullptr);
        sim_RunFor(1000);
        EXPECT_EQ(Watts(), 5);
        rf_RequestStop(object, nullptr);
        sim_RunFor(1000);
    }
}
