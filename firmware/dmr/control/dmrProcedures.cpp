#include "dmr/control/dmrProcedures.h"

#include <algorithm>
#include <cstring>

#include "cp/task/powerDown.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osTimer.h"

namespace {

constexpr size_t MOST_WAITING = 20;
constexpr uint32_t LONGEST_RESERVATION_MS = 4000;
constexpr uint32_t CHECK_PERIOD_MS = 4500;

// Kinds that have a class, and no procedure so far, stand here as numbers.
constexpr uint32_t urgentKinds[] = {DMR_PROC_SIGNALLING_SENT,
                                    DMR_PROC_VOICE_STARTED,
                                    DMR_PROC_VOICE_ENDED,
                                    DMR_PROC_CALL_OPTIONS,
                                    DMR_PROC_CALL_MODE,
                                    DMR_PROC_CALL_OPTIONS_B,
                                    DMR_PROC_CALL_FLAGS,
                                    DMR_PROC_SHUTDOWN,
                                    DMR_PROC_DATA_SENT,
                                    33,
                                    38,
                                    42};
constexpr uint32_t releasingTheirSlots[] = {DMR_PROC_SIGNALLING_SENT,
                                            DMR_PROC_VOICE_STARTED,
                                            DMR_PROC_VOICE_ENDED,
                                            DMR_PROC_DATA_SENT,
                                            33,
                                            40,
                                            41,
                                            42};
constexpr uint32_t releasingBothSlots[] = {DMR_PROC_LINK_NOTICE, 39};
// What the air, a port or a key asks for, as often as it likes. PTT isn't among them: only the last
// one waits.
constexpr uint32_t fromOutside[] = {
    DMR_PROC_SEARCH_RESULT, DMR_PROC_RECEIVED,         DMR_PROC_VOICE_RECEIVED,
    DMR_PROC_VOICE_CALL,    DMR_PROC_RELEASE,          DMR_PROC_ANSWER,
    DMR_PROC_DIVERT,        DMR_PROC_SHORT_DATA,       DMR_PROC_POLL,
    DMR_PROC_STATUS,        DMR_PROC_RESERVED_STATUS,  DMR_PROC_SUPPLEMENTARY,
    DMR_PROC_DATA_CALL,     DMR_PROC_CANCEL_DIVERSION, DMR_PROC_SEND_DATA,
    DMR_PROC_APPENDED_DATA, DMR_PROC_SYSTEM_REQUEST};
constexpr uint32_t UNUSED_KIND = 4;

enum RunState : uint8_t { NOT_STARTED, RUNNING, STOPPED };

struct Entry : DmrProcRequest {
    bool waitedAtLastCheck;
};
struct Reservation {
    DmrSlotMask slot;
    TimeoutHolder guard;
    DmrProcKind owner;  // DMR_PROC_NONE: the timeslot is free
};

void onGuard(TimeoutHolder* guard);

constinit struct {
    RunState state;
    BoundedList<Entry, MOST_WAITING> queue;
    Reservation reservations[2] = {{DMR_SLOT_1, {.callback = onGuard}},
                                   {DMR_SLOT_2, {.callback = onGuard}}};
    SoftTimer* checkTimer;
} self{};

bool isOneOf(DmrProcKind kind, std::span<const uint32_t> kinds) {
    return std::ranges::find(kinds, kind) != kinds.end();
}
bool dmrProc_IsUrgent(DmrProcKind kind) { return isOneOf(kind, urgentKinds); }

// --- Reservations

bool dmrProc_SlotsBlocked(uint16_t slots) {
    const uint16_t wanted = slots != 0 ? slots : uint16_t{DMR_SLOTS};
    return wanted & dmrProc_ReservedSlots();
}

void release(Reservation& reservation) {
    reservation.owner = DMR_PROC_NONE;
    baseLib_TimeoutCancel(&reservation.guard);
}

void releaseFor(const DmrProcRequest& request) {
    const bool ofBoth = isOneOf(request.kind, releasingBothSlots);
    if (dmrProc_ReservedSlots() == 0 || (!ofBoth && !isOneOf(request.kind, releasingTheirSlots)))
        return;
    const bool namesNone = !ofBoth && request.slots == 0;
    if (namesNone) sysErr_Record(515, request.kind);
    for (Reservation& reservation : self.reservations) {
        const bool isMeant = ofBoth || (request.slots & reservation.slot);
        if (namesNone || (isMeant && reservation.owner == request.kind)) release(reservation);
    }
}

void onGuard(TimeoutHolder* guard) {
    if (powerDown_IsUnderway()) return;
    const Reservation& reservation = self.reservations[guard == &self.reservations[1].guard];
    sysErr_FatalStop(reservation.slot, reservation.owner);
}

// --- The queue

DmrProcRequest takeOut(Entry* entry) {
    const DmrProcRequest request = *entry;
    std::shift_left(entry, self.queue.end(), 1);
    self.queue.count--;
    return request;
}

Entry* newestOf(DmrProcKind kind) {
    Entry* newest = nullptr;
    for (Entry& entry : self.queue) {
        if (entry.kind == kind) newest = &entry;
    }
    return newest;
}

bool isSame(const DmrProcRequest& a, const DmrProcRequest& b) {
    if (!a.payload || !b.payload) return a.payload == b.payload;
    return a.slots == b.slots && a.payloadSize == b.payloadSize &&
           memcmp(a.payload, b.payload, a.payloadSize) == 0;
}

// True: the one that waits stands for this request, too.
bool merges(const DmrProcRequest& request) {
    Entry* waiting = newestOf(request.kind);
    if (!waiting) return false;
    // Where the radio itself has ended an over, the next press counts without its release.
    if (request.kind == DMR_PROC_PTT) {
        osHeap_Free(takeOut(waiting).payload);
        return false;
    }
    // Behind anything else the end of a call is a new one: that may begin a call.
    if (request.kind == DMR_PROC_RELEASE && waiting != self.queue.end() - 1) return false;
    const bool mayRepeat = request.kind == DMR_PROC_LINK_NOTICE || request.kind == DMR_PROC_RELEASE;
    return mayRepeat && isSame(*waiting, request);
}

// Whoever is outside must not stop the radio, nor take the last places from the procedures that end
// a reservation.
bool hasRoomFor(DmrProcKind kind) {
    constexpr size_t KEPT_FREE = 4;
    if (isOneOf(kind, fromOutside) && self.queue.size() >= MOST_WAITING - KEPT_FREE) {
        sysErr_Record(546, kind);
        return false;
    }
    if (self.queue.full()) sysErr_FatalStop(self.reservations[0].owner, self.reservations[1].owner);
    return true;
}

enum Admission : uint8_t { REFUSED, MERGED, QUEUED };

Admission enqueue(const DmrProcRequest& request) {
    if (request.kind == DMR_PROC_NONE || request.kind == UNUSED_KIND ||
        request.kind > DMR_PROC_LAST) {
        sysErr_Record(277, request.kind);
        return REFUSED;
    }
    const SchedulerLock lock;
    releaseFor(request);
    if (merges(request)) return MERGED;
    if (!hasRoomFor(request.kind)) return REFUSED;
    Entry* place = self.queue.end();
    if (dmrProc_IsUrgent(request.kind)) {
        place = std::ranges::find_if_not(self.queue, dmrProc_IsUrgent, &Entry::kind);
    }
    self.queue.add({request, false});
    std::rotate(place, self.queue.end() - 1, self.queue.end());
    return QUEUED;
}

std::optional<DmrProcRequest> takeRunnable() {
    const SchedulerLock lock;
    for (Entry& entry : self.queue) {
        if (dmrProc_IsUrgent(entry.kind) || !dmrProc_SlotsBlocked(entry.slots))
            return takeOut(&entry);
    }
    return {};
}

void runQueue() {
    while (const std::optional<DmrProcRequest> request = takeRunnable()) {
        if (request->callback) request->callback(request->payload);
        osHeap_Free(request->payload);
    }
}

void reportStuck() {
    const SchedulerLock lock;
    const Entry* stuck = std::ranges::find(self.queue, true, &Entry::waitedAtLastCheck);
    if (stuck != self.queue.end()) sysErr_Record(1054, stuck->kind);
    for (Entry& entry : self.queue) entry.waitedAtLastCheck = true;
}

void dmrProc_Reset() {
    const SchedulerLock lock;
    if (self.checkTimer) osTimer_Delete(&self.checkTimer);
    for (Reservation& reservation : self.reservations) release(reservation);
    for (const Entry& entry : self.queue) osHeap_Free(entry.payload);
    self.queue.count = 0;
}

bool isTaking() {
    if (self.state == NOT_STARTED) dmrProc_Start();
    return self.state == RUNNING;
}

}  // namespace

