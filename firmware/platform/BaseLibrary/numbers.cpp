#include "platform/BaseLibrary/numbers.h"

#include <algorithm>
#include <bit>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <type_traits>

#include "platform/sysErr.h"

namespace {

constinit struct { uint64_t random = 1; } self{};

constexpr uint32_t RANDOM_MAX = 0x7FFFFFFF;

// The same sequence on every machine.
uint32_t drawRandom() {
    self.random = self.random * 6364136223846793005u + 1442695040888963407u;
    return static_cast<uint32_t>(self.random >> 33);
}

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isDialChar(char c) {
    return isDigit(c) || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '*';
}

template <class Unsigned>
Unsigned divideRounded(Unsigned a, Unsigned b) {
    const Unsigned remainder = a % b;
    return a / b + (remainder >= b - remainder);
}

template <class Signed>
Signed divideRoundedSigned(Signed a, Signed b) {
    using Unsigned = std::make_unsigned_t<Signed>;
    auto magnitude = [](Signed value) {
        return value < 0 ? Unsigned{0} - static_cast<Unsigned>(value)
                         : static_cast<Unsigned>(value);
    };
    const Unsigned quotient = divideRounded(magnitude(a), magnitude(b));
    return static_cast<Signed>((a < 0) == (b < 0) ? quotient : Unsigned{0} - quotient);
}

void writeDigits(uint32_t value, unsigned base, const char* digits, size_t count, char* out) {
    while (count > 0) {
        out[--count] = digits[value % base];
        value /= base;
    }
}

constexpr char HEX_DIGITS[] = "0123456789ABCDEF";

bool copyLeading(bool (*belongs)(char), char* dst, const char* src, size_t size) {
    if (dst == nullptr || src == nullptr || size == 0) return false;
    memset(dst, 0, size);
    size_t i = 0;
    for (; i < size - 1 && belongs(src[i]); i++) dst[i] = src[i];
    return src[i] == 0;
}

}  // namespace

bool baseLib_ParseDecimal(uint32_t* value, size_t count, const char* text) {
    uint64_t result = 0;
    for (size_t i = 0; i < count; i++) {
        if (!isDigit(text[i])) return false;
        result = result * 10 + static_cast<unsigned>(text[i] - '0');
        if (result > UINT32_MAX) return false;
    }
    *value = static_cast<uint32_t>(result);
    return true;
}

bool baseLib_ParseHex(size_t count, const char* text, uint32_t* value) {
    uint32_t result = 0;
    for (size_t i = 0; i < count; i++) {
        const uint8_t digit = baseLib_HexValue(text[i]);
        if (digit > 15) return false;
        result = result << 4 | digit;
    }
    *value = result;
    return true;
}

uint8_t baseLib_HexValue(char character) {
    if (isDigit(character)) return static_cast<uint8_t>(character - '0');
    if (character >= 'a' && character <= 'f') return static_cast<uint8_t>(character - 'a' + 10);
    if (character >= 'A' && character <= 'F') return static_cast<uint8_t>(character - 'A' + 10);
    return 255;
}

bool baseLib_IsHexChar(char character) { return baseLib_HexValue(character) < 16; }

void baseLib_TwoDigits(unsigned value, char* out) { baseLib_U32ToDecimalFixed(value, 2, out); }
void baseLib_FourDigits(unsigned value, char* out) { baseLib_U32ToDecimalFixed(value, 4, out); }

unsigned baseLib_DecimalDigitCount(uint32_t value) {
    unsigned count = 1;
    for (; value > 9; value /= 10) count++;
    return count;
}

unsigned baseLib_SignedDigitCount(int32_t value) {
    if (value >= 0) return baseLib_DecimalDigitCount(static_cast<uint32_t>(value));
    return 1 + baseLib_DecimalDigitCount(0u - static_cast<uint32_t>(value));
}

void baseLib_U32ToDecimalFixed(uint32_t value, size_t count, char* out) {
    writeDigits(value, 10, HEX_DIGITS, count, out);
}

void baseLib_S32ToDecimalFixed(int32_t value, size_t count, char* out) {
    if (value >= 0 || count == 0) {
        baseLib_U32ToDecimalFixed(static_cast<uint32_t>(value), count, out);
    } else {
        *out = '-';
        baseLib_U32ToDecimalFixed(0u - static_cast<uint32_t>(value), count - 1, out + 1);
    }
}

size_t baseLib_U32ToDecimalString(uint32_t value, char* buffer, size_t size) {
    if (size == 0) return 0;
    size_t count = baseLib_DecimalDigitCount(value);
    if (count > size - 1) count = size - 1;
    baseLib_U32ToDecimalFixed(value, count, buffer);
    buffer[count] = 0;
    return count;
}

char baseLib_HexDigitUpper(unsigned value) { return HEX_DIGITS[value & 15]; }
char baseLib_HexDigit(unsigned value) { return value < 16 ? "0123456789abcdef"[value] : '0'; }
void baseLib_ByteToHex(uint8_t byte, char* out) { baseLib_U32ToHexFixed(byte, 2, out); }

void baseLib_BytesToHex(const void* bytes, size_t count, char* out) {
    for (size_t i = 0; i < count; i++) {
        baseLib_ByteToHex(static_cast<const uint8_t*>(bytes)[i], out + 2 * i);
    }
    out[2 * count] = 0;
}

void baseLib_U32ToHexFixed(uint32_t value, size_t count, char* out) {
    writeDigits(value, 16, HEX_DIGITS, count, out);
}

