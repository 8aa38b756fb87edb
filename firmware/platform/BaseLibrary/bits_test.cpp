#include "platform/BaseLibrary/bits.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(Bits, AreFoundInWords) {
    uint16_t words[2] = {0xFFFF, 0x0001};
    EXPECT_EQ(baseLib_BitFindFirst(words, 3, 20, false), 17u);
    baseLib_BitSet(words, 17);
    EXPECT_EQ(baseLib_BitFindFirst(words, 3, 18, false), 18u);
    baseLib_BitClear(words, 4);
    EXPECT_EQ(baseLib_BitFindFirst(words, 3, 20, false), 4u);
    const uint16_t none[2] = {};
    EXPECT_EQ(baseLib_BitFindFirst(none, 3, 20, true), 20u);
    EXPECT_EQ(baseLib_BitFindFirst(none, 0, 0, false), 0u);
}

TEST(BitField, TouchesNothingButItself) {
    uint8_t bytes[12];
    for (uint8_t background : {0x00, 0xFF}) {
        for (uint16_t width = 1; width <= 64; width++) {
            for (uint16_t first = 0; first < 16; first++) {
                const uint64_t value = 0xA5C3'9601'1F3E'7B8D >> (64 - width);
                memset(bytes, background, sizeof bytes);
                baseLib_BitFieldWrite({first, width}, value, bytes);
                ASSERT_EQ(baseLib_BitFieldRead({first, width}, bytes), value);
                const uint16_t end = first + width;
                const uint16_t rest = 96 - end;
                const uint64_t ones = background ? ~uint64_t{0} : 0;
                if (first > 0) {
                    ASSERT_EQ(baseLib_BitFieldRead({0, first}, bytes),
                              ones & 0xFFFFu >> (16 - first));
                }
                const uint16_t behind = std::min<uint16_t>(rest, 16);
                ASSERT_EQ(baseLib_BitFieldRead({end, behind}, bytes), ones & 0xFFFFu);
            }
        }
    }
}

TEST(BitField, HasItsHighestBitFirst) {
    uint8_t bytes[2] = {};
    baseLib_BitFieldWrite({6, 5}, 0x1F, bytes);
    EXPECT_EQ(bytes[0], 0x03);
    EXPECT_EQ(bytes[1], 0xE0);

    const uint8_t source[] = {0x12, 0x34};
    EXPECT_DEATH(baseLib_BitFieldRead({5, 12}, source), "");
}

TEST(Bits, MoveInByteStrings) {
    uint8_t bytes[] = {0x81, 0x42, 0x24};
    baseLib_BitsShiftLeft(bytes, 9);
    EXPECT_EQ(baseLib_BitFieldRead({0, 24}, bytes), 0x844800u);
    baseLib_BitsShiftRight(bytes, 3);
    EXPECT_EQ(baseLib_BitFieldRead({0, 24}, bytes), 0x108900u);
    baseLib_BitsShiftLeft(bytes, 24);
    EXPECT_EQ(baseLib_BitFieldRead({0, 24}, bytes), 0u);

    const uint8_t source[] = {0xA0};
    uint8_t target[] = {0x00, 0x0F};
    baseLib_BitsCopy({source, target, 1, 8, 3});
    EXPECT_EQ(target[0], 0x01);
    EXPECT_EQ(target[1], 0x4F);
    EXPECT_EQ(baseLib_BitMaskOf(1), 0x80);
    EXPECT_EQ(baseLib_BitMaskOf(8), 0x01);
    EXPECT_EQ(baseLib_BitByteIndex(9), 1u);
    EXPECT_EQ(baseLib_LowBitsMask(0xA5, 3), 0x05);
    EXPECT_EQ(baseLib_HighBitsMask(0xA5, 3), 0xA0);
}
