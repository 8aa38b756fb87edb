// The zones and talk groups of the trunked system in use, and what each pair of them stands for.
#pragma once
#include <cstdint>

enum TrkPairKind : uint32_t { TRK_PAIR_NONE = 0, TRK_PAIR_UNIT = 1, TRK_PAIR_GROUP = 5 };
struct TrkPairInfo {
    TrkPairKind kind;
};
bool trkDir_GetPairInfo(uint16_t zone, uint16_t group, TrkPairInfo* info);  // false: no such pair
