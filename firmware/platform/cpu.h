// What the processor does for the radio beside running it: time, memory, frames, restart.
#pragma once
#include <cstddef>
#include <cstdint>

using RawTime = uint64_t;  // counts of the 1.024 MHz clock since power-on, 10,240 a kernel tick

RawTime cpu_RawNow();
void cpu_WaitUntil(RawTime time);       // busy: nothing but interrupts runs meanwhile
void cpu_StartTimer2(uint32_t counts);  // one shot, vector 9
void cpu_StopTimer2();
bool cpu_InterruptPending();  // one that the present interrupt level holds back

// Restarts at the given entry address: the boot loader's or the radio's own reset entry.
constexpr uint32_t CPU_ENTRY_BOOT_LOADER = 0x11100;
constexpr uint32_t CPU_ENTRY_RESET = 0x40400000;
[[noreturn]] void cpu_Jump(uint32_t entry);
[[noreturn]] void cpu_Halt();  // until somebody takes the supply away

bool cpu_IsRam(const void* address, size_t size = 1);  // data, pool and all stacks
bool cpu_IsCode(uintptr_t address);

// What the processor's registers hold at the call, as far as calls keep them.
struct TrapRegisters;
void cpu_ReadRegisters(TrapRegisters* registers);

// Return addresses from a frame outwards; stops where the chain leaves the thread's stack.
size_t cpu_WalkFrames(uintptr_t frame, uint32_t* out, size_t most);

// The RAM that keeps its content over a warm restart: 4 MiB from 0x40000000. Null when the range
// doesn't lie in it.
constexpr uint32_t CPU_KEPT_RAM = 0x40000000;
constexpr uint32_t CPU_KEPT_RAM_SIZE = 0x400000;
void* cpu_KeptRam(uint32_t address, size_t size);

// The memory below the heap. Null: no room.
void* cpu_PoolTake(size_t size);
void cpu_PoolGive(void* block);
bool cpu_PoolHolds(const void* address);
// Bytes that nobody may touch until they are shown again. Nothing on the target.
void cpu_Hide(const void* address, size_t size);
void cpu_Show(const void* address, size_t size);
