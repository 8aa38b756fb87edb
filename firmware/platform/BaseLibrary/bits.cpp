#include "platform/BaseLibrary/bits.h"

#include <algorithm>

#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constexpr unsigned BOUNDS_TRAP = 5;

bool getBit(const uint8_t* bytes, size_t bit) { return bytes[bit / 8] >> (7 - bit % 8) & 1; }

void putBit(uint8_t* bytes, size_t bit, bool value) {
    const unsigned mask = 0x80u >> bit % 8;
    bytes[bit / 8] = static_cast<uint8_t>(value ? bytes[bit / 8] | mask : bytes[bit / 8] & ~mask);
}

void checkInside(BitField field, size_t byteCount) {
    if (size_t{field.first} + field.width > byteCount * 8) sysErr_Trap(BOUNDS_TRAP);
}

struct BytePart {
    unsigned width;
    unsigned shift;
    unsigned mask;
};
// What of a field, from the given bit on, stands in that bit's byte.
BytePart partOf(unsigned bit, unsigned left) {
    const unsigned width = std::min(8 - bit % 8, left);
    const unsigned shift = 8 - bit % 8 - width;
    return {width, shift, ((1u << width) - 1) << shift};
}

}  // namespace

void baseLib_BitSet(uint16_t* words, size_t bit) {
    words[bit / 16] |= static_cast<uint16_t>(1u << bit % 16);
}
void baseLib_BitClear(uint16_t* words, size_t bit) {
    words[bit / 16] &= static_cast<uint16_t>(~(1u << bit % 16));
}
bool baseLib_BitTest(const uint16_t* words, size_t bit) { return words[bit / 16] >> bit % 16 & 1; }

size_t baseLib_BitFindFirst(const uint16_t* words, size_t firstBit, size_t bitCount, bool findSet) {
    for (size_t bit = firstBit; bit < bitCount; bit++) {
        if (baseLib_BitTest(words, bit) == findSet) return bit;
    }
    return bitCount;
}

uint16_t* baseLib_BitArrayNew(size_t bits) {
    return static_cast<uint16_t*>(osHeap_Calloc((bits + 15) / 16, sizeof(uint16_t)));
}

// A byte's part of the field at a time: codewords and bursts are read by the thousand.
void baseLib_BitFieldWrite(BitField field, uint64_t value, std::span<uint8_t> destination) {
    if (field.width > 64) {
        sysErr_Record(128, field.width);
        return;
    }
    checkInside(field, destination.size());
    for (unsigned bit = field.first, left = field.width; left > 0;) {
        const BytePart part = partOf(bit, left);
        left -= part.width;
        uint8_t& byte = destination[bit / 8];
        const uint64_t bits = value >> left << part.shift & part.mask;
        byte = static_cast<uint8_t>((byte & ~part.mask) | bits);
        bit += part.width;
    }
}

uint64_t baseLib_BitFieldRead(BitField field, std::span<const uint8_t> source) {
    if (field.width > 64) {
        sysErr_Record(270, field.width);
        return 0;
    }
    checkInside(field, source.size());
    uint64_t value = 0;
    for (unsigned bit = field.first, left = field.width; left > 0;) {
        const BytePart part = partOf(bit, left);
        left -= part.width;
        value = value << part.width | (source[bit / 8] & part.mask) >> part.shift;
        bit += part.width;
    }
    return value;
}

void baseLib_BitsShiftLeft(std::span<uint8_t> bytes, size_t shift) {
    const size_t count = bytes.size() * 8;
    for (size_t bit = 0; bit < count; bit++) {
        putBit(bytes.data(), bit, shift < count - bit && getBit(bytes.data(), bit + shift));
    }
}

void baseLib_BitsShiftRight(std::span<uint8_t> bytes, size_t shift) {
    for (size_t bit = bytes.size() * 8; bit-- > 0;) {
        putBit(bytes.data(), bit, shift <= bit && getBit(bytes.data(), bit - shift));
    }
}

uint8_t baseLib_LowBitsMask(uint8_t byte, unsigned count) {
    if (count > 8) {
        sysErr_Record(267, count);
        return 0;
    }
    return static_cast<uint8_t>(byte & 0xFFu >> (8 - count));
}

uint8_t baseLib_HighBitsMask(uint8_t byte, unsigned count) {
    if (count > 8) {
        sysErr_Record(293, count);
        return 0;
    }
    return static_cast<uint8_t>(byte & 0xFFu << (8 - count));
}

void baseLib_BitsCopy(const BitsCopyJob& job) {
    if (job.count <= 0) {
        sysErr_Record(331);
        return;
    }
    if (job.sourcePosition == 0) {
        sysErr_Record(332);
        return;
    }
    if (job.destinationPosition == 0) {
        sysErr_Record(333);
        return;
    }
    const size_t from = job.sourcePosition - 1u;
    const size_t to = job.destinationPosition - 1u;
    for (size_t i = 0; i < static_cast<size_t>(job.count); i++) {
        if (getBit(job.source, from + i)) putBit(job.destination, to + i, true);
    }
}

size_t baseLib_BitByteIndex(unsigned position) {
    if (position == 0) {
        sysErr_Record(306);
        return 0;
    }
    return (position - 1) / 8;
}

uint8_t baseLib_BitMaskOf(unsigned position) {
    if (position == 0) {
        sysErr_Record(321);
        return 0;
    }
    return static_cast<uint8_t>(0x80u >> (position - 1) % 8);
}
