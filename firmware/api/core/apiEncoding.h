// The names of text encodings in payloads.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

enum TextEncoding : uint32_t {
    ENCODING_NONE,
    ENCODING_BCD,
    ENCODING_TELEX,
    ENCODING_ASCII,
    ENCODING_WIN1252,
    ENCODING_WIN1251,
    ENCODING_WIN1250,
    ENCODING_UTF8,
    ENCODING_UTF16BE,
};

bool enc_IdFromName(TextEncoding* encoding, std::string_view name);
bool enc_NameFromId(char* buffer, size_t size, TextEncoding encoding);  // false: none, or no room

// As bearers count them, in BearerTextContent. None has no number there: leave the field out.
TextEncoding enc_WireToId(uint32_t value);
uint32_t enc_IdToWire(TextEncoding encoding);
