#include "sim/air/siteBits.h"

#include <cctype>
#include <cstdio>
#include <string_view>

namespace {

constexpr std::string_view DIGITS = "0123456789A*#DE";
constexpr uint32_t NO_DIGIT = 15;

}  // namespace

uint32_t siteBits_Get(std::span<const uint8_t> octets, SiteField field) {
    uint32_t value = 0;
    for (uint32_t bit = field.first - 1; bit < field.first - 1 + field.width; bit++) {
        value = value << 1 | (bit / 8 < octets.size() ? octets[bit / 8] >> (7 - bit % 8) & 1 : 0);
    }
    return value;
}

void siteBits_Put(std::span<uint8_t> octets, SiteValues values) {
    for (const auto& [field, value] : values) {
        for (uint32_t i = 0; i < field.width; i++) {
            const uint32_t bit = field.first - 1 + i, mask = 0x80 >> bit % 8;
            if (bit / 8 >= octets.size()) break;
            const bool isSet = value >> (field.width - 1 - i) & 1;
            octets[bit / 8] = static_cast<uint8_t>((octets[bit / 8] & ~mask) | (isSet ? mask : 0));
        }
    }
}

std::string siteBits_GetDigits(std::span<const uint8_t> octets, uint32_t first, uint32_t most) {
    std::string digits;
    for (uint32_t i = 0; i < most; i++) {
        const uint32_t code = siteBits_Get(octets, {first + 4 * i, 4});
        if (code == NO_DIGIT) break;
        digits += DIGITS[code];
    }
    return digits;
}

void siteBits_PutDigits(std::span<uint8_t> octets, uint32_t first, uint32_t most,
                        const std::string& digits) {
    for (uint32_t i = 0; i < most; i++) {
        const size_t code = i < digits.size() ? DIGITS.find(digits[i]) : NO_DIGIT;
        siteBits_Put(octets, {{{first + 4 * i, 4}, static_cast<uint32_t>(code)}});
    }
}

std::optional<SiteOctets> siteBits_FromHex(std::span<const std::string> words) {
    std::string digits;
    for (const std::string& word : words) digits += word;
    if (digits.empty() || digits.size() % 2 != 0 ||
        digits.find_first_not_of("0123456789abcdefABCDEF") != std::string::npos) {
        return std::nullopt;
    }
    SiteOctets octets;
    for (size_t i = 0; i < digits.size(); i += 2) {
        octets.push_back(static_cast<uint8_t>(*site_Number(digits.substr(i, 2), 0, 255, 16)));
    }
    return octets;
}

std::string siteBits_Hex(std::span<const uint8_t> octets, size_t octetsInWord) {
    std::string text;
    for (size_t i = 0; i < octets.size(); i++) {
        char octet[3];
        snprintf(octet, sizeof octet, "%02X", octets[i]);
        if (i != 0 && i % octetsInWord == 0) text += ' ';
        text += octet;
    }
    return text;
}

std::string siteBits_Quoted(std::u16string characters) {
    while (!characters.empty() && characters.back() == 0) characters.pop_back();
    std::string text = "\"";
    for (const char16_t character : characters) {
        const bool isControl = character < 0x20 || (character >= 0x7F && character < 0xA0);
        const bool isHalf = character >= 0xD800 && character < 0xE000;
        if (isControl || isHalf) {
            text += '.';
        } else if (character < 0x80) {
            text += static_cast<char>(character);
        } else {  // UTF-8
            if (character >= 0x800) text += static_cast<char>(0xE0 | character >> 12);
            text += static_cast<char>((character >= 0x800 ? 0x80 : 0xC0) | (character >> 6 & 0x3F));
            text += static_cast<char>(0x80 | (character & 0x3F));
        }
    }
    return text + '"';
}
