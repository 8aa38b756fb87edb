#include "platform/osHeap.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <utility>

#include "platform/cpu.h"
#include "platform/kernel.h"
#include "platform/osHeapBlocks.h"
#include "platform/sysErr.h"

namespace {

constexpr uint16_t MAGIC_LIVE = 0xC1E5;
constexpr uint16_t MAGIC_FREED = 0xF1EA;
constexpr uint8_t CANARY = 0x9E;
constexpr uint32_t MOST_QUARANTINED = 256 * 1024;

// The first byte is also the mark of a deleted timer, so that a freed timer still shows as one.
constexpr uint64_t POISON =
    std::bit_cast<uint64_t>(std::array<uint8_t, 8>{0x0C, 0x56, 0x21, 0x63, 0xAE, 0x2B, 0x0D, 0x39});

struct BlockLinks {
    BlockLinks* next;
    BlockLinks* previous;
};

// Stands before the user's bytes. One canary byte follows them.
struct alignas(8) BlockHeader : BlockLinks {
    uint32_t owner;         // the code that took the block,
    uint32_t ownersCaller;  // and who had called it
    uint32_t size;
    uint16_t unused;
    uint16_t magic;
};
constexpr size_t OVERHEAD = sizeof(BlockHeader) + sizeof CANARY;

constexpr size_t ZLIB_STATE_SIZE = 8'192;  // at most
constexpr size_t ZLIB_WINDOW_SIZE = 32'768;

template <size_t Size>
struct ZlibBuffer {
    alignas(8) uint8_t bytes[Size];
    bool inUse;
};

constinit struct {
    HeapStatistics statistics;
    BlockLinks live;        // the oldest first
    BlockLinks quarantine;  // freed blocks, the oldest first
    bool quarantineFilled;  // from then on every free gives the oldest one back
    bool (*giveToKitPool)(void* block);
    ZlibBuffer<ZLIB_STATE_SIZE> zlibStates[3];
    ZlibBuffer<ZLIB_WINDOW_SIZE> zlibWindows[3];
} self{};

void append(BlockLinks* list, BlockLinks* block) {
    block->next = list;
    block->previous = list->previous;
    list->previous->next = block;
    list->previous = block;
}

void unlink(BlockLinks* block) {
    block->previous->next = block->next;
    block->next->previous = block->previous;
}

uint8_t* bytesOf(BlockHeader* block) { return reinterpret_cast<uint8_t*>(block + 1); }
uint64_t* wordsOf(BlockHeader* block) { return reinterpret_cast<uint64_t*>(block + 1); }

// The canary with the rest of its 8 bytes, which alone can be hidden.
size_t tailSize(uint32_t size) { return 8 - size % 8; }

[[noreturn]] void stopOver(const BlockHeader& block) {
    sysErr_FatalStop(block.owner, block.ownersCaller);
}

void giveOldestBack() {
    auto* block = static_cast<BlockHeader*>(self.quarantine.next);
    unlink(block);
    self.statistics.quarantineBytes -= block->size + OVERHEAD;
    cpu_Show(bytesOf(block), block->size + tailSize(block->size));
    const uint64_t* words = wordsOf(block);
    const bool untouched =
        block->magic == MAGIC_FREED && bytesOf(block)[block->size] == CANARY &&
        std::all_of(words, words + block->size / 8, [](uint64_t word) { return word == POISON; });
    if (!untouched) stopOver(*block);
    cpu_PoolGive(block);
}

BlockHeader* takeFromPool(size_t size) {
    const size_t whole = sizeof(BlockHeader) + size + tailSize(size);
    void* block = cpu_PoolTake(whole);
    while (!block && self.quarantine.next != &self.quarantine) {
        self.quarantineFilled = false;
        giveOldestBack();
        block = cpu_PoolTake(whole);
    }
    return static_cast<BlockHeader*>(block);
}

// The frame is that of the operation which the block's owner called.
void* take(const void* frame, size_t size) {
    uint32_t callers[2] = {};
    cpu_WalkFrames(reinterpret_cast<uintptr_t>(frame), callers, 2);

    const SchedulerLock lock;
    BlockHeader* block = size <= UINT32_MAX - OVERHEAD ? takeFromPool(size) : nullptr;
    if (!block) sysErr_FatalStop(size, 0);
    block->owner = callers[0];
    block->ownersCaller = callers[1];
    block->size = static_cast<uint32_t>(size);
    block->unused = 0;
    block->magic = MAGIC_LIVE;
    if (size >= 8) wordsOf(block)[0] = wordsOf(block)[size / 8 - 1] = POISON;
    bytesOf(block)[size] = CANARY;
    cpu_Hide(bytesOf(block) + size, tailSize(block->size));
    append(&self.live, block);

    HeapStatistics& statistics = self.statistics;
    statistics.blocks++;
    statistics.bytes += block->size;
    statistics.largestSize = std::max(statistics.largestSize, block->size);
    statistics.mostBlocks = std::max(statistics.mostBlocks, statistics.blocks);
    statistics.mostBytes = std::max(statistics.mostBytes, statistics.bytes);
    return bytesOf(block);
}

template <size_t Size, size_t Count>
void* takeZlibBuffer(ZlibBuffer<Size> (&buffers)[Count]) {
    for (auto& buffer : buffers) {
        if (buffer.inUse) continue;
        buffer.inUse = true;
        return buffer.bytes;
    }
    return nullptr;
}

// False: the address isn't one of these buffers, or one that nobody has taken.
template <size_t Size, size_t Count>
bool giveZlibBuffer(ZlibBuffer<Size> (&buffers)[Count], const void* address, int errorWhenFree) {
    for (auto& buffer : buffers) {
        if (buffer.bytes != address) continue;
        if (!buffer.inUse) sysErr_Record(errorWhenFree);
        return std::exchange(buffer.inUse, false);
    }
    return false;
}

}  // namespace

