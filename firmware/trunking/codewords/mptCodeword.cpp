#include "trunking/codewords/mptCodeword.h"

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>

namespace {

// --- The check word: the remainder of 15 bits, its last one inverted, and even parity

constexpr uint16_t GENERATOR = 0x6815;  // below x^15
constexpr uint64_t INVERTED_BIT = 0x2;  // of a whole codeword

// The remainder after each value of a byte, in the register's upper 15 bits.
constexpr auto remainderTable = [] {
    std::array<uint16_t, 256> table{};
    for (unsigned byte = 0; byte < 256; byte++) {
        unsigned value = byte << 8;
        for (int bit = 0; bit < 8; bit++) {
            value = (value << 1 ^ (value & 0x8000 ? GENERATOR << 1 : 0)) & 0xFFFF;
        }
        table[byte] = static_cast<uint16_t>(value);
    }
    return table;
}();

constexpr uint16_t remainderOf(uint64_t bits, unsigned byteCount) {
    uint16_t remainder = 0;
    for (unsigned left = byteCount; left-- > 0;) {
        const uint8_t byte = static_cast<uint8_t>(bits >> 8 * left);
        remainder = static_cast<uint16_t>(remainder << 8 ^ remainderTable[remainder >> 8 ^ byte]);
    }
    return remainder;
}

uint16_t checkWordOf(uint16_t remainder, unsigned infoOnes) {
    const unsigned word = remainder ^ INVERTED_BIT;
    return static_cast<uint16_t>(word | ((infoOnes + std::popcount(word)) & 1));
}

// 0 for a codeword without errors, else what the errors alone make of it: bit 15 tells an odd
// number of them.
constexpr uint16_t syndromeOf(uint64_t codeword) {
    const uint16_t remainder = remainderOf((codeword ^ INVERTED_BIT) >> 1, sizeof codeword);
    return static_cast<uint16_t>((std::popcount(codeword) & 1) << 15 | remainder >> 1);
}

struct MptSyndromeRow {
    uint16_t syndrome;
    uint64_t errors;
};

constexpr uint64_t NO_INFO = 0x3;  // the codeword of 48 zeros
constexpr MptSyndromeRow syndromeRow(uint64_t errors) {
    return {syndromeOf(NO_INFO ^ errors), errors};
}

constexpr auto syndromes = [] {
    std::array<MptSyndromeRow, 64 + 63> rows{};
    for (unsigned bit = 0; bit < 64; bit++) rows[bit] = syndromeRow(uint64_t{1} << bit);
    for (unsigned bit = 0; bit < 63; bit++) rows[64 + bit] = syndromeRow(uint64_t{3} << bit);
    std::sort(rows.begin(), rows.end(),
              [](const auto& a, const auto& b) { return a.syndrome < b.syndrome; });
    return rows;
}();

// --- The messages

constexpr uint8_t RX_CC = MPT_ROW_RX | MPT_ROW_CC;
constexpr uint8_t RX_TC = MPT_ROW_RX | MPT_ROW_TC;
constexpr uint8_t RX_BOTH = RX_CC | RX_TC;
constexpr uint8_t TX_CC = MPT_ROW_TX | MPT_ROW_CC;
constexpr uint8_t IN_CALL = RX_TC | MPT_ROW_FILTERED;
constexpr uint8_t DATA_IN_CALL = IN_CALL | MPT_ROW_TX;

uint64_t infoBits(const uint8_t (&info)[MPT_INFO_SIZE]) {
    uint64_t bits = 0;
    for (uint8_t byte : info) bits = bits << 8 | byte;
    return bits;
}

// --- CRC and scrambling

constexpr auto crc16Table = [] {  // the lowest bit first
    std::array<uint16_t, 256> table{};
    for (unsigned byte = 0; byte < 256; byte++) {
        unsigned value = byte;
        for (int bit = 0; bit < 8; bit++) value = value >> 1 ^ (value & 1 ? 0xA001 : 0);
        table[byte] = static_cast<uint16_t>(value);
    }
    return table;
}();

constexpr auto xorSequence = [] {
    std::array<uint16_t, 147> words{};
    uint16_t word = 0x1327;
    for (uint16_t& out : words) {
        word ^= static_cast<uint16_t>(word << 7);
        word ^= static_cast<uint16_t>(word >> 9);
        word ^= static_cast<uint16_t>(word << 8);
        out = word;
    }
    return words;
}();

constinit struct {
    uint8_t nextA;
    uint8_t nextB;
} self{};

uint16_t scramble(uint16_t word, uint8_t* next) {
    const uint16_t result = word ^ xorSequence[*next];
    *next = static_cast<uint8_t>((*next + 1) % xorSequence.size());
    return result;
}

}  // namespace

