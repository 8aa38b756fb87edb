#include "platform/osTimer.h"

#include <algorithm>

#include "platform/cpu.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "platform/sysErr.h"

namespace {

constexpr uint8_t SOFT_TIMER_MAGIC = 0xF3;
constexpr uint8_t SOFT_TIMER_DELETED = 0x0C;

enum TimerState : uint32_t { TIMER_IDLE, TIMER_RUNNING, TIMER_EXPIRED };
enum TimerKind : uint32_t {
    TIMER_EVENT,
    TIMER_FUNCTION,
    TIMER_CALL,
    TIMER_WITH_SELF,
    TIMER_ARGUMENT,
    TIMER_ARGUMENT_RAW,
};

}  // namespace

struct SoftTimer {
    uint8_t magic;  // first, where the heap's poison shows a freed timer as a deleted one
    bool oneShot;
    TimerState state;
    TimerKind kind;
    uint32_t creator;  // code addresses
    uint32_t starter;
    KernelAlarm alarm;
    union {
        struct {
            TaskId task;
            uint16_t id;
        } event;
        void (*function)();
        void (*withSelf)(SoftTimer* timer);
        struct {
            void (*function)(const uintptr_t* argument);
            uintptr_t value;
        } argument;
    } target;
    SoftTimer* next;
};

namespace {

constinit struct {
    SoftTimer* timers;   // the newest first
    SoftTimer* deleted;  // to be freed by the next purge
    TimerStatistics statistics;
} self{};

uint32_t codeAddress(const void* caller) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(caller));
}

int recordDamaged(int code, const SoftTimer& timer) {
    return sysErr_Record(code, timer.creator, timer.starter);
}

void runTarget(SoftTimer* timer) {
    const auto& target = timer->target;
    switch (timer->kind) {
        case TIMER_EVENT:
            osMsg_SendEvent(target.event.task, target.event.id);
            return;
        case TIMER_FUNCTION:
        case TIMER_CALL:
            target.function();
            return;
        case TIMER_WITH_SELF:
            target.withSelf(timer);
            return;
        case TIMER_ARGUMENT:
        case TIMER_ARGUMENT_RAW: {
            const uintptr_t copy = target.argument.value;  // the function may delete the timer
            target.argument.function(&copy);
            return;
        }
    }
    recordDamaged(756, *timer);
}

void expire(KernelAlarm* alarm, uintptr_t argument) {
    auto* timer = reinterpret_cast<SoftTimer*>(argument);
    if (timer->magic != SOFT_TIMER_MAGIC || alarm != &timer->alarm) {
        sysErr_FatalStop(timer->creator, timer->starter);
    }
    if (timer->state != TIMER_RUNNING) return;
    if (timer->oneShot) {
        timer->state = TIMER_EXPIRED;
        self.statistics.running--;
    }
    const PseudoTask identity(TASK_ID_TIMER);
    runTarget(timer);
}

SoftTimer* create(const void* caller, TimerKind kind) {
    const SchedulerLock lock;
    auto* timer = osHeap_New<SoftTimer>();
    timer->magic = SOFT_TIMER_MAGIC;
    timer->kind = kind;
    timer->creator = codeAddress(caller);
    cyg_alarm_create(expire, reinterpret_cast<uintptr_t>(timer), &timer->alarm);
    timer->next = self.timers;
    self.timers = timer;
    self.statistics.timers++;
    return timer;
}

template <class Function>
void checkCode(const void* caller, int code, Function function) {
    const auto address = reinterpret_cast<uintptr_t>(function);
    if (!cpu_IsCode(address)) sysErr_RecordAt(caller, code, address, 0);
}

void start(const void* caller, SoftTimer* timer, uint32_t ms, bool oneShot) {
    if (!timer) sysErr_FatalStopAt(caller, 0, 0);
    const SchedulerLock lock;
    if (timer->magic != SOFT_TIMER_MAGIC) sysErr_FatalStopAt(caller, 0, 0);
    if (timer->state != TIMER_RUNNING) {
        TimerStatistics& statistics = self.statistics;
        statistics.running++;
        statistics.mostRunning = std::max(statistics.mostRunning, statistics.running);
        timer->state = TIMER_RUNNING;
    }
    timer->starter = codeAddress(caller);
    timer->oneShot = oneShot;
    const uint32_t ticks = osTimer_MsToTicks(ms);
    // The current tick may be nearly over: it doesn't count.
    cyg_alarm_initialize(&timer->alarm, cyg_current_time() + 1 + ticks, oneShot ? 0 : ticks);
}

}  // namespace

constinit const TimerStatistics& osTimer_statistics = self.statistics;

void osTimer_Init() {
    self.timers = nullptr;
    self.deleted = nullptr;
    self.statistics = {};
}

SoftTimer* osTimer_CreateEventForTask(uint16_t eventId, TaskId task) {
    SoftTimer* timer = create(__builtin_return_address(0), TIMER_EVENT);
    timer->target.event = {task, eventId};
    return timer;
}

SoftTimer* osTimer_CreateEvent(uint16_t eventId) {
    const void* caller = __builtin_return_address(0);
    const TaskId task = osTask_CurrentId();
    if (task == TASK_ID_TIMER) sysErr_FatalStopAt(caller, 0, 0);
    SoftTimer* timer = create(caller, TIMER_EVENT);
    timer->target.event = {task, eventId};
    return timer;
}

