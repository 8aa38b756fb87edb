// The air as a terminal describes it to MPT_PAI: control channels with a cycle of codewords,
// overlays that take its place once, and sequences on the channel of a call. In the MPT_PAI task,
// or under the scheduler lock.
#pragma once
#include <optional>
#include <span>

#include "trunking/codewords/mptCodeword.h"

// Of type 2 or 3; what makes no sense is recorded. True: the terminal has dropped everything.
[[nodiscard]] bool mptPaiAir_Take(std::span<const uint8_t> message);
void mptPaiAir_Reset();

constexpr int16_t MPT_PAI_NO_LEVEL = -1200;
struct MptPaiStatus {
    bool carrier;
    bool hasWords;
    bool withErrors;  // as many as its level would cause
    int16_t level = MPT_PAI_NO_LEVEL;
};
MptPaiStatus mptPaiAir_StatusOf(uint16_t channel);

struct MptPaiBlock {
    MptCodeword codeword;
    std::optional<uint16_t> syncWord;  // in front of a sequence
};
std::optional<MptPaiBlock> mptPaiAir_BlockOn(uint16_t channel);  // of this tick
uint8_t mptPaiAir_IndexOn(uint16_t channel);                     // in its cycle

bool mptPaiAir_Advance();      // by a tick; true: the last sequence has ended
void mptPaiAir_EndDownlink();  // its carrier goes, unless another one has come
