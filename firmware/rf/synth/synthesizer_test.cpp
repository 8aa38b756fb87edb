#include "rf/synth/synthesizer.h"

#include <gtest/gtest.h>

#include <cmath>

#include "rf/synth/bands.h"
#include "rf/synth/sequencer.h"
#include "rf/transmitter/vcoCal.h"
#include "settings/board.h"
#include "sim/board/rfBlock.h"
#include "sim/testing/runningRf.h"

namespace {

Personality vhfRadio() {
    Personality radio = pages_Default();
    radio.set(band_lowestHz, 0, 0, 136'000'000);
    radio.set(band_highestHz, 0, 0, 174'000'000);
    radio.set(band_bandCode, 0, 0, 3);
    radio.set(band_firstIfHz, 0, 0, 21'400'000);
    return radio;
}

ParamImage imageOf(const SynthRecord& record) {
    ParamImage image{};
    rf_BuildSynthImage(record, &image);
    return image;
}

// What the RF section makes of each channel's words.
void expectEveryChannel(uint32_t lowest, uint32_t highest) {
    SynthRecord record;
    for (uint32_t hz = lowest; hz <= highest; hz += 12'500) {
        rf_BuildTxSynthRecord(hz, &record);
        ASSERT_TRUE(rf_TxImageApply(imageOf(record)));
        ASSERT_NEAR(rfBlock_OnAir().transmitHz, hz, 3);
        rf_BuildRxSynthRecord(hz, &record);
        ASSERT_TRUE(rf_RxImageApply(imageOf(record)));
        ASSERT_NEAR(rfBlock_OnAir().receiveHz, hz, 3);
    }
}

double hzOf(const SynthRecord& record, uint32_t reference) {
    const RfRatio ratio = rf_SynthRatio(record);
    return static_cast<double>(reference) * static_cast<double>(ratio.numerator) /
           static_cast<double>(ratio.denominator);
}

}  // namespace

TEST(Synthesizer, MakesTheWordsOfAFrequency) {
    RunningRf rf;
    vcoCal_ApplyStored();
    SynthRecord record;
    const auto expectWords = [&record](std::initializer_list<uint32_t> words) {
        const ParamImage image = imageOf(record);
        size_t i = 0;
        for (uint32_t word : words) EXPECT_EQ(image.words[i++], word) << i;
    };
    rf_BuildTxSynthRecord(440'100'000, &record);
    expectWords({0x7B0C87, 0x3C000D, 0xFFE42B, 0x20C549, 0x83C285, 0x05FFD3, 0x049FB0, 0x44A3, 0,
                 0x4104, 0x41D89D8A});
    rf_BuildRxSynthRecord(440'100'000, &record);
    EXPECT_EQ(record.frequency, 395'000'000);
    expectWords({0x730C87, 0x3E134D, 0xFFDD4B, 0x20C549, 0x83C285, 0x05FFD3, 0x045DE6});
}

TEST(Synthesizer, MeetsEveryUhfChannel) {
    RunningRf rf;
    expectEveryChannel(400'000'000, 470'000'000);
}

TEST(Synthesizer, MeetsEveryVhfChannel) {
    RunningRf rf(vhfRadio());
    expectEveryChannel(136'000'000, 174'000'000);
}

TEST(Synthesizer, KeepsAForcedOffsetOfTheReference) {
    RunningRf rf;
    SynthRecord record;
    constexpr uint32_t NEAR_A_SPUR = 449'400'000;  // 21 times the comparison frequency
    rf_BuildTxSynthRecord(NEAR_A_SPUR, &record);
    EXPECT_EQ(record.reference.offset, 50'000);
    EXPECT_TRUE(rf_SetRefOffsetOverride(1000));
    rf_BuildTxSynthRecord(NEAR_A_SPUR, &record);
    EXPECT_EQ(record.reference.offset, 1000);
    rf_ReleaseRefOffsetOverride();
    rf_BuildTxSynthRecord(440'100'000, &record);
    EXPECT_EQ(record.reference.offset, 0);
}

TEST(Synthesizer, OfTheOtherKindMeetsItsFrequenciesToo) {
    Personality radio = pages_Default();
    radio.set(reference_secondHz, 0, 0, 104'000'000);
    radio.set(reference_divider, 0, 0, 1);
    radio.set(reference_modulus, 0, 0, 3'803'313);
    radio.set(band_crystalHz, 0, 0, 52'000'000);
    radio.set(band_transmitCrystalErrorHz, 0, 0, 30);
    RunningBoard board(radio);
    rf_LoadCalSegments();
    rf_RefPlanInit(REFERENCE_BY_PLAN);
    rf_SynthInit(SYNTH_REGISTERS);
    const struct {
        uint32_t hz;
        uint16_t outputDivider;
        uint8_t outputCode;
        int32_t offset;
    } cases[] = {
        {1'600'000'000, 4, 1, 0},        {3'200'000'000, 2, 0, 0}, {440'100'000, 8, 3, 0},
        {416'000'000, 8, 3, 17'333'333},  // a multiple of the reference
        {468'099'730, 8, 3, 17'333'333},  // 100 kHz above one of its half
        {468'099'731, 8, 3, 0},          {0, 256, 14, 0},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.hz);
        SynthRecord record;
        rf_BuildTxSynthRecord(row.hz, &record);
        EXPECT_EQ(record.registers.outputDivider, row.outputDivider);
        EXPECT_EQ(record.registers.outputCode, row.outputCode);
        EXPECT_EQ(record.reference.offset, row.offset);
        EXPECT_NEAR(hzOf(record, rf_RefFrequency(true, 0, row.offset)), row.hz, 8);
    }
    EXPECT_EQ(rf_RefFrequency(true, 0, 17'333'333), 121'333'263);
    EXPECT_EQ(rf_RefFrequency(true, 0, 1), 104'000'000 - 60);  // no such plan: the usual one
}

TEST(Synthesizer, HoldsTheModulationDuringACalibration) {
    RunningRf rf;
    rf_SetModulationHold();
    SynthRecord record;
    rf_BuildTxSynthRecord(440'100'000, &record);
    const ParamImage image = imageOf(record);
    EXPECT_EQ(image.words[7], 0);
    EXPECT_EQ(image.words[9] & 0xFFFF, 0);
    EXPECT_FALSE(rf_SetModWordB(5));
    EXPECT_FALSE(rf_SetModWordAFromFrequency(100));
    rf_ClearModulationHold();
    EXPECT_TRUE(rf_SetModWordAFromFrequency(6347));
    EXPECT_EQ(rf_GetModWordAAsFrequency(), 6346);
    EXPECT_FALSE(rf_SetModWordAFromFrequency(6348));  // more than the word holds
}
