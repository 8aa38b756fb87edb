// Numbers as text and back, rounding, random numbers, and texts copied within bounds. Where a count
// of characters is asked for, exactly so many are written and no NUL.
#pragma once
#include <cstddef>
#include <cstdint>

// From text. Exactly count digits, false at the first other character; a decimal number beyond 32
// bits is refused as well.
[[nodiscard]] bool baseLib_ParseDecimal(uint32_t* value, size_t count, const char* text);
[[nodiscard]] bool baseLib_ParseHex(size_t count, const char* text, uint32_t* value);
uint8_t baseLib_HexValue(char character);  // 255: no hexadecimal digit
bool baseLib_IsHexChar(char character);

// To decimal text. Higher digits than asked for are dropped.
void baseLib_TwoDigits(unsigned value, char* out);
void baseLib_FourDigits(unsigned value, char* out);
unsigned baseLib_DecimalDigitCount(uint32_t value);
unsigned baseLib_SignedDigitCount(int32_t value);  // with the minus sign
void baseLib_U32ToDecimalFixed(uint32_t value, size_t count, char* out);
void baseLib_S32ToDecimalFixed(int32_t value, size_t count, char* out);
size_t baseLib_U32ToDecimalString(uint32_t value, char* buffer, size_t size);  // with a NUL

// To other digits: upper case but for baseLib_HexDigit.
char baseLib_HexDigitUpper(unsigned value);
char baseLib_HexDigit(unsigned value);  // '0' above 15
void baseLib_ByteToHex(uint8_t byte, char* out);
void baseLib_BytesToHex(const void* bytes, size_t count, char* out);  // 2 * count and a NUL
void baseLib_U32ToHexFixed(uint32_t value, size_t count, char* out);
// Letters A to Z and a NUL; only a NUL at out[maximum] when count exceeds the maximum.
void baseLib_U32ToBase26(uint32_t value, size_t count, char* out, size_t maximum);

// Bytes, words and nibbles.
void baseLib_BytesToU16BE(const uint8_t* bytes, uint16_t* out, size_t byteCount);
void baseLib_CopyU16ToBytesBE(const uint16_t* words, uint8_t* out, size_t byteCount);
void baseLib_PackNibbles(uint8_t* out, const uint8_t* nibbles, uint8_t count);
// Dialled digits as text: 0 to 9, A to G for 10 to 16, '?' above. A character that equals a marker
// other than 0 becomes a G.
void baseLib_NibblesToText(const uint8_t* values, uint8_t count, char marker, char* out,
                           uint8_t* outLength);

// Rounding: to the nearest, halves away from zero.
int32_t baseLib_DivRound(int32_t a, int32_t b);
int64_t baseLib_DivRound64(int64_t a, int64_t b);
uint32_t baseLib_UDivRound(uint32_t a, uint32_t b);
uint64_t baseLib_UDivRound64(uint64_t a, uint64_t b);
uint16_t baseLib_PercentRounded(uint32_t part, uint32_t whole);
unsigned baseLib_SignedBitWidth(int64_t value);
// Shifts both right by as much as the wider one needs to fit into width bits.
void baseLib_ScalePairToWidth(int64_t* a, int64_t* b, unsigned width);

// Random numbers, one sequence for the whole radio.
void baseLib_RandomSeed(uint32_t seed);
uint32_t baseLib_Random(uint32_t n);  // 0 to n - 1, each as likely
uint32_t baseLib_RandomRange(uint32_t low, uint32_t high);
int16_t baseLib_RandomS16();

// Texts. Strlcpy and Strlcat give the length that they tried to create.
size_t baseLib_Strlcpy(char* dst, const char* src, size_t size);
size_t baseLib_Strlcat(char* dst, const char* src, size_t size);
int baseLib_StrCopyChecked(char* dst, const char* src, size_t size);  // -1: cut
// Only the leading digits, or letters, digits and asterisks, of the source; true when that was all
// of it and it fitted. The rest of dst is zero.
bool baseLib_CopyDigits(char* dst, const char* src, size_t size);
bool baseLib_CopyDialChars(char* dst, const char* src, size_t size);
// Copies the template with each %0 to %9 replaced by that argument, or by nothing if there is none.
void baseLib_FormatPositional(const char* format, size_t argumentCount,
                              const char* const* arguments, size_t size, char* dst);
[[gnu::format(printf, 3, 4)]] int baseLib_Snprintf(char* buffer, size_t size, const char* format,
                                                   ...);
