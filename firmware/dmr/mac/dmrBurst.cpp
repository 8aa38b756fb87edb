#include "dmr/mac/dmrBurst.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/bits.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/sysErr.h"

namespace {

constexpr size_t BLOCK = 12;
constexpr size_t CRC_SIZE = 2;
constexpr size_t CHECKED = BLOCK - CRC_SIZE;
constexpr uint8_t LAST_BLOCK = 0x80;

// --- CRCs; the mask tells the types apart

struct CrcMask {
    DmrBurstType type;
    uint16_t mask;
};
constexpr CrcMask crcMasks[] = {
    {DMR_BURST_PRIVACY_HEADER, 0x6969}, {DMR_BURST_CSBK, 0xA5A5}, {DMR_BURST_MBC_HEADER, 0xAAAA},
    {DMR_BURST_DATA_HEADER, 0xCCCC},    {DMR_BURST_USBD, 0x3333},
};
const CrcMask* findMask(DmrBurstType type) {
    for (const CrcMask& row : crcMasks) {
        if (row.type == type) return &row;
    }
    return nullptr;
}

void writeCrc(uint16_t crc, uint8_t* out) {
    const Be16 octets = crc;
    memcpy(out, &octets, sizeof octets);
}
bool hasCrc(uint16_t crc, const uint8_t* octets) {
    return std::equal(octets, octets + CRC_SIZE, Be16(crc).bytes);
}

uint16_t headerCrc(DmrBurstType type, const uint8_t* header) {
    const CrcMask* row = findMask(type);
    if (!row) sysErr_FatalStop(type);
    return baseLib_Crc16(header, CHECKED) ^ row->mask;
}
uint16_t blocksCrc(std::span<const uint8_t> blocks) {
    return baseLib_Crc16(&blocks[BLOCK], blocks.size() - BLOCK - CRC_SIZE);
}
bool areWholeBlocks(std::span<const uint8_t> blocks) {
    return blocks.size() >= BLOCK && blocks.size() % BLOCK == 0;
}

// --- The field of 256 elements, as powers of 2

constexpr unsigned FIELD = 0x11D;
constexpr unsigned POWERS = 255;
constexpr auto powers = [] {
    std::array<uint8_t, POWERS> table{};
    unsigned value = 1;
    for (uint8_t& power : table) {
        power = static_cast<uint8_t>(value);
        value = value << 1 ^ (value & 0x80 ? FIELD : 0);
    }
    return table;
}();
constexpr auto logarithms = [] {
    std::array<uint8_t, 256> table{};  // of 0: not asked for
    for (unsigned i = 0; i < POWERS; i++) table[powers[i]] = static_cast<uint8_t>(i);
    return table;
}();

constexpr size_t PARITY = 3;
constexpr size_t LC = DMR_RS_SIZE - PARITY;
constexpr uint8_t generator[PARITY] = {0x0E, 0x38, 0x40};  // below x^3, the highest power first

uint8_t timesPower(uint8_t value, unsigned exponent) {
    return value == 0 ? uint8_t{0} : powers[(logarithms[value] + exponent) % POWERS];
}

void applyMask(std::span<uint8_t, DMR_RS_SIZE> octets, uint32_t mask) {
    const Be32 bytes = mask;
    for (size_t i = 0; i < PARITY; i++) octets[LC + i] ^= bytes.bytes[1 + i];
}

// The polynomial's value at the power of 2.
uint8_t syndrome(std::span<const uint8_t, DMR_RS_SIZE> octets, unsigned exponent) {
    uint8_t sum = 0;
    for (uint8_t octet : octets) sum = timesPower(sum, exponent) ^ octet;
    return sum;
}

// One wrong octet makes syndromes that grow by the power of its place. Any other pattern means
// more.
bool correct(std::span<uint8_t, DMR_RS_SIZE> octets) {
    const uint8_t s1 = syndrome(octets, 1), s2 = syndrome(octets, 2), s3 = syndrome(octets, 3);
    if ((s1 | s2 | s3) == 0) return true;
    if (s1 == 0 || s2 == 0 || s3 == 0) return false;
    const unsigned place = (logarithms[s2] + POWERS - logarithms[s1]) % POWERS;
    if (place >= DMR_RS_SIZE || timesPower(s2, place) != s3) return false;
    octets[DMR_RS_SIZE - 1 - place] ^= timesPower(s1, POWERS - place);
    return true;
}

constexpr uint8_t idleContent[BLOCK] = {0xFF, 0x83, 0xDF, 0x17, 0x32, 0x09,
                                        0x4E, 0xD1, 0xE7, 0xCD, 0x8A, 0x91};

uint8_t shortLcCrc(const uint8_t* octets) { return baseLib_Crc8(octets, 4, 0x07, 0, 0); }

}  // namespace

