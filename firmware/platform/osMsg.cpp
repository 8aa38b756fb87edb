#include "platform/osMsg.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>

#include "platform/osClock.h"
#include "platform/osHeap.h"

namespace {

constexpr uint32_t MAILBOX_OPEN = 0xDEB055ED;
constexpr uint32_t MAILBOX_CLOSED = 0xF0CACC1A;
constexpr uint16_t MOST_UNITS = 0x7FFF;  // of a ring: positions run to twice its capacity

constexpr uint16_t SLOT_IN_USE = 0x1DEA;
constexpr uint16_t SLOT_RELEASED = 0x1E55;
constexpr uint16_t SKIP_TO_START = 0xFFFF;  // in place of a slot's units

struct SlotTrailer {
    uint32_t guards[2];
    bool operator==(const SlotTrailer&) const = default;
};
constexpr SlotTrailer TRAILER_IN_USE{0xDEF1EAED, 0xDEBAC1E5};
constexpr SlotTrailer TRAILER_RELEASED{0xEC0C1DE5, 0xED1F1CE5};
constexpr size_t UNIT = 8;
static_assert(sizeof(MessageSlot) % UNIT == 0 && sizeof(SlotTrailer) == UNIT);

constexpr uint16_t FIRST_INVALID_ID = 40 * 1024;  // there are 40 interfaces of 1,024 messages
constexpr uint16_t LONGEST_BODY = 0x7FFE;

struct CallBody : TaskMessageBody {
    uint16_t payloadSize;
    void* payload;  // null: the function takes none
    void (*function)(void* payload);
};
constexpr size_t INLINE_PAYLOAD_AT = (sizeof(CallBody) + UNIT - 1) / UNIT * UNIT;
constexpr uint16_t LONGEST_INLINE_PAYLOAD = 4 * sizeof(void*);

struct HistoryEntry {
    MessageSlot header;
    uint32_t ownRaw;  // handling time without the preempted one
    const Mailbox* mailbox;
    uintptr_t id;
};

// Nothing in the radio reads the history: it is there for who looks into the memory of a radio
// that has stopped.
constinit struct {
    HistoryEntry history[720];
    uint16_t nextHistory;
    uint16_t oldestHistory;
    uint16_t pendingTotal;
    Mailbox* lastInHand;  // the mailboxes with a message in hand, the last taken first
    Mailbox* drainWaiter;
    KernelSemaphore drained;
} self{};

uint32_t codeAddress(const void* caller) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(caller));
}

MessageSlot* slotAt(const Mailbox& mailbox, uint32_t position) {
    if (position >= mailbox.capacity) position -= mailbox.capacity;
    return reinterpret_cast<MessageSlot*>(mailbox.ring + position * UNIT);
}

SlotTrailer* trailerOf(MessageSlot* slot) {
    return reinterpret_cast<SlotTrailer*>(reinterpret_cast<uint8_t*>(slot) + slot->units * UNIT) -
           1;
}

TaskMessageBody* bodyOf(MessageSlot* slot) { return reinterpret_cast<TaskMessageBody*>(slot + 1); }

// Where the next slot to read begins: a slot that didn't fit before the ring's end left a marker.
uint32_t readPosition(const Mailbox& mailbox) {
    const bool skip = slotAt(mailbox, mailbox.read)->units == SKIP_TO_START;
    return skip ? mailbox.capacity : mailbox.read;
}

uintptr_t idOf(const TaskMessageBody& body) {
    if (body.id != OS_MSG_CALL) return body.id;
    return reinterpret_cast<uintptr_t>(static_cast<const CallBody&>(body).function);
}

void checkMailbox(const Mailbox& mailbox) {
    const bool sound = mailbox.magic == MAILBOX_OPEN && mailbox.read <= mailbox.write &&
                       mailbox.write - mailbox.read <= mailbox.capacity &&
                       mailbox.write <= 2 * mailbox.capacity;
    if (!sound) sysErr_FatalStop(0, 0);
}

void checkPayload(const void* caller, const CallBody& call) {
    if (!call.payload) {
        if (call.payloadSize) sysErr_FatalStopAt(caller, call.payloadSize, 0);
        return;
    }
    if (call.payloadSize > OS_MSG_LONGEST_PAYLOAD) {
        sysErr_FatalStopAt(caller, call.payloadSize, OS_MSG_LONGEST_PAYLOAD + 1);
    }
    if (call.kind != MSG_KIND_HEAP_PAYLOAD) return;
    if (call.payloadSize == 0) sysErr_FatalStopAt(caller, 0, 0);
    if (!cpu_IsRam(call.payload, call.payloadSize)) {
        sysErr_FatalStopAt(caller, reinterpret_cast<uintptr_t>(call.payload), 0);
    }
}

