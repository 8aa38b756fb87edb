// The calls of the real-time kernel that the radio stands on. Objects are plain records that the
// caller keeps. Times are ticks of 10 ms, deadlines and triggers are absolute.
#pragma once
#include <cstddef>
#include <cstdint>

using KernelTick = uint64_t;

struct KernelThread;

struct KernelWaiters {  // threads that wait for one object, the most urgent first
    KernelThread* first;
};

enum KernelThreadState : uint8_t {
    KERNEL_THREAD_READY,
    KERNEL_THREAD_WAITING,
    KERNEL_THREAD_EXITED,
};

struct KernelAlarm {
    void (*handler)(KernelAlarm* alarm, uintptr_t argument);
    uintptr_t argument;
    KernelTick trigger;
    KernelTick interval;  // 0: once
    bool enabled;
    KernelAlarm* next;
};

struct KernelThread {
    uintptr_t argument;
    const char* name;
    uintptr_t stackBase;
    uint32_t stackSize;
    uint16_t id;  // counts up from 1
    uint8_t priority;
    uint8_t ownPriority;  // without what a mutex lends
    KernelThreadState state;
    bool exited;
    bool timedOut;
    uint32_t suspendCount;
    uint32_t lockDepth;       // of the scheduler lock, while another thread runs
    uint32_t interruptDepth;  // of cyg_interrupt_disable, likewise
    KernelAlarm timeout;
    KernelWaiters* waitsFor;
    KernelThread* nextWaiter;
    KernelThread* nextReady;
    KernelThread* previousReady;
    KernelThread* next;  // of all threads
    struct KernelMutex* holds;
    struct KernelMutex* wants;
    uint32_t flagPattern;
    uint8_t flagMode;
    void (*body)(uintptr_t argument);
    void* context;  // what the kernel keeps of a thread that doesn't run
    int errorNumber;
};

struct KernelSemaphore {
    uint32_t count;
    KernelWaiters waiters;
};
struct KernelMutex {
    KernelThread* owner;
    KernelWaiters waiters;
    KernelMutex* nextHeld;
};
struct KernelCondition {
    KernelMutex* mutex;
    KernelWaiters waiters;
};
struct KernelFlags {
    uint32_t bits;
    KernelWaiters waiters;
};
struct KernelInterrupt {
    uint32_t (*isr)(uint32_t vector, uintptr_t data);
    void (*dsr)(uint32_t vector, uint32_t count, uintptr_t data);
    uintptr_t data;
    uint32_t vector;
    uint32_t dsrCount;
    KernelInterrupt* nextDsr;
};

// What an interrupt's first handler answers; the second handler (DSR) runs at the outermost unlock.
enum : uint32_t { CYG_ISR_HANDLED = 1, CYG_ISR_CALL_DSR = 2 };
enum : uint32_t {
    VECTOR_TICK = 8,
    VECTOR_TIMER2 = 9,
    VECTOR_SERIAL = 12,
    VECTOR_DSP = 13,
    VECTOR_BASEBAND = 14
};

// Threads start suspended. Priority 0 to 31, 0 is the most urgent; equal ones take turns only by
// cyg_thread_yield. The kernel of the host gives each thread a stack of its own choice.
void cyg_thread_create(uint8_t priority, void (*body)(uintptr_t), uintptr_t argument,
                       const char* name, void* stack, uint32_t stackSize, KernelThread* thread);
void cyg_thread_resume(KernelThread* thread);
void cyg_thread_suspend(KernelThread* thread);
void cyg_thread_delay(KernelTick ticks);
void cyg_thread_yield();
[[noreturn]] void cyg_thread_exit();
void cyg_thread_kill(KernelThread* thread);    // releases no mutex
bool cyg_thread_delete(KernelThread* thread);  // kills first; false for the running thread
KernelThread* cyg_thread_self();
KernelThread* cyg_thread_next(KernelThread* previous);  // of all threads; null starts and ends

// Nests. Alarm and interrupt handlers wait for the outermost unlock. A thread that waits gives
// its depth up and has it back afterwards.
void cyg_scheduler_lock();
void cyg_scheduler_unlock();
uint32_t cyg_scheduler_read_lock();

