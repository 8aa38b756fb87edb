#include "platform/BaseLibrary/lerpTable.h"

#include <gtest/gtest.h>

#include <iterator>

TEST(LerpTable, FollowsItsPointsAndGoesOnBeyondThem) {
    const uint32_t rising[] = {0, 10}, tenfold[] = {0, 100}, falling[] = {30, 0};
    LerpRow rows[5];
    ASSERT_TRUE(baseLib_LerpTableInit(2, rising, tenfold, rows));
    EXPECT_EQ(baseLib_LerpTableEval(5, 2, rows), 50u);
    EXPECT_EQ(baseLib_LerpTableEval(20, 2, rows), 200u);
    EXPECT_EQ(baseLib_LerpTableEval(UINT32_MAX, 2, rows), UINT32_MAX);
    ASSERT_TRUE(baseLib_LerpTableInit(2, rising, falling, rows));
    EXPECT_EQ(baseLib_LerpTableEval(11, 2, rows), 0u);
    EXPECT_FALSE(baseLib_LerpTableInit(2, falling, rising, rows));

    const int32_t x[] = {0, 10}, y[] = {30, 0};
    LerpRowSigned signedRows[2];
    ASSERT_TRUE(baseLib_LerpTableInitSigned(2, x, y, signedRows));
    EXPECT_EQ(baseLib_LerpTableEvalSigned(11, 2, signedRows), -3);
    EXPECT_EQ(baseLib_LerpTableEvalSigned(-10, 2, signedRows), 60);
}

// Values where another order of the single-precision steps falls one short.
TEST(LerpTable, MeetsCalibrationPointsExactly) {
    const uint32_t hertz[] = {400'000'000, 417'500'000, 435'000'000, 452'500'000, 470'000'000};
    const uint32_t steps[] = {0, 63, 126, 189, 252};
    LerpRow rows[8];
    ASSERT_TRUE(baseLib_LerpTableInit(5, hertz, steps, rows));
    EXPECT_EQ(baseLib_LerpTableEval(435'000'000, 5, rows), 126u);

    const uint32_t millivolts[] = {0, 6700, 7000, 7400, 7500, 7700, 8300, 20000};
    const uint32_t percent[] = {0, 0, 5, 15, 30, 60, 100, 100};
    ASSERT_TRUE(baseLib_LerpTableInit(8, millivolts, percent, rows));
    EXPECT_EQ(baseLib_LerpTableEval(8300, 8, rows), 100u);
    EXPECT_EQ(baseLib_LerpTableEval(9000, 8, rows), 100u);
}

TEST(LerpTable, TwoPointsAtOnePlaceAreAStep) {
    const uint32_t x[] = {0, 10, 10, 20}, y[] = {0, 10, 50, 60};
    LerpRow rows[4];
    ASSERT_TRUE(baseLib_LerpTableInit(4, x, y, rows));
    EXPECT_EQ(baseLib_LerpTableEval(9, 4, rows), 9u);
    EXPECT_EQ(baseLib_LerpTableEval(11, 4, rows), 51u);
    ASSERT_TRUE(baseLib_LerpTableInit(3, x, y, rows));  // also at the end
    EXPECT_EQ(baseLib_LerpTableEval(9, 3, rows), 9u);
    EXPECT_EQ(baseLib_LerpTableEval(11, 3, rows), 50u);
}

TEST(MovingAverage, BeginsWithAFullWindow) {
    uint16_t samples[4];
    MovingAverage state{.windowSize = 4};
    const uint16_t added[] = {1, 2, 3, 4, 8}, expected[] = {0, 0, 0, 2, 4};
    for (size_t i = 0; i < std::size(added); i++) {
        state.newSample = added[i];
        baseLib_MovingAverageAdd(samples, &state);
        EXPECT_EQ(state.average, expected[i]);
    }
}
