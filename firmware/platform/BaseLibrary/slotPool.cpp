#include "platform/BaseLibrary/slotPool.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "platform/kernel.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t MOST_SLOTS = 32;

constexpr uint32_t DEFAULT_CAPACITY = 10;
constexpr uint32_t GROWTH = 10;

bool isMissing(const PointerVector* vector, int code) {
    if (vector == nullptr) sysErr_Record(code);
    return vector == nullptr;
}

void* removeAt(PointerVector* vector, size_t index) {
    void* element = vector->elements[index];
    std::copy(vector->elements + index + 1, vector->elements + vector->count,
              vector->elements + index);
    vector->count--;
    return element;
}

}  // namespace

uint32_t baseLib_SlotPoolInit(SlotPool* pool, uint32_t count, void (*firstUsed)(),
                              void (*allFree)()) {
    if (count > MOST_SLOTS) {
        sysErr_Record(51, count, MOST_SLOTS);
        count = MOST_SLOTS;
    }
    const InterruptLock lock;
    *pool = {.count = count, .firstUsed = firstUsed, .allFree = allFree};
    if (allFree != nullptr) allFree();
    return count;
}

void baseLib_SlotPoolClose(SlotPool* pool) {
    const InterruptLock lock;
    pool->count = 0;
}

int baseLib_SlotPoolAcquire(SlotPool* pool) {
    const InterruptLock lock;
    const uint32_t slot = static_cast<uint32_t>(std::countr_one(pool->used));
    if (slot >= pool->count) return -1;
    const bool first = pool->used == 0;
    pool->used |= 1u << slot;
    if (first && pool->firstUsed != nullptr) pool->firstUsed();
    return static_cast<int>(slot);
}

void baseLib_SlotPoolRelease(SlotPool* pool, uint32_t slot) {
    const InterruptLock lock;
    if (slot >= pool->count || (pool->used >> slot & 1) == 0) return;
    pool->used &= ~(1u << slot);
    if (pool->used == 0 && pool->allFree != nullptr) pool->allFree();
}

PointerVector* baseLib_VecNew(uint32_t capacity) {
    PointerVector* vector = osHeap_New<PointerVector>();
    vector->freeElement = osHeap_Free;
    baseLib_VecReserve(vector, capacity);
    return vector;
}

PointerVector* baseLib_VecNewDefault() { return baseLib_VecNew(DEFAULT_CAPACITY); }

void baseLib_VecFree(PointerVector* vector) {
    if (isMissing(vector, 88)) return;
    if (vector->elements != nullptr) osHeap_Free(vector->elements);
    osHeap_Free(vector);
}

void baseLib_VecReserve(PointerVector* vector, uint32_t capacity) {
    if (capacity <= vector->capacity) return;
    void** elements = static_cast<void**>(osHeap_Calloc(capacity, sizeof(void*)));
    std::copy_n(vector->elements, vector->count, elements);
    if (vector->elements != nullptr) osHeap_Free(vector->elements);
    vector->elements = elements;
    vector->capacity = capacity;
}

void baseLib_VecSetFreeFunction(PointerVector* vector, void (*freeElement)(void* element)) {
    if (isMissing(vector, 81)) return;
    vector->freeElement = freeElement;
}

void baseLib_VecAppend(PointerVector* vector, void* element) {
    if (isMissing(vector, 96)) return;
    if (vector->count == vector->capacity) baseLib_VecReserve(vector, vector->capacity + GROWTH);
    vector->elements[vector->count++] = element;
}

void* baseLib_VecAt(const PointerVector* vector, size_t index) {
    if (vector == nullptr || index >= vector->count) return nullptr;
    return vector->elements[index];
}

void* baseLib_VecFirst(const PointerVector* vector) { return baseLib_VecAt(vector, 0); }

void* baseLib_VecLast(const PointerVector* vector) {
    return vector != nullptr && vector->count > 0 ? vector->elements[vector->count - 1] : nullptr;
}

size_t baseLib_VecCount(const PointerVector* vector) {
    return isMissing(vector, 195) ? 0 : vector->count;
}

void* baseLib_VecRemove(PointerVector* vector, const void* element) {
    if (isMissing(vector, 118)) return nullptr;
    for (size_t i = 0; i < vector->count; i++) {
        if (vector->elements[i] == element) return removeAt(vector, i);
    }
    return nullptr;
}

void* baseLib_VecPopFirst(PointerVector* vector) {
    return vector != nullptr && vector->count > 0 ? removeAt(vector, 0) : nullptr;
}

void baseLib_VecRemoveIf(PointerVector* vector, VecPredicate predicate, uintptr_t argument,
                         bool freeThem) {
    if (isMissing(vector, 267)) return;
    for (size_t i = 0; i < vector->count;) {
        if (!predicate(vector->elements[i], argument)) {
            i++;
            continue;
        }
        void* element = removeAt(vector, i);
        if (freeThem) vector->freeElement(element);
    }
}

void* baseLib_VecFindIf(const PointerVector* vector, VecPredicate predicate, uintptr_t argument) {
    if (isMissing(vector, 315)) return nullptr;
    for (size_t i = 0; i < vector->count; i++) {
        if (predicate(vector->elements[i], argument)) return vector->elements[i];
    }
    return nullptr;
}

bool baseLib_VecAnyFails(const PointerVector* vector, uintptr_t argument, VecPredicate predicate) {
    if (isMissing(vector, 298)) return false;
    for (size_t i = 0; i < vector->count; i++) {
        if (!predicate(vector->elements[i], argument)) return true;
    }
    return false;
}

void baseLib_VecForEach(const PointerVector* vector,
                        void (*function)(void* element, uintptr_t argument), uintptr_t argument) {
    if (isMissing(vector, 380)) return;
    for (size_t i = 0; i < vector->count; i++) function(vector->elements[i], argument);
}

void baseLib_VecSort(PointerVector* vector, int (*compare)(const void* a, const void* b)) {
    if (vector == nullptr || vector->count < 2) return;
    qsort(vector->elements, vector->count, sizeof(void*), compare);
}

void baseLib_VecClear(PointerVector* vector, bool freeThem) {
    if (isMissing(vector, 236)) return;
    const size_t count = vector->count;
    vector->count = 0;
    for (size_t i = 0; freeThem && i < count; i++) vector->freeElement(vector->elements[i]);
}
