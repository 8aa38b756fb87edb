#include "rf/receiver/rfMonitor.h"

#include "platform/osMsg.h"
#include "platform/osTimer.h"
#include "rf/synth/baseband.h"

namespace {

constexpr size_t LISTENERS = 5;
constexpr uint32_t LOCKED_PERIOD_MS = 50;
constexpr uint32_t OUT_OF_LOCK_PERIOD_MS = 20;
constexpr uint32_t POLLS_UNTIL_GIVEN_UP = 4;

struct Monitor {
    RfStatus (*read)();
    void (*postPoll)();
    bool active;
    uint32_t polls;  // since the start, or since the block stopped answering
    bool locked = true;
    bool reported = true;
    uint32_t periodMs;
    SoftTimer* timer;
    RfLockListener listeners[LISTENERS];
};

void postPollRx();
void postPollTx();

constinit struct {
    Monitor rx{.read = rf_SnapshotRxStatus, .postPoll = postPollRx};
    Monitor tx{.read = rf_SnapshotTxStatus, .postPoll = postPollTx};
    bool held;
} self{};

RfLockEvent eventOf(bool locked) { return locked ? RF_LOCKED : RF_OUT_OF_LOCK; }

void report(Monitor& monitor, bool locked) {
    if (self.held || locked == monitor.reported) return;
    monitor.reported = locked;
    for (RfLockListener listener : monitor.listeners) {
        if (listener != nullptr) listener(eventOf(locked));
    }
}

void setPeriod(Monitor& monitor, uint32_t ms) {
    if (ms == monitor.periodMs) return;
    monitor.periodMs = ms;
    osTimer_StartPeriodic(monitor.timer, ms);
}

void poll(Monitor& monitor) {
    if (monitor.active) {
        const RfStatus status = monitor.read();
        if (status.ready) {
            monitor.locked = status.locked;
        } else {
            monitor.active = false;
            monitor.polls = 0;
        }
    }
    if (monitor.polls != UINT32_MAX) monitor.polls++;
    if (!monitor.active && monitor.polls >= POLLS_UNTIL_GIVEN_UP) monitor.locked = true;
    setPeriod(monitor, monitor.locked ? LOCKED_PERIOD_MS : OUT_OF_LOCK_PERIOD_MS);
    report(monitor, monitor.locked);
}

void pollRx() { poll(self.rx); }
void pollTx() { poll(self.tx); }
void postPollRx() { osMsg_Call<pollRx>(TASK_ID_IO_HI); }
void postPollTx() { osMsg_Call<pollTx>(TASK_ID_IO_HI); }

void start(Monitor& monitor) {
    if (monitor.timer == nullptr) {
        monitor.timer = osTimer_CreateFunction(monitor.postPoll);
        setPeriod(monitor, LOCKED_PERIOD_MS);
    }
    monitor.active = true;
    monitor.polls = 0;
    poll(monitor);
}

void addListener(Monitor* monitor, RfLockListener listener) {
    RfLockListener* place = nullptr;
    for (RfLockListener& entry : monitor->listeners) {
        if (entry == listener) {
            listener(RF_LOCK_KNOWN_ALREADY);
            return;
        }
        if (entry == nullptr && place == nullptr) place = &entry;
    }
    if (place != nullptr) *place = listener;
    listener(place != nullptr ? eventOf(monitor->reported) : RF_LOCK_NO_ROOM);
}

void removeListener(Monitor* monitor, RfLockListener listener) {
    for (RfLockListener& entry : monitor->listeners) {
        if (entry == listener) entry = nullptr;
    }
}

void force(Monitor* monitor) { report(*monitor, true); }

}  // namespace

void rfMon_AddRxListener(RfLockListener listener) {
    osMsg_Call<addListener>(TASK_ID_IO_HI, &self.rx, listener);
}
void rfMon_AddTxListener(RfLockListener listener) {
    osMsg_Call<addListener>(TASK_ID_IO_HI, &self.tx, listener);
}
void rfMon_RemoveRxListener(RfLockListener listener) {
    osMsg_Call<removeListener>(TASK_ID_IO_HI, &self.rx, listener);
}
void rfMon_RemoveTxListener(RfLockListener listener) {
    osMsg_Call<removeListener>(TASK_ID_IO_HI, &self.tx, listener);
}

bool rfMon_RxState() { return self.rx.reported; }
bool rfMon_TxState() { return self.tx.reported; }
void rfMon_ForceRxAlarm() { osMsg_Call<force>(TASK_ID_IO_HI, &self.rx); }
void rfMon_ForceTxAlarm() { osMsg_Call<force>(TASK_ID_IO_HI, &self.tx); }

void rfMon_StartRx() { start(self.rx); }
void rfMon_StartTx() { start(self.tx); }

void rfMon_Hold() { self.held = true; }
void rfMon_Release() { self.held = false; }
