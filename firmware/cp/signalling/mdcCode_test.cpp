#include "cp/signalling/mdcCode.h"

#include <gtest/gtest.h>

namespace {

constexpr MdcPacket UNIT_1_TALKS = {MDC_OVER_BEGINS, 1};
constexpr MdcRows ITS_ROWS = {0x8291, 0x222A, 0x0688, 0x1234, 0x0A0F, 0x0290, 0x04AE};

MdcRows spoiled(unsigned first, unsigned count) {
    MdcRows rows = ITS_ROWS;
    for (unsigned bit = first; bit < first + count; bit++) rows[bit / 16] ^= 0x8000 >> bit % 16;
    return rows;
}

}  // namespace

TEST(MdcCode, GivesTheKnownBurst) {
    EXPECT_EQ(mdc_EncodeBurst(UNIT_1_TALKS),
              (MdcBurst{0x0000, 0x0000, 0xFFFF, 0xFFFB, 0x7240, 0x99A7, 0xBC26, 0x4CC0, 0xFA33,
                        0xE4D1, 0xF0F7, 0x7C27, 0xF906}));
}

TEST(MdcCode, CorrectsEightWrongBitsInARowAndDropsWorse) {
    constexpr unsigned BITS = 112;
    for (unsigned first = 0; first + 8 <= BITS; first++) {
        EXPECT_EQ(mdc_Decode(spoiled(first, 8)), UNIT_1_TALKS) << first;
    }
    for (unsigned first = 0; first + 56 <= BITS; first++) {
        EXPECT_EQ(mdc_Decode(spoiled(first, 56)).value_or(UNIT_1_TALKS), UNIT_1_TALKS) << first;
    }
    EXPECT_FALSE(mdc_Decode(spoiled(0, 56)));
}
