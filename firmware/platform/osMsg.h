// Messages between tasks. A sender never waits: a full mailbox stops the radio. The most used
// message asks a task to run a function (osMsg_Call).
#pragma once
#include <cstdint>
#include <new>
#include <tuple>
#include <type_traits>

#include "platform/BaseLibrary/tables.h"
#include "platform/osTask.h"
#include "platform/sysErr.h"

enum MsgKind : uint32_t {
    MSG_KIND_INLINE = 0x28,
    MSG_KIND_HEAP_PAYLOAD = 0x5A,
    MSG_KIND_HEAP_BODY = 0x7E,
};

struct TaskMessageBody {
    uint16_t length;
    uint16_t id;
    MsgKind kind;
};
static_assert(sizeof(TaskMessageBody) == 8);

// What osMsg_SendEvent sends.
struct TaskEvent : TaskMessageBody {
    uint8_t value;
    uint8_t unused[3];
};
static_assert(sizeof(TaskEvent) == 12);

constexpr uint16_t OS_MSG_CALL = 0x9400;
constexpr uint16_t OS_MSG_STOP_REQUEST = 0x9401;
constexpr uint16_t OS_MSG_END_TASK = 0x9402;
constexpr uint16_t OS_MSG_LONGEST_PAYLOAD = 2999;

void osMsg_SendEvent(TaskId task, uint16_t id, uint8_t value = 0);
void osMsg_Send(TaskId task, const TaskMessageBody* body);  // a copy; its length tells how much
// Sends a body from osHeap_ and frees it.
void osMsg_SendHeap(TaskId task, uint16_t id, TaskMessageBody* body);
uint8_t osMsg_EventValue(const TaskMessageBody& body);

void osMsg_PostCall(TaskId task, void (*function)());

// The payload's place, to be filled before osMsg_PostReserved. The scheduler stays locked between
// the two: don't wait.
void* osMsg_ReserveCall(TaskId task, void (*function)(void* payload), uint16_t payloadSize);
void osMsg_PostReserved(TaskId task);

template <class M, uint16_t = M::ID>
[[gnu::always_inline]] inline void osMsg_Send(TaskId task,
                                              M message) {  // inline: the sender is the caller
    TaskMessageBody& body = message;
    body = {sizeof(M), M::ID, MSG_KIND_INLINE};
    osMsg_Send(task, &body);
}

template <class... P>
std::tuple<std::decay_t<P>...> osMsg_ArgumentsOf(void (*)(P...));
template <class M>
M osMsg_MessageOf(void (*)(const M&));

// Runs function(arguments) in the given task.
template <auto Function, class... Arguments>
[[gnu::always_inline]] inline void osMsg_Call(TaskId task, Arguments... arguments) {
    using Payload = decltype(osMsg_ArgumentsOf(+Function));
    static_assert(std::is_trivially_destructible_v<Payload>);
    if constexpr (sizeof...(Arguments) == 0) {
        osMsg_PostCall(task, Function);
    } else {
        auto run = [](void* payload) { std::apply(Function, *static_cast<Payload*>(payload)); };
        new (osMsg_ReserveCall(task, run, sizeof(Payload))) Payload(arguments...);
        osMsg_PostReserved(task);
    }
}

struct MsgRow {
    uint16_t id;
    uint16_t size;  // the least length of its message
    void (*run)(const TaskMessageBody&);
};

// A row of a handler table: an id and its handler, which takes nothing or the id's message.
template <uint16_t Id, auto Handler>
constexpr MsgRow on = [] {
    if constexpr (std::is_invocable_v<decltype(Handler)>) {
        return MsgRow{Id, sizeof(TaskMessageBody), [](const TaskMessageBody&) { Handler(); }};
    } else {
        using M = std::remove_cvref_t<decltype(osMsg_MessageOf(+Handler))>;
        if constexpr (!std::is_same_v<M, TaskMessageBody> && !std::is_same_v<M, TaskEvent>) {
            static_assert(M::ID == Id, "the handler takes another message than its row names");
        }
        auto run = [](const TaskMessageBody& body) { Handler(static_cast<const M&>(body)); };
        return MsgRow{Id, sizeof(M), run};
    }
}();

// Hands a message to its row's handler; false when no row has its id.
template <const auto& Rows>
bool osMsg_Dispatch(const TaskMessageBody& body) {
    static_assert(table_IsSortedBy(&MsgRow::id, Rows));
    for (const MsgRow& row : Rows) {
        if (row.id != body.id) continue;
        if (body.length < row.size) sysErr_FatalStop(body.length, row.size);
        row.run(body);
        return true;
    }
    return false;
}

struct MessageSlot {  // in a ring: this, the body, the trailer
    uint16_t units;
    uint16_t sender;
    uint32_t senderCode;  // the address of the call that sent it
    uint64_t postedRaw;
    uint32_t queueWaitRaw;  // all ones until the message is taken
    uint32_t preemptedRaw;  // spent in messages that more urgent tasks took meanwhile
    uint16_t sequence;      // the same in all messages that one event caused
    uint16_t state;
    uint32_t unused;
};
static_assert(sizeof(MessageSlot) == 32);

struct MessagePeak {
    uint32_t value;
    uintptr_t id;  // a deferred call: its function
};

// A ring of messages in units of 8 bytes. Both positions run to twice the capacity, so that a full
// ring differs from an empty one.
struct Mailbox {
    uint32_t magic;
    uint8_t* ring;
    uint16_t capacity;
    uint16_t write;
    uint16_t read;
    uint16_t pending;  // committed and not yet released
    MessageSlot* inHand;
    Mailbox* nextInHand;  // whose message this one's task has interrupted
    KernelThread* waiting;
    MessagePeak largest;  // units
    MessagePeak longestHandlingRaw;
    MessagePeak longestPreemptedRaw;
    MessagePeak longestWaitRaw;
    uint32_t limitsRaw[3];
    uint16_t mostUnits;
};

// A mailbox, as the task loop uses it.
void osMsg_MailboxInit(Mailbox* mailbox, void* ring, uint16_t units,
                       const uint32_t (&limitsRaw)[3]);
void osMsg_MailboxClose(Mailbox* mailbox);
TaskMessageBody* osMsg_ReceiveBody(Mailbox* mailbox);  // waits for a message
void osMsg_Release(Mailbox* mailbox, TaskMessageBody* body);
uintptr_t osMsg_CurrentId(const Mailbox* mailbox);
uint16_t osMsg_PendingTotal();
void osMsg_WaitOthersDrained(Mailbox* mailbox, KernelTick deadline);
void osMsg_RunCall(const TaskMessageBody& body);  // OS_MSG_CALL
void osMsg_HistoryInit();
void osMsg_RecordInitRun(Mailbox* mailbox, uint64_t startedRaw, void (*hook)());