void checkBody(const void* caller, const TaskMessageBody& body) {
    if (body.length > LONGEST_BODY) sysErr_FatalStopAt(caller, body.length, LONGEST_BODY + 1);
    if (body.kind != MSG_KIND_INLINE && body.kind != MSG_KIND_HEAP_PAYLOAD) {
        sysErr_FatalStopAt(caller, body.kind, 0);
    }
    if (body.id == 0 || body.id >= FIRST_INVALID_ID) sysErr_FatalStopAt(caller, body.id, 0);
    if (body.id != OS_MSG_CALL) return;
    const CallBody& call = static_cast<const CallBody&>(body);
    if (!call.function) sysErr_FatalStopAt(caller, 0, 0);
    checkPayload(caller, call);
}

// Messages that one event causes carry one number, however many tasks they run through.
uint16_t sequenceOf(TaskId sender) {
    if (sender >= TASK_ID_STARTUP) return osTask_SequenceNumber();
    if (sender >= TASK_COUNT || !osTask_HasMailbox(sender)) return osTask_NextSequenceNumber();
    const MessageSlot* inHand = osTask_Mailbox(sender)->inHand;
    return inHand ? inHand->sequence : osTask_SequenceNumber();
}

// Takes the scheduler lock, which osMsg_PostReserved gives back.
TaskMessageBody* reserve(const void* caller, TaskId task, size_t length) {
    Mailbox& mailbox = *osTask_Mailbox(task);
    cyg_scheduler_lock();
    if (mailbox.magic != MAILBOX_OPEN) sysErr_FatalStopAt(caller, mailbox.magic, task);
    // From the start, else a message of more than half the ring might fit on neither side.
    if (mailbox.read == mailbox.write) mailbox.read = mailbox.write = 0;

    const uint32_t units = (sizeof(MessageSlot) + length + UNIT - 1) / UNIT + 1;
    const uint32_t capacity = mailbox.capacity;
    uint32_t start = mailbox.write;
    if (start < capacity && start + units > capacity) start = capacity;
    const uint32_t end = start + units;
    if (end - mailbox.read > capacity) {
        const bool firstLap = mailbox.write < capacity;
        sysErr_FatalStopAt(caller, firstLap ? capacity : osMsg_CurrentId(&mailbox), length);
    }
    if (start != mailbox.write) slotAt(mailbox, mailbox.write)->units = SKIP_TO_START;
    mailbox.write = end;
    mailbox.mostUnits = std::max<uint16_t>(mailbox.mostUnits, end - mailbox.read);
    mailbox.pending++;

    const TaskId sender = osTask_CurrentId();
    MessageSlot* slot = slotAt(mailbox, start);
    *slot = {
        .units = static_cast<uint16_t>(units),
        .sender = sender,
        .senderCode = codeAddress(caller),
        .postedRaw = osClock_RawNow(),
        .queueWaitRaw = UINT32_MAX,
        .preemptedRaw = 0,
        .sequence = sequenceOf(sender),
        .state = SLOT_IN_USE,
        .unused = 0,
    };
    *trailerOf(slot) = TRAILER_IN_USE;
    return bodyOf(slot);
}

CallBody* reserveCall(const void* caller, TaskId task, void (*function)(void*), size_t length) {
    CallBody* call = static_cast<CallBody*>(reserve(caller, task, length));
    *call = {};
    call->length = static_cast<uint16_t>(length);
    call->id = OS_MSG_CALL;
    call->kind = MSG_KIND_INLINE;
    call->function = function;
    return call;
}

void sendCopy(const void* caller, TaskId task, uint16_t id, const TaskMessageBody* body) {
    if (id == 0) sysErr_FatalStopAt(caller, 0, 0);
    if (body->length < sizeof *body) sysErr_FatalStopAt(caller, body->length, sizeof *body);
    TaskMessageBody* copy = reserve(caller, task, body->length);
    memcpy(static_cast<void*>(copy), body, body->length);
    copy->id = id;
    copy->kind = MSG_KIND_INLINE;
    osMsg_PostReserved(task);
}

MessageSlot* takeNext(Mailbox* mailbox) {
    if (mailbox->inHand) sysErr_FatalStop(0, 0);
    if (mailbox->read == mailbox->write) return nullptr;
    MessageSlot* slot = slotAt(*mailbox, readPosition(*mailbox));
    mailbox->inHand = slot;
    mailbox->nextInHand = self.lastInHand;
    self.lastInHand = mailbox;
    slot->queueWaitRaw = static_cast<uint32_t>(osClock_RawNow() - slot->postedRaw);
    return slot;
}

void addToHistory(const HistoryEntry& entry) {
    constexpr uint16_t count = std::size(self.history);
    self.history[self.nextHistory] = entry;
    self.nextHistory = (self.nextHistory + 1) % count;
    if (self.nextHistory == self.oldestHistory)
        self.oldestHistory = (self.oldestHistory + 1) % count;
}