SoftTimer* osTimer_CreateFunction(void (*function)()) {
    const void* caller = __builtin_return_address(0);
    checkCode(caller, 337, function);
    SoftTimer* timer = create(caller, TIMER_FUNCTION);
    timer->target.function = function;
    return timer;
}

SoftTimer* osTimer_CreateCall(void (*function)()) {
    const void* caller = __builtin_return_address(0);
    checkCode(caller, 327, function);
    SoftTimer* timer = create(caller, TIMER_CALL);
    timer->target.function = function;
    return timer;
}

SoftTimer* osTimer_CreateWithSelf(void (*function)(SoftTimer* timer)) {
    SoftTimer* timer = create(__builtin_return_address(0), TIMER_WITH_SELF);
    timer->target.withSelf = function;
    return timer;
}

SoftTimer* osTimer_CreateCallbackArg(void (*function)(const uintptr_t* argument),
                                     uintptr_t argument) {
    const void* caller = __builtin_return_address(0);
    checkCode(caller, 404, function);
    SoftTimer* timer = create(caller, TIMER_ARGUMENT);
    timer->target.argument = {function, argument};
    return timer;
}

SoftTimer* osTimer_CreateCallbackArgRaw(void (*function)(const uintptr_t* argument),
                                        uintptr_t argument) {
    SoftTimer* timer = create(__builtin_return_address(0), TIMER_ARGUMENT_RAW);
    timer->target.argument = {function, argument};
    return timer;
}

void osTimer_Start(SoftTimer* timer, uint32_t ms) {
    start(__builtin_return_address(0), timer, ms, true);
}

void osTimer_StartPeriodic(SoftTimer* timer, uint32_t ms) {
    start(__builtin_return_address(0), timer, ms, false);
}

bool osTimer_Stop(SoftTimer* timer) {
    if (!timer) {
        sysErr_RecordAt(__builtin_return_address(0), 429, 0, 0);
        return false;
    }
    const SchedulerLock lock;
    if (timer->magic != SOFT_TIMER_MAGIC) {
        recordDamaged(436, *timer);
        return false;
    }
    if (timer->state != TIMER_RUNNING) return false;
    cyg_alarm_disable(&timer->alarm);
    timer->state = TIMER_IDLE;
    if (self.statistics.running == 0) {
        recordDamaged(444, *timer);
    } else {
        self.statistics.running--;
    }
    return true;
}

void osTimer_Delete(SoftTimer** handle) {
    if (!handle) sysErr_FatalStopAt(__builtin_return_address(0), 0, 0);
    const SchedulerLock lock;
    SoftTimer* timer = *handle;
    *handle = nullptr;
    if (!timer) {
        sysErr_RecordAt(__builtin_return_address(0), 469, 0, 0);
        return;
    }
    if (timer->magic != SOFT_TIMER_MAGIC) {
        recordDamaged(481, *timer);
        return;
    }
    osTimer_Stop(timer);
    cyg_alarm_delete(&timer->alarm);
    SoftTimer** link = &self.timers;
    while (*link != timer) link = &(*link)->next;
    *link = timer->next;
    self.statistics.timers--;

    timer->magic = SOFT_TIMER_DELETED;
    timer->next = self.deleted;
    self.deleted = timer;
    self.statistics.deleted++;
}

uint32_t osTimer_Remaining(const SoftTimer* timer) {
    if (!timer) {
        sysErr_RecordAt(__builtin_return_address(0), 604, 0, 0);
        return 0;
    }
    const SchedulerLock lock;
    if (timer->magic != SOFT_TIMER_MAGIC) {
        recordDamaged(613, *timer);
        return 0;
    }
    const KernelTick now = cyg_current_time();
    const KernelTick trigger = timer->alarm.trigger;
    return trigger > now ? static_cast<uint32_t>(osClock_TicksToMs(trigger - now)) : 0;
}

bool osTimer_IsValid(const SoftTimer* timer) { return timer && timer->magic == SOFT_TIMER_MAGIC; }

bool osTimer_IsRunning(const SoftTimer* timer) {
    if (!timer) {
        sysErr_RecordAt(__builtin_return_address(0), 674, 0, 0);
        return false;
    }
    if (timer->magic != SOFT_TIMER_MAGIC) {
        recordDamaged(682, *timer);
        return false;
    }
    return timer->state == TIMER_RUNNING;
}

void osTimer_StopAll() {
    const SchedulerLock lock;
    for (SoftTimer* timer = self.timers; timer; timer = timer->next) {
        if (timer->state == TIMER_RUNNING) osTimer_Stop(timer);
    }
    if (self.statistics.running) sysErr_Record(246, self.statistics.running);
}

void osTimer_PurgeDeleted() {
    const SchedulerLock lock;
    while (SoftTimer* timer = self.deleted) {
        self.deleted = timer->next;
        self.statistics.deleted--;
        osHeap_Free(timer);
    }
    if (self.statistics.deleted) sysErr_Record(780, self.statistics.deleted);
}

void osTimer_Housekeeping() {
    const SchedulerLock lock;
    osTimer_StopAll();
    osTimer_PurgeDeleted();
}

uint32_t osTimer_MsToTicks(uint32_t ms) {
    return static_cast<uint32_t>(osClock_MsToTicksUp(std::max(ms, 1u)));
}
