// Bits in 16-bit words, counted from the lowest one, and strings of bits in bytes, where bit 0 is
// the top bit of the first byte.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

void baseLib_BitSet(uint16_t* words, size_t bit);
void baseLib_BitClear(uint16_t* words, size_t bit);
bool baseLib_BitTest(const uint16_t* words, size_t bit);
// The lowest clear (or set) bit from firstBit on; bitCount: there is none.
size_t baseLib_BitFindFirst(const uint16_t* words, size_t firstBit, size_t bitCount, bool findSet);
uint16_t* baseLib_BitArrayNew(size_t bits);  // zeroed, from osHeap_

// A field of a bit string. One that reaches beyond the given bytes stops the radio.
//     constexpr BitField prefix{1, 7};
//     uint8_t value = baseLib_BitFieldRead(prefix, codeword);
struct BitField {
    uint16_t first;
    uint16_t width;
};
void baseLib_BitFieldWrite(BitField field, uint64_t value, std::span<uint8_t> destination);
uint64_t baseLib_BitFieldRead(BitField field, std::span<const uint8_t> source);

void baseLib_BitsShiftLeft(std::span<uint8_t> bytes, size_t shift);
void baseLib_BitsShiftRight(std::span<uint8_t> bytes, size_t shift);
uint8_t baseLib_LowBitsMask(uint8_t byte, unsigned count);
uint8_t baseLib_HighBitsMask(uint8_t byte, unsigned count);

// Here the first bit has position 1. Only set bits are copied: the destination is cleared before.
struct BitsCopyJob {
    const uint8_t* source;
    uint8_t* destination;
    uint16_t sourcePosition;
    uint16_t destinationPosition;
    int16_t count;
};
void baseLib_BitsCopy(const BitsCopyJob& job);
size_t baseLib_BitByteIndex(unsigned position);
uint8_t baseLib_BitMaskOf(unsigned position);