// The time in hand counts as preempted for the message whose task this one interrupted.
void leaveInHandStack(Mailbox* mailbox, uint32_t inHandRaw) {
    if (self.lastInHand == mailbox) {
        self.lastInHand = mailbox->nextInHand;
        if (self.lastInHand) self.lastInHand->inHand->preemptedRaw += inHandRaw;
    } else {
        Mailbox* above = self.lastInHand;
        while (above && above->nextInHand != mailbox) above = above->nextInHand;
        if (above) above->nextInHand = mailbox->nextInHand;
    }
    mailbox->nextInHand = nullptr;
}

void raise(MessagePeak* peak, uint32_t value, uintptr_t id) {
    if (value > peak->value) *peak = {value, id};
}

void releaseSlot(Mailbox* mailbox, uintptr_t id) {
    const SchedulerLock lock;
    MessageSlot* slot = mailbox->inHand;
    if (!slot) sysErr_FatalStop(0, 0);
    SlotTrailer* trailer = trailerOf(slot);
    if (slot->state != SLOT_IN_USE || *trailer != TRAILER_IN_USE) {
        const TaskMessageBody& body = *bodyOf(slot);
        const uint32_t start = uint32_t{body.length} << 16 | body.id;
        sysErr_FatalStop(slot->senderCode, mailbox->magic == MAILBOX_OPEN ? start : mailbox->magic);
    }
    slot->state = SLOT_RELEASED;
    *trailer = TRAILER_RELEASED;

    const RawTime taken = slot->postedRaw + slot->queueWaitRaw;
    const uint32_t inHandRaw = static_cast<uint32_t>(osClock_RawNow() - taken);
    const uint32_t ownRaw = inHandRaw - slot->preemptedRaw;
    addToHistory({*slot, ownRaw, mailbox, id});
    leaveInHandStack(mailbox, inHandRaw);
    raise(&mailbox->largest, slot->units, id);
    raise(&mailbox->longestWaitRaw, slot->queueWaitRaw, id);
    raise(&mailbox->longestPreemptedRaw, slot->preemptedRaw, id);
    raise(&mailbox->longestHandlingRaw, ownRaw, id);

    mailbox->inHand = nullptr;
    mailbox->pending--;
    mailbox->read = readPosition(*mailbox) + slot->units;
    if (mailbox->read >= mailbox->capacity) {
        mailbox->read -= mailbox->capacity;
        mailbox->write -= mailbox->capacity;
    }
    self.pendingTotal--;
    if (self.drainWaiter && self.pendingTotal == self.drainWaiter->pending) {
        cyg_semaphore_post(&self.drained);
    }
}

}  // namespace

void osMsg_SendEvent(TaskId task, uint16_t id, uint8_t value) {
    TaskMessageBody* body = reserve(__builtin_return_address(0), task, sizeof(TaskEvent));
    *static_cast<TaskEvent*>(body) = {{sizeof(TaskEvent), id, MSG_KIND_INLINE}, value, {}};
    osMsg_PostReserved(task);
}

void osMsg_Send(TaskId task, const TaskMessageBody* body) {
    sendCopy(__builtin_return_address(0), task, body->id, body);
}

void osMsg_SendHeap(TaskId task, uint16_t id, TaskMessageBody* body) {
    const void* caller = __builtin_return_address(0);
    if (body->kind != MSG_KIND_HEAP_BODY && body->kind != MSG_KIND_INLINE) {
        sysErr_RecordAt(caller, 323, 0, 0);
    }
    if (body->length > OS_MSG_LONGEST_PAYLOAD) {
        sysErr_FatalStopAt(caller, body->length, OS_MSG_LONGEST_PAYLOAD + 1);
    }
    sendCopy(caller, task, id, body);
    osHeap_Free(body);
}

uint8_t osMsg_EventValue(const TaskMessageBody& body) {
    if (body.length < sizeof(TaskEvent)) sysErr_FatalStop(body.length, sizeof(TaskEvent));
    return static_cast<const TaskEvent&>(body).value;
}

void osMsg_PostCall(TaskId task, void (*function)()) {
    const void* caller = __builtin_return_address(0);
    auto* withPayload = reinterpret_cast<void (*)(void*)>(function);
    checkBody(caller, *reserveCall(caller, task, withPayload, sizeof(CallBody)));
    osMsg_PostReserved(task);
}