void dmrProc_Start() {
    if (self.state != RUNNING) dmrProc_Reset();
    self.state = RUNNING;
    if (!self.checkTimer) {
        self.checkTimer = osTimer_CreateFunction([] { osMsg_Call<reportStuck>(TASK_ID_CP); });
    }
    osTimer_StartPeriodic(self.checkTimer, CHECK_PERIOD_MS);
}

void dmrProc_Stop() {
    self.state = STOPPED;
    dmrProc_Reset();
}

bool dmrProc_Submit(const DmrProcRequest& request) {
    DmrProcRequest queued = request;
    queued.slots &= DMR_SLOTS;
    const bool takes = isTaking();
    const Admission admission = takes ? enqueue(queued) : REFUSED;
    if (admission != QUEUED) osHeap_Free(request.payload);
    if (takes) osMsg_Call<runQueue>(TASK_ID_CP);
    return admission != REFUSED;
}

void dmrProc_ReserveSlots(uint16_t slots, DmrProcKind owner) {
    if (!isTaking()) return;
    slots &= DMR_SLOTS;
    if (dmrProc_SlotsBlocked(slots)) sysErr_Record(317, slots, owner);
    const SchedulerLock lock;
    for (Reservation& reservation : self.reservations) {
        if (slots != 0 && !(slots & reservation.slot)) continue;
        reservation.owner = owner;
        baseLib_TimeoutArm(&reservation.guard, LONGEST_RESERVATION_MS);
    }
}

uint16_t dmrProc_ReservedSlots() {
    uint16_t slots = 0;
    for (const Reservation& reservation : self.reservations) {
        if (reservation.owner != DMR_PROC_NONE) slots |= reservation.slot;
    }
    return slots;
}