void baseLib_U32ToBase26(uint32_t value, size_t count, char* out, size_t maximum) {
    if (count > maximum) {
        out[maximum] = 0;
        return;
    }
    writeDigits(value, 26, "ABCDEFGHIJKLMNOPQRSTUVWXYZ", count, out);
    out[count] = 0;
}

void baseLib_BytesToU16BE(const uint8_t* bytes, uint16_t* out, size_t byteCount) {
    for (size_t i = 0; i < byteCount; i += 2) {
        const unsigned low = i + 1 < byteCount ? bytes[i + 1] : 0;
        out[i / 2] = static_cast<uint16_t>(bytes[i] << 8 | low);
    }
}

void baseLib_CopyU16ToBytesBE(const uint16_t* words, uint8_t* out, size_t byteCount) {
    for (size_t i = 0; i < byteCount; i++) {
        out[i] = static_cast<uint8_t>(i % 2 == 0 ? words[i / 2] >> 8 : words[i / 2]);
    }
}

void baseLib_PackNibbles(uint8_t* out, const uint8_t* nibbles, uint8_t count) {
    memset(out, 0, (count + 1u) / 2);
    for (unsigned i = 0; i < count; i++) {
        out[i / 2] |= static_cast<uint8_t>((nibbles[i] & 15) << (i % 2 == 0 ? 4 : 0));
    }
}

void baseLib_NibblesToText(const uint8_t* values, uint8_t count, char marker, char* out,
                           uint8_t* outLength) {
    for (unsigned i = 0; i < count; i++) {
        const char character = values[i] <= 16 ? "0123456789ABCDEFG"[values[i]] : '?';
        out[i] = marker != 0 && character == marker ? 'G' : character;
    }
    out[count] = 0;
    *outLength = count;
}

int32_t baseLib_DivRound(int32_t a, int32_t b) { return divideRoundedSigned(a, b); }
int64_t baseLib_DivRound64(int64_t a, int64_t b) { return divideRoundedSigned(a, b); }
uint32_t baseLib_UDivRound(uint32_t a, uint32_t b) { return divideRounded(a, b); }
uint64_t baseLib_UDivRound64(uint64_t a, uint64_t b) { return divideRounded(a, b); }

uint16_t baseLib_PercentRounded(uint32_t part, uint32_t whole) {
    return static_cast<uint16_t>((uint64_t{part} + whole / 200) * 100 / whole);
}

unsigned baseLib_SignedBitWidth(int64_t value) {
    return static_cast<unsigned>(
               std::bit_width(static_cast<uint64_t>(value < 0 ? ~value : value))) +
           1;
}

void baseLib_ScalePairToWidth(int64_t* a, int64_t* b, unsigned width) {
    const unsigned widest = std::max(baseLib_SignedBitWidth(*a), baseLib_SignedBitWidth(*b));
    if (widest <= width) return;
    // A shift by all 64 bits would be undefined; 63 leaves the sign alone as well.
    const unsigned shift = std::min(widest - width, 63u);
    *a >>= shift;
    *b >>= shift;
}

void baseLib_RandomSeed(uint32_t seed) { self.random = seed; }

uint32_t baseLib_Random(uint32_t n) {
    if (n == 0) return 0;
    const uint32_t limit = RANDOM_MAX - (RANDOM_MAX + 1) % n;
    uint32_t draw = drawRandom();
    while (draw > limit) draw = drawRandom();
    return draw % n;
}

uint32_t baseLib_RandomRange(uint32_t low, uint32_t high) {
    return low + baseLib_Random(high - low + 1);
}

int16_t baseLib_RandomS16() { return static_cast<int16_t>(drawRandom()); }

size_t baseLib_Strlcpy(char* dst, const char* src, size_t size) {
    const size_t length = strlen(src);
    if (size > 0) {
        const size_t copied = std::min(length, size - 1);
        memcpy(dst, src, copied);
        dst[copied] = 0;
    }
    return length;
}

size_t baseLib_Strlcat(char* dst, const char* src, size_t size) {
    const size_t length = strnlen(dst, size);
    return length + baseLib_Strlcpy(dst + length, src, size - length);
}

int baseLib_StrCopyChecked(char* dst, const char* src, size_t size) {
    const size_t length = baseLib_Strlcpy(dst, src, size);
    return length < size ? static_cast<int>(length) : -1;
}

bool baseLib_CopyDigits(char* dst, const char* src, size_t size) {
    return copyLeading(isDigit, dst, src, size);
}

bool baseLib_CopyDialChars(char* dst, const char* src, size_t size) {
    return copyLeading(isDialChar, dst, src, size);
}

void baseLib_FormatPositional(const char* format, size_t argumentCount,
                              const char* const* arguments, size_t size, char* dst) {
    if (format == nullptr) {
        sysErr_Record(99);
        return;
    }
    if (arguments == nullptr && argumentCount != 0) {
        sysErr_Record(100);
        argumentCount = 0;
    }
    if (size == 0) {
        sysErr_Record(105);
        return;
    }
    if (dst == nullptr) {
        sysErr_Record(106);
        return;
    }
    dst[0] = 0;
    size_t length = 0;
    while (*format != 0 && length < size - 1) {
        if (format[0] == '%' && isDigit(format[1])) {
            const size_t index = static_cast<size_t>(format[1] - '0');
            if (index < argumentCount) {
                length += baseLib_Strlcpy(dst + length, arguments[index], size - length);
            }
            format += 2;
        } else {
            dst[length++] = *format++;
            dst[length] = 0;
        }
    }
}

int baseLib_Snprintf(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}
