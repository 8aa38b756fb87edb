// How a parameter database is stored, for those who read and write it. It consists of 16-bit words,
// big-endian, the low word of a longer number first. A table is its descriptor, then a stream of
// bits from the lowest one of each word on (its header bytes, then its records without gaps), then
// the descriptors of its fields.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"

constexpr uint16_t PARAM_FORMAT = 4;

struct ParamFileHead {
    Be16 checksum;  // the sum of (word + 1) over all other words: an erased one adds nothing
    Be16 format;
    Be16 highestTable;
    Be16 zero;
    Be32LowFirst edition;      // see paramDb_StartEdition
    Be32LowFirst tables[256];  // up to the highest one: where each begins, at byte 2 x place + 2

    static constexpr uint32_t placeOf(uint32_t table) {  // that entry's own first byte
        return static_cast<uint32_t>(offsetof(ParamFileHead, tables) +
                                     table * sizeof(Be32LowFirst));
    }
};
static_assert(sizeof(ParamFileHead) == 12 + 4 * 256);
constexpr uint32_t PARAM_NO_TABLE = 0xFFFFFFFF;

struct ParamBits {
    uint8_t first;
    uint8_t width;

    constexpr uint32_t of(uint64_t descriptor) const {
        return static_cast<uint32_t>(descriptor >> first & ((uint64_t{1} << width) - 1));
    }
    constexpr uint64_t put(uint64_t value) const { return value << first; }
    constexpr uint32_t highest() const { return (1u << width) - 1; }
};

// A table's descriptor: 64 bits.
constexpr ParamBits PARAM_FIELD_COUNT{0, 8};
constexpr ParamBits PARAM_RECORD_COUNT{8, 16};
constexpr ParamBits PARAM_HEADER_BYTES{24, 6};
constexpr ParamBits PARAM_FIELDS_AT{32, 20};  // in words, from the descriptor on
constexpr ParamBits PARAM_RECORD_BITS{52, 12};
constexpr uint32_t PARAM_DESCRIPTOR_SIZE = 8;

// A field's descriptor: 32 bits.
constexpr ParamBits PARAM_WIDTH{0, 6};
constexpr ParamBits PARAM_COUNT{6, 8};  // of elements; the largest one when the record has its own
constexpr ParamBits PARAM_COUNT_SIZE{14, 2};
constexpr ParamBits PARAM_BIT_OFFSET{16, 16};  // in the record
constexpr uint16_t PARAM_NOT_HELD = 0xFFFF;    // the field has no place in this file

constexpr uint32_t PARAM_MOST_WIDTH = 32;
constexpr uint32_t PARAM_MOST_ELEMENTS = 255;
