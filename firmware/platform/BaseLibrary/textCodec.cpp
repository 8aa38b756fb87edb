#include "platform/BaseLibrary/textCodec.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/codePages.h"
#include "platform/BaseLibrary/tables.h"

namespace {

constexpr char32_t UNKNOWN = U'\u25A1';  // a white square stands for what can't be read
constexpr uint8_t UNKNOWN_BYTE = 0x7F;
constexpr uint8_t UNKNOWN_DIGIT = 0x0E;

constinit struct { CodePage codePage; } self{};

constexpr struct {
    uint8_t byte;
    char32_t character;
} dialDigits[] = {
    {0, '0'}, {1, '1'}, {2, '2'}, {3, '3'},  {4, '4'},  {5, '5'}, {6, '6'},
    {7, '7'}, {8, '8'}, {9, '9'}, {11, '*'}, {12, '#'}, {15, 0},
};

// Letters whose partner stands at a fixed distance.
constexpr struct CasePairs {
    char32_t firstUpper;
    char32_t lastUpper;
    uint8_t toLower;
} casePairs[] = {
    {'A', 'Z', 32},      {0xC0, 0xD6, 32},    {0xD8, 0xDE, 32},    {0x0104, 0x0104, 1},
    {0x013D, 0x013D, 1}, {0x015A, 0x015A, 1}, {0x015E, 0x015E, 1}, {0x0160, 0x0160, 1},
    {0x0179, 0x0179, 1}, {0x017B, 0x017B, 1}, {0x017D, 0x017D, 1},
};
static_assert(table_IsSortedBy(&CasePairs::firstUpper, casePairs));

struct Decoded {
    TextStatus status;
    size_t used;
    char32_t character;
};

// Decoders get at least one byte. Encoders give the number of bytes, 0: the character has no form.
using EncodedChar = uint8_t[4];

Decoded decodeBcd(const uint8_t* bytes, size_t) {
    for (const auto& digit : dialDigits) {
        if (digit.byte == *bytes) return {TEXT_OK, 1, digit.character};
    }
    return {TEXT_OK, 1, UNKNOWN};
}

size_t encodeBcd(char32_t character, EncodedChar out) {
    out[0] = UNKNOWN_DIGIT;
    for (const auto& digit : dialDigits) {
        if (digit.character == character) out[0] = digit.byte;
    }
    return 1;
}

Decoded decodeAscii(const uint8_t* bytes, size_t) {
    if (*bytes >= 0x80) return {TEXT_INVALID, 0, 0};
    return {TEXT_OK, 1, *bytes};
}

size_t encodeAscii(char32_t character, EncodedChar out) {
    out[0] = character < 0x7F ? static_cast<uint8_t>(character) : UNKNOWN_BYTE;
    return 1;
}

Decoded decodeCodePage(const uint8_t* bytes, size_t) {
    if (*bytes < CODE_PAGE_START) return {TEXT_OK, 1, *bytes};
    const char16_t character = codePages[self.codePage][*bytes - CODE_PAGE_START];
    return {TEXT_OK, 1, character != 0 ? character : UNKNOWN};
}

size_t encodeCodePage(char32_t character, EncodedChar out) {
    if (character < CODE_PAGE_START) return encodeAscii(character, out);
    out[0] = UNKNOWN_BYTE;
    for (unsigned byte = CODE_PAGE_START; byte <= 0xFF; byte++) {
        if (codePages[self.codePage][byte - CODE_PAGE_START] == character) {
            out[0] = static_cast<uint8_t>(byte);
        }
    }
    return 1;
}

uint16_t readUnit(const uint8_t* bytes) {
    Be16 unit;
    memcpy(&unit, bytes, sizeof unit);
    return unit;
}

void writeUnit(char32_t unit, uint8_t* out) {
    const Be16 bytes = static_cast<uint16_t>(unit);
    memcpy(out, &bytes, sizeof bytes);
}

Decoded decodeUtf16(const uint8_t* bytes, size_t available) {
    if (available < 2) return {TEXT_TRUNCATED, 0, 0};
    const uint16_t first = readUnit(bytes);
    if (first < 0xD800 || first > 0xDFFF) return {TEXT_OK, 2, first};
    if (first >= 0xDC00) return {TEXT_INVALID, 0, 0};
    if (available < 4) return {TEXT_TRUNCATED, 0, 0};
    const uint16_t second = readUnit(bytes + 2);
    if (second < 0xDC00 || second > 0xDFFF) return {TEXT_INVALID, 0, 0};
    return {TEXT_OK, 4, 0x10000u + (first & 0x3FFu) * 0x400 + (second & 0x3FFu)};
}

size_t encodeUtf16(char32_t character, EncodedChar out) {
    if ((character >= 0xD800 && character <= 0xDFFF) || character > 0x10FFFF) return 0;
    if (character <= 0xFFFF) {
        writeUnit(character, out);
        return 2;
    }
    writeUnit(0xD800 + ((character - 0x10000) >> 10), out);
    writeUnit(0xDC00 + (character & 0x3FF), out + 2);
    return 4;
}

// By the first byte; 0: it begins no character.
size_t utf8Length(uint8_t lead) {
    if (lead < 0x80) return 1;
    if (lead >= 0xC0 && lead < 0xE0) return 2;
    if (lead >= 0xE0 && lead < 0xF0) return 3;
    if (lead >= 0xF0 && lead < 0xF8) return 4;
    return 0;
}

// A character that ends early counts as it is: stored texts may have been cut.
Decoded decodeUtf8(const uint8_t* bytes, size_t available) {
    const size_t length = utf8Length(*bytes);
    if (length == 0) return {TEXT_INVALID, 1, 0};
    if (length == 1) return {TEXT_OK, 1, *bytes};
    if (length > available) return {TEXT_TRUNCATED, 1, 0};
    char32_t character = *bytes & (0x7Fu >> length);
    size_t used = 1;
    for (; used < length && (bytes[used] & 0xC0) == 0x80; used++) {
        character = character << 6 | (bytes[used] & 0x3F);
    }
    return {TEXT_OK, used, character};
}

size_t encodeUtf8(char32_t character, EncodedChar out) {
    if (character > 0x10FFFF) return 0;
    if (character < 0x80) {
        out[0] = static_cast<uint8_t>(character);
        return 1;
    }
    const size_t length = character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
    for (size_t i = length - 1; i > 0; i--) {
        out[i] = static_cast<uint8_t>(0x80 | (character & 0x3F));
        character >>= 6;
    }
    out[0] = static_cast<uint8_t>(0xF00u >> length | character);
    return length;
}

struct Codec {
    TextCodec id;
    Decoded (*decode)(const uint8_t* bytes, size_t available);
    size_t (*encode)(char32_t character, EncodedChar out);
    uint8_t terminatorWidth;
};
constexpr Codec codecs[] = {
    {TEXT_CODEC_BCD, decodeBcd, encodeBcd, 1},
    {TEXT_CODEC_ASCII, decodeAscii, encodeAscii, 1},
    {TEXT_CODEC_CODEPAGE, decodeCodePage, encodeCodePage, 1},
    {TEXT_CODEC_UTF16BE, decodeUtf16, encodeUtf16, 2},
    {TEXT_CODEC_UTF8, decodeUtf8, encodeUtf8, 1},
};
static_assert(table_IsIndexedBy(&Codec::id, codecs));

const Codec* findCodec(TextCodec id) { return id < std::size(codecs) ? &codecs[id] : nullptr; }

// Both move the position past what they read or wrote.
TextStatus decodeNext(const Codec& codec, TextSource src, size_t* position, char32_t* character) {
    *character = 0;
    if (*position >= src.size) return TEXT_NO_INPUT;
    const Decoded decoded =
        codec.decode(static_cast<const uint8_t*>(src.data) + *position, src.size - *position);
    *position += decoded.used;
    *character = decoded.character;
    return decoded.status;
}

TextStatus encodeNext(const Codec& codec, TextBuffer dst, size_t* position, char32_t character) {
    EncodedChar encoded;
    const size_t length = codec.encode(character, encoded);
    if (length == 0) return TEXT_UNENCODABLE;
    if (length > dst.size - *position) return TEXT_NO_ROOM;
    memcpy(static_cast<uint8_t*>(dst.data) + *position, encoded, length);
    *position += length;
    return TEXT_OK;
}

void clear(TextBuffer dst) {
    if (dst.size > 0) memset(dst.data, 0, dst.size);
}

template <class Value>
void store(Value* out, Value value) {
    if (out != nullptr) *out = value;
}

// A text that can't be decoded up to its NUL character counts as empty.
size_t terminatedLength(const Codec& codec, const void* text) {
    size_t position = 0;
    while (true) {
        const size_t start = position;
        char32_t character;
        if (decodeNext(codec, {text, SIZE_MAX}, &position, &character) != TEXT_OK) return 0;
        if (character == 0) return start;
    }
}

}  // namespace

