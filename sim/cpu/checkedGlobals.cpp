// Which global variables the address checks guard: all of the program's. The compiler also lists
// its own notes on undefined behaviour, six times as many, and each start of a test took longest to
// go through them.
#if defined(__SANITIZE_ADDRESS__)
#include <dlfcn.h>

#include <cstddef>
#include <cstdint>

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

[[gnu::no_sanitize("address", "undefined")]] inline bool isNote(const Global& global) {
    constexpr char begin[] = "*.Lu";  // *.Lubsan_data12, beside texts, which are *.LC12
    const char* name = global.name;
    for (const char* c = begin; *c != 0; c++, name++) {
        if (*name != *c) return false;
    }
    return true;
}

}  // namespace

extern "C" {  // as the compiler knows them
void __asan_register_globals(void* globals, ptrdiff_t count);
void __asan_unregister_globals(void* globals, ptrdiff_t count);
}

// Each file's constructor calls it with those of the file. The notes stand together.
[[gnu::no_sanitize("address", "undefined")]] void __asan_register_globals(void* globals,
                                                                          ptrdiff_t count) {
    static void (*guard)(void*, ptrdiff_t);
    if (guard == nullptr) {
        guard = reinterpret_cast<decltype(guard)>(dlsym(RTLD_NEXT, "__asan_register_globals"));
    }
    auto* const end = static_cast<Global*>(globals) + count;
    for (auto* global = static_cast<Global*>(globals); global < end;) {
        auto* const first = global;
        while (global < end && !isNote(*global)) global++;
        if (global > first) guard(first, global - first);
        while (global < end && isNote(*global)) global++;
    }
}

// They stay guarded to the end of the process.
void __asan_unregister_globals(void*, ptrdiff_t) {}
#endif
