#include "rf/synth/bands.h"

#include <gtest/gtest.h>

#include "settings/board.h"
#include "sim/testing/runningRf.h"

TEST(Bands, AGapBelongsHalfToEachNeighbour) {
    Personality radio = pages_Default();
    radio.set(band_highestHz, 0, 0, 430'000'000);
    radio.set(band_lowestHz, 1, 0, 440'000'000);
    radio.set(band_highestHz, 1, 0, 470'000'000);
    RunningBoard board(radio);
    rf_LoadCalSegments();
    const struct {
        uint32_t hz;
        uint16_t calibration;
        uint16_t containing;
    } cases[] = {
        {400'000'000, 0, 0}, {435'000'000, 0, NO_SEGMENT}, {435'000'001, 1, NO_SEGMENT},
        {440'000'000, 1, 1}, {480'000'000, 1, NO_SEGMENT},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.hz);
        EXPECT_EQ(rf_FindCalBandIndex(row.hz), row.calibration);
        EXPECT_EQ(rf_FindSegmentContaining(row.hz), row.containing);
        EXPECT_EQ(rf_FindSelectedSegment(row.hz), NO_SEGMENT);
    }
}

TEST(Bands, TheSplitOneHasGaps) {
    Personality radio = pages_Default();
    radio.set(band_bandCode, 0, 0, 8);
    radio.set(band_lowestHz, 0, 0, 762'000'000);
    radio.set(band_highestHz, 0, 0, 870'000'000);
    RunningBoard board(radio);
    rf_LoadCalSegments();
    EXPECT_FALSE(rf_InRangeListA(860'000'000));  // nothing before the bands are selected
    rf_SetSegmentSelection(0, 1);
    const struct {
        uint32_t hz;
        bool a;
        bool b;
    } cases[] = {{780'000'000, false, false},
                 {800'000'000, false, true},
                 {860'000'000, true, true},
                 {900'000'000, false, false}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.hz);
        EXPECT_EQ(rf_InRangeListA(row.hz), row.a);
        EXPECT_EQ(rf_InRangeListB(row.hz), row.b);
    }
}

TEST(Bands, TheRasterIsNearAMultipleOf128kHz) {
    for (uint32_t hz : {12'800'000u, 12'807'999u, 12'792'001u}) {
        EXPECT_TRUE(rf_IsFrequencyOnRaster(hz)) << hz;
    }
    for (uint32_t hz : {0u, 12'808'000u, 12'792'000u}) {
        EXPECT_FALSE(rf_IsFrequencyOnRaster(hz)) << hz;
    }
}
