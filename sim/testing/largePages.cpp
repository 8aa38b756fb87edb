#include "sim/testing/largePages.h"

#include <link.h>
#include <sys/mman.h>

#include <cstdlib>

namespace {

// What nobody may touch goes with it, so the address checks don't look.
[[gnu::no_sanitize("address"), gnu::optimize("no-tree-loop-distribute-patterns")]] void copy(
    uint64_t* to, const uint64_t* from, size_t size) {
    for (size_t i = 0; i < size / sizeof *to; i++) to[i] = from[i];
}

int copySegments(dl_phdr_info* object, size_t, void*) {
    for (size_t i = 0; i < object->dlpi_phnum; i++) {
        const ElfW(Phdr)& segment = object->dlpi_phdr[i];
        if (segment.p_type != PT_LOAD) continue;
        const int execute = (segment.p_flags & PF_X) != 0 ? PROT_EXEC : 0;
        const int write = (segment.p_flags & PF_W) != 0 ? PROT_WRITE : 0;
        const uintptr_t begin = object->dlpi_addr + segment.p_vaddr;
        largePages_Copy(begin, begin + segment.p_memsz, PROT_READ | write | execute);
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

void largePages_CopyProgram() {
    const bool isEmulated = sizeof(void*) == 4;  // and would be translated anew
    if (!isEmulated) dl_iterate_phdr(copySegments, nullptr);
}
