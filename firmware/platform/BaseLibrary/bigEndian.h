// Integers as bytes in a given order: for everything that is stored on flash or leaves the radio.
#pragma once
#include <cstdint>

// Shifts: how far each byte in turn stands above the value's lowest one.
template <class Value, unsigned... Shifts>
struct ByteField {
    uint8_t bytes[sizeof(Value)];

    ByteField() = default;
    constexpr ByteField(Value value) : bytes{static_cast<uint8_t>(value >> Shifts)...} {}
    constexpr operator Value() const {
        constexpr unsigned shifts[] = {Shifts...};
        Value value = 0;
        for (unsigned i = 0; i < sizeof(Value); i++) value |= Value{bytes[i]} << shifts[i];
        return value;
    }
};

using Be16 = ByteField<uint16_t, 8, 0>;
using Be32 = ByteField<uint32_t, 24, 16, 8, 0>;
using Be64 = ByteField<uint64_t, 56, 48, 40, 32, 24, 16, 8, 0>;
using Be32LowFirst = ByteField<uint32_t, 8, 0, 24, 16>;  // two 16-bit words, the low one first
using Le16 = ByteField<uint16_t, 0, 8>;
using Le32 = ByteField<uint32_t, 0, 8, 16, 24>;
