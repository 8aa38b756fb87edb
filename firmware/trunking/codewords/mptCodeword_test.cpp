#include "trunking/codewords/mptCodeword.h"

#include <gtest/gtest.h>

#include <bit>
#include <random>

namespace {

MptCodeword codewordOf(uint64_t bits) {
    MptCodeword codeword;
    const Be64 bytes = bits;
    memcpy(&codeword, &bytes, sizeof codeword);
    return codeword;
}
uint64_t bitsOf(const MptCodeword& codeword) {
    Be64 bytes;
    memcpy(&bytes, &codeword, sizeof codeword);
    return bytes;
}
uint64_t withCheck(uint64_t info) {
    MptCodeword codeword = codewordOf(info << 16);
    codeword.check = mpt_ComputeCheckWord(codeword.info);
    return bitsOf(codeword);
}

constexpr uint64_t golden[] = {
    0x0000'0000'0000'0003, 0x8000'0000'0000'E816, 0xFFFF'FFFF'FFFF'FFFC, 0x0123'4567'89AB'C13D,
    0x8106'4454'0000'D517, 0x8106'4C40'1908'BA54, 0x8106'4464'2560'7F57, 0x123C'BBE6'AAAA'C4D7,
    0x81FF'CC2C'1901'FA52, 0x8106'4012'8324'D9B6, 0x8106'446C'15A0'E08B, 0x9091'A470'0601'8FB6,
    0x1234'4221'AAAA'C4D7, 0x8000'0401'5001'3669, 0x8106'4812'8321'693D, 0x84A0'2C68'0AAA'4FC1,
};

const MptMessageRow* classify(uint64_t info, MptReception reception) {
    return mpt_ClassifyCodeword(codewordOf(info << 16).info, reception);
}

}  // namespace

TEST(MptCodeword, HasTheCheckWordOfTheAirInterface) {
    for (uint64_t bits : golden) {
        EXPECT_EQ(withCheck(bits >> 16), bits);
        const uint16_t words[] = {static_cast<uint16_t>(bits >> 48),
                                  static_cast<uint16_t>(bits >> 32),
                                  static_cast<uint16_t>(bits >> 16)};
        EXPECT_EQ(mpt_ComputeCodewordChecksum(words, 3), bits & 0xFFFF);
    }
}

// All patterns of up to three wrong bits: what they make of a codeword doesn't depend on its bits.
TEST(MptCodeword, IsCorrectedOrRefusedButNeverChangedIntoAnother) {
    const uint64_t sent = golden[3];
    const auto check = [sent](uint64_t errors) {
        MptCodeword codeword = codewordOf(sent ^ errors);
        const MptCheckResult result = mpt_CheckCodeword(&codeword);
        const uint64_t left = bitsOf(codeword);
        const bool correctable = std::popcount(errors) == 1 || errors == (errors & -errors) * 3;
        return correctable ? result == MPT_CW_CORRECTED && left == sent
                           : result == MPT_CW_BAD && left == (sent ^ errors);
    };
    for (unsigned a = 0; a < 64; a++) {
        for (unsigned b = a; b < 64; b++) {
            for (unsigned c = b; c < 64; c++) {
                const uint64_t errors = uint64_t{1} << a | uint64_t{1} << b | uint64_t{1} << c;
                ASSERT_TRUE(check(errors)) << a << ' ' << b << ' ' << c;
            }
        }
    }
}

TEST(MptCodeword, IsWholeWheneverItPassesTheCheck) {
    std::mt19937_64 random(1);
    for (int i = 0; i < 100'000; i++) {
        const uint64_t received =
            i % 2 ? random() : withCheck(random() >> 16) ^ uint64_t { 1 } << random() % 64;
        MptCodeword codeword = codewordOf(received);
        const MptCheckResult result = mpt_CheckCodeword(&codeword);
        const uint64_t left = bitsOf(codeword);
        if (result == MPT_CW_CORRECTED) {
            ASSERT_LE(std::popcount(left ^ received), 2);
        } else {
            ASSERT_EQ(left, received);
        }
        ASSERT_EQ(left == withCheck(left >> 16), result != MPT_CW_BAD);
    }
}

TEST(MptCodeword, EveryMessageIsKnownByItsPattern) {
    for (const MptMessageRow& row : mpt_messageRows) {
        if (!(row.flags & MPT_ROW_RX)) continue;
        const bool traffic = !(row.flags & MPT_ROW_CC);
        for (uint64_t others : {uint64_t{0}, 0x1248'1248'1248 & ~row.mask}) {
            const MptMessageRow* found =
                classify(row.value | others, {.onTrafficChannel = traffic});
            EXPECT_EQ(found, &row) << &row - mpt_messageRows;
        }
    }
}

TEST(MptCodeword, IsOnlyTakenWhereItMeansSomething) {
    constexpr uint64_t CCSC = 0x1234'4221'AAAA, GTC = 0x8106'4812'8321, MARK = 0x8000'0460'0000;
    constexpr uint64_t AHY = 0x8106'4440'1920, AHYC = 0x8106'445C'1920, DATA = 0x0123'4567'89AB;
    const struct {
        uint64_t info;
        bool control, hunting, traffic, filtered;
    } cases[] = {
        {CCSC, true, true, false, false},  {GTC, true, false, true, false},
        {MARK, true, false, false, false}, {AHY, true, false, true, false},
        {AHYC, true, false, true, true},   {DATA, false, false, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.info);
        EXPECT_EQ(classify(c.info, {}) != nullptr, c.control);
        EXPECT_EQ(classify(c.info, {.hunting = true}) != nullptr, c.hunting);
        EXPECT_EQ(classify(c.info, {.onTrafficChannel = true}) != nullptr, c.traffic);
        EXPECT_EQ(classify(c.info, {.onTrafficChannel = true, .filtered = true}) != nullptr,
                  c.filtered);
    }
}

TEST(MptCodeword, ScramblingIsUndoneByTheSameSequence) {
    EXPECT_EQ(mpt_Crc16Swapped("123456789", 9), 0xC8B4);
    uint16_t scrambled[148];
    for (uint16_t& word : scrambled) word = mpt_XorSequenceA(0x5A5A);
    EXPECT_NE(scrambled[0], scrambled[1]);
    EXPECT_EQ(scrambled[147], scrambled[0]);
    for (uint16_t word : scrambled) EXPECT_EQ(mpt_XorSequenceB(word), 0x5A5A);
    mpt_ResetXorSequenceA();
    EXPECT_EQ(mpt_XorSequenceA(0x5A5A), scrambled[0]);
}