void cyg_semaphore_init(KernelSemaphore* semaphore, uint32_t count);
void cyg_semaphore_destroy(KernelSemaphore* semaphore);
void cyg_semaphore_wait(KernelSemaphore* semaphore);
[[nodiscard]] bool cyg_semaphore_timed_wait(KernelSemaphore* semaphore, KernelTick deadline);
void cyg_semaphore_post(KernelSemaphore* semaphore);
uint32_t cyg_semaphore_peek(const KernelSemaphore* semaphore);

void cyg_mutex_init(KernelMutex* mutex);
void cyg_mutex_destroy(KernelMutex* mutex);
void cyg_mutex_lock(KernelMutex* mutex);  // lends its waiters' priority; a second lock stops
[[nodiscard]] bool cyg_mutex_trylock(KernelMutex* mutex);
void cyg_mutex_unlock(KernelMutex* mutex);

void cyg_cond_init(KernelCondition* condition, KernelMutex* mutex);
void cyg_cond_destroy(KernelCondition* condition);
void cyg_cond_wait(KernelCondition* condition);  // releases the mutex and takes it again
[[nodiscard]] bool cyg_cond_timed_wait(KernelCondition* condition, KernelTick deadline);
void cyg_cond_signal(KernelCondition* condition);
void cyg_cond_broadcast(KernelCondition* condition);

enum KernelFlagMode : uint8_t {
    CYG_FLAG_WAITMODE_AND = 0,
    CYG_FLAG_WAITMODE_OR = 2,
    CYG_FLAG_WAITMODE_CLR = 1,  // added to one of the two: clears all flags when satisfied
};
void cyg_flag_init(KernelFlags* flags);
void cyg_flag_destroy(KernelFlags* flags);
void cyg_flag_setbits(KernelFlags* flags, uint32_t bits);
void cyg_flag_maskbits(KernelFlags* flags, uint32_t keep);
uint32_t cyg_flag_wait(KernelFlags* flags, uint32_t pattern, uint8_t mode);
uint32_t cyg_flag_timed_wait(KernelFlags* flags, uint32_t pattern, uint8_t mode,
                             KernelTick deadline);  // 0: time is up
uint32_t cyg_flag_poll(KernelFlags* flags, uint32_t pattern, uint8_t mode);
uint32_t cyg_flag_peek(const KernelFlags* flags);

KernelTick cyg_current_time();
void cyg_alarm_create(void (*handler)(KernelAlarm*, uintptr_t), uintptr_t argument,
                      KernelAlarm* alarm);
void cyg_alarm_initialize(KernelAlarm* alarm, KernelTick trigger, KernelTick interval);
void cyg_alarm_enable(KernelAlarm* alarm);
void cyg_alarm_disable(KernelAlarm* alarm);
void cyg_alarm_delete(KernelAlarm* alarm);

void cyg_interrupt_create(uint32_t vector, uintptr_t data, uint32_t (*isr)(uint32_t, uintptr_t),
                          void (*dsr)(uint32_t, uint32_t, uintptr_t), KernelInterrupt* interrupt);
void cyg_interrupt_attach(KernelInterrupt* interrupt);
void cyg_interrupt_detach(KernelInterrupt* interrupt);
void cyg_interrupt_mask(uint32_t vector);
void cyg_interrupt_unmask(uint32_t vector);
void cyg_interrupt_acknowledge(uint32_t vector);
void cyg_interrupt_post_dsr(KernelInterrupt* interrupt);  // from a first handler, for another one
void cyg_interrupt_disable();                             // nests, belongs to the thread
void cyg_interrupt_enable();

// Processor traps, vectors 16 to 26. The handler never returns.
struct TrapRegisters {
    uint32_t pc;
    uint32_t status;
    uint32_t general[8];  // l, i, g and o of the crash record
    uint32_t in[8];
    uint32_t global[8];
    uint32_t out[8];
    uintptr_t frame;
};
void cyg_exception_set_handler(uint32_t vector,
                               void (*handler)(uint32_t vector, const TrapRegisters& registers));

struct SchedulerLock {
    SchedulerLock() { cyg_scheduler_lock(); }
    ~SchedulerLock() { cyg_scheduler_unlock(); }
    SchedulerLock(const SchedulerLock&) = delete;
    SchedulerLock& operator=(const SchedulerLock&) = delete;
};
struct InterruptLock {  // for a few loads and stores that an interrupt must not see half done
    InterruptLock() { cyg_interrupt_disable(); }
    ~InterruptLock() { cyg_interrupt_enable(); }
    InterruptLock(const InterruptLock&) = delete;
    InterruptLock& operator=(const InterruptLock&) = delete;
};
