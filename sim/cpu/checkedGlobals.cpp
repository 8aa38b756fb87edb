// Which global variables the address and leak checks look at: all of the program's. The compiler
// also lists its own notes on undefined behaviour, six times as many, and each test would go
// through them, and through the tables of the checks themselves. Without this file every check
// works just the same, but a test with a radio takes a fifth more processor time: should a new
// compiler no longer suit it, delete it.
#if defined(__SANITIZE_ADDRESS__)
#include <dlfcn.h>
#include <link.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

#define UNCHECKED [[gnu::no_sanitize("address", "undefined")]]

namespace {

struct Global {
    uintptr_t begin;
    size_t size;
    size_t sizeWithGap;
    const char* name;
    const char* module;
    uintptr_t isMadeAtStart;
    const void* place;
    uintptr_t marker;
};

struct Range {
    uintptr_t begin;
    uintptr_t end;
};

constexpr size_t MOST_RANGES = 8192;  // the leak check reads through any further ones
constexpr size_t MOST_SEGMENTS = 64;

constinit struct {
    Range notes[MOST_RANGES];  // by address, with the lists of variables themselves
    size_t ranges;
    ElfW(Phdr) segments[MOST_RANGES + MOST_SEGMENTS];  // those of the program, without the notes
    ElfW(Phdr) checkSegments[MOST_SEGMENTS];
} self{};

UNCHECKED inline bool startsWith(const char* text, const char* begin) {
    for (; *begin != 0; begin++, text++) {
        if (*text != *begin) return false;
    }
    return true;
}

// *.Lubsan_data12, beside texts, which are *.LC12
UNCHECKED inline bool isNote(const Global& global) { return startsWith(global.name, "*.Lu"); }

UNCHECKED bool isCheck(const char* library) {
    for (; *library != 0; library++) {
        if (startsWith(library, "/libasan.so") || startsWith(library, "/libubsan.so")) return true;
    }
    return false;
}

UNCHECKED void hide(const Range& range) {
    const bool isNext = self.ranges == 0 || range.begin >= self.notes[self.ranges - 1].end;
    if (isNext && self.ranges < MOST_RANGES) self.notes[self.ranges++] = range;
}

UNCHECKED void hideNotes(dl_phdr_info& program) {
    size_t count = 0;
    for (size_t i = 0; i < program.dlpi_phnum && i < MOST_SEGMENTS; i++) {
        ElfW(Phdr) segment = program.dlpi_phdr[i];
        if (segment.p_type == PT_LOAD && (segment.p_flags & PF_W) != 0) {
            const uintptr_t end = segment.p_vaddr + segment.p_memsz;
            for (size_t j = 0; j < self.ranges; j++) {
                const Range& range = self.notes[j];
                if (range.begin < segment.p_vaddr || range.end > end) continue;
                segment.p_memsz = range.begin - segment.p_vaddr;
                self.segments[count++] = segment;
                segment.p_vaddr = range.end;
            }
            segment.p_memsz = end - segment.p_vaddr;
        }
        self.segments[count++] = segment;
    }
    program.dlpi_phdr = self.segments;
    program.dlpi_phnum = static_cast<ElfW(Half)>(count);
}

// Their variables hold no pointer to what the program has allocated.
UNCHECKED void hideVariables(dl_phdr_info& library) {
    size_t count = 0;
    for (size_t i = 0; i < library.dlpi_phnum && count < MOST_SEGMENTS; i++) {
        ElfW(Phdr) segment = library.dlpi_phdr[i];
        if (segment.p_type == PT_LOAD && (segment.p_flags & PF_W) != 0) segment.p_memsz = 0;
        self.checkSegments[count++] = segment;
    }
    library.dlpi_phdr = self.checkSegments;
    library.dlpi_phnum = static_cast<ElfW(Half)>(count);
}

struct Visit {
    int (*visit)(dl_phdr_info* object, size_t size, void* argument);
    void* argument;
};

UNCHECKED int visitWithoutNotes(dl_phdr_info* object, size_t size, void* wanted) {
    const Visit& visit = *static_cast<Visit*>(wanted);
    dl_phdr_info seen = *object;
    if (seen.dlpi_name[0] == 0 && seen.dlpi_addr == 0) hideNotes(seen);
    if (isCheck(seen.dlpi_name)) hideVariables(seen);
    return visit.visit(&seen, size, visit.argument);
}

}  // namespace

extern "C" {  // as the compiler knows them
void __asan_register_globals(void* globals, ptrdiff_t count);
void __asan_unregister_globals(void* globals, ptrdiff_t count);
}

// Each file's constructor calls it with those of the file. The notes stand together.
UNCHECKED void __asan_register_globals(void* globals, ptrdiff_t count) {
    static void (*guard)(void*, ptrdiff_t);
    if (guard == nullptr) {
        guard = reinterpret_cast<decltype(guard)>(dlsym(RTLD_NEXT, "__asan_register_globals"));
    }
    auto* const end = static_cast<Global*>(globals) + count;
    for (auto* global = static_cast<Global*>(globals); global < end;) {
        auto* const first = global;
        while (global < end && !isNote(*global)) global++;
        if (global > first) guard(first, global - first);
        Range notes{UINTPTR_MAX, 0};
        size_t size = 0;
        for (; global < end && isNote(*global); global++) {
            notes.begin = std::min(notes.begin, global->begin);
            notes.end = std::max(notes.end, global->begin + global->sizeWithGap);
            size += global->sizeWithGap;
        }
        if (size > 0 && notes.end - notes.begin == size) hide(notes);  // nothing else is among them
    }
    hide({reinterpret_cast<uintptr_t>(globals), reinterpret_cast<uintptr_t>(end)});
}

// They stay guarded to the end of the process.
void __asan_unregister_globals(void*, ptrdiff_t) {}

// Here the leak check learns where to look for pointers.
UNCHECKED int dl_iterate_phdr(int (*visit)(dl_phdr_info*, size_t, void*), void* argument) {
    static decltype(&dl_iterate_phdr) iterate;
    if (iterate == nullptr) {
        iterate = reinterpret_cast<decltype(iterate)>(dlsym(RTLD_NEXT, "dl_iterate_phdr"));
    }
    Visit wanted{visit, argument};
    return iterate(visitWithoutNotes, &wanted);
}
#endif
