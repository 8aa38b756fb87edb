// The memory below the radio's heap: blocks with their neighbours' sizes, free ones in lists by
// size, joined as soon as they are given back.
#include <cstring>

#include "platform/cpu.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#endif

namespace {

constexpr size_t POOL_SIZE = 2 * 646'144;
constexpr size_t UNIT = 16;
constexpr unsigned LISTS = 24;  // by powers of two, in units

struct Block {
    uint32_t units;        // with this head
    uint32_t unitsBefore;  // of the neighbour below
    bool taken;
    Block* next;  // of the free ones of this size, in the place of the first bytes
    Block* previous;
};
constexpr size_t HEAD = 16;

alignas(UNIT) uint8_t memory[POOL_SIZE];

constinit struct {
    bool ready;
    Block* free[LISTS];
    uint32_t used;  // a bit for each list that isn't empty
} self{};

unsigned listOf(uint32_t units) { return 31u - static_cast<unsigned>(__builtin_clz(units)); }

Block* above(Block* block) {
    uint8_t* next = reinterpret_cast<uint8_t*>(block) + block->units * UNIT;
    return next < memory + POOL_SIZE ? reinterpret_cast<Block*>(next) : nullptr;
}

Block* below(Block* block) {
    if (block->unitsBefore == 0) return nullptr;
    return reinterpret_cast<Block*>(reinterpret_cast<uint8_t*>(block) - block->unitsBefore * UNIT);
}

void insert(Block* block) {
    const unsigned list = listOf(block->units);
    block->taken = false;
    block->previous = nullptr;
    block->next = self.free[list];
    if (block->next != nullptr) block->next->previous = block;
    self.free[list] = block;
    self.used |= 1u << list;
}

void remove(Block* block) {
    const unsigned list = listOf(block->units);
    if (block->previous != nullptr) {
        block->previous->next = block->next;
    } else {
        self.free[list] = block->next;
        if (block->next == nullptr) self.used &= ~(1u << list);
    }
    if (block->next != nullptr) block->next->previous = block->previous;
}

// The first that fits, from the list of its size on.
Block* find(uint32_t units) {
    const unsigned list = listOf(units);
    for (Block* block = self.free[list]; block != nullptr; block = block->next) {
        if (block->units >= units) return block;
    }
    const uint32_t larger = self.used & ~((2u << list) - 1);
    return larger != 0 ? self.free[__builtin_ctz(larger)] : nullptr;
}

}  // namespace

void* cpu_PoolTake(size_t size) {
    if (!self.ready) {
        self.ready = true;
        auto* all = reinterpret_cast<Block*>(memory);
        all->units = POOL_SIZE / UNIT;
        insert(all);
    }
    if (size > POOL_SIZE) return nullptr;
    const uint32_t units =
        static_cast<uint32_t>((size + HEAD + UNIT - 1) / UNIT) + (size == 0 ? 1 : 0);
    constexpr uint32_t least = (sizeof(Block) + UNIT - 1) / UNIT;
    const uint32_t wanted = units < least ? least : units;
    Block* block = find(wanted);
    if (block == nullptr) return nullptr;
    remove(block);
    if (block->units >= wanted + least) {
        const uint32_t rest = block->units - wanted;
        block->units = wanted;
        Block* upper = above(block);
        upper->units = rest;
        upper->unitsBefore = wanted;
        if (Block* next = above(upper); next != nullptr) next->unitsBefore = rest;
        insert(upper);
    }
    block->taken = true;
    return reinterpret_cast<uint8_t*>(block) + HEAD;
}

void cpu_PoolGive(void* address) {
    auto* block = reinterpret_cast<Block*>(static_cast<uint8_t*>(address) - HEAD);
    cpu_Show(address, block->units * UNIT - HEAD);
    if (Block* next = above(block); next != nullptr && !next->taken) {
        remove(next);
        block->units += next->units;
    }
    if (Block* previous = below(block); previous != nullptr && !previous->taken) {
        remove(previous);
        previous->units += block->units;
        block = previous;
    }
    if (Block* next = above(block); next != nullptr) next->unitsBefore = block->units;
    insert(block);
}

bool cpu_PoolHolds(const void* address) {
    return static_cast<const uint8_t*>(address) >= memory &&
           static_cast<const uint8_t*>(address) < memory + POOL_SIZE;
}

void cpu_Hide([[maybe_unused]] const void* address, [[maybe_unused]] size_t size) {
#if defined(__SANITIZE_ADDRESS__)
    __asan_poison_memory_region(address, size);
#endif
}

void cpu_Show([[maybe_unused]] const void* address, [[maybe_unused]] size_t size) {
#if defined(__SANITIZE_ADDRESS__)
    __asan_unpoison_memory_region(address, size);
#endif
}
