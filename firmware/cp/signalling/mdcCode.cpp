#include "cp/signalling/mdcCode.h"

#include <algorithm>
#include <bit>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/checksum.h"

namespace {

constexpr unsigned DATA_BITS = 56;    // header, unit, check word, and zeros that empty the encoder
constexpr unsigned TAPS = 0b1100101;  // the newest bit is the lowest
constexpr unsigned STATES = 64;       // the last six bits

// The decoder's survivors: for each step and state, whether its older predecessor has won.
constinit struct { uint64_t cameFromUpper[DATA_BITS]; } self{};

unsigned parityOf(unsigned lastSeven) { return std::popcount(lastSeven & TAPS) & 1; }

// Bits that follow each other go to different rows; their parity stands in the rows' low bytes.
size_t rowOf(unsigned bit) { return bit % MdcRows{}.size(); }
unsigned dataShiftOf(unsigned bit) { return 15 - bit / MdcRows{}.size(); }
unsigned parityShiftOf(unsigned bit) { return dataShiftOf(bit) - 8; }

uint64_t dataOf(uint16_t header, uint16_t mirroredUnit) {
    const Be16 checked[] = {header, mirroredUnit};
    const uint16_t check = baseLib_Crc16(checked, sizeof checked);
    return uint64_t{header} << 40 | uint64_t{mirroredUnit} << 24 | uint64_t{check} << 8;
}

// Viterbi's algorithm, with hard decisions.
uint64_t likeliestData(const MdcRows& rows) {
    constexpr uint16_t NOT_THE_START = 14;
    std::array<uint16_t, STATES> errors;
    errors.fill(NOT_THE_START);
    errors[0] = 0;
    for (unsigned step = 0; step < DATA_BITS; step++) {
        const unsigned data = rows[rowOf(step)] >> dataShiftOf(step) & 1;
        const unsigned parity = rows[rowOf(step)] >> parityShiftOf(step) & 1;
        const auto before = errors;
        const auto errorsBy = [&](unsigned lastSeven) {
            return before[lastSeven >> 1] + ((lastSeven & 1) ^ data) +
                   (parityOf(lastSeven) ^ parity);
        };
        self.cameFromUpper[step] = 0;
        for (unsigned state = 0; state < STATES; state++) {
            const unsigned lower = errorsBy(state), upper = errorsBy(state + STATES);
            // In a tie the one wins whose parity repeats its data bit.
            const bool isUpper = upper == lower ? parityOf(state) != (state & 1) : upper < lower;
            errors[state] = static_cast<uint16_t>(std::min(lower, upper));
            self.cameFromUpper[step] |= uint64_t{isUpper} << state;
        }
    }
    uint64_t data = 0;
    unsigned state = 0;
    for (unsigned step = DATA_BITS; step-- > 0;) {
        data |= uint64_t{state & 1} << (DATA_BITS - 1 - step);
        state = (state + (self.cameFromUpper[step] >> state & 1 ? STATES : 0)) >> 1;
    }
    return data;
}

}  // namespace

MdcBurst mdc_EncodeBurst(const MdcPacket& packet) {
    const uint64_t data = dataOf(packet.header, mdc_MirrorBytes(packet.unit));
    MdcRows rows{};
    for (unsigned bit = 0; bit < DATA_BITS; bit++) {
        const unsigned lastSeven = data >> (DATA_BITS - 1 - bit) & 0x7F;
        rows[rowOf(bit)] |= static_cast<uint16_t>((lastSeven & 1) << dataShiftOf(bit) |
                                                  parityOf(lastSeven) << parityShiftOf(bit));
    }
    MdcBurst burst = {0x0000, 0x0000, 0xFFFF, 0xFFFB, 0x7240, MDC_SYNC};
    unsigned lastBit = 1;  // of the sync pattern
    std::ranges::transform(rows, burst.end() - rows.size(), [&](uint16_t row) {
        const unsigned delayed = lastBit << 15 | row >> 1;
        lastBit = row & 1;
        return static_cast<uint16_t>(~(row ^ delayed));
    });
    return burst;
}

std::optional<MdcPacket> mdc_Decode(const MdcRows& rows) {
    const uint64_t data = likeliestData(rows);
    const auto header = static_cast<uint16_t>(data >> 40);
    const auto mirroredUnit = static_cast<uint16_t>(data >> 24);
    if (dataOf(header, mirroredUnit) >> 8 != data >> 8) return std::nullopt;
    return MdcPacket{header, mdc_MirrorBytes(mirroredUnit)};
}

uint16_t mdc_MirrorBytes(uint16_t word) {
    unsigned mirrored = 0;
    for (unsigned bit = 0; bit < 16; bit++) mirrored |= (word >> bit & 1u) << (bit ^ 7);
    return static_cast<uint16_t>(mirrored);
}
