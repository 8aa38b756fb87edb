#include "sim/testing/largePages.h"

#include <link.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#endif

extern "C" char __bss_start, _end;  // the linker's: variables that start as 0

namespace {

constexpr size_t PAGE = 4096;

constinit struct {
    uintptr_t variables;  // 0: the program is as it was loaded
    uintptr_t end;
} self{};

// What nobody may touch goes with it, so the address checks don't look.
[[gnu::no_sanitize("address"), gnu::optimize("no-tree-loop-distribute-patterns")]] void copy(
    uint64_t* to, const uint64_t* from, size_t size) {
    for (size_t i = 0; i < size / sizeof *to; i++) to[i] = from[i];
}

// Behind the last large page that they begin, if nothing else has a part of it.
uintptr_t endOfVariables(uintptr_t end) {
    const uintptr_t free = (end + PAGE - 1) & -PAGE;
    const uintptr_t whole = (end + LARGE_PAGE - 1) & -LARGE_PAGE;
    if (free == whole) return end;
    void* const place = reinterpret_cast<void*>(free);
    const void* rest = mmap(place, whole - free, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0);
    return rest == place ? whole : end;
}

int copySegments(dl_phdr_info* object, size_t, void*) {
    for (size_t i = 0; i < object->dlpi_phnum; i++) {
        const ElfW(Phdr)& segment = object->dlpi_phdr[i];
        if (segment.p_type != PT_LOAD) continue;
        const int execute = (segment.p_flags & PF_X) != 0 ? PROT_EXEC : 0;
        const int write = (segment.p_flags & PF_W) != 0 ? PROT_WRITE : 0;
        const uintptr_t begin = object->dlpi_addr + segment.p_vaddr;
        uintptr_t end = begin + segment.p_memsz;
        if (end >= reinterpret_cast<uintptr_t>(&_end)) {
            end = endOfVariables(end);
            self = {begin, end};
        }
        largePages_Copy(begin, end, PROT_READ | write | execute);
    }
    return 1;  // the first is the program
}

}  // namespace

uint8_t* largePages_New(size_t size) {
    void* memory = mmap(nullptr, size + LARGE_PAGE, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) abort();
    const uintptr_t begin = (reinterpret_cast<uintptr_t>(memory) + LARGE_PAGE - 1) & -LARGE_PAGE;
    auto* const bytes = reinterpret_cast<uint8_t*>(begin);
    madvise(bytes, size, MADV_HUGEPAGE);
    return bytes;
}

void largePages_Copy(uintptr_t begin, uintptr_t end, int protection) {
    begin = (begin + LARGE_PAGE - 1) & -LARGE_PAGE;
    end &= -LARGE_PAGE;
    if (begin >= end) return;
    const size_t size = end - begin;
    uint8_t* const own = largePages_New(size);
    copy(reinterpret_cast<uint64_t*>(own), reinterpret_cast<uint64_t*>(begin), size);
    mprotect(own, size, protection);
    mremap(own, size, size, MREMAP_MAYMOVE | MREMAP_FIXED, begin);
}

void largePages_UseForChecks() {
#if defined(__SANITIZE_ADDRESS__)
    constexpr uintptr_t MAPPED = 0x7F00'0000'0000;  // what is neither heap nor program
    constexpr uintptr_t END = 0x8000'0000'0000;
    size_t scale, offset;
    __asan_get_shadow_mapping(&scale, &offset);
    const uintptr_t begin = ((MAPPED >> scale) + offset) & -LARGE_PAGE;
    madvise(reinterpret_cast<void*>(begin), (END - MAPPED) >> scale, MADV_HUGEPAGE);
#endif
}

void largePages_CopyProgram() {
    const bool isEmulated = sizeof(void*) == 4;  // and would be translated anew
    if (!isEmulated) dl_iterate_phdr(copySegments, nullptr);
}

void largePages_CopyVariables() {
    const uintptr_t begin = reinterpret_cast<uintptr_t>(&__bss_start) & -LARGE_PAGE;
    largePages_Copy(std::max(begin, self.variables), self.end, PROT_READ | PROT_WRITE);
}
