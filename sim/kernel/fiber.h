// Stacks that one thread of the operating system switches between.
#pragma once
#include <cstddef>
#include <cstdint>

struct Fiber;

// The stack is zero-filled and has a guard page below it.
Fiber* fiber_Create(void (*entry)());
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
