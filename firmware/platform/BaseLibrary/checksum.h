// The sums, CRCs and the block cipher that protocols, files and the ports of the radio share.
#pragma once
#include <cstddef>
#include <cstdint>

uint8_t baseLib_Checksum8(size_t length, const void* data);  // makes the sum of all bytes 0

// A table is kept for one polynomial at a time: callers with different ones must not interrupt
// each other.
uint8_t baseLib_Crc8(const void* data, size_t length, uint8_t polynomial, uint8_t xorout,
                     uint8_t init);
void baseLib_Crc8Table(uint8_t polynomial);

// These go on from the result over the bytes before.
uint16_t baseLib_Crc9(const void* data, size_t length, uint16_t previous);         // start: 0x1FF
uint16_t baseLib_Crc16Update(const void* data, size_t length, uint16_t previous);  // start: 0xFFFF
uint32_t baseLib_Crc32Update(const void* data, size_t length, uint32_t previous);  // start: 0

uint16_t baseLib_Crc16(const void* data, size_t length);
uint32_t baseLib_Crc32Msb(const void* data, size_t length, uint32_t init, uint32_t xorout);

// TEA, in place.
void baseLib_TeaEncrypt(uint32_t (&block)[2], const uint32_t (&key)[4]);
void baseLib_TeaDecrypt(uint32_t (&block)[2], const uint32_t (&key)[4]);
