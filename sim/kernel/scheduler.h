// The inside of the kernel: what its waiting objects, alarms and interrupts ask of the scheduler.
#pragma once
#include "platform/kernel.h"

// With the scheduler locked. The running thread waits until it is woken (true) or the deadline has
// come (false); deadline 0: none.
bool scheduler_Wait(KernelWaiters* waiters, KernelTick deadline);
KernelThread* scheduler_WakeFirst(KernelWaiters* waiters);  // null: nobody waits
void scheduler_Wake(KernelThread* thread, bool timedOut = false);
void scheduler_SetPriority(KernelThread* thread, uint8_t priority);

void scheduler_CallHandlers();  // an alarm or a second interrupt handler is due
bool scheduler_HandlersDue();
void scheduler_PollPoint();            // whoever is due may run now
uint32_t scheduler_Passes();           // goes up as long as anything calls the kernel
void scheduler_HoldInterrupts();       // until a thread runs that lets them in
uint32_t* scheduler_InterruptDepth();  // of the running thread

// Leaves the start-up code for the threads.
[[noreturn]] void scheduler_Start();
// Stops the radio: the kernel was used in a way that would hang or corrupt it.
[[noreturn]] void scheduler_Misuse(const char* reason);

void interrupts_Deliver();      // those that the running thread lets in
void interrupts_RunHandlers();  // alarms and second handlers, until none is due
