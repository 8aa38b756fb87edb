#include "pers/core/pausableTimer.h"

#include <algorithm>
#include <iterator>

#include "platform/osTimer.h"

namespace {

constexpr uint32_t STATUS_PERIOD_MS = 1000;

struct PausableTimer {
    uint32_t number;  // 0: free
    SoftTimer* timer;
    uint32_t durationMs;
    uint32_t remainingMs;  // while it is paused
    bool paused;
    PausableTimerCallback expired;
    PausableTimerCallback stopped;
};

constinit struct {
    bool ready;
    PausableTimer timers[std::size(PausableTimerStatus{}.timers)];
    SoftTimer* status;
} self{};

PausableTimer* find(uint32_t number) {
    if (!self.ready || number == 0) return nullptr;
    for (PausableTimer& entry : self.timers) {
        if (entry.number == number) return &entry;
    }
    return nullptr;
}

PausableTimer* require(uint32_t number, int errorCode) {
    PausableTimer* entry = find(number);
    if (!entry && self.ready) sysErr_Record(errorCode, number);
    return entry;
}

bool runs(const PausableTimer& entry) {
    return entry.number != 0 && osTimer_IsRunning(entry.timer);
}

// --- What the user interface hears

void tellState(const PausableTimer& entry, bool running) {
    pers_Post(PausableTimerNotice{.timer = entry.number, .runs = running});
}

void tellStatus() {
    PausableTimerStatus status{};
    for (const PausableTimer& entry : self.timers) {
        if (!runs(entry)) continue;
        status.timers[status.count++] = {entry.number, entry.durationMs,
                                         osTimer_Remaining(entry.timer)};
    }
    pers_Post(status);
}
void postStatus() { osMsg_Call<tellStatus>(TASK_ID_PERS); }

void startStatus() {
    if (!self.status) {
        self.status = osTimer_CreateFunction(postStatus);
        osTimer_StartPeriodic(self.status, STATUS_PERIOD_MS);
    }
    tellStatus();
}

void endStatusWithLast() {
    if (self.status && std::ranges::none_of(self.timers, runs)) osTimer_Delete(&self.status);
}

// --- Expiry

void onExpired(uint32_t number) {
    PausableTimer* entry = find(number);
    if (!entry || runs(*entry) || entry->paused) return;  // it has been started again meanwhile
    tellState(*entry, false);
    if (entry->expired) entry->expired(number);
    endStatusWithLast();
}
void postExpired(const uintptr_t* number) {
    osMsg_Call<onExpired>(TASK_ID_PERS, static_cast<uint32_t>(*number));
}

void start(PausableTimer& entry, uint32_t ms) {
    entry.paused = false;
    osTimer_Start(entry.timer, ms);
}

void stop(PausableTimer& entry) {
    entry.paused = false;
    osTimer_Stop(entry.timer);
    tellState(entry, false);
    if (entry.stopped) entry.stopped(entry.number);
    endStatusWithLast();
}

void release(PausableTimer& entry) {
    osTimer_Delete(&entry.timer);
    entry = {};
}

}  // namespace

void ptmr_Reset() {
    for (PausableTimer& entry : self.timers) {
        if (entry.number != 0) release(entry);
    }
    endStatusWithLast();
    self.ready = true;
}

void ptmr_Register(uint32_t timer, uint32_t durationMs, PausableTimerCallback expired,
                   PausableTimerCallback stopped) {
    if (!self.ready) return;
    if (timer == 0) {
        sysErr_Record(90);
        return;
    }
    if (find(timer)) {
        ptmr_Stop(timer);
        ptmr_Unregister(timer);
    }
    PausableTimer* entry = std::ranges::find(self.timers, 0u, &PausableTimer::number);
    if (entry == std::end(self.timers)) {
        sysErr_Record(470, timer);
        sysErr_Record(105, timer);
        return;
    }
    *entry = {.number = timer,
              .timer = osTimer_CreateCallbackArg(postExpired, timer),
              .durationMs = durationMs,
              .expired = expired,
              .stopped = stopped};
}

void ptmr_Unregister(uint32_t timer) {
    PausableTimer* entry = require(timer, 249);
    if (!entry) return;
    if (runs(*entry)) stop(*entry);
    release(*entry);
    endStatusWithLast();
}

void ptmr_Start(uint32_t timer) {
    PausableTimer* entry = require(timer, 129);
    if (!entry) return;
    start(*entry, entry->paused ? entry->remainingMs : entry->durationMs);
    tellState(*entry, true);
    startStatus();
}

void ptmr_Stop(uint32_t timer) {
    if (PausableTimer* entry = require(timer, 163)) stop(*entry);
}

void ptmr_Pause(uint32_t timer) {
    PausableTimer* entry = require(timer, 202);
    if (!entry) return;
    if (entry->paused) return;
    if (!runs(*entry)) {
        sysErr_Record(219, timer);
        return;
    }
    entry->remainingMs = osTimer_Remaining(entry->timer);
    entry->paused = true;
    osTimer_Stop(entry->timer);
    tellState(*entry, false);
    endStatusWithLast();
}

void ptmr_Restart(uint32_t timer) {
    PausableTimer* entry = require(timer, 281);
    if (!entry) return;
    if (!runs(*entry) && !entry->paused) {
        sysErr_Record(292, timer);
        return;
    }
    start(*entry, entry->durationMs);
    startStatus();
}

bool ptmr_HasTimer(uint32_t timer) { return find(timer) != nullptr; }
bool ptmr_IsRunning(uint32_t timer) {
    const PausableTimer* entry = find(timer);
    return entry && runs(*entry);
}

void ptmr_OnRequest(const PausableTimerRequest& request) {
    if (!find(request.timer)) return;
    switch (request.operation) {
        case PTMR_START:
            return ptmr_Start(request.timer);
        case PTMR_STOP:
            return ptmr_Stop(request.timer);
        case PTMR_RESTART:
            return ptmr_Restart(request.timer);
        case PTMR_PAUSE:
            return ptmr_Pause(request.timer);
    }
}
