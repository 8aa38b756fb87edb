// Semaphores, mutexes, condition variables and event flags.
#include "sim/kernel/scheduler.h"

void cyg_semaphore_init(KernelSemaphore* semaphore, uint32_t count) { *semaphore = {count, {}}; }
void cyg_semaphore_destroy(KernelSemaphore*) {}

void cyg_semaphore_wait(KernelSemaphore* semaphore) {
    const SchedulerLock lock;
    if (semaphore->count > 0) {
        semaphore->count--;
    } else {
        scheduler_Wait(&semaphore->waiters, 0);  // the one who posts hands the count over
    }
}

bool cyg_semaphore_timed_wait(KernelSemaphore* semaphore, KernelTick deadline) {
    const SchedulerLock lock;
    if (semaphore->count > 0) {
        semaphore->count--;
        return true;
    }
    if (deadline <= cyg_current_time()) return false;
    return scheduler_Wait(&semaphore->waiters, deadline);
}

void cyg_semaphore_post(KernelSemaphore* semaphore) {
    const SchedulerLock lock;
    if (scheduler_WakeFirst(&semaphore->waiters) == nullptr) semaphore->count++;
}

uint32_t cyg_semaphore_peek(const KernelSemaphore* semaphore) { return semaphore->count; }

namespace {

// A thread is as urgent as the most urgent one that waits for a mutex of its own.
void lendPriority(KernelThread* owner) {
    while (owner != nullptr) {
        uint8_t priority = owner->ownPriority;
        for (const KernelMutex* mutex = owner->holds; mutex != nullptr; mutex = mutex->nextHeld) {
            const KernelThread* waiter = mutex->waiters.first;
            if (waiter != nullptr && waiter->priority < priority) priority = waiter->priority;
        }
        if (priority == owner->priority) return;
        scheduler_SetPriority(owner, priority);
        owner = owner->wants != nullptr ? owner->wants->owner : nullptr;
    }
}

void own(KernelMutex* mutex, KernelThread* thread) {
    mutex->owner = thread;
    mutex->nextHeld = thread->holds;
    thread->holds = mutex;
}

}  // namespace

void cyg_mutex_init(KernelMutex* mutex) { *mutex = {}; }
void cyg_mutex_destroy(KernelMutex*) {}

void cyg_mutex_lock(KernelMutex* mutex) {
    const SchedulerLock lock;
    KernelThread* me = cyg_thread_self();
    if (mutex->owner == me) scheduler_Misuse("a thread locks a mutex that it holds");
    if (mutex->owner == nullptr) {
        own(mutex, me);
        return;
    }
    // The priority is lent before the wait, as if this thread stood in the row already.
    me->wants = mutex;
    for (KernelThread* owner = mutex->owner; owner != nullptr && owner->priority > me->priority;
         owner = owner->wants != nullptr ? owner->wants->owner : nullptr) {
        scheduler_SetPriority(owner, me->priority);
    }
    scheduler_Wait(&mutex->waiters, 0);  // the one who unlocks hands the mutex over
    me->wants = nullptr;
}

bool cyg_mutex_trylock(KernelMutex* mutex) {
    const SchedulerLock lock;
    if (mutex->owner != nullptr) return false;
    own(mutex, cyg_thread_self());
    return true;
}

void cyg_mutex_unlock(KernelMutex* mutex) {
    const SchedulerLock lock;
    KernelThread* me = mutex->owner;
    if (me != cyg_thread_self()) scheduler_Misuse("a thread unlocks a mutex that it doesn't hold");
    KernelMutex** place = &me->holds;
    while (*place != mutex) place = &(*place)->nextHeld;
    *place = mutex->nextHeld;
    mutex->owner = nullptr;
    if (KernelThread* next = scheduler_WakeFirst(&mutex->waiters); next != nullptr) {
        own(mutex, next);
        lendPriority(next);
    }
    lendPriority(me);
}

void cyg_cond_init(KernelCondition* condition, KernelMutex* mutex) { *condition = {mutex, {}}; }
void cyg_cond_destroy(KernelCondition*) {}

void cyg_cond_wait(KernelCondition* condition) {
    const SchedulerLock lock;
    cyg_mutex_unlock(condition->mutex);
    scheduler_Wait(&condition->waiters, 0);
    cyg_mutex_lock(condition->mutex);
}

bool cyg_cond_timed_wait(KernelCondition* condition, KernelTick deadline) {
    const SchedulerLock lock;
    if (deadline <= cyg_current_time()) return false;
    cyg_mutex_unlock(condition->mutex);
    const bool woken = scheduler_Wait(&condition->waiters, deadline);
    cyg_mutex_lock(condition->mutex);
    return woken;
}

void cyg_cond_signal(KernelCondition* condition) {
    const SchedulerLock lock;
    scheduler_WakeFirst(&condition->waiters);
}

void cyg_cond_broadcast(KernelCondition* condition) {
    const SchedulerLock lock;
    while (scheduler_WakeFirst(&condition->waiters) != nullptr) {
    }
}

void cyg_flag_init(KernelFlags* flags) { *flags = {}; }
void cyg_flag_destroy(KernelFlags*) {}

uint32_t cyg_flag_poll(KernelFlags* flags, uint32_t pattern, uint8_t mode) {
    const SchedulerLock lock;
    const uint32_t found = flags->bits & pattern;
    const bool satisfied = (mode & CYG_FLAG_WAITMODE_OR) != 0 ? found != 0 : found == pattern;
    if (!satisfied) return 0;
    const uint32_t bits = flags->bits;
    if (mode & CYG_FLAG_WAITMODE_CLR) flags->bits = 0;
    return bits;
}

void cyg_flag_setbits(KernelFlags* flags, uint32_t bits) {
    const SchedulerLock lock;
    flags->bits |= bits;
    for (KernelThread* thread = flags->waiters.first; thread != nullptr;) {
        KernelThread* next = thread->nextWaiter;
        const uint32_t result = cyg_flag_poll(flags, thread->flagPattern, thread->flagMode);
        if (result != 0) {
            thread->flagPattern = result;  // the waiter's answer
            scheduler_Wake(thread);
        }
        thread = next;
    }
}

void cyg_flag_maskbits(KernelFlags* flags, uint32_t keep) {
    const SchedulerLock lock;
    flags->bits &= keep;
}

uint32_t cyg_flag_timed_wait(KernelFlags* flags, uint32_t pattern, uint8_t mode,
                             KernelTick deadline) {
    const SchedulerLock lock;
    if (const uint32_t bits = cyg_flag_poll(flags, pattern, mode); bits != 0) return bits;
    if (deadline != 0 && deadline <= cyg_current_time()) return 0;
    KernelThread* me = cyg_thread_self();
    me->flagPattern = pattern;
    me->flagMode = mode;
    return scheduler_Wait(&flags->waiters, deadline) ? me->flagPattern : 0;
}

uint32_t cyg_flag_wait(KernelFlags* flags, uint32_t pattern, uint8_t mode) {
    return cyg_flag_timed_wait(flags, pattern, mode, 0);
}

uint32_t cyg_flag_peek(const KernelFlags* flags) { return flags->bits; }
