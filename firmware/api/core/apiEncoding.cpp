#include "api/core/apiEncoding.h"

#include "platform/BaseLibrary/tables.h"

namespace {

struct Encoding {
    TextEncoding encoding;
    uint32_t wire;
    std::string_view name;
};
constexpr Encoding encodings[] = {
    {ENCODING_NONE, 1, ""},
    {ENCODING_BCD, 3, "BCD"},
    {ENCODING_TELEX, 4, "TELEX"},
    {ENCODING_ASCII, 5, "ASCII"},
    {ENCODING_WIN1252, 6, "WIN1252"},
    {ENCODING_WIN1251, 7, "WIN1251"},
    {ENCODING_WIN1250, 8, "WIN1250"},
    {ENCODING_UTF8, 0, "UTF-8"},
    {ENCODING_UTF16BE, 2, "UTF-16BE"},
};
static_assert(table_IsIndexedBy(&Encoding::encoding, encodings));

}  // namespace

bool enc_IdFromName(TextEncoding* encoding, std::string_view name) {
    *encoding = ENCODING_NONE;
    for (const Encoding& row : encodings) {
        if (row.name == name) *encoding = row.encoding;
    }
    return *encoding != ENCODING_NONE;
}

bool enc_NameFromId(char* buffer, size_t size, TextEncoding encoding) {
    buffer[0] = '\0';
    if (encoding == ENCODING_NONE || encoding >= std::size(encodings)) return false;
    const std::string_view name = encodings[encoding].name;
    if (name.size() >= size) return false;
    buffer[name.copy(buffer, size)] = '\0';
    return true;
}

TextEncoding enc_WireToId(uint32_t value) {
    for (const Encoding& row : encodings) {
        if (row.wire == value) return row.encoding;
    }
    return ENCODING_NONE;
}

uint32_t enc_IdToWire(TextEncoding encoding) {
    return encoding < std::size(encodings) ? encodings[encoding].wire : 0;
}
