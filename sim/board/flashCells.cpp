#include "sim/board/flashCells.h"

#include <algorithm>
#include <cstring>

namespace {

constinit struct { void (*watch)(const FlashStep& step); } self{};

uint8_t nextRandom(uint64_t* seed) {
    *seed = *seed * 6364136223846793005 + 1442695040888963407;
    return static_cast<uint8_t>(*seed >> 56);
}

void finish(const FlashStep& step) {
    if (step.kind == FLASH_STEP_ERASE) flashCells_Erase(step.place, step.length);
    if (step.kind != FLASH_STEP_PROGRAM) return;
    for (uint32_t i = 0; i < step.length; i++) step.place[i] &= step.bits[i];
}

void mix(const FlashStep& step, uint32_t from, uint64_t seed) {
    for (uint32_t i = from; i < step.length; i++) {
        const uint8_t chosen = nextRandom(&seed);
        if (step.kind == FLASH_STEP_PROGRAM) {
            step.place[i] &= step.bits[i] | chosen;
        } else {
            // Cells old, cleared, set and anything in between, side by side.
            const uint8_t values[] = {step.place[i], 0, 0xFF, nextRandom(&seed)};
            step.place[i] = values[chosen % 4];
        }
    }
}

}  // namespace

// What is erased already stays untouched: the host would have to make a page of its own of it.
void flashCells_Erase(uint8_t* place, uint32_t length) {
    constexpr uint32_t PAGE = 4096;
    for (uint32_t at = 0; at < length; at += PAGE) {
        const uint32_t size = std::min(PAGE, length - at);
        uint8_t* const cells = place + at;
        const bool isErased = cells[0] == 0xFF && memcmp(cells, cells + 1, size - 1) == 0;
        if (!isErased) memset(cells, 0xFF, size);
    }
}

void flashCells_Change(const FlashStep& step) {
    if (self.watch != nullptr) self.watch(step);
    finish(step);
}

void flashCells_Watch(void (*watch)(const FlashStep&)) { self.watch = watch; }

void flashCells_Tear(const FlashStep& step, FlashTear tear, uint64_t seed) {
    switch (tear) {
        case FLASH_TEAR_UNTOUCHED:
            break;
        case FLASH_TEAR_MIXED:
            mix(step, 0, seed);
            break;
        case FLASH_TEAR_ZEROED:
            memset(step.place, 0, step.length);
            break;
        case FLASH_TEAR_HEAD_KEPT:
            mix(step, 4, seed);
            break;
        case FLASH_TEAR_DONE:
            finish(step);
            break;
    }
}
