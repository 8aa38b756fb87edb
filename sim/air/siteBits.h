// Fields of codewords and bursts as the standards draw them: bit 1 is the first on the air.
#pragma once
#include "sim/air/site.h"

using SiteOctets = std::vector<uint8_t>;

struct SiteField {
    uint32_t first;
    uint32_t width;  // at most 32
};
struct SiteValue {
    SiteField field;
    uint32_t value;
};
using SiteValues = std::initializer_list<SiteValue>;

// Bits behind the last octet read as 0, and can't be written.
uint32_t siteBits_Get(std::span<const uint8_t> octets, SiteField field);
void siteBits_Put(std::span<uint8_t> octets, SiteValues values);

// Dialled digits, four bits each; 15 ends and fills them.
std::string siteBits_GetDigits(std::span<const uint8_t> octets, uint32_t first, uint32_t most);
void siteBits_PutDigits(std::span<uint8_t> octets, uint32_t first, uint32_t most,
                        const std::string& digits);

// Blanks between the digits mean nothing.
std::optional<SiteOctets> siteBits_FromHex(std::span<const std::string> words);
std::string siteBits_Hex(std::span<const uint8_t> octets, size_t octetsInWord = 1);

// In quotes, without the fill at its end; what a terminal would obey becomes a dot.
std::string siteBits_Quoted(std::u16string characters);
