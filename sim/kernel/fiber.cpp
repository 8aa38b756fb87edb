#include "sim/kernel/fiber.h"

#include <sys/mman.h>

#include <cstdio>
#include <cstdlib>
#include <new>

#include "platform/cpu.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#include <sanitizer/common_interface_defs.h>
constexpr size_t STACK_SIZE = 1024 * 1024;  // checked code has larger frames
#else
constexpr size_t STACK_SIZE = 256 * 1024;
#endif
#if !defined(__x86_64__)
#include <ucontext.h>
#endif

constexpr size_t SMALL_STACK_SIZE = 128 * 1024;  // of which the radio's tasks use a tenth
constexpr size_t GUARD_SIZE = 16 * 1024;
constexpr size_t STACKS = 96;

struct Fiber {
    void* stackPointer;
    void (*entry)();
    uintptr_t stackBase;  // above the guard
    size_t stackSize;
    void* fakeStack;
#if !defined(__x86_64__)
    ucontext_t context;
#endif
};

namespace {

constinit struct {
    uint8_t* region;
    size_t guards[STACKS];  // how much of its place lies below a stack; 0: the place is free
    Fiber main;             // what the process began on
    Fiber* running;
} self{};

uint8_t* placeAt(size_t index) { return self.region + index * STACK_SIZE; }

size_t indexOf(uintptr_t address) {
    return (address - reinterpret_cast<uintptr_t>(self.region)) / STACK_SIZE;
}

// The index of its place.
size_t takeStack(size_t size) {
    if (self.region == nullptr) {
        void* region = mmap(nullptr, STACKS * STACK_SIZE, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (region == MAP_FAILED) abort();
        self.region = static_cast<uint8_t*>(region);
    }
    for (size_t i = 0; i < STACKS; i++) {
        if (self.guards[i] != 0) continue;
        self.guards[i] = STACK_SIZE - size + GUARD_SIZE;
        if (mprotect(placeAt(i), self.guards[i], PROT_NONE) != 0) abort();
        return i;
    }
    fprintf(stderr, "more than %zu threads\n", STACKS);
    abort();
}

void begin() {
#if defined(__SANITIZE_ADDRESS__)
    __sanitizer_finish_switch_fiber(nullptr, nullptr, nullptr);
#endif
    self.running->entry();
    abort();  // an entry never returns
}

}  // namespace

#if defined(__x86_64__)
extern "C" void fiber_SwitchStack(void** save, void* next);
asm(R"(
.text
.globl fiber_SwitchStack
.type fiber_SwitchStack, @function
fiber_SwitchStack:
    pushq %rbp
    pushq %rbx
    pushq %r12
    pushq %r13
    pushq %r14
    pushq %r15
    movq %rsp, (%rdi)
    movq %rsi, %rsp
    popq %r15
    popq %r14
    popq %r13
    popq %r12
    popq %rbx
    popq %rbp
    ret
.size fiber_SwitchStack, . - fiber_SwitchStack
)");
#endif

Fiber* fiber_Create(void (*entry)(), bool large) {
    const size_t index = takeStack(large ? STACK_SIZE : SMALL_STACK_SIZE);
    const uintptr_t top = reinterpret_cast<uintptr_t>(placeAt(index + 1)) - 64;
    auto* fiber = new (reinterpret_cast<void*>((top - sizeof(Fiber)) & ~uintptr_t{63})) Fiber{};
    fiber->entry = entry;
    fiber->stackBase = reinterpret_cast<uintptr_t>(placeAt(index)) + self.guards[index];
    fiber->stackSize = reinterpret_cast<uintptr_t>(fiber) - fiber->stackBase;
#if defined(__x86_64__)
    auto* frame = reinterpret_cast<uintptr_t*>(fiber);
    *--frame = 0;  // the return address of the first function
    *--frame = reinterpret_cast<uintptr_t>(begin);
    frame -= 6;  // registers, all 0: the chain of frames ends here
    fiber->stackPointer = frame;
#else
    getcontext(&fiber->context);
    fiber->context.uc_stack.ss_sp = reinterpret_cast<void*>(fiber->stackBase);
    fiber->context.uc_stack.ss_size = fiber->stackSize;
    fiber->context.uc_link = nullptr;
    makecontext(&fiber->context, begin, 0);
#endif
    return fiber;
}

void fiber_Free(Fiber* fiber) {
    const size_t index = indexOf(fiber->stackBase);
    uint8_t* const memory = placeAt(index);
#if defined(__SANITIZE_ADDRESS__)
    __asan_unpoison_memory_region(memory, STACK_SIZE);
#endif
    if (mprotect(memory, STACK_SIZE, PROT_READ | PROT_WRITE) != 0) abort();
    if (madvise(memory, STACK_SIZE, MADV_DONTNEED) != 0) abort();  // zero when next used
    self.guards[index] = 0;
}

void fiber_Switch(Fiber* to) {
    Fiber* from = fiber_Running();
    self.running = to;
#if defined(__SANITIZE_ADDRESS__)
    __sanitizer_start_switch_fiber(&from->fakeStack, reinterpret_cast<void*>(to->stackBase),
                                   to->stackSize);
#endif
#if defined(__x86_64__)
    fiber_SwitchStack(&from->stackPointer, to->stackPointer);
#else
    swapcontext(&from->context, &to->context);
#endif
#if defined(__SANITIZE_ADDRESS__)
    __sanitizer_finish_switch_fiber(from->fakeStack, nullptr, nullptr);
#endif
}

Fiber* fiber_Running() { return self.running != nullptr ? self.running : &self.main; }

StackRange fiber_Stack(const Fiber* fiber) {
    return {fiber->stackBase, static_cast<uint32_t>(fiber->stackSize)};
}

bool fiber_IsStack(uintptr_t address) {
    return address - reinterpret_cast<uintptr_t>(self.region) < STACKS * STACK_SIZE;
}

bool fiber_IsGuard(uintptr_t address) {
    if (!fiber_IsStack(address)) return false;
    const size_t index = indexOf(address);
    return address - reinterpret_cast<uintptr_t>(placeAt(index)) < self.guards[index];
}

size_t fiber_WalkFrames(const Fiber* fiber, uintptr_t frame, uint32_t* out, size_t most) {
    const StackRange stack = fiber_Stack(fiber);
    uintptr_t last = 0;
    size_t count = 0;
    while (count < most && frame > last && frame - stack.base < stack.size - 2 * sizeof(frame)) {
        const auto* words = reinterpret_cast<const uintptr_t*>(frame);
#if defined(__powerpc__)
        if (words[0] - stack.base >= stack.size - 2 * sizeof(frame)) break;
        const uintptr_t caller = reinterpret_cast<const uintptr_t*>(words[0])[1];
#else
        const uintptr_t caller = words[1];
#endif
        if (!cpu_IsCode(caller)) break;
        out[count++] = static_cast<uint32_t>(caller);
        last = frame;
        frame = words[0];
    }
    return count;
}

uintptr_t fiber_SavedFrame([[maybe_unused]] const Fiber* fiber) {
#if defined(__x86_64__)
    return static_cast<const uintptr_t*>(fiber->stackPointer)[5];
#else
    return 0;
#endif
}
