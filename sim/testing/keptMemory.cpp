#include "sim/testing/keptMemory.h"

#if defined(__SANITIZE_ADDRESS__)
#include <dlfcn.h>
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <new>

#include "sim/testing/largePages.h"

// Calls are passed on by a jump: the next operator finds the caller whom it is to record.
#define PASSES_ON \
    [[gnu::no_sanitize("address", "undefined"), gnu::optimize("O2", "optimize-sibling-calls")]]

namespace {

constexpr size_t SIZE = 256 * LARGE_PAGE;  // takes memory as it is used
constexpr size_t UNIT = 16;

constinit struct {
    uint8_t* begin;
    uint8_t* next;
    size_t ofTests;  // how much of it GoogleTest has
    bool isClosed;
} self{};

// Each block has a gap behind it that nobody may touch.
void* take(size_t size) {
    if (self.begin == nullptr) self.begin = self.next = largePages_New(SIZE);
    uint8_t* const block = self.next;
    self.next += (size + 2 * UNIT - 1) & -UNIT;
    if (self.next > self.begin + SIZE) abort();
    __asan_poison_memory_region(block + size, static_cast<size_t>(self.next - block) - size);
    return block;
}

bool isKept(const void* block) {
    return reinterpret_cast<uintptr_t>(block) - reinterpret_cast<uintptr_t>(self.begin) < SIZE;
}

template <typename Operator>
Operator* next(Operator*& known, const char* name) {
    if (known == nullptr) known = reinterpret_cast<Operator*>(dlsym(RTLD_NEXT, name));
    return known;
}

}  // namespace

void keptMemory_Open() { self.isClosed = false; }

void keptMemory_Close() {
    self.isClosed = true;
    if (self.ofTests != 0) return;
    // During a test, more may hang from what GoogleTest has there.
    self.ofTests = static_cast<size_t>(self.next - self.begin);
    __lsan_register_root_region(self.begin, self.ofTests);
    self.next = self.begin + ((self.ofTests + LARGE_PAGE - 1) & -LARGE_PAGE);
}

void keptMemory_CopyTests() {
    const auto begin = reinterpret_cast<uintptr_t>(self.begin);
    largePages_Copy(begin, begin + self.ofTests + LARGE_PAGE - 1, PROT_READ | PROT_WRITE);
}

PASSES_ON void* operator new(size_t size) {
    static void* (*heap)(size_t);
    if (!self.isClosed) return take(size);
    return next(heap, "_Znwm")(size);
}
PASSES_ON void* operator new[](size_t size) {
    static void* (*heap)(size_t);
    if (!self.isClosed) return take(size);
    return next(heap, "_Znam")(size);
}
PASSES_ON void operator delete(void* block) noexcept {
    static void (*heap)(void*);
    if (!isKept(block)) next(heap, "_ZdlPv")(block);
}
PASSES_ON void operator delete[](void* block) noexcept {
    static void (*heap)(void*);
    if (!isKept(block)) next(heap, "_ZdaPv")(block);
}
PASSES_ON void operator delete(void* block, size_t size) noexcept {
    static void (*heap)(void*, size_t);
    if (isKept(block)) return __asan_poison_memory_region(block, size);
    next(heap, "_ZdlPvm")(block, size);
}
PASSES_ON void operator delete[](void* block, size_t size) noexcept {
    static void (*heap)(void*, size_t);
    if (isKept(block)) return __asan_poison_memory_region(block, size);
    next(heap, "_ZdaPvm")(block, size);
}
#else
void keptMemory_Open() {}
void keptMemory_Close() {}
void keptMemory_CopyTests() {}
#endif
