#include "platform/kernel.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/cpu.h"
#include "sim/cpu/interruptLines.h"
#include "sim/sim.h"

namespace {

std::string trace;

struct Player {
    KernelThread thread;
    void start(uint8_t priority, void (*body)(uintptr_t), char mark) {
        cyg_thread_create(priority, body, static_cast<uintptr_t>(mark), "player", nullptr, 0,
                          &thread);
        cyg_thread_resume(&thread);
    }
};

KernelMutex mutex;
KernelSemaphore semaphore;

void holdMutex(uintptr_t mark) {
    cyg_mutex_lock(&mutex);
    trace += static_cast<char>(mark);
    cyg_semaphore_wait(&semaphore);
    trace += static_cast<char>(mark);
    cyg_mutex_unlock(&mutex);
    trace += static_cast<char>(mark);
}

void wantMutex(uintptr_t mark) {
    cyg_mutex_lock(&mutex);
    trace += static_cast<char>(mark);
    cyg_mutex_unlock(&mutex);
}

void waitSemaphore(uintptr_t mark) {
    cyg_semaphore_wait(&semaphore);
    trace += static_cast<char>(mark);
}

}  // namespace

TEST(Kernel, MoreUrgentThreadsRunAtOnceButNotUnderTheLock) {
    Player low, high;
    low.start(20, waitSemaphore, 'l');
    high.start(10, waitSemaphore, 'h');
    cyg_scheduler_lock();
    cyg_semaphore_post(&semaphore);
    cyg_semaphore_post(&semaphore);
    trace += '-';
    cyg_scheduler_unlock();
    EXPECT_EQ(trace, "-hl");
    EXPECT_TRUE(cyg_thread_delete(&low.thread));
    EXPECT_TRUE(cyg_thread_delete(&high.thread));
}

TEST(Kernel, AMutexLendsThePriorityOfItsWaiter) {
    Player holder, middle, waiter;
    holder.start(25, holdMutex, 'a');
    waiter.start(5, wantMutex, 'c');
    EXPECT_EQ(holder.thread.priority, 5);
    cyg_scheduler_lock();
    middle.start(
        10, [](uintptr_t) { trace += 'b'; }, 0);
    cyg_semaphore_post(&semaphore);
    cyg_scheduler_unlock();
    EXPECT_EQ(trace, "aacba");  // the holder runs before the middle one until it unlocks
    EXPECT_EQ(holder.thread.priority, 25);
}

TEST(Kernel, AlarmsSeeTheirOwnTickAfterALongBusyWait) {
    static KernelTick seen[3];
    KernelAlarm alarms[3];
    const KernelTick start = cyg_current_time();
    for (int i = 0; i < 3; i++) {
        cyg_alarm_create([](KernelAlarm*, uintptr_t place) { seen[place] = cyg_current_time(); },
                         static_cast<uintptr_t>(i), &alarms[i]);
        cyg_alarm_initialize(&alarms[i], start + 3 - static_cast<KernelTick>(i), 0);
    }
    cyg_scheduler_lock();
    cpu_WaitUntil(cpu_RawNow() + 10 * 10'240);
    EXPECT_EQ(seen[0], 0u);
    cyg_scheduler_unlock();
    for (KernelTick i = 0; i < 3; i++) EXPECT_EQ(seen[i], start + 3 - i);
}

TEST(Kernel, AnAlarmMayDeleteTheThreadThatItInterrupts) {
    static Player victim;
    KernelAlarm alarm;
    cyg_alarm_create([](KernelAlarm*, uintptr_t) { cyg_thread_delete(&victim.thread); }, 0, &alarm);
    cyg_alarm_initialize(&alarm, cyg_current_time() + 2, 0);
    victim.start(
        8,
        [](uintptr_t) {
            for (;;) cpu_WaitUntil(cpu_RawNow() + 100);
        },
        0);
    EXPECT_TRUE(victim.thread.exited);
}

TEST(Kernel, AWaitUnderTheLockGivesItUpAndHasItsDepthBack) {
    cyg_scheduler_lock();
    cyg_scheduler_lock();
    const KernelTick start = cyg_current_time();
    EXPECT_FALSE(cyg_semaphore_timed_wait(&semaphore, start + 5));
    EXPECT_EQ(cyg_current_time(), start + 5);
    EXPECT_EQ(cyg_scheduler_read_lock(), 2u);
    cyg_scheduler_unlock();
    cyg_scheduler_unlock();
}

TEST(Kernel, InterruptsWaitForTheThreadThatDisablesThem) {
    KernelInterrupt interrupt;
    cyg_interrupt_create(
        VECTOR_DSP, 0,
        [](uint32_t, uintptr_t) {
            trace += 'i';
            return uint32_t{CYG_ISR_HANDLED | CYG_ISR_CALL_DSR};
        },
        [](uint32_t, uint32_t count, uintptr_t) { trace += static_cast<char>('0' + count); },
        &interrupt);
    cyg_interrupt_attach(&interrupt);
    cyg_interrupt_unmask(VECTOR_DSP);
    cyg_scheduler_lock();
    cyg_interrupt_disable();
    simInterrupt_Raise(VECTOR_DSP);
    trace += '-';
    cyg_interrupt_enable();
    simInterrupt_Raise(VECTOR_DSP);
    trace += '-';
    cyg_scheduler_unlock();
    EXPECT_EQ(trace, "-ii-2");
}
