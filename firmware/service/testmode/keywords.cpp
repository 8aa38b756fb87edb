#include "service/testmode/keywords.h"

namespace {

constexpr Keyword accessoryFunctions[] = {
    {"DE", 0}, {"RH", 1}, {"SE", 2}, {"EX", 3}, {"EI", 4}, {"AF", 5},
};

constexpr Keyword accessoryFunctions2[] = {
    {"PE", 0}, {"TH", 1}, {"ME", 2}, {"CO", 3}, {"AF", 4},
};

constexpr Keyword taps[] = {
    {"RNULL", 0}, {"R1", 1},   {"R2", 2},   {"R3", 3},   {"R4", 4},    {"R4A", 5},    {"R5", 6},
    {"R6", 7},    {"R6A", 8},  {"R7", 9},   {"R9", 10},  {"RVCO", 11}, {"R9", 12},    {"ONULL", 13},
    {"O1", 14},   {"O2", 15},  {"O3", 16},  {"O4", 17},  {"O5", 18},   {"INULL", 19}, {"I1", 20},
    {"I2", 21},   {"I3", 22},  {"I4", 23},  {"I5", 24},  {"I6", 25},   {"T4", 26},    {"T5", 27},
    {"T6", 28},   {"T7", 29},  {"T8", 30},  {"T9", 31},  {"T10", 32},  {"T11", 33},   {"T12", 34},
    {"T13", 35},  {"DR1", 36}, {"DR2", 37}, {"DR3", 38}, {"DR4", 39},  {"DT1", 40},   {"DR2", 41},
    {"R10", 14},  {"T1", 20},  {"T2", 21},  {"T3", 24},
};

constexpr Keyword streams[] = {
    {"A", 0}, {"B", 1}, {"C", 2}, {"D", 3}, {"E", 4}, {"F", 5}, {"G", 6}, {"H", 7},
};

constexpr Keyword directions[] = {
    {"R", 0},
    {"T", 1},
};

constexpr Keyword voiceSlotActions[] = {
    {"N", 0}, {"G", 1}, {"E", 2}, {"V", 3}, {"P", 4}, {"R", 5}, {"H", 6}, {"T", 7},
};

constexpr Keyword lastOverActions[] = {
    {"p", 0}, {"s", 1}, {"c", 2}, {"a", 3}, {"m", 4},  {"n", 5},
    {"d", 6}, {"r", 7}, {"x", 8}, {"l", 9}, {"t", 10},
};

constexpr Keyword killActions[] = {
    {"STUN", 0},    {"REVIVE", 2},  {"KILL", 1},      {"ERASE", 3},
    {"NO_STUN", 4}, {"TX_STUN", 5}, {"FULL_STUN", 6},
};

constexpr Keyword macTests[] = {
    {"START", 0},
    {"STOP", 1},
    {"START_TX", 2},
    {"STOP_TX", 3},
};

constexpr struct {
    std::string_view name;
    std::span<const Keyword> keywords;
} lists[] = {
    {"AUDIO-A", accessoryFunctions},
    {"AUDIO-B", accessoryFunctions2},
    {"TAP", taps},
    {"STREAM", streams},
    {"RT", directions},
    {"VASLOT", voiceSlotActions},
    {"RECORD", lastOverActions},
    {"STUNKILL", killActions},
    {"MACTEST", macTests},
};

}  // namespace

std::span<const Keyword> cmdText_Keywords(std::string_view list) {
    for (const auto& row : lists) {
        if (row.name == list) return row.keywords;
    }
    return {};
}
