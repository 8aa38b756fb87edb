#include "platform/BaseLibrary/numbers.h"

#include <gtest/gtest.h>
#include <cstring>

#include <climits>

TEST(Numbers, AreWrittenInFixedWidths) {
    auto text = [](size_t count, auto write) {
        std::string out(count + 2, '#');
        write(out.data());
        EXPECT_EQ(out.substr(count), "##");
        return out.substr(0, count);
    };
    EXPECT_EQ(text(3, [](char* out) { baseLib_U32ToDecimalFixed(12345, 3, out); }), "345");
    EXPECT_EQ(text(6, [](char* out) { baseLib_U32ToDecimalFixed(12345, 6, out); }), "012345");
    EXPECT_EQ(text(4, [](char* out) { baseLib_S32ToDecimalFixed(-42, 4, out); }), "-042");
    EXPECT_EQ(text(11, [](char* out) { baseLib_S32ToDecimalFixed(INT32_MIN, 11, out); }),
              "-2147483648");
    EXPECT_EQ(text(5, [](char* out) { baseLib_U32ToHexFixed(0xBEEF, 5, out); }), "0BEEF");
    EXPECT_EQ(text(3, [](char* out) { baseLib_U32ToBase26(27, 2, out, 5); }),
              std::string("BB\0", 3));
    EXPECT_EQ(text(2, [](char* out) { baseLib_U32ToBase26(27, 2, out, 1); }),
              std::string("#\0", 2));
    EXPECT_EQ(text(4, [](char* out) { EXPECT_EQ(baseLib_U32ToDecimalString(12345, out, 4), 3u); }),
              std::string("345\0", 4));
    EXPECT_EQ(baseLib_SignedDigitCount(INT32_MIN), 11u);
    EXPECT_EQ(baseLib_DecimalDigitCount(0), 1u);
}

TEST(Numbers, AreParsedWholeOrNotAtAll) {
    uint32_t value = 7;
    EXPECT_TRUE(baseLib_ParseDecimal(&value, 10, "4294967295"));
    EXPECT_EQ(value, UINT32_MAX);
    EXPECT_FALSE(baseLib_ParseDecimal(&value, 10, "4294967296"));
    EXPECT_FALSE(baseLib_ParseDecimal(&value, 3, "12x"));
    EXPECT_TRUE(baseLib_ParseDecimal(&value, 2, "12x"));
    EXPECT_EQ(value, 12u);
    EXPECT_TRUE(baseLib_ParseHex(4, "bEeF", &value));
    EXPECT_EQ(value, 0xBEEFu);
    EXPECT_FALSE(baseLib_ParseHex(1, "g", &value));
}

TEST(Numbers, AreRoundedHalfAwayFromZero) {
    const struct {
        int32_t a, b, expected;
    } cases[] = {
        {7, 2, 4},
        {-7, 2, -4},
        {7, -2, -4},
        {-7, -2, 4},
        {5, 3, 2},
        {4, 3, 1},
        {-1, 3, 0},
        {INT32_MIN, 1, INT32_MIN},
        {INT32_MAX, INT32_MIN, -1},
        {0x40000000, 0x7FFFFFFF, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(baseLib_DivRound(c.a, c.b), c.expected);
        EXPECT_EQ(baseLib_DivRound64(c.a, c.b), c.a == INT32_MIN ? INT32_MIN : c.expected);
    }
    EXPECT_EQ(baseLib_UDivRound(5, 2), 3u);
    EXPECT_EQ(baseLib_UDivRound(UINT32_MAX, UINT32_MAX - 1), 1u);
    EXPECT_EQ(baseLib_UDivRound64(UINT64_MAX / 2 + 1, UINT64_MAX), 1u);
    EXPECT_EQ(baseLib_PercentRounded(50'000'000, 100'000'000), 50u);
}

TEST(Numbers, APairIsScaledToTheWiderOne) {
    int64_t a = -1000, b = 3;
    EXPECT_EQ(baseLib_SignedBitWidth(a), 11u);
    baseLib_ScalePairToWidth(&a, &b, 9);
    EXPECT_EQ(a, -250);
    EXPECT_EQ(b, 0);
    baseLib_ScalePairToWidth(&a, &b, 9);
    EXPECT_EQ(a, -250);
    EXPECT_EQ(baseLib_SignedBitWidth(0), 1u);
    EXPECT_EQ(baseLib_SignedBitWidth(-1), 1u);
    EXPECT_EQ(baseLib_SignedBitWidth(INT64_MIN), 64u);
}

TEST(Numbers, RandomOnesRepeatBySeedAndReachTheirWholeRange) {
    uint32_t seen = 0;
    baseLib_RandomSeed(5);
    const uint32_t first = baseLib_Random(1'000'000);
    for (int i = 0; i < 1000; i++) {
        const uint32_t value = baseLib_RandomRange(10, 19);
        ASSERT_GE(value, 10u);
        ASSERT_LE(value, 19u);
        seen |= 1u << value;
    }
    EXPECT_EQ(seen, 0xFFC00u);
    EXPECT_EQ(baseLib_Random(0), 0u);
    baseLib_RandomSeed(5);
    EXPECT_EQ(baseLib_Random(1'000'000), first);
}

TEST(Numbers, WordsAndNibblesKeepAnOddEnd) {
    const uint8_t bytes[] = {0x12, 0x34, 0x56};
    uint16_t words[2];
    baseLib_BytesToU16BE(bytes, words, 3);
    EXPECT_EQ(words[1], 0x5600);
    uint8_t back[3];
    baseLib_CopyU16ToBytesBE(words, back, 3);
    EXPECT_EQ(memcmp(back, bytes, 3), 0);
    const uint8_t digits[] = {1, 10, 17};
    baseLib_PackNibbles(back, digits, 2);
    EXPECT_EQ(back[0], 0x1A);
    char text[4];
    uint8_t length;
    baseLib_NibblesToText(digits, 3, 'A', text, &length);
    EXPECT_STREQ(text, "1G?");
}

TEST(Texts, AreCopiedWithinTheirBuffer) {
    char text[8];
    EXPECT_EQ(baseLib_StrCopyChecked(text, "12345", 5), -1);
    EXPECT_STREQ(text, "1234");
    EXPECT_EQ(baseLib_StrCopyChecked(text, "12345", 6), 5);
    EXPECT_EQ(baseLib_StrCopyChecked(text, "", 0), -1);
    EXPECT_EQ(baseLib_Strlcat(text, "6789", sizeof text), 9u);
    EXPECT_STREQ(text, "1234567");
    EXPECT_FALSE(baseLib_CopyDigits(text, "12a4", sizeof text));
    EXPECT_STREQ(text, "12");
    EXPECT_FALSE(baseLib_CopyDigits(text, "1234", 4));
    EXPECT_STREQ(text, "123");
    EXPECT_TRUE(baseLib_CopyDialChars(text, "1*aZ", 5));
    EXPECT_STREQ(text, "1*aZ");
}

TEST(Texts, TakeArgumentsByNumber) {
    const char* const arguments[] = {"zero", "one"};
    const struct {
        const char* format;
        size_t size;
        const char* expected;
    } cases[] = {
        {"%1 and %0, not %2, 5% or %x%", 40, "one and zero, not , 5% or %x%"},
        {"a%0b", 4, "aze"},
        {"%0", 1, ""},
    };
    for (const auto& c : cases) {
        char text[40];
        baseLib_FormatPositional(c.format, 2, arguments, c.size, text);
        EXPECT_STREQ(text, c.expected);
    }
}
