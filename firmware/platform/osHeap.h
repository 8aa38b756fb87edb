// Every dynamic block of the radio. Never null: an exhausted heap stops the radio, and so does a
// block freed twice or written where it doesn't reach; the stop names who took the block.
#pragma once
#include <cstddef>
#include <cstdint>

void osHeap_InitStatistics();
[[nodiscard]] void* osHeap_Alloc(size_t size);
[[nodiscard]] void* osHeap_Calloc(size_t count, size_t size);
void osHeap_Free(void* block);
void osHeap_FreeAny(void* block);  // also one of the Bluetooth kit's pool
void osHeap_Delete(void* block);
// How a block goes back to the kit's pool; the function answers false when it isn't one of its own.
void osHeap_SetKitPool(bool (*giveBack)(void* block));

template <class T>
[[nodiscard]] T* osHeap_New() {  // zeroed
    return static_cast<T*>(osHeap_Calloc(1, sizeof(T)));
}

struct HeapStatistics {
    uint32_t blocks;
    uint32_t bytes;
    uint32_t largestSize;
    uint32_t mostBlocks;
    uint32_t mostBytes;
    uint32_t quarantineBytes;
};
extern const HeapStatistics& osHeap_statistics;

// For the decompression library: three streams at a time.
void* osHeap_ZlibAlloc(void* opaque, unsigned items, unsigned size);
void osHeap_ZlibFree(void* opaque, void* address);
