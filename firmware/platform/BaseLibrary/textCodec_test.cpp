#include "platform/BaseLibrary/textCodec.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace {

struct Converted {
    TextStatus status;
    std::string bytes;
    bool operator==(const Converted&) const = default;
};

// Into memory of exactly the given size, so that a byte too many is noticed.
Converted convert(TextCodec from, TextCodec to, std::string_view text, size_t size = 64) {
    std::vector<char> dst(size, '#');
    const std::vector<char> src(text.begin(), text.end());
    size_t written;
    const TextStatus status =
        baseLib_TextConvert({dst.data(), size}, &written, from, to, {src.data(), src.size()});
    for (size_t i = written; i < size; i++) EXPECT_EQ(dst[i], 0);
    return {status, std::string(dst.data(), written)};
}

}  // namespace

TEST(TextCodec, ConvertsCharacterByCharacter) {
    const struct {
        const char* language;
        TextCodec from, to;
        std::string_view text;
        Converted expected;
    } cases[] = {
        {"en", TEXT_CODEC_UTF8, TEXT_CODEC_CODEPAGE, "é€", {TEXT_OK, "\xE9\x80"}},
        {"ru", TEXT_CODEC_UTF8, TEXT_CODEC_CODEPAGE, "éЯ", {TEXT_OK, "\x7F\xDF"}},
        {"pl", TEXT_CODEC_UTF8, TEXT_CODEC_CODEPAGE, "Łł", {TEXT_OK, "\xA3\xB3"}},
        {"bg", TEXT_CODEC_CODEPAGE, TEXT_CODEC_UTF8, "\x7F\x80", {TEXT_OK, "□□"}},
        {"pl", TEXT_CODEC_CODEPAGE, TEXT_CODEC_UTF8, "\x7F\x81", {TEXT_OK, "\x7F□"}},
        {"en", TEXT_CODEC_UTF8, TEXT_CODEC_ASCII, "a😀~", {TEXT_OK, "a\x7F~"}},
        {"en",
         TEXT_CODEC_UTF8,
         TEXT_CODEC_UTF16BE,
         "😀",
         {TEXT_OK, "\xD8\x3D\xDE" + std::string(1, '\0')}},
        {"en", TEXT_CODEC_UTF8, TEXT_CODEC_BCD, "19*#a", {TEXT_OK, "\x01\x09\x0B\x0C\x0E"}},
        {"en", TEXT_CODEC_BCD, TEXT_CODEC_ASCII, "\x07\x0B\x0D", {TEXT_OK, "7*\x7F"}},
        {"en", TEXT_CODEC_UTF16BE, TEXT_CODEC_UTF8, "\xDE\x11", {TEXT_INVALID, ""}},
        {"en", TEXT_CODEC_UTF16BE, TEXT_CODEC_UTF8, "\xD8\x3D\x20\x20", {TEXT_INVALID, ""}},
        {"en", TEXT_CODEC_UTF8, TEXT_CODEC_UTF16BE, "\xED\xA0\x80", {TEXT_UNENCODABLE, ""}},
        {"en", TEXT_CODEC_UTF8, TEXT_CODEC_ASCII, "ab\xE2\x82", {TEXT_TRUNCATED, "ab"}},
        {"en", TEXT_CODEC_UTF8, TEXT_CODEC_ASCII, "ab\x80", {TEXT_INVALID, "ab"}},
        {"en", TEXT_CODEC_UTF8, TEXT_CODEC_UTF8, "\xE2\x82xyz", {TEXT_OK, "\xC2\x82xyz"}},
        {"en", TEXT_CODEC_ASCII, TEXT_CODEC_UTF8, "a\xE9", {TEXT_INVALID, "a"}},
        {"en", TextCodec{5}, TEXT_CODEC_UTF8, "a", {TEXT_NO_INPUT, ""}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        baseLib_SetTextLanguage(c.language);
        EXPECT_EQ(convert(c.from, c.to, c.text), c.expected);
    }
}

TEST(TextCodec, EveryCharacterOfAnEncodingComesBack) {
    const struct {
        const char* language;
        TextCodec codec;
        char32_t last;
        size_t characters;
    } cases[] = {
        {"en", TEXT_CODEC_BCD, 0xFFFF, 13 + 1},  // the white square has a digit of its own
        {"en", TEXT_CODEC_ASCII, 0xFFFF, 128},
        {"en", TEXT_CODEC_CODEPAGE, 0xFFFF, 127 + 124},
        {"ru", TEXT_CODEC_CODEPAGE, 0xFFFF, 127 + 82},
        {"pl", TEXT_CODEC_CODEPAGE, 0xFFFF, 127 + 124},
        {"en", TEXT_CODEC_UTF16BE, 0x110000, 0x110000 - 0x800},
        {"en", TEXT_CODEC_UTF8, 0x110000, 0x110000},
    };
    for (const auto& c : cases) {
        baseLib_SetTextLanguage(c.language);
        size_t survived = 0;
        for (char32_t character = 0; character <= c.last; character++) {
            uint8_t encoded[4];
            size_t length = 0;
            char32_t back;
            if (baseLib_TextEncodeChar({encoded, 4}, &length, c.codec, character) != TEXT_OK) {
                continue;
            }
            ASSERT_EQ(baseLib_TextDecodeChar(&back, nullptr, c.codec, {encoded, length}), TEXT_OK);
            survived += back == character;
        }
        EXPECT_EQ(survived, c.characters) << c.language << c.codec;
    }
}

TEST(TextCodec, NeitherASourceNorADestinationOfAnySizeIsExceeded) {
    const std::string text = "aé€😀z";
    const std::string wide = convert(TEXT_CODEC_UTF8, TEXT_CODEC_UTF16BE, text).bytes;
    for (size_t length = 0; length <= text.size(); length++) {
        for (size_t size = 0; size <= wide.size(); size++) {
            const auto there =
                convert(TEXT_CODEC_UTF8, TEXT_CODEC_UTF16BE, text.substr(0, length), size);
            EXPECT_EQ(there.bytes, wide.substr(0, there.bytes.size()));
            const auto back =
                convert(TEXT_CODEC_UTF16BE, TEXT_CODEC_UTF8, wide.substr(0, size), length);
            EXPECT_EQ(back.bytes, text.substr(0, back.bytes.size()));
        }
    }
}

TEST(TextCodec, AConversionInPiecesLosesNothing) {
    const std::string text = "aé€😀z";
    std::string whole;
    for (size_t read = 0; read < text.size();) {
        char piece[4];
        size_t written, consumed;
        baseLib_TextConvertCore({piece, sizeof piece}, &written, &consumed, TEXT_CODEC_UTF8,
                                TEXT_CODEC_UTF8, {text.data() + read, text.size() - read}, 0);
        ASSERT_GT(consumed, 0u);
        whole.append(piece, written);
        read += consumed;
    }
    EXPECT_EQ(whole, text);
}

TEST(TextCodec, AFieldIsFilledAndTerminated) {
    const struct {
        TextCodec from, to;
        const char* text;
        TextStatus status;
        std::string_view field;
    } cases[] = {
        {TEXT_CODEC_ASCII, TEXT_CODEC_UTF16BE, "AB", TEXT_NO_ROOM, {"\0A\0\0", 4}},
        {TEXT_CODEC_UTF8, TEXT_CODEC_ASCII, "AB", TEXT_OK, {"AB\0\0", 4}},
        {TEXT_CODEC_UTF8, TEXT_CODEC_BCD, "12", TEXT_OK, {"\x01\x02\x0F\0", 4}},
        {TEXT_CODEC_UTF8, TEXT_CODEC_ASCII, "A\xFF", TEXT_OK, {"\0\0\0\0", 4}},
        {TEXT_CODEC_UTF8, TEXT_CODEC_UTF16BE, "A", TEXT_NO_INPUT, {"\0", 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        std::string field(c.field.size(), '#');
        EXPECT_EQ(baseLib_TextConvertFill({field.data(), field.size()}, c.from, c.to, c.text),
                  c.status);
        EXPECT_EQ(field, c.field);
    }
}

TEST(TextCodec, MeasuresWithoutConverting) {
    const std::string_view text = "aé€😀";
    const TextSource src{text.data(), text.size()};
    size_t bytes, consumed;
    EXPECT_EQ(baseLib_TextEncodedLength(&bytes, TEXT_CODEC_UTF8, TEXT_CODEC_UTF16BE, src), TEXT_OK);
    EXPECT_EQ(bytes, 10u);
    EXPECT_EQ(baseLib_TextMeasure(&bytes, &consumed, TEXT_CODEC_UTF8, TEXT_CODEC_UTF16BE, src, 5),
              TEXT_NO_ROOM);
    EXPECT_EQ(bytes, 4u);
    EXPECT_EQ(consumed, 3u);
    EXPECT_EQ(baseLib_TextCharCount(&bytes, TEXT_CODEC_UTF8, src), TEXT_OK);
    EXPECT_EQ(bytes, 4u);
    EXPECT_EQ(baseLib_TextCharCount(&bytes, TEXT_CODEC_UTF8, {"ab\xFFz", 4}), TEXT_INVALID);
    EXPECT_EQ(bytes, 3u);
    EXPECT_EQ(baseLib_TextCharsToBytes(&bytes, TEXT_CODEC_UTF8, src, 3), TEXT_OK);
    EXPECT_EQ(bytes, 6u);
    EXPECT_EQ(baseLib_UcsEncodedLength(&bytes, TEXT_CODEC_UTF8, {U"é😀", 2}), TEXT_OK);
    EXPECT_EQ(bytes, 6u);
}

TEST(TextCodec, CopiesOfUtf8EndBetweenCharacters) {
    char text[7];
    EXPECT_EQ(baseLib_StrlcpyUtf8(text, "abcd€", sizeof text), 4u);
    EXPECT_STREQ(text, "abcd");
    EXPECT_EQ(baseLib_StrlcatUtf8(text, "é€", sizeof text), 6u);
    EXPECT_STREQ(text, "abcdé");
    EXPECT_EQ(baseLib_StrlcatUtf8(text, "x", sizeof text), 6u);
    EXPECT_EQ(baseLib_CopyPadUtf8(text, "abcd€", 7, 7), 7u);
    EXPECT_EQ(memcmp(text, "abcd€", 7), 0);
    EXPECT_EQ(baseLib_StrlcatUtf8(text, "x", sizeof text), 7u);

    char32_t wide[4];
    EXPECT_EQ(baseLib_TextToUcs(wide, "é€xyz", 4), TEXT_OK);
    EXPECT_EQ(std::u32string(wide), U"é€x");
    EXPECT_EQ(baseLib_UcsToText(text, wide, 6), TEXT_NO_ROOM);
    EXPECT_STREQ(text, "é€");
}

TEST(TextCodec, LettersHavePartners) {
    const std::u32string upper = U"AZÀÖØÞĄĽŚŞŠŹŻŽ", lower = U"azàöøþąľśşšźżž";
    for (size_t i = 0; i < upper.size(); i++) {
        EXPECT_EQ(baseLib_ToLower(upper[i]), lower[i]);
        EXPECT_EQ(baseLib_ToUpper(lower[i]), upper[i]);
    }
    for (char32_t alone : U"@[`{×÷ßÿĀ1") {
        EXPECT_EQ(baseLib_ToLower(alone), alone);
        EXPECT_EQ(baseLib_ToUpper(alone), alone);
    }
}
