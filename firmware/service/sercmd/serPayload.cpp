#include "service/sercmd/serPayload.h"

#include <charconv>

#include "platform/BaseLibrary/numbers.h"

namespace {

constexpr size_t MOST_DIGITS = 11;

std::optional<std::string_view> field(std::string_view payload, size_t place, size_t digits) {
    if (place > payload.size()) return std::nullopt;
    if (digits != SER_THE_REST && digits > payload.size() - place) return std::nullopt;
    return payload.substr(place, digits);
}

}  // namespace

SerPayload& SerPayload::text(std::string_view more) {
    size += more.copy(bytes + size, sizeof bytes - size);
    return *this;
}

SerPayload& SerPayload::hex(uint32_t value, size_t digits) {
    char written[MOST_DIGITS];
    baseLib_U32ToHexFixed(value, digits, written);
    return text({written, digits});
}

SerPayload& SerPayload::hexBytes(const uint8_t* more, size_t count) {
    for (size_t i = 0; i < count; i++) hex(more[i], 2);
    return *this;
}

SerPayload& SerPayload::decimal(uint32_t value, size_t digits) {
    char written[MOST_DIGITS];
    baseLib_U32ToDecimalFixed(value, digits, written);
    return text({written, digits});
}

SerPayload& SerPayload::number(int64_t value) {
    char written[MOST_DIGITS];
    return text({written, std::to_chars(written, written + sizeof written, value).ptr});
}

std::optional<uint32_t> serPayload_Decimal(std::string_view payload, size_t place, size_t digits) {
    const auto text = field(payload, place, digits);
    uint32_t value = 0;
    if (!text || !baseLib_ParseDecimal(&value, text->size(), text->data())) return std::nullopt;
    return value;
}

std::optional<uint32_t> serPayload_Hex(std::string_view payload, size_t place, size_t digits) {
    const auto text = field(payload, place, digits);
    uint32_t value = 0;
    if (!text || !baseLib_ParseHex(text->size(), text->data(), &value)) return std::nullopt;
    return value;
}

bool serPayload_HexBytes(std::string_view digits, uint8_t* bytes) {
    for (size_t place = 0; place < digits.size(); place += 2) {
        const auto byte = serPayload_Hex(digits, place, 2);
        if (!byte) return false;
        *bytes++ = static_cast<uint8_t>(*byte);
    }
    return true;
}
