#include "sim/kernel/scheduler.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "platform/sysErr.h"
#include "sim/cpu/clock.h"
#include "sim/kernel/fiber.h"

namespace {

constexpr uint8_t PRIORITIES = 32;
constexpr uint32_t KNOWN_STACK_SIZE = 40 * 1024;  // tasks use half of it, also when checked

void idle(uintptr_t);

constinit KernelThread startUp{.name = "start-up"};  // until the threads run

constinit struct {
    KernelThread idle;
    KernelThread* running = &startUp;
    uint32_t lockDepth = 1;
    uint32_t passes;
    uint32_t interruptDepth;
    uint32_t readyMask;
    KernelThread* ready[PRIORITIES];  // rings, the next to run first
    int* errorNumber;     // errno: one place, since one thread of the host runs them all
    bool interruptsWait;  // for a thread that lets them in
    bool handlersDue;
    bool inHandler;
    Fiber* handlers;
    KernelThread* all;
    uint16_t lastId;
} self{};

void makeReady(KernelThread* thread) {
    KernelThread*& first = self.ready[thread->priority];
    if (first == nullptr) {
        thread->nextReady = thread->previousReady = thread;
        first = thread;
        self.readyMask |= 1u << thread->priority;
    } else {
        thread->nextReady = first;
        thread->previousReady = first->previousReady;
        first->previousReady->nextReady = thread;
        first->previousReady = thread;
    }
}

void makeUnready(KernelThread* thread) {
    KernelThread*& first = self.ready[thread->priority];
    if (thread->nextReady == thread) {
        first = nullptr;
        self.readyMask &= ~(1u << thread->priority);
    } else {
        thread->nextReady->previousReady = thread->previousReady;
        thread->previousReady->nextReady = thread->nextReady;
        if (first == thread) first = thread->nextReady;
    }
    thread->nextReady = nullptr;
}

bool isReady(const KernelThread* thread) { return thread->nextReady != nullptr; }

KernelThread* mostUrgent() { return self.ready[__builtin_ctz(self.readyMask)]; }

// Gives the processor to whoever is due; comes back when the calling thread is chosen again.
void leave() {
    KernelThread* me = self.running;
    Fiber* to = self.handlers;
    if (!self.handlersDue) {
        KernelThread* next = mostUrgent();
        if (next == me) return;
        self.running = next;
        to = static_cast<Fiber*>(next->context);
    }
    me->lockDepth = self.lockDepth;
    me->interruptDepth = self.interruptDepth;
    int* const error = self.errorNumber;
    me->errorNumber = *error;
    fiber_Switch(to);
    self.lockDepth = me->lockDepth;
    self.interruptDepth = me->interruptDepth;
    *error = me->errorNumber;
    if (self.interruptsWait) {
        self.interruptsWait = false;
        interrupts_Deliver();
    }
}

// Alarms and second interrupt handlers have a stack of their own: one of them may end the very
// thread that it interrupted.
void runHandlers() {
    for (;;) {
        self.lockDepth = 1;
        self.interruptDepth = 0;
        self.inHandler = true;
        while (self.handlersDue) {
            self.handlersDue = false;
            interrupts_RunHandlers();
        }
        self.inHandler = false;
        self.running = mostUrgent();
        fiber_Switch(static_cast<Fiber*>(self.running->context));
    }
}

void beginThread() {
    KernelThread* me = self.running;
    self.interruptDepth = 0;
    self.lockDepth = 1;
    cyg_scheduler_unlock();
    me->body(me->argument);
    cyg_thread_exit();
}

void idle(uintptr_t) {
    for (;;) {
        simClock_Idle();
        scheduler_PollPoint();
    }
}

void insertWaiter(KernelWaiters* waiters, KernelThread* thread) {
    KernelThread** place = &waiters->first;
    while (*place != nullptr && (*place)->priority <= thread->priority) {
        place = &(*place)->nextWaiter;
    }
    thread->nextWaiter = *place;
    *place = thread;
    thread->waitsFor = waiters;
}

void removeWaiter(KernelThread* thread) {
    if (thread->waitsFor == nullptr) return;
    KernelThread** place = &thread->waitsFor->first;
    while (*place != thread) place = &(*place)->nextWaiter;
    *place = thread->nextWaiter;
    thread->waitsFor = nullptr;
}

void onTimeout(KernelAlarm*, uintptr_t thread) {
    scheduler_Wake(reinterpret_cast<KernelThread*>(thread), true);
}

void createIdle() {
    if (self.idle.context != nullptr) return;
    self.errorNumber = &errno;
    self.handlers = fiber_Create(runHandlers, true);
    cyg_thread_create(PRIORITIES - 1, idle, 0, "idle", nullptr, 0, &self.idle);
    cyg_thread_resume(&self.idle);
}

}  // namespace

void cyg_thread_create(uint8_t priority, void (*body)(uintptr_t), uintptr_t argument,
                       const char* name, void*, uint32_t stackSize, KernelThread* thread) {
    if (thread != &self.idle) createIdle();
    const SchedulerLock lock;
    if (priority >= PRIORITIES) scheduler_Misuse("a thread's priority is above 31");
    *thread = {.argument = argument,
               .name = name,
               .id = ++self.lastId,
               .priority = priority,
               .ownPriority = priority,
               .suspendCount = 1,
               .body = body};
    Fiber* fiber = fiber_Create(beginThread, stackSize == 0);
    thread->context = fiber;
    // The radio looks through it for what was never used, and each page costs the host time.
    const StackRange stack = fiber_Stack(fiber);
    thread->stackSize = std::min(stack.size, KNOWN_STACK_SIZE);
    thread->stackBase = stack.base + stack.size - thread->stackSize;
    cyg_alarm_create(onTimeout, reinterpret_cast<uintptr_t>(thread), &thread->timeout);
    KernelThread** last = &self.all;
    while (*last != nullptr) last = &(*last)->next;
    *last = thread;
}

