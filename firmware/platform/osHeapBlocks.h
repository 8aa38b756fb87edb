// Who holds the heap's blocks, for those who look for one that was forgotten.
#pragma once
#include <cstdint>

struct HeapHolding {
    uint32_t owner;  // the return address of the call that took it
    uint32_t ownersCaller;
    uint32_t size;
};

// The oldest first, with the scheduler locked.
void osHeap_ForEachBlock(void (*visit)(const HeapHolding& block));
