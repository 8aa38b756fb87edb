// Stacks that one thread of the operating system switches between.
#pragma once
#include <cstddef>
#include <cstdint>

struct Fiber;

// The stack is zero-filled and has a guard page below it. Only a large one holds all that the
// host's libraries may need.
Fiber* fiber_Create(void (*entry)(), bool large);
void fiber_Free(Fiber* fiber);  // not the running one
void fiber_Switch(Fiber* to);
Fiber* fiber_Running();

struct StackRange {
    uintptr_t base;
    uint32_t size;
};
StackRange fiber_Stack(const Fiber* fiber);
bool fiber_IsStack(uintptr_t address);  // of any fiber
bool fiber_IsGuard(uintptr_t address);  // a thread ran over the end of its stack

// Return addresses from a frame outwards, as long as the chain stays on the fiber's stack.
size_t fiber_WalkFrames(const Fiber* fiber, uintptr_t frame, uint32_t* out, size_t most);
uintptr_t fiber_SavedFrame(const Fiber* fiber);  // of one that doesn't run; 0: not known
