#include "platform/BaseLibrary/checksum.h"

#include <zlib.h>

#include <array>

namespace {

// The remainder of each byte value, top bit first. The register's top bit is the value's.
template <class Register>
constexpr std::array<Register, 256> tableMsbFirst(Register polynomial) {
    constexpr unsigned width = 8 * sizeof(Register);
    std::array<Register, 256> table{};
    for (unsigned byte = 0; byte < 256; byte++) {
        Register value = static_cast<Register>(Register(byte) << (width - 8));
        for (int bit = 0; bit < 8; bit++) {
            const bool top = value >> (width - 1);
            value = static_cast<Register>(value << 1);
            if (top) value ^= polynomial;
        }
        table[byte] = value;
    }
    return table;
}

constexpr auto crc9Table = tableMsbFirst<uint16_t>(0x59 << 7);  // 9 bits, at the register's top
constexpr auto crc16Table = tableMsbFirst<uint16_t>(0x1021);
constexpr auto crc32MsbTable = tableMsbFirst<uint32_t>(0x04C11DB7);

constinit struct {
    uint8_t crc8Polynomial = 0x07;
    std::array<uint8_t, 256> crc8Table = tableMsbFirst<uint8_t>(0x07);
} self{};

template <class Register>
Register runMsbFirst(const std::array<Register, 256>& table, Register value, const void* data,
                     size_t length) {
    constexpr unsigned width = 8 * sizeof(Register);
    const uint8_t* bytes = static_cast<const uint8_t*>(data);
    for (size_t i = 0; i < length; i++) {
        const uint8_t index = static_cast<uint8_t>(value >> (width - 8) ^ bytes[i]);
        value = static_cast<Register>(uint64_t{value} << 8 ^ table[index]);
    }
    return value;
}

constexpr uint32_t TEA_DELTA = 0x9E3779B9;
constexpr unsigned TEA_ROUNDS = 32;

uint32_t teaMix(uint32_t value, uint32_t sum, uint32_t keyA, uint32_t keyB) {
    return ((value << 4) + keyA) ^ (value + sum) ^ ((value >> 5) + keyB);
}

}  // namespace

uint8_t baseLib_Checksum8(size_t length, const void* data) {
    uint8_t sum = 0;
    for (size_t i = 0; i < length; i++) sum += static_cast<const uint8_t*>(data)[i];
    return static_cast<uint8_t>(0 - sum);
}

uint8_t baseLib_Crc8(const void* data, size_t length, uint8_t polynomial, uint8_t xorout,
                     uint8_t init) {
    baseLib_Crc8Table(polynomial);
    const uint8_t start = init ^ xorout;
    return runMsbFirst(self.crc8Table, start, data, length) ^ xorout;
}

void baseLib_Crc8Table(uint8_t polynomial) {
    if (polynomial == self.crc8Polynomial) return;
    self.crc8Table = tableMsbFirst(polynomial);
    self.crc8Polynomial = polynomial;
}

uint16_t baseLib_Crc9(const void* data, size_t length, uint16_t previous) {
    const uint16_t start = static_cast<uint16_t>(~previous << 7);
    const uint16_t value = runMsbFirst(crc9Table, start, data, length);
    return static_cast<uint16_t>(~value) >> 7;
}

uint16_t baseLib_Crc16Update(const void* data, size_t length, uint16_t previous) {
    const uint16_t start = static_cast<uint16_t>(~previous);
    return static_cast<uint16_t>(~runMsbFirst(crc16Table, start, data, length));
}

uint16_t baseLib_Crc16(const void* data, size_t length) {
    return baseLib_Crc16Update(data, length, 0xFFFF);
}

uint32_t baseLib_Crc32Msb(const void* data, size_t length, uint32_t init, uint32_t xorout) {
    return runMsbFirst(crc32MsbTable, init ^ xorout, data, length) ^ xorout;
}

uint32_t baseLib_Crc32Update(const void* data, size_t length, uint32_t previous) {
    if (length == 0) return previous;  // zlib would start anew for a null pointer
    return static_cast<uint32_t>(crc32_z(previous, static_cast<const uint8_t*>(data), length));
}

void baseLib_TeaEncrypt(uint32_t (&block)[2], const uint32_t (&key)[4]) {
    uint32_t sum = 0;
    for (unsigned round = 0; round < TEA_ROUNDS; round++) {
        sum += TEA_DELTA;
        block[0] += teaMix(block[1], sum, key[0], key[1]);
        block[1] += teaMix(block[0], sum, key[2], key[3]);
    }
}

void baseLib_TeaDecrypt(uint32_t (&block)[2], const uint32_t (&key)[4]) {
    uint32_t sum = TEA_DELTA * TEA_ROUNDS;
    for (unsigned round = 0; round < TEA_ROUNDS; round++) {
        block[1] -= teaMix(block[0], sum, key[2], key[3]);
        block[0] -= teaMix(block[1], sum, key[0], key[1]);
        sum -= TEA_DELTA;
    }
}