void cyg_thread_resume(KernelThread* thread) {
    const SchedulerLock lock;
    if (thread->exited || thread->suspendCount == 0) return;
    if (--thread->suspendCount == 0 && thread->state == KERNEL_THREAD_READY) makeReady(thread);
}

void cyg_thread_suspend(KernelThread* thread) {
    const SchedulerLock lock;
    if (thread->exited) return;
    if (thread->suspendCount++ == 0 && isReady(thread)) makeUnready(thread);
}

void cyg_thread_delay(KernelTick ticks) {
    const SchedulerLock lock;
    if (ticks == 0) return;
    scheduler_Wait(nullptr, cyg_current_time() + ticks);
}

void cyg_thread_yield() {
    const SchedulerLock lock;
    KernelThread*& first = self.ready[self.running->priority];
    if (first == self.running) first = first->nextReady;
}

void cyg_thread_exit() {
    cyg_scheduler_lock();
    if (self.inHandler) scheduler_Misuse("a handler ends a thread as if it were its own");
    KernelThread* me = self.running;
    if (isReady(me)) makeUnready(me);
    me->state = KERNEL_THREAD_EXITED;
    me->exited = true;
    leave();
    __builtin_unreachable();
}

void cyg_thread_kill(KernelThread* thread) {
    if (thread == self.running && !self.inHandler) cyg_thread_exit();
    const SchedulerLock lock;
    if (thread->exited) return;
    if (isReady(thread)) makeUnready(thread);
    removeWaiter(thread);
    cyg_alarm_disable(&thread->timeout);
    thread->state = KERNEL_THREAD_EXITED;
    thread->exited = true;
    if (thread == self.running) self.running = &self.idle;
}

bool cyg_thread_delete(KernelThread* thread) {
    const SchedulerLock lock;
    if (thread == self.running && !self.inHandler) return false;
    cyg_thread_kill(thread);
    KernelThread** place = &self.all;
    while (*place != nullptr && *place != thread) place = &(*place)->next;
    if (*place == nullptr) return true;  // deleted before
    *place = thread->next;
    fiber_Free(static_cast<Fiber*>(thread->context));
    thread->context = nullptr;
    return true;
}

KernelThread* cyg_thread_self() { return self.running; }

KernelThread* cyg_thread_next(KernelThread* previous) {
    return previous == nullptr ? self.all : previous->next;
}

void cyg_scheduler_lock() { self.lockDepth++; }

void cyg_scheduler_unlock() {
    if (self.lockDepth == 0) scheduler_Misuse("the scheduler is unlocked once too often");
    if (self.lockDepth > 1 || self.inHandler) {
        self.lockDepth--;
        return;
    }
    self.passes++;
    simClock_AtUnlock();
    while (self.handlersDue || mostUrgent() != self.running) leave();
    self.lockDepth = 0;
}

uint32_t cyg_scheduler_read_lock() { return self.lockDepth; }

bool scheduler_Wait(KernelWaiters* waiters, KernelTick deadline) {
    if (self.inHandler) scheduler_Misuse("the handler of an alarm or interrupt waits");
    KernelThread* me = self.running;
    if (me == &startUp) scheduler_Misuse("the start-up code waits");
    if (isReady(me)) makeUnready(me);
    me->state = KERNEL_THREAD_WAITING;
    me->timedOut = false;
    if (waiters != nullptr) insertWaiter(waiters, me);
    if (deadline != 0) cyg_alarm_initialize(&me->timeout, deadline, 0);
    leave();
    return !me->timedOut;
}

KernelThread* scheduler_WakeFirst(KernelWaiters* waiters) {
    KernelThread* thread = waiters->first;
    if (thread != nullptr) scheduler_Wake(thread);
    return thread;
}

void scheduler_Wake(KernelThread* thread, bool timedOut) {
    if (thread->state != KERNEL_THREAD_WAITING) return;
    removeWaiter(thread);
    if (thread->timeout.enabled) cyg_alarm_disable(&thread->timeout);
    thread->timedOut = timedOut;
    thread->state = KERNEL_THREAD_READY;
    if (thread->suspendCount == 0) makeReady(thread);
}

void scheduler_SetPriority(KernelThread* thread, uint8_t priority) {
    if (thread->priority == priority) return;
    const bool ready = isReady(thread);
    if (ready) makeUnready(thread);
    thread->priority = priority;
    if (ready) makeReady(thread);
    if (KernelWaiters* waiters = thread->waitsFor; waiters != nullptr) {
        removeWaiter(thread);
        insertWaiter(waiters, thread);
    }
}

void scheduler_CallHandlers() { self.handlersDue = true; }
bool scheduler_HandlersDue() { return self.handlersDue; }

void scheduler_PollPoint() {
    self.passes++;
    interrupts_Deliver();
    if (self.lockDepth != 0 || self.interruptDepth != 0 || !self.handlersDue) return;
    cyg_scheduler_lock();
    cyg_scheduler_unlock();
}

uint32_t scheduler_Passes() { return self.passes; }
void scheduler_HoldInterrupts() { self.interruptsWait = true; }
uint32_t* scheduler_InterruptDepth() { return &self.interruptDepth; }

void scheduler_Start() {
    createIdle();
    leave();
    __builtin_unreachable();
}

void scheduler_Misuse(const char* reason) {
    fprintf(stderr, "kernel: %s (thread \"%s\")\n", reason, self.running->name);
    sysErr_FatalStopAt(__builtin_return_address(0), 0, 0);
}