void dmrBurst_SetCrc(DmrBurst* burst) {
    writeCrc(headerCrc(burst->type, burst->content), &burst->content[CHECKED]);
}
bool dmrBurst_CrcOk(const DmrBurst& burst) {
    return findMask(burst.type) &&
           hasCrc(headerCrc(burst.type, burst.content), &burst.content[CHECKED]);
}

void dmrBurst_SealBlocks(DmrBurstType header, std::span<uint8_t> blocks) {
    if (!areWholeBlocks(blocks)) sysErr_FatalStop(blocks.size());
    if (header == DMR_BURST_MBC_HEADER) {
        for (size_t i = 0; i < blocks.size(); i += BLOCK) {
            blocks[i] &= static_cast<uint8_t>(~LAST_BLOCK);
        }
        blocks[blocks.size() - BLOCK] |= LAST_BLOCK;
    }
    writeCrc(headerCrc(header, blocks.data()), &blocks[CHECKED]);
    if (blocks.size() > BLOCK) writeCrc(blocksCrc(blocks), &blocks[blocks.size() - CRC_SIZE]);
}
bool dmrBurst_BlocksOk(DmrBurstType header, std::span<const uint8_t> blocks) {
    return areWholeBlocks(blocks) && hasCrc(headerCrc(header, blocks.data()), &blocks[CHECKED]) &&
           (blocks.size() == BLOCK || hasCrc(blocksCrc(blocks), &blocks[blocks.size() - CRC_SIZE]));
}

void dmrRs_Encode1299(std::span<uint8_t, DMR_RS_SIZE> octets, uint32_t mask) {
    uint8_t parity[PARITY]{};
    for (size_t i = 0; i < LC; i++) {
        const uint8_t factor = octets[i] ^ parity[0];
        for (size_t j = 0; j < PARITY; j++) {
            const uint8_t next = j + 1 < PARITY ? parity[j + 1] : uint8_t{0};
            parity[j] = next ^ timesPower(factor, logarithms[generator[j]]);
        }
    }
    std::copy(std::begin(parity), std::end(parity), &octets[LC]);
    applyMask(octets, mask);
}

bool dmrRs_Check1299(std::span<uint8_t, DMR_RS_SIZE> octets, uint32_t mask) {
    applyMask(octets, mask);
    const bool valid = correct(octets);
    applyMask(octets, mask);
    return valid;
}

uint8_t dmrBurst_EmbeddedLcSum(std::span<const uint8_t, 9> lc) {
    unsigned sum = 0;
    for (uint8_t octet : lc) sum += octet;
    return static_cast<uint8_t>(sum % 31);
}

void dmrBurst_PackShortLc(std::span<const uint8_t, 4> lc,
                          std::span<uint8_t, DMR_SHORT_LC_SIZE> out) {
    std::copy(lc.begin(), lc.end(), out.begin());
    out[4] = shortLcCrc(lc.data());
    baseLib_BitsShiftLeft(out, 4);
}
bool dmrBurst_UnpackShortLc(std::span<const uint8_t, DMR_SHORT_LC_SIZE> content,
                            std::span<uint8_t, DMR_SHORT_LC_SIZE> out) {
    std::copy(content.begin(), content.end(), out.begin());
    baseLib_BitsShiftRight(out, 4);
    return shortLcCrc(out.data()) == out[4];
}

DmrBurst dmrBurst_Idle() {
    DmrBurst burst{.type = DMR_BURST_IDLE, .content = {}};
    std::copy_n(idleContent, BLOCK, burst.content);
    return burst;
}
bool dmrBurst_IsIdle(const DmrBurst& burst) {
    return std::equal(std::begin(idleContent), std::end(idleContent), burst.content);
}
