#include "platform/BaseLibrary/timeout.h"

#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"

// Every arming makes a new record, so what is on its way for an old one finds no holder.
struct TimeoutRecord {
    TimeoutHolder* holder;  // null once it has let go
    TaskId owner;
    bool armed;
    uint32_t deliveriesPending;
    KernelAlarm alarm;
};

namespace {

constexpr uint32_t HIGHEST_OWNER = 37;
constexpr uint32_t MOST_DELIVERIES = 100;

void freeRecord(TimeoutRecord* record) {
    cyg_alarm_delete(&record->alarm);
    osHeap_Free(record);
}

void deliver(TimeoutRecord* record) {
    cyg_scheduler_lock();
    if (record->deliveriesPending == 0) sysErr_FatalStop();
    record->deliveriesPending--;
    TimeoutHolder* holder = record->holder;
    bool due = false;
    if (holder != nullptr) {
        baseLib_TimeoutCheck(holder);
        due = record->armed;
    } else if (record->deliveriesPending == 0) {
        freeRecord(record);
    } else {
        sysErr_Record(57, reinterpret_cast<uintptr_t>(record), record->deliveriesPending);
    }
    cyg_scheduler_unlock();
    if (due) holder->callback(holder);
}

void onAlarm(KernelAlarm*, uintptr_t argument) {
    TimeoutRecord* record = reinterpret_cast<TimeoutRecord*>(argument);
    if (record->holder == nullptr) return;
    const PseudoTask timer(TASK_ID_TIMER);
    baseLib_TimeoutCheck(record->holder);
    record->deliveriesPending++;
    osMsg_Call<deliver>(record->owner, record);
}

// Only the task that armed a holder may touch it.
TimeoutRecord* ownRecord(const TimeoutHolder* holder) {
    baseLib_TimeoutCheck(holder);
    TimeoutRecord* record = holder->record;
    if (record != nullptr && record->owner != osTask_CurrentId()) {
        sysErr_FatalStop(record->owner, osTask_CurrentId());
    }
    return record;
}

}  // namespace

void baseLib_TimeoutInit(TimeoutHolder* holder, void (*callback)(TimeoutHolder* holder)) {
    *holder = {.record = nullptr, .callback = callback};
}

void baseLib_TimeoutArm(TimeoutHolder* holder, uint32_t ms) {
    baseLib_TimeoutCancel(holder);
    if (ms == 0) return;
    TimeoutRecord* record = osHeap_New<TimeoutRecord>();
    record->holder = holder;
    record->owner = osTask_CurrentId();
    record->armed = true;
    cyg_alarm_create(onAlarm, reinterpret_cast<uintptr_t>(record), &record->alarm);
    holder->record = record;
    cyg_alarm_initialize(&record->alarm, cyg_current_time() + osClock_MsToTicksUp(ms) + 1, 0);
}

void baseLib_TimeoutDisable(TimeoutHolder* holder) {
    TimeoutRecord* record = ownRecord(holder);
    if (record == nullptr) return;
    const SchedulerLock lock;
    cyg_alarm_disable(&record->alarm);
    record->armed = false;
}

void baseLib_TimeoutCancel(TimeoutHolder* holder) {
    TimeoutRecord* record = ownRecord(holder);
    if (record == nullptr) return;
    const SchedulerLock lock;
    cyg_alarm_disable(&record->alarm);
    holder->record = nullptr;
    record->holder = nullptr;
    if (record->deliveriesPending == 0) freeRecord(record);  // else the last delivery does
}

void baseLib_TimeoutCheck(const TimeoutHolder* holder) {
    const SchedulerLock lock;
    if (const TimeoutRecord* record = holder->record) {
        if (record->holder != holder) {
            sysErr_FatalStop(reinterpret_cast<uintptr_t>(record->holder),
                             reinterpret_cast<uintptr_t>(holder));
        }
        if (record->owner > HIGHEST_OWNER) sysErr_FatalStop(record->owner, HIGHEST_OWNER);
        if (record->deliveriesPending > MOST_DELIVERIES) {
            sysErr_FatalStop(record->deliveriesPending, MOST_DELIVERIES);
        }
    }
    if (holder->callback == nullptr) sysErr_FatalStop(reinterpret_cast<uintptr_t>(holder));
}
