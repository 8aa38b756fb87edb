// The cells of both flash chips. Each change is a step in which the power may fail.
#pragma once
#include <cstdint>

enum FlashStepKind : uint8_t {
    FLASH_STEP_PROGRAM,  // clears bits, never sets one
    FLASH_STEP_ERASE,    // sets all
    FLASH_STEP_NOTE,     // changes nothing; length is what a test has noted
};

struct FlashStep {
    uint8_t* place;
    const uint8_t* bits;  // of a program
    uint32_t length;
    FlashStepKind kind;
};

void flashCells_Change(const FlashStep& step);
void flashCells_Erase(uint8_t* place, uint32_t length);  // as the factory does: no step
// Sees each step before it is done, and may end the process instead.
void flashCells_Watch(void (*watch)(const FlashStep& step));

// What a failing power leaves of a step.
enum FlashTear : uint8_t {
    FLASH_TEAR_UNTOUCHED,
    FLASH_TEAR_MIXED,
    FLASH_TEAR_ZEROED,     // an erase clears all bits first
    FLASH_TEAR_HEAD_KEPT,  // mixed but for the first 4 bytes
    FLASH_TEAR_DONE,
};
void flashCells_Tear(const FlashStep& step, FlashTear tear, uint64_t seed);
