// DMR bursts (ETSI TS 102 361-1) as the DSP's DMR modem gives and takes them, and their checks:
// CRCs and the Reed-Solomon code of link control. In the caller's task.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

enum DmrBurstType : uint32_t {
    DMR_BURST_PRIVACY_HEADER = 0,
    DMR_BURST_VOICE_HEADER = 1,
    DMR_BURST_TERMINATOR = 2,
    DMR_BURST_CSBK = 3,
    DMR_BURST_MBC_HEADER = 4,
    DMR_BURST_MBC_BLOCK = 5,
    DMR_BURST_DATA_HEADER = 6,
    DMR_BURST_RATE_1_2 = 7,
    DMR_BURST_RATE_3_4 = 8,
    DMR_BURST_IDLE = 9,
    DMR_BURST_RATE_1 = 10,
    DMR_BURST_USBD = 11,
    DMR_BURST_EMBEDDED_LC = 12,
    DMR_BURST_SHORT_LC = 13,
    DMR_BURST_EMB = 14,
    DMR_BURST_REVERSE_CHANNEL = 15,
    DMR_BURST_VOICE = 16,
    DMR_BURST_NONE = 255,
};
constexpr size_t DMR_BURST_SIZE = 28;
struct DmrBurst {
    DmrBurstType type;
    uint8_t content[DMR_BURST_SIZE];
};

// The CRC behind ten octets, of headers and control blocks. Types without one never pass.
void dmrBurst_SetCrc(DmrBurst* burst);
[[nodiscard]] bool dmrBurst_CrcOk(const DmrBurst& burst);

// A header and the blocks that follow it, 12 octets each: the header has its own CRC, the last
// block that of all others. The header's type is DMR_BURST_MBC_HEADER or DMR_BURST_DATA_HEADER; of
// an MBC, each block also tells whether it is the last one.
void dmrBurst_SealBlocks(DmrBurstType header, std::span<uint8_t> blocks);
[[nodiscard]] bool dmrBurst_BlocksOk(DmrBurstType header, std::span<const uint8_t> blocks);

// Full link control: nine octets, and three that correct one wrong octet.
constexpr uint32_t DMR_RS_VOICE_HEADER = 0x969696;
constexpr uint32_t DMR_RS_TERMINATOR = 0x999999;
constexpr size_t DMR_RS_SIZE = 12;
void dmrRs_Encode1299(std::span<uint8_t, DMR_RS_SIZE> octets, uint32_t mask);
[[nodiscard]] bool dmrRs_Check1299(std::span<uint8_t, DMR_RS_SIZE> octets, uint32_t mask);

// The same nine octets between speech have a sum of 5 bits behind them.
uint8_t dmrBurst_EmbeddedLcSum(std::span<const uint8_t, 9> lc);

// Short link control: 28 bits and a CRC, from the first bit of five octets on. Unpacked, the four
// octets begin with four zero bits, and the CRC is the fifth.
constexpr size_t DMR_SHORT_LC_SIZE = 5;
void dmrBurst_PackShortLc(std::span<const uint8_t, 4> lc,
                          std::span<uint8_t, DMR_SHORT_LC_SIZE> out);
[[nodiscard]] bool dmrBurst_UnpackShortLc(std::span<const uint8_t, DMR_SHORT_LC_SIZE> content,
                                          std::span<uint8_t, DMR_SHORT_LC_SIZE> out);

DmrBurst dmrBurst_Idle();
bool dmrBurst_IsIdle(const DmrBurst& burst);