TextStatus baseLib_TextConvertCore(TextBuffer dst, size_t* written, size_t* consumed,
                                   TextCodec from, TextCodec to, TextSource src,
                                   size_t maxCharacters) {
    clear(dst);
    store(written, size_t{0});
    store(consumed, size_t{0});
    const Codec* source = findCodec(from);
    const Codec* target = findCodec(to);
    if (source == nullptr || target == nullptr) return TEXT_NO_INPUT;

    TextStatus status = TEXT_OK;
    size_t read = 0;
    size_t put = 0;
    for (size_t count = 0; status == TEXT_OK && read < src.size; count++) {
        if (maxCharacters != 0 && count == maxCharacters) break;
        const size_t start = read;
        char32_t character;
        status = decodeNext(*source, src, &read, &character);
        if (status != TEXT_OK) break;
        status = encodeNext(*target, dst, &put, character);
        if (status != TEXT_OK) read = start;  // a caller can go on with this character
    }
    store(written, put);
    store(consumed, read);
    return status;
}

TextStatus baseLib_TextConvert(TextBuffer dst, size_t* written, TextCodec from, TextCodec to,
                               TextSource src) {
    return baseLib_TextConvertCore(dst, written, nullptr, from, to, src, 0);
}

TextStatus baseLib_TextConvertFill(TextBuffer field, TextCodec from, TextCodec to,
                                   const void* text) {
    clear(field);
    const Codec* source = findCodec(from);
    const Codec* target = findCodec(to);
    if (source == nullptr || target == nullptr) return TEXT_NO_INPUT;
    if (field.size < target->terminatorWidth) return TEXT_NO_INPUT;

    size_t written;
    const TextBuffer room{field.data, field.size - target->terminatorWidth};
    const TextStatus converted =
        baseLib_TextConvert(room, &written, from, to, {text, terminatedLength(*source, text)});
    const TextStatus terminated = encodeNext(*target, field, &written, 0);
    return static_cast<TextStatus>(converted | terminated);
}

