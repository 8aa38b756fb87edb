// Text in the radio's five encodings: conversion, measuring, and copies that never cut a character.
// The destination is zeroed first and keeps what was converted before an error.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

enum TextCodec : uint32_t {
    TEXT_CODEC_BCD,       // dial digits, one a byte
    TEXT_CODEC_ASCII,     // 7 bits
    TEXT_CODEC_CODEPAGE,  // 8 bits, by the language of the user interface
    TEXT_CODEC_UTF16BE,
    TEXT_CODEC_UTF8,
};

enum TextStatus : uint32_t {
    TEXT_OK,
    TEXT_NO_INPUT,  // nothing to decode, no such codec, or an empty destination
    TEXT_NO_ROOM,
    TEXT_INVALID,
    TEXT_TRUNCATED,    // the source ends inside a character
    TEXT_UNENCODABLE,  // the character has no form in the target
};

enum CodePage : uint8_t { CODE_PAGE_1252, CODE_PAGE_1251, CODE_PAGE_1250 };

struct TextSource {
    const void* data;
    size_t size;
};
struct TextBuffer {
    void* data;
    size_t size;
};

// Where a result may be null, nobody asks for it. maxCharacters 0: all.
TextStatus baseLib_TextConvertCore(TextBuffer dst, size_t* written, size_t* consumed,
                                   TextCodec from, TextCodec to, TextSource src,
                                   size_t maxCharacters);
TextStatus baseLib_TextConvert(TextBuffer dst, size_t* written, TextCodec from, TextCodec to,
                               TextSource src);
// From a terminated text into a field of fixed size, terminated as well.
TextStatus baseLib_TextConvertFill(TextBuffer field, TextCodec from, TextCodec to,
                                   const void* text);

TextStatus baseLib_TextDecodeToUcs(std::span<char32_t> out, size_t* count, TextCodec codec,
                                   TextSource src);
TextStatus baseLib_UcsEncode(TextBuffer dst, size_t* written, TextCodec codec,
                             std::span<const char32_t> codePoints);
// Between UTF-8 and code points, both terminated.
TextStatus baseLib_TextToUcs(char32_t* out, const char* text, size_t size);
TextStatus baseLib_UcsToText(char* out, const char32_t* codePoints, size_t size);
size_t baseLib_UcsLength(const char32_t* codePoints);

// One character at *position, which moves behind it; null: at the start.
TextStatus baseLib_TextDecodeChar(char32_t* out, size_t* position, TextCodec codec, TextSource src);
TextStatus baseLib_TextEncodeChar(TextBuffer dst, size_t* position, TextCodec codec,
                                  char32_t codePoint);

// How long a text would be in another encoding, at most limit bytes (0: any).
TextStatus baseLib_TextMeasure(size_t* bytes, size_t* consumed, TextCodec from, TextCodec to,
                               TextSource src, size_t limit);
TextStatus baseLib_TextEncodedLength(size_t* bytes, TextCodec from, TextCodec to, TextSource src);
TextStatus baseLib_TextCharCount(size_t* count, TextCodec codec, TextSource src);
TextStatus baseLib_TextCharsToBytes(size_t* bytes, TextCodec codec, TextSource src,
                                    size_t characters);
TextStatus baseLib_EncodedCharSize(size_t* bytes, TextCodec codec, char32_t codePoint);
TextStatus baseLib_UcsEncodedLength(size_t* bytes, TextCodec codec,
                                    std::span<const char32_t> codePoints);

// Bounded copies of UTF-8. CopyPadUtf8 fills up with zeros and needs no room for a NUL.
size_t baseLib_CopyPadUtf8(char* dst, const char* src, size_t length, size_t size);
size_t baseLib_StrlcpyUtf8(char* dst, const char* src, size_t size);
size_t baseLib_StrlcatUtf8(char* dst, const char* src, size_t size);

char32_t baseLib_ToLower(char32_t codePoint);
char32_t baseLib_ToUpper(char32_t codePoint);
bool baseLib_IsSpace(char32_t character);

// Chooses the code page; set once at start, before other tasks run.
void baseLib_SetTextLanguage(const char* languageCode);
CodePage baseLib_CurrentCodePage();
