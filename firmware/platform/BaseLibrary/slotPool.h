// Numbered slots that are taken and given back, and a growing list of pointers.
#pragma once
#include <cstddef>
#include <cstdint>

// At most 32 slots, for tasks and interrupt handlers alike. Both functions run with interrupts off.
struct SlotPool {
    uint32_t used;
    uint32_t count;
    void (*firstUsed)();
    void (*allFree)();
};
uint32_t baseLib_SlotPoolInit(SlotPool* pool, uint32_t count, void (*firstUsed)(),
                              void (*allFree)());  // calls allFree
void baseLib_SlotPoolClose(SlotPool* pool);
int baseLib_SlotPoolAcquire(SlotPool* pool);  // -1: none is free
void baseLib_SlotPoolRelease(SlotPool* pool, uint32_t slot);

// Belongs to one task. Freeing the vector leaves its elements.
struct PointerVector {
    void** elements;
    uint32_t count;
    uint32_t capacity;
    void (*freeElement)(void* element);  // osHeap_Free at first
};
using VecPredicate = bool (*)(const void* element, uintptr_t argument);

PointerVector* baseLib_VecNew(uint32_t capacity);
PointerVector* baseLib_VecNewDefault();
void baseLib_VecFree(PointerVector* vector);
void baseLib_VecReserve(PointerVector* vector, uint32_t capacity);
void baseLib_VecSetFreeFunction(PointerVector* vector, void (*freeElement)(void* element));
void baseLib_VecAppend(PointerVector* vector, void* element);
// Null: no such element.
void* baseLib_VecAt(const PointerVector* vector, size_t index);
void* baseLib_VecFirst(const PointerVector* vector);
void* baseLib_VecLast(const PointerVector* vector);
size_t baseLib_VecCount(const PointerVector* vector);
void* baseLib_VecRemove(PointerVector* vector, const void* element);
void* baseLib_VecPopFirst(PointerVector* vector);
void baseLib_VecRemoveIf(PointerVector* vector, VecPredicate predicate, uintptr_t argument,
                         bool freeThem);
void* baseLib_VecFindIf(const PointerVector* vector, VecPredicate predicate, uintptr_t argument);
bool baseLib_VecAnyFails(const PointerVector* vector, uintptr_t argument, VecPredicate predicate);
void baseLib_VecForEach(const PointerVector* vector,
                        void (*function)(void* element, uintptr_t argument), uintptr_t argument);
// Like qsort: the comparison gets two pointers to elements.
void baseLib_VecSort(PointerVector* vector, int (*compare)(const void* a, const void* b));
void baseLib_VecClear(PointerVector* vector, bool freeThem);