constinit const HeapStatistics& osHeap_statistics = self.statistics;

void osHeap_InitStatistics() {
    self.statistics = {};
    self.live = {&self.live, &self.live};
    self.quarantine = {&self.quarantine, &self.quarantine};
    self.quarantineFilled = false;
}

void* osHeap_Alloc(size_t size) { return take(__builtin_frame_address(0), size); }

void* osHeap_Calloc(size_t count, size_t size) {
    size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) sysErr_FatalStop(count, size);
    return memset(take(__builtin_frame_address(0), bytes), 0, bytes);
}

void osHeap_Free(void* address) {
    if (!address) return;
    if (!cpu_PoolHolds(address)) sysErr_FatalStop(reinterpret_cast<uintptr_t>(address), 0);
    BlockHeader* block = static_cast<BlockHeader*>(address) - 1;
    if (block->magic != MAGIC_LIVE) stopOver(*block);
    cpu_Show(bytesOf(block) + block->size, tailSize(block->size));
    if (bytesOf(block)[block->size] != CANARY) stopOver(*block);

    HeapStatistics& statistics = self.statistics;
    if (statistics.blocks == 0 || block->size > statistics.bytes) sysErr_FatalStop(0, 0);
    {
        const SchedulerLock lock;
        statistics.blocks--;
        statistics.bytes -= block->size;
        unlink(block);
    }
    block->magic = MAGIC_FREED;
    std::fill_n(wordsOf(block), block->size / 8, POISON);
    cpu_Hide(bytesOf(block), block->size + tailSize(block->size));

    const SchedulerLock lock;
    append(&self.quarantine, block);
    statistics.quarantineBytes += block->size + OVERHEAD;
    if (self.quarantineFilled) giveOldestBack();
    while (statistics.quarantineBytes > MOST_QUARANTINED) {
        self.quarantineFilled = true;
        giveOldestBack();
    }
}

void osHeap_FreeAny(void* block) {
    if (self.giveToKitPool && self.giveToKitPool(block)) return;
    osHeap_Free(block);
}

void osHeap_Delete(void* block) { osHeap_FreeAny(block); }
void osHeap_SetKitPool(bool (*giveBack)(void* block)) { self.giveToKitPool = giveBack; }

void osHeap_ForEachBlock(void (*visit)(const HeapHolding& block)) {
    const SchedulerLock lock;
    for (const BlockLinks* links = self.live.next; links != &self.live; links = links->next) {
        const auto& block = static_cast<const BlockHeader&>(*links);
        visit({block.owner, block.ownersCaller, block.size});
    }
}

void* osHeap_ZlibAlloc(void*, unsigned items, unsigned size) {
    const uint64_t bytes = uint64_t{items} * size;
    void* buffer = nullptr;
    if (bytes == ZLIB_WINDOW_SIZE) buffer = takeZlibBuffer(self.zlibWindows);
    if (bytes <= ZLIB_STATE_SIZE) buffer = takeZlibBuffer(self.zlibStates);
    if (!buffer) sysErr_Record(168, items, size);
    return buffer;
}

void osHeap_ZlibFree(void*, void* address) {
    const bool given = giveZlibBuffer(self.zlibStates, address, 142) ||
                       giveZlibBuffer(self.zlibWindows, address, 152);
    if (!given) sysErr_Record(179, reinterpret_cast<uintptr_t>(address));
}
