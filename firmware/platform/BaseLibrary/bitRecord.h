// A plain record beside the packed string of bits that travels: a table says which bits hold which
// member, and serves both ways. The first bit has number 1, as air interfaces count.
//     constexpr BitMember<Mark> markBits[] = {{2, 5, &Mark::channel}, {7, 21, &Mark::system}};
//     baseLib_BitRecordRead(markBits, codeword, &mark);
#pragma once
#include <type_traits>

#include "platform/BaseLibrary/bits.h"

template <class Record>
struct BitMember {
    uint16_t first;
    uint16_t last;
    enum Type : uint8_t { FLAG, BYTE, HALF, WORD } type;
    union {
        bool Record::*flag;
        uint8_t Record::*byte;
        uint16_t Record::*half;
        uint32_t Record::*word;
    };

    constexpr BitMember(uint16_t bit, bool Record::*member)
        : first(bit), last(bit), type(FLAG), flag(member) {}
    constexpr BitMember(uint16_t from, uint16_t to, uint8_t Record::*member)
        : first(from), last(to), type(BYTE), byte(member) {}
    constexpr BitMember(uint16_t from, uint16_t to, uint16_t Record::*member)
        : first(from), last(to), type(HALF), half(member) {}
    constexpr BitMember(uint16_t from, uint16_t to, uint32_t Record::*member)
        : first(from), last(to), type(WORD), word(member) {}

    constexpr BitField field() const {
        return {static_cast<uint16_t>(first - 1), static_cast<uint16_t>(last - first + 1)};
    }
    void set(Record* record, uint32_t value) const {
        switch (type) {
            case FLAG:
                record->*flag = value != 0;
                break;
            case BYTE:
                record->*byte = static_cast<uint8_t>(value);
                break;
            case HALF:
                record->*half = static_cast<uint16_t>(value);
                break;
            case WORD:
                record->*word = value;
                break;
        }
    }
    uint32_t get(const Record& record) const {
        switch (type) {
            case FLAG:
                return record.*flag;
            case BYTE:
                return record.*byte;
            case HALF:
                return record.*half;
            case WORD:
                break;
        }
        return record.*word;
    }
};

template <class Record>
void baseLib_BitRecordRead(std::span<const BitMember<Record>> layout,
                           std::span<const uint8_t> bytes, std::type_identity_t<Record>* record) {
    for (const BitMember<Record>& member : layout) {
        member.set(record, static_cast<uint32_t>(baseLib_BitFieldRead(member.field(), bytes)));
    }
}
template <class Record, size_t Count>
void baseLib_BitRecordRead(const BitMember<Record> (&layout)[Count], std::span<const uint8_t> bytes,
                           std::type_identity_t<Record>* record) {
    baseLib_BitRecordRead(std::span<const BitMember<Record>>(layout), bytes, record);
}

// Leaves all other bits as they are; of a value that is too wide, the low bits are written.
// Inlined, it makes GCC 12 warn of members that it takes apart.
template <class Record>
[[gnu::noinline]] void baseLib_BitRecordWrite(std::span<const BitMember<Record>> layout,
                                              const std::type_identity_t<Record>& record,
                                              std::span<uint8_t> bytes) {
    for (const BitMember<Record>& member : layout) {
        baseLib_BitFieldWrite(member.field(), member.get(record), bytes);
    }
}
template <class Record, size_t Count>
void baseLib_BitRecordWrite(const BitMember<Record> (&layout)[Count],
                            const std::type_identity_t<Record>& record, std::span<uint8_t> bytes) {
    baseLib_BitRecordWrite(std::span<const BitMember<Record>>(layout), record, bytes);
}
