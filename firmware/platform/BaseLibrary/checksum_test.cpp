#include "platform/BaseLibrary/checksum.h"

#include <gtest/gtest.h>

TEST(Checksum, GivesThePublishedCheckValues) {
    const char digits[] = "123456789";
    EXPECT_EQ(baseLib_Checksum8(9, digits), 0x23);
    EXPECT_EQ(baseLib_Crc8(digits, 9, 0x07, 0, 0), 0xF4);
    EXPECT_EQ(baseLib_Crc8(digits, 9, 0x31, 0xFF, 0), 0xF7 ^ 0xFF);  // another table
    EXPECT_EQ(baseLib_Crc8(digits, 9, 0x07, 0, 0), 0xF4);
    EXPECT_EQ(baseLib_Crc16(digits, 9), 0xCE3C);
    EXPECT_EQ(baseLib_Crc32Msb(digits, 9, 0, 0xFFFFFFFF), 0xFC891918u);
    EXPECT_EQ(baseLib_Crc32Update(digits, 9, 0), 0xCBF43926u);
}

TEST(Checksum, GoesOnOverPieces) {
    const char digits[] = "123456789";
    EXPECT_EQ(baseLib_Crc9(digits + 4, 5, baseLib_Crc9(digits, 4, 0x1FF)),
              baseLib_Crc9(digits, 9, 0x1FF));
    EXPECT_EQ(baseLib_Crc16Update(digits + 4, 5, baseLib_Crc16(digits, 4)), 0xCE3C);
    EXPECT_EQ(baseLib_Crc32Update(digits + 4, 5, baseLib_Crc32Update(digits, 4, 0)), 0xCBF43926u);
}

// A bit at a time, as the air interface defines it.
TEST(Checksum, OfNineBitsIsTheRemainderOfItsPolynomial) {
    const uint8_t data[] = {0x80, 0x01, 0xA5};
    unsigned remainder = 0;
    for (uint8_t byte : data) {
        for (int bit = 7; bit >= 0; bit--) {
            const bool out = (remainder >> 8 ^ byte >> bit) & 1;
            remainder = (remainder << 1 & 0x1FF) ^ (out ? 0x59 : 0);
        }
    }
    EXPECT_EQ(baseLib_Crc9(data, sizeof data, 0x1FF), remainder ^ 0x1FF);
}

TEST(Checksum, TheCipherDecryptsWhatItEncrypted) {
    uint32_t block[2] = {0, 0};
    const uint32_t key[4] = {0, 0, 0, 0};
    baseLib_TeaEncrypt(block, key);
    EXPECT_EQ(block[0], 0x41EA3A0Au);
    EXPECT_EQ(block[1], 0x94BAA940u);
    baseLib_TeaDecrypt(block, key);
    EXPECT_EQ(block[0] | block[1], 0u);
}
