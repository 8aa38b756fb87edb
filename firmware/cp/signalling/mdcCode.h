// The bits of an MDC1200 burst: a header and a unit's number under a CRC, a convolutional code of
// rate 1/2 and an interleaver.
#pragma once
#include <array>
#include <cstdint>
#include <optional>

enum MdcHeader : uint16_t {  // as it is sent: each byte with its lowest bit first
    MDC_EMERGENCY = 0x0001,
    MDC_EMERGENCY_ANSWER = 0x0400,
    MDC_OVER_ENDS = 0x8000,
    MDC_OVER_BEGINS = 0x8001,
    MDC_KILLED = 0xD000,
    MDC_REVIVED = 0xD030,
    MDC_KILL = 0xD400,
    MDC_REVIVE = 0xD430,
};
struct MdcPacket {
    uint16_t header;  // MdcHeader, or another one
    uint16_t unit;
    bool operator==(const MdcPacket&) const = default;
};

constexpr uint16_t MDC_SYNC = 0x99A7;  // the last word of its pattern
using MdcRows = std::array<uint16_t, 7>;
using MdcBurst = std::array<uint16_t, 13>;

// Lead-in, sync pattern and rows, as changes: a bit is 1 where the code repeats the one before.
MdcBurst mdc_EncodeBurst(const MdcPacket& packet);

// The rows, with the changes undone by the modem. Corrects what the code can. One task only.
std::optional<MdcPacket> mdc_Decode(const MdcRows& rows);

uint16_t mdc_MirrorBytes(uint16_t word);  // the bits of each byte in the opposite order
