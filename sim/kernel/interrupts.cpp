// Interrupts with their two handlers, and alarms on the kernel tick.
#include "sim/cpu/clock.h"
#include "sim/cpu/interruptLines.h"
#include "sim/kernel/scheduler.h"

namespace {

constexpr uint32_t VECTORS = 32;

void onTickDue(SimEvent*) { scheduler_CallHandlers(); }

constinit struct {
    KernelInterrupt* attached[VECTORS];
    uint32_t pending;
    uint32_t unmasked;
    KernelInterrupt* dsrs;
    KernelAlarm* alarms;   // the next one first
    KernelTick alarmTick;  // whose alarms run now; 0: none
    SimEvent tickDue = {.run = onTickDue};
} self{};

void scheduleTick() {
    if (self.alarms == nullptr) {
        simClock_Cancel(&self.tickDue);
    } else if (self.alarms->trigger <= simClock_Now() / SIM_TICK) {
        scheduler_CallHandlers();
    } else {
        simClock_At(&self.tickDue, self.alarms->trigger * SIM_TICK);
    }
}

void insertAlarm(KernelAlarm* alarm) {
    KernelAlarm** place = &self.alarms;
    while (*place != nullptr && (*place)->trigger <= alarm->trigger) place = &(*place)->next;
    alarm->next = *place;
    *place = alarm;
    alarm->enabled = true;
}

void removeAlarm(KernelAlarm* alarm) {
    KernelAlarm** place = &self.alarms;
    while (*place != alarm) place = &(*place)->next;
    *place = alarm->next;
    alarm->enabled = false;
}

}  // namespace

KernelTick cyg_current_time() {
    return self.alarmTick != 0 ? self.alarmTick : simClock_Now() / SIM_TICK;
}

void cyg_alarm_create(void (*handler)(KernelAlarm*, uintptr_t), uintptr_t argument,
                      KernelAlarm* alarm) {
    *alarm = {.handler = handler, .argument = argument};
}

void cyg_alarm_initialize(KernelAlarm* alarm, KernelTick trigger, KernelTick interval) {
    const SchedulerLock lock;
    if (alarm->enabled) removeAlarm(alarm);
    alarm->trigger = trigger;
    alarm->interval = interval;
    insertAlarm(alarm);
    if (self.alarms == alarm) scheduleTick();
}

void cyg_alarm_enable(KernelAlarm* alarm) {
    const SchedulerLock lock;
    if (alarm->enabled) return;
    insertAlarm(alarm);
    scheduleTick();
}

void cyg_alarm_disable(KernelAlarm* alarm) {
    const SchedulerLock lock;
    if (!alarm->enabled) return;
    const bool first = self.alarms == alarm;
    removeAlarm(alarm);
    if (first) scheduleTick();
}

void cyg_alarm_delete(KernelAlarm* alarm) { cyg_alarm_disable(alarm); }

void interrupts_RunHandlers() {
    while (self.dsrs != nullptr) {
        KernelInterrupt* interrupt = self.dsrs;
        self.dsrs = interrupt->nextDsr;
        const uint32_t count = interrupt->dsrCount;
        interrupt->dsrCount = 0;
        interrupt->dsr(interrupt->vector, count, interrupt->data);
    }
    // After a jump of the clock each alarm sees its own tick as the present one.
    while (self.alarms != nullptr && self.alarms->trigger <= simClock_Now() / SIM_TICK) {
        KernelAlarm* alarm = self.alarms;
        self.alarmTick = alarm->trigger;
        removeAlarm(alarm);
        if (alarm->interval != 0) {
            alarm->trigger += alarm->interval;
            insertAlarm(alarm);
        }
        alarm->handler(alarm, alarm->argument);
    }
    self.alarmTick = 0;
    scheduleTick();
}

void interrupts_Deliver() {
    uint32_t* depth = scheduler_InterruptDepth();
    if ((self.pending & self.unmasked) == 0) return;
    if (*depth != 0) return scheduler_HoldInterrupts();
    ++*depth;  // a first handler runs to its end before anything else does
    while (const uint32_t ready = self.pending & self.unmasked) {
        const uint32_t vector = static_cast<uint32_t>(__builtin_ctz(ready));
        self.pending &= ~(1u << vector);
        KernelInterrupt* interrupt = self.attached[vector];
        if (interrupt == nullptr) continue;
        if (interrupt->isr(vector, interrupt->data) & CYG_ISR_CALL_DSR) {
            cyg_interrupt_post_dsr(interrupt);
        }
    }
    --*depth;
}

void simInterrupt_Raise(uint32_t vector) {
    self.pending |= 1u << vector;
    interrupts_Deliver();
}

// The tick, too, waits for the processor to let interrupts in.
bool simInterrupt_Pending() {
    return (self.pending & self.unmasked) != 0 || scheduler_HandlersDue();
}

void cyg_interrupt_create(uint32_t vector, uintptr_t data, uint32_t (*isr)(uint32_t, uintptr_t),
                          void (*dsr)(uint32_t, uint32_t, uintptr_t), KernelInterrupt* interrupt) {
    *interrupt = {.isr = isr, .dsr = dsr, .data = data, .vector = vector};
}

void cyg_interrupt_attach(KernelInterrupt* interrupt) {
    self.attached[interrupt->vector] = interrupt;
}

void cyg_interrupt_detach(KernelInterrupt* interrupt) {
    if (self.attached[interrupt->vector] == interrupt) self.attached[interrupt->vector] = nullptr;
}

void cyg_interrupt_mask(uint32_t vector) { self.unmasked &= ~(1u << vector); }

void cyg_interrupt_unmask(uint32_t vector) {
    self.unmasked |= 1u << vector;
    interrupts_Deliver();
}

void cyg_interrupt_acknowledge(uint32_t vector) { self.pending &= ~(1u << vector); }

void cyg_interrupt_post_dsr(KernelInterrupt* interrupt) {
    if (interrupt->dsrCount++ == 0) {
        KernelInterrupt** last = &self.dsrs;
        while (*last != nullptr) last = &(*last)->nextDsr;
        interrupt->nextDsr = nullptr;
        *last = interrupt;
    }
    scheduler_CallHandlers();
}

void cyg_interrupt_disable() { (*scheduler_InterruptDepth())++; }

void cyg_interrupt_enable() {
    uint32_t* depth = scheduler_InterruptDepth();
    if (*depth == 0) scheduler_Misuse("interrupts are enabled once too often");
    if (--*depth == 0) scheduler_PollPoint();
}