TextStatus baseLib_TextDecodeToUcs(std::span<char32_t> out, size_t* count, TextCodec codec,
                                   TextSource src) {
    std::fill(out.begin(), out.end(), 0);
    store(count, size_t{0});
    const Codec* source = findCodec(codec);
    if (source == nullptr) return TEXT_NO_INPUT;
    size_t position = 0;
    size_t decoded = 0;
    TextStatus status = TEXT_OK;
    while (position < src.size && decoded < out.size()) {
        status = decodeNext(*source, src, &position, &out[decoded]);
        if (status != TEXT_OK) break;
        decoded++;
    }
    store(count, decoded);
    return status;
}

TextStatus baseLib_UcsEncode(TextBuffer dst, size_t* written, TextCodec codec,
                             std::span<const char32_t> codePoints) {
    clear(dst);
    store(written, size_t{0});
    const Codec* target = findCodec(codec);
    if (target == nullptr || dst.size == 0) return TEXT_NO_INPUT;
    size_t position = 0;
    TextStatus status = TEXT_OK;
    for (char32_t character : codePoints) {
        status = encodeNext(*target, dst, &position, character);
        if (status != TEXT_OK) break;
    }
    store(written, position);
    return status;
}

TextStatus baseLib_TextToUcs(char32_t* out, const char* text, size_t size) {
    if (size == 0) return TEXT_NO_INPUT;
    out[size - 1] = 0;
    return baseLib_TextDecodeToUcs({out, size - 1}, nullptr, TEXT_CODEC_UTF8, {text, strlen(text)});
}

TextStatus baseLib_UcsToText(char* out, const char32_t* codePoints, size_t size) {
    if (size == 0) return TEXT_NO_INPUT;
    out[size - 1] = 0;
    const std::span<const char32_t> text(codePoints, baseLib_UcsLength(codePoints));
    if (size == 1) return text.empty() ? TEXT_OK : TEXT_NO_ROOM;
    return baseLib_UcsEncode({out, size - 1}, nullptr, TEXT_CODEC_UTF8, text);
}

size_t baseLib_UcsLength(const char32_t* codePoints) {
    size_t length = 0;
    while (codePoints[length] != 0) length++;
    return length;
}

TextStatus baseLib_TextDecodeChar(char32_t* out, size_t* position, TextCodec codec,
                                  TextSource src) {
    *out = 0;
    const Codec* source = findCodec(codec);
    if (source == nullptr) return TEXT_NO_INPUT;
    size_t start = 0;
    return decodeNext(*source, src, position != nullptr ? position : &start, out);
}

TextStatus baseLib_TextEncodeChar(TextBuffer dst, size_t* position, TextCodec codec,
                                  char32_t codePoint) {
    const Codec* target = findCodec(codec);
    size_t start = 0;
    if (position == nullptr) position = &start;
    if (target == nullptr || *position >= dst.size) return TEXT_NO_INPUT;
    return encodeNext(*target, dst, position, codePoint);
}

