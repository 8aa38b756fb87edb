// The payload of a serial command's frame: fields of digits, written and read.
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

struct SerPayload {  // what doesn't fit is too long for a frame anyway
    char bytes[400];
    size_t size = 0;

    SerPayload& text(std::string_view more);
    SerPayload& character(char more) { return text({&more, 1}); }
    SerPayload& hex(uint32_t value, size_t digits);  // higher digits are dropped
    SerPayload& hexBytes(const uint8_t* more, size_t count);
    SerPayload& decimal(uint32_t value, size_t digits);
    SerPayload& number(int64_t value);  // with the digits that it has

    operator std::string_view() const { return {bytes, size}; }
};

// Of a message's text with its length: never more than its field holds.
template <class Counted>
std::string_view serPayload_Text(const Counted& counted) {
    return std::string_view(counted.text, sizeof counted.text).substr(0, counted.length);
}

// So many digits from a place on, or all the rest. Nothing: they are missing, or are no digits.
constexpr size_t SER_THE_REST = std::string_view::npos;
std::optional<uint32_t> serPayload_Decimal(std::string_view payload, size_t place = 0,
                                           size_t digits = SER_THE_REST);
std::optional<uint32_t> serPayload_Hex(std::string_view payload, size_t place = 0,
                                       size_t digits = SER_THE_REST);
// Half as many bytes as digits.
[[nodiscard]] bool serPayload_HexBytes(std::string_view digits, uint8_t* bytes);
