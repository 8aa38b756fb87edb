#include "cp/channel/ctxKind.h"

#include <utility>

#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "platform/sysErr.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/transmitter/txSupervision.h"

namespace {

constexpr RfLockEvent NOT_HEARD_YET = static_cast<RfLockEvent>(4);

enum Operation : uint8_t { NOTHING, STARTS, STOPS };

constinit struct {
    const ContextKindEntry* kinds[CONTEXT_KINDS];
    ContextKind current = CONTEXT_NONE;
    ContextKind entered = CONTEXT_NONE;

    Operation operation;
    ContextKind operated;
    bool otherHalfFollows;  // of a kind that stands on another one
    const ContextRecord* record;
    void (*done)();

    RfLockEvent rxLock = NOT_HEARD_YET;
    RfLockEvent txLock = NOT_HEARD_YET;
    bool locked = true;  // as the CP task was told
} self{};

const ContextKindEntry* entryOf(ContextKind contextKind) {
    return contextKind < CONTEXT_KINDS ? self.kinds[contextKind] : nullptr;
}
const ContextKindEntry* parentOf(const ContextKindEntry* entry) {
    return entry ? entryOf(entry->parent) : nullptr;
}

// A kind with nothing to start or to stop has done it.
void start(ContextKind contextKind) {
    const ContextKindEntry* entry = entryOf(contextKind);
    if (entry->start) return entry->start(self.record);
    ctxKind_OnEvent(contextKind, CONTEXT_STARTED);
}
void stop(ContextKind contextKind) {
    const ContextKindEntry* entry = entryOf(contextKind);
    if (entry->stop) return entry->stop();
    ctxKind_OnEvent(contextKind, CONTEXT_STOPPED);
}

void finish(ContextKind current) {
    self.current = current;
    self.operation = NOTHING;
    if (void (*done)() = std::exchange(self.done, nullptr)) done();
}

void onStarted(ContextKind contextKind) {
    if (self.otherHalfFollows && contextKind != self.operated) {
        self.otherHalfFollows = false;
        return start(self.operated);
    }
    if (self.current != CONTEXT_NONE && self.current != contextKind) {
        sysErr_Record(417, self.current, contextKind);
    }
    if (contextKind >= CONTEXT_KINDS) {
        sysErr_Record(418, contextKind);
        contextKind = self.operated;
    }
    finish(contextKind);
}

void onStopped(ContextKind contextKind) {
    if (self.otherHalfFollows) {
        self.otherHalfFollows = false;
        return stop(entryOf(self.operated)->parent);
    }
    const ContextKind last = entryOf(self.operated)->parent;
    if (contextKind != self.operated && contextKind != last) {
        sysErr_Record(450, self.operated, contextKind);
    }
    finish(CONTEXT_NONE);
}

void broadcastState(ContextSource source, bool troubled) {
    const ContextKindEntry* current = entryOf(self.current);
    for (uint32_t i = 0; i < CONTEXT_KINDS; i++) {
        const ContextKindEntry* entry = self.kinds[i];
        if (!entry || !entry->state) continue;
        const bool isCurrent = current && (i == self.current || i == current->parent);
        entry->state(isCurrent, source, troubled);
    }
}

// --- Whether the synthesizers are locked

void onLock(ContextSource source, RfLockEvent event) {
    if (event > RF_OUT_OF_LOCK) return;  // about the listener, not about the lock
    (source == SOURCE_RX_LOCK ? self.rxLock : self.txLock) = event;
    const bool locked = self.rxLock != RF_OUT_OF_LOCK && self.txLock != RF_OUT_OF_LOCK;
    if (locked != self.locked) {
        self.locked = locked;
        osMsg_SendEvent(TASK_ID_CP,
                        locked ? CP_MSG_SYNTHESIZER_LOCKED : CP_MSG_SYNTHESIZER_UNLOCKED);
    }
    broadcastState(source, event == RF_OUT_OF_LOCK);
}
void postRxLock(RfLockEvent event) { osMsg_Call<onLock>(TASK_ID_CP, SOURCE_RX_LOCK, event); }
void postTxLock(RfLockEvent event) { osMsg_Call<onLock>(TASK_ID_CP, SOURCE_TX_LOCK, event); }

}  // namespace

void ctxKind_Register(ContextKind contextKind, const ContextKindEntry& entry) {
    if (contextKind >= CONTEXT_KINDS) sysErr_FatalStop(contextKind, CONTEXT_KINDS);
    self.kinds[contextKind] = &entry;
}
bool ctxKind_IsRegistered(ContextKind contextKind) { return entryOf(contextKind) != nullptr; }
ContextKind ctxKind_CurrentIndex() { return self.current; }

void ctxKind_OnEvent(ContextKind contextKind, ContextReport report) {
    if (report == CONTEXT_STARTED && self.operation == STARTS) return onStarted(contextKind);
    if (report == CONTEXT_STOPPED && self.operation == STOPS) return onStopped(contextKind);
}

bool ctxKind_Start(ContextKind contextKind, const ContextRecord* record, void (*started)()) {
    const ContextKindEntry* entry = entryOf(contextKind);
    if (!entry) return false;
    const ContextKindEntry* parent = parentOf(entry);
    self.operation = STARTS;
    self.operated = contextKind;
    self.otherHalfFollows = parent && parent->start;
    self.record = record;
    self.done = started;
    start(self.otherHalfFollows ? entry->parent : contextKind);
    return true;
}

bool ctxKind_Stop(void (*stopped)()) {
    const ContextKindEntry* entry = entryOf(self.current);
    if (!entry) return false;
    const ContextKindEntry* parent = parentOf(entry);
    self.operation = STOPS;
    self.operated = self.current;
    self.otherHalfFollows = parent && parent->stop;
    self.done = stopped;
    stop(self.operated);
    return true;
}

bool ctxKind_Enter(ContextKind contextKind) {
    const ContextKindEntry* entry = entryOf(contextKind);
    if (!entry) return false;
    self.entered = contextKind;
    const ContextKindEntry* parent = parentOf(entry);
    if (parent && parent->enter) parent->enter();
    if (entry->enter) entry->enter();
    return true;
}

bool ctxKind_End() {
    const ContextKindEntry* entry = entryOf(self.entered);
    if (!entry) return false;
    const ContextKindEntry* parent = parentOf(entry);
    if (entry->end) entry->end();
    if (parent && parent->end) parent->end();
    self.entered = CONTEXT_NONE;
    return true;
}

bool ctxKind_IsBusy() {
    const ContextKindEntry* entry = entryOf(self.current);
    if (entry && entry->isBusy && entry->isBusy()) return true;
    const ContextKindEntry* parent = parentOf(entry);
    return parent && parent->isBusy && parent->isBusy();
}

void ctxKind_Notify(LookNotice notice) {
    const ContextKindEntry* entry = entryOf(self.current);
    if (entry && entry->notify) entry->notify(notice);
}

void ctxKind_AbortAll() {
    bool aborted = false;
    for (const ContextKindEntry* entry = entryOf(self.current); entry; entry = parentOf(entry)) {
        if (!entry->abort) continue;
        entry->abort();
        aborted = true;
    }
    if (!aborted) osMsg_SendEvent(TASK_ID_PERS, CP_TX_OFF);
}

void ctxKind_RegisterMonitors() {
    rfMon_AddRxListener(postRxLock);
    rfMon_AddTxListener(postTxLock);
}
void ctxKind_OnTxBlock(uint32_t block) { broadcastState(SOURCE_TX_BLOCKED, block & TX_BLOCK_HOT); }