TextStatus baseLib_TextMeasure(size_t* bytes, size_t* consumed, TextCodec from, TextCodec to,
                               TextSource src, size_t limit) {
    *bytes = 0;
    store(consumed, size_t{0});
    const Codec* source = findCodec(from);
    const Codec* target = findCodec(to);
    if (source == nullptr || target == nullptr) return TEXT_NO_INPUT;

    TextStatus status = TEXT_OK;
    size_t read = 0;
    while (read < src.size) {
        const size_t start = read;
        char32_t character;
        status = decodeNext(*source, src, &read, &character);
        if (status != TEXT_OK) break;
        EncodedChar scratch;
        const size_t length = target->encode(character, scratch);
        if (length == 0) {
            status = TEXT_UNENCODABLE;
        } else if (limit != 0 && length > limit - *bytes) {
            status = TEXT_NO_ROOM;
        }
        if (status != TEXT_OK) {
            read = start;
            break;
        }
        *bytes += length;
    }
    store(consumed, read);
    return status;
}

TextStatus baseLib_TextEncodedLength(size_t* bytes, TextCodec from, TextCodec to, TextSource src) {
    return baseLib_TextMeasure(bytes, nullptr, from, to, src, 0);
}

TextStatus baseLib_TextCharCount(size_t* count, TextCodec codec, TextSource src) {
    *count = 0;
    const Codec* source = findCodec(codec);
    if (source == nullptr) return TEXT_NO_INPUT;
    size_t position = 0;
    TextStatus status = TEXT_OK;
    while (status == TEXT_OK && position < src.size) {
        char32_t character;
        status = decodeNext(*source, src, &position, &character);
        ++*count;
    }
    return status;
}

TextStatus baseLib_TextCharsToBytes(size_t* bytes, TextCodec codec, TextSource src,
                                    size_t characters) {
    *bytes = 0;
    const Codec* source = findCodec(codec);
    if (source == nullptr) return TEXT_NO_INPUT;
    TextStatus status = TEXT_OK;
    for (; status == TEXT_OK && characters > 0 && *bytes < src.size; characters--) {
        char32_t character;
        status = decodeNext(*source, src, bytes, &character);
    }
    return status;
}

TextStatus baseLib_EncodedCharSize(size_t* bytes, TextCodec codec, char32_t codePoint) {
    return baseLib_UcsEncodedLength(bytes, codec, {&codePoint, 1});
}

TextStatus baseLib_UcsEncodedLength(size_t* bytes, TextCodec codec,
                                    std::span<const char32_t> codePoints) {
    *bytes = 0;
    const Codec* target = findCodec(codec);
    if (target == nullptr) return TEXT_NO_INPUT;
    for (char32_t character : codePoints) {
        EncodedChar scratch;
        const size_t length = target->encode(character, scratch);
        if (length == 0) return TEXT_UNENCODABLE;
        *bytes += length;
    }
    return TEXT_OK;
}

size_t baseLib_CopyPadUtf8(char* dst, const char* src, size_t length, size_t size) {
    if (size == 0) return 0;
    size_t copied = length;
    if (length > size) {
        copied = 0;
        while (true) {
            const size_t next = utf8Length(static_cast<uint8_t>(src[copied]));
            if (next == 0 || next > size - copied) break;
            copied += next;
        }
    }
    if (copied > 0) memcpy(dst, src, copied);
    memset(dst + copied, 0, size - copied);
    return copied;
}

size_t baseLib_StrlcpyUtf8(char* dst, const char* src, size_t size) {
    if (size == 0) return 0;
    const size_t copied = baseLib_CopyPadUtf8(dst, src, strlen(src), size - 1);
    dst[copied] = 0;
    return copied;
}

size_t baseLib_StrlcatUtf8(char* dst, const char* src, size_t size) {
    const size_t length = strnlen(dst, size);
    return length + baseLib_StrlcpyUtf8(dst + length, src, size - length);
}

char32_t baseLib_ToLower(char32_t codePoint) {
    for (const CasePairs& pairs : casePairs) {
        if (codePoint >= pairs.firstUpper && codePoint <= pairs.lastUpper) {
            return codePoint + pairs.toLower;
        }
    }
    return codePoint;
}

char32_t baseLib_ToUpper(char32_t codePoint) {
    for (const CasePairs& pairs : casePairs) {
        const char32_t upper = codePoint - pairs.toLower;
        if (upper >= pairs.firstUpper && upper <= pairs.lastUpper) return upper;
    }
    return codePoint;
}

bool baseLib_IsSpace(char32_t character) {
    return character == ' ' || (character >= '\t' && character <= '\r');
}

void baseLib_SetTextLanguage(const char* languageCode) {
    self.codePage = static_cast<CodePage>(codePage_OfLanguage(languageCode));
}

CodePage baseLib_CurrentCodePage() { return self.codePage; }
