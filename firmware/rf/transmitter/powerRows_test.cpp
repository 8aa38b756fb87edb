#include "rf/transmitter/powerRows.h"

#include <gtest/gtest.h>

#include "rf/transmitter/txKeying.h"
#include "settings/board.h"
#include "sim/board/rfBlock.h"
#include "sim/sim.h"
#include "sim/testing/runningRf.h"

namespace {

struct Damage {
    const char* name;
    ParamField field;
    uint32_t element;
    uint32_t value;
    uint32_t milliwatts;
};
void PrintTo(const Damage& damage, std::ostream* out) { *out << damage.name; }

constexpr uint32_t DEFAULT_POWER = 1000;  // for all frequencies alike

constexpr Damage damages[] = {
    {"None", powerBand_wordA, 0, 128, 5000},
    {"RampWithoutItsShape", rampOfRow_shape, 4, 6, DEFAULT_POWER},
    {"FrequenciesThatFall", powerBand_frequencyHz, 2, 1, DEFAULT_POWER},
    {"NoModulus", reference_modulus, 0, 0, 5000},
    {"NoDivider", reference_divider, 0, 0, 5000},
    {"NoCrystal", band_crystalHz, 0, 0, 5000},
    {"NoSecondReference", reference_secondHz, 0, 0, 5000},
};

void expectTransmission(uint32_t milliwatts) {
    const TxKey key{440'100'000, 0, 5};
    TxConfigObject* object = rf_AllocTxObject(key);
    rf_PostTxObjectConfigure(object, nullptr, key);
    rf_RequestKey(object, nullptr);
    sim_RunFor(20);
    const RfOnAir now = rfBlock_OnAir();
    EXPECT_TRUE(now.keyed);
    EXPECT_EQ(now.transmitHz, key.frequency);
    EXPECT_EQ(now.powerMw, milliwatts);
}

class DamagedRadio : public testing::TestWithParam<Damage> {};

}  // namespace

TEST(PowerRows, WhatComesWhileTheRadioGoesOffStopsNothing) {
    const RunningRf rf;
    const SimStop stop = sim_StopOf([] {
        rf_ReleaseTxRampTables();
        const TxKey key{440'100'000, 0, 5};
        TxConfigObject* object = rf_AllocTxObject(key);
        rf_PostTxObjectConfigure(object, nullptr, key);
        sim_RunFor(20);
        EXPECT_FALSE(rf_WriteTxRampCoefficients({}, object));
    });
    EXPECT_FALSE(stop.stopped);
}

TEST_P(DamagedRadio, TransmitsAllTheSame) {
    const Damage& damage = GetParam();
    Personality radio = pages_Default();
    radio.set(damage.field, 0, damage.element, damage.value);
    RunningRf rf(radio);
    expectTransmission(damage.milliwatts);
}
INSTANTIATE_TEST_SUITE_P(Of, DamagedRadio, testing::ValuesIn(damages),
                         [](const auto& row) { return std::string(row.param.name); });

TEST(PowerRows, HaveDefaultsWithoutADatabase) {
    RunningRf rf("VRDB4_1B91");
    expectTransmission(DEFAULT_POWER);
}