// The first row whose pattern a codeword has decides what it is.
const MptMessageRow mpt_messageRows[MPT_MESSAGE_ROWS] = {
    {MPT_KIND_CCSC, RX_CC | MPT_ROW_HUNTING, 0xC0000000FFFF, 0x00000000AAAA},
    {MPT_KIND_CCSC, RX_CC | MPT_ROW_HUNTING, 0xC0000000FFFF, 0x40000000AAAA},
    {MPT_KIND_GTC, RX_BOTH, 0x800004000000, 0x800000000000},
    {MPT_KIND_HEAD, RX_CC | MPT_ROW_TX, 0x800007C00000, 0x800004C00000},
    {MPT_KIND_ALH, RX_CC, 0x800007E00000, 0x800004000000},
    {MPT_KIND_ACK, RX_BOTH | MPT_ROW_TX, 0x800007E00000, 0x800004200000},
    {MPT_KIND_AHY, RX_BOTH, 0x800007FC0000, 0x800004400000},
    {MPT_KIND_AHYX, RX_BOTH, 0x800007FC0000, 0x800004480000},
    {MPT_KIND_AHYP, IN_CALL, 0x800007FC0000, 0x800004540000},
    {MPT_KIND_AHYQ, RX_BOTH, 0x800007FC0000, 0x800004580000},
    {MPT_KIND_AHYC, RX_BOTH | MPT_ROW_FILTERED, 0x800007FC0000, 0x8000045C0000},
    {MPT_KIND_AHYI, RX_CC, 0x800007FC0000, 0x800004440000},
    {MPT_KIND_AHYK, RX_BOTH, 0x800007FC0000, 0x8000044C0000},
    {MPT_KIND_AHYL, RX_BOTH, 0x800007FC0000, 0x800004500000},
    {MPT_KIND_MARK, RX_CC, 0x800007FC0000, 0x800004600000},
    {MPT_KIND_MAINT, IN_CALL, 0x800007FC0000, 0x800004640000},
    {MPT_KIND_MAINT, MPT_ROW_TX | MPT_ROW_TC, 0x800007FC0000, 0x800004640000},
    {MPT_KIND_CLEAR, IN_CALL, 0x800007FC0FFF, 0x800004680AAA},
    {MPT_KIND_MOVE, RX_CC, 0x800007FC0000, 0x8000046C0000},
    {MPT_KIND_BCAST_ANN, RX_CC, 0xFC0007FC0000, 0x800004700000},
    {MPT_KIND_BCAST_WITHD, RX_CC, 0xFC0007FC0000, 0x840004700000},
    {MPT_KIND_BCAST_CALL_PARS, RX_CC, 0xFC0007FC0000, 0x880004700000},
    {MPT_KIND_BCAST_REG_PARS, RX_CC, 0xFC0007FC0000, 0x8C0004700000},
    {MPT_KIND_BCAST_ADJ_SITE, RX_CC, 0xFC0007FC0000, 0x900004700000},
    {MPT_KIND_BCAST_VOTE_NOW, RX_CC, 0xFE0007FC0000, 0x960004700000},
    {MPT_KIND_BCAST_VOTE_NOW, RX_CC, 0xFE0007FC0000, 0x940004700000},
    {MPT_KIND_BCAST_SYS16, RX_CC, 0xFC0007FC0000, 0xC00004700000},
    {MPT_KIND_BCAST_SYS24, RX_CC, 0xFC0007FC0000, 0xE00004700000},
    {MPT_KIND_SITHN, DATA_IN_CALL, 0x800007E00000, 0x800006E00000},
    {MPT_KIND_DATA_TC, DATA_IN_CALL, 0x800000000000, 0x000000000000},
    {MPT_KIND_DACKDN, DATA_IN_CALL, 0x800007FC0000, 0x800006940000},
    {MPT_KIND_SACKDN, DATA_IN_CALL, 0x800007E00000, 0x800006C00000},
    {MPT_KIND_RQS, TX_CC, 0, 0x800004400000},
    {MPT_KIND_RQX, TX_CC, 0, 0x800004480000},
    {MPT_KIND_RQT, TX_CC, 0, 0x8000044C0000},
    {MPT_KIND_RQE, TX_CC, 0, 0x800004500000},
    {MPT_KIND_RQR, TX_CC, 0, 0x800004540000},
    {MPT_KIND_RQQ, TX_CC, 0, 0x800004580000},
    {MPT_KIND_RQC, TX_CC, 0, 0x8000045C0000},
    {MPT_KIND_SAMIS_ADDR, TX_CC, 0, 0x800004800000},
    {MPT_KIND_SAMIS_PSTN, TX_CC, 0, 0x800004840000},
    {MPT_KIND_SAMIS_PABX, TX_CC, 0, 0x800004880000},
    {MPT_KIND_SAMIS_PABX_EXT, TX_CC, 0, 0x8000048A0000},
    {MPT_KIND_SAMIS_SERNO, TX_CC | MPT_ROW_TC, 0, 0x800004800000},
    {MPT_KIND_DATA_CC, TX_CC, 0x800000000000, 0x000000000000},
};