void* osMsg_ReserveCall(TaskId task, void (*function)(void* payload), uint16_t payloadSize) {
    const void* caller = __builtin_return_address(0);
    CallBody* call;
    if (payloadSize <= LONGEST_INLINE_PAYLOAD) {
        const size_t padded = (payloadSize + UNIT - 1) / UNIT * UNIT;
        call = reserveCall(caller, task, function, INLINE_PAYLOAD_AT + padded);
        call->payload = reinterpret_cast<uint8_t*>(call) + INLINE_PAYLOAD_AT;
    } else {
        void* payload = osHeap_Alloc(payloadSize);
        call = reserveCall(caller, task, function, sizeof(CallBody));
        call->kind = MSG_KIND_HEAP_PAYLOAD;
        call->payload = payload;
    }
    call->payloadSize = payloadSize;
    checkBody(caller, *call);
    return call->payload;
}

void osMsg_PostReserved(TaskId task) {
    Mailbox* mailbox = osTask_Mailbox(task);
    self.pendingTotal++;
    if (KernelThread* receiver = mailbox->waiting) {
        mailbox->waiting = nullptr;
        osTask_WakeThread(receiver);
    }
    cyg_scheduler_unlock();
}

void osMsg_MailboxInit(Mailbox* mailbox, void* ring, uint16_t units,
                       const uint32_t (&limitsRaw)[3]) {
    if (units > MOST_UNITS) sysErr_FatalStop(units, MOST_UNITS);
    if (!cpu_IsRam(ring, units * UNIT)) sysErr_FatalStop(reinterpret_cast<uintptr_t>(ring), 0);
    *mailbox = {.magic = MAILBOX_OPEN, .ring = static_cast<uint8_t*>(ring), .capacity = units};
    std::copy_n(limitsRaw, std::size(limitsRaw), mailbox->limitsRaw);
}

void osMsg_MailboxClose(Mailbox* mailbox) {
    const SchedulerLock lock;
    checkMailbox(*mailbox);
    mailbox->magic = MAILBOX_CLOSED;
    mailbox->ring = nullptr;
}

TaskMessageBody* osMsg_ReceiveBody(Mailbox* mailbox) {
    for (;;) {
        cyg_scheduler_lock();
        if (MessageSlot* slot = takeNext(mailbox)) {
            cyg_scheduler_unlock();
            checkBody(reinterpret_cast<void*>(uintptr_t{slot->senderCode}), *bodyOf(slot));
            return bodyOf(slot);
        }
        if (mailbox->waiting) sysErr_FatalStop(reinterpret_cast<uintptr_t>(mailbox), 0);
        mailbox->waiting = cyg_thread_self();
        cyg_thread_suspend(mailbox->waiting);
        cyg_scheduler_unlock();  // sleeps here, until a message is posted
        if (mailbox->waiting) sysErr_FatalStop(reinterpret_cast<uintptr_t>(mailbox), 0);
    }
}

void osMsg_Release(Mailbox* mailbox, TaskMessageBody* body) {
    const uintptr_t id = idOf(*body);
    if (body->kind == MSG_KIND_HEAP_PAYLOAD) {
        osHeap_Free(static_cast<CallBody*>(body)->payload);
    } else if (body->kind != MSG_KIND_INLINE) {
        sysErr_FatalStop(body->kind, 0);
    }
    releaseSlot(mailbox, id);
}

uintptr_t osMsg_CurrentId(const Mailbox* mailbox) {
    const SchedulerLock lock;
    checkMailbox(*mailbox);
    return mailbox->inHand ? idOf(*bodyOf(mailbox->inHand)) : 0;
}

uint16_t osMsg_PendingTotal() { return self.pendingTotal; }

void osMsg_WaitOthersDrained(Mailbox* mailbox, KernelTick deadline) {
    cyg_scheduler_lock();
    if (self.drainWaiter) sysErr_FatalStop(0, 0);
    self.drainWaiter = mailbox;
    while (self.pendingTotal > mailbox->pending) {
        if (!cyg_semaphore_timed_wait(&self.drained, deadline)) break;
    }
    self.drainWaiter = nullptr;
    cyg_scheduler_unlock();
}

void osMsg_RunCall(const TaskMessageBody& body) {
    const CallBody& call = static_cast<const CallBody&>(body);
    if (call.payload) {
        call.function(call.payload);
    } else {
        reinterpret_cast<void (*)()>(call.function)();
    }
}

void osMsg_HistoryInit() {
    self.nextHistory = self.oldestHistory = 0;
    cyg_semaphore_init(&self.drained, 0);
}

void osMsg_RecordInitRun(Mailbox* mailbox, uint64_t startedRaw, void (*hook)()) {
    const SchedulerLock lock;
    const MessageSlot header{
        .sender = TASK_ID_STARTUP,
        .postedRaw = startedRaw,
        .queueWaitRaw = 1,
        .sequence = osTask_SequenceNumber(),
    };
    const uint32_t ownRaw = static_cast<uint32_t>(osClock_RawNow() - startedRaw);
    addToHistory({header, ownRaw, mailbox, reinterpret_cast<uintptr_t>(hook)});
}