uint16_t mpt_ComputeCheckWord(const uint8_t (&info)[MPT_INFO_SIZE]) {
    const uint64_t bits = infoBits(info);
    return checkWordOf(remainderOf(bits, sizeof info), std::popcount(bits));
}

uint16_t mpt_ComputeCodewordChecksum(const uint16_t* words, size_t count) {
    uint16_t remainder = 0;
    unsigned ones = 0;
    for (size_t i = 0; i < count; i++) {
        remainder = remainderOf(uint64_t{remainder} ^ words[i], sizeof words[i]);
        ones += std::popcount(words[i]);
    }
    return checkWordOf(remainder, ones);
}

MptCheckResult mpt_CheckCodeword(MptCodeword* codeword) {
    const uint64_t received = infoBits(codeword->info) << 16 | codeword->check;
    const uint16_t syndrome = syndromeOf(received);
    if (syndrome == 0) return MPT_CW_OK;
    const auto row = std::lower_bound(
        syndromes.begin(), syndromes.end(), syndrome,
        [](const MptSyndromeRow& a, uint16_t wanted) { return a.syndrome < wanted; });
    if (row == syndromes.end() || row->syndrome != syndrome) return MPT_CW_BAD;
    const Be64 corrected = received ^ row->errors;
    std::copy_n(corrected.bytes, MPT_INFO_SIZE, codeword->info);
    codeword->check = static_cast<uint16_t>(corrected);
    return MPT_CW_CORRECTED;
}

const MptMessageRow* mpt_ClassifyCodeword(const uint8_t (&info)[MPT_INFO_SIZE],
                                          MptReception reception) {
    const uint64_t bits = infoBits(info);
    const auto row = std::find_if(std::begin(mpt_messageRows), std::end(mpt_messageRows),
                                  [bits](const MptMessageRow& r) {
                                      return (r.flags & MPT_ROW_RX) && (bits & r.mask) == r.value;
                                  });
    if (row == std::end(mpt_messageRows)) return nullptr;
    uint8_t needed = reception.onTrafficChannel ? MPT_ROW_TC : MPT_ROW_CC;
    if (reception.onTrafficChannel && reception.filtered) needed |= MPT_ROW_FILTERED;
    if (!reception.onTrafficChannel && reception.hunting) needed |= MPT_ROW_HUNTING;
    return (row->flags & needed) == needed ? row : nullptr;
}

uint16_t mpt_Crc16Swapped(const void* bytes, size_t length) {
    unsigned value = 0xFFFF;
    for (size_t i = 0; i < length; i++) {
        value = value >> 8 ^ crc16Table[(value ^ static_cast<const uint8_t*>(bytes)[i]) & 0xFF];
    }
    value ^= 0xFFFF;
    return static_cast<uint16_t>(value << 8 | value >> 8);
}

uint16_t mpt_XorSequenceA(uint16_t word) { return scramble(word, &self.nextA); }
uint16_t mpt_XorSequenceB(uint16_t word) { return scramble(word, &self.nextB); }
void mpt_ResetXorSequenceA() { self.nextA = 0; }
void mpt_ResetXorSequenceB() { self.nextB = 0; }
