#include "pers/core/callArbiter.h"

#include <algorithm>
#include <iterator>

#include "cp/task/radioEvents.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/osMsg.h"
#include "platform/osTimer.h"

namespace {

constexpr uint32_t GIVE_WAY_MS = 6000;
constexpr int ERROR_EVENT = 208;

enum SlotState : uint8_t { SLOT_WAITS, SLOT_HOLDS, SLOT_GIVES_WAY };

struct Slot {
    SlotClient* client;  // null: free
    SlotState state;
    bool isUnanswered;
    uint32_t priority;  // 0: no request
    uint32_t heldPriority;
};

enum ArbiterState : uint8_t { ARBITER_IDLE, ARBITER_RUNNING, ARBITER_PREEMPTING, ARBITER_STATES };
enum ArbiterEvent : uint8_t { ON_REQUEST, ON_PREEMPT, ON_CHANGE, ON_NOTHING_LEFT, ARBITER_EVENTS };

constinit struct {
    Slot slots[32];
    Slot* holder;
    Machine machine;
    bool isBusy;  // as announced
    SoftTimer* guard;
} self{};

// Of equals the holder keeps what he has, unless he gives way; else the first one wins.
Slot* bestRequest() {
    Slot* best = self.holder != nullptr && self.holder->state == SLOT_HOLDS ? self.holder : nullptr;
    for (Slot& slot : self.slots) {
        if (slot.priority > (best != nullptr ? best->priority : 0)) best = &slot;
    }
    return best;
}

void setBusy(bool isBusy) {
    if (self.isBusy == isBusy) return;
    self.isBusy = isBusy;
    radioSvc_BroadcastEvent(isBusy ? RADIO_EVENT_CALLS_BUSY : RADIO_EVENT_CALLS_IDLE);
}

void becomeIdle() {
    self.holder = nullptr;
    osTimer_Stop(self.guard);
    setBusy(false);
}

void grant() {
    osTimer_Stop(self.guard);
    Slot* best = bestRequest();
    if (best == nullptr) return machine_Step(self.machine, ON_NOTHING_LEFT);
    setBusy(true);
    if (self.holder != nullptr && self.holder != best && self.holder->state == SLOT_HOLDS) {
        return machine_Step(self.machine, ON_PREEMPT);
    }
    best->isUnanswered = false;
    if (best->state != SLOT_HOLDS) {
        best->state = SLOT_HOLDS;
        best->priority = best->heldPriority;
        self.holder = best;
        best->client->grant(&best->client->argument);
    }
    for (Slot& slot : self.slots) {
        // A callback's own request may have begun a preemption, which answers when it is over.
        if (!slot.isUnanswered || self.machine.state != ARBITER_RUNNING) continue;
        slot.isUnanswered = false;
        slot.state = SLOT_WAITS;
        slot.client->queued(&slot.client->argument);
    }
}

void preempt() {
    self.holder->state = SLOT_GIVES_WAY;
    osTimer_Start(self.guard, GIVE_WAY_MS);
    self.holder->client->preempt(&self.holder->client->argument);
}

constexpr uint8_t next[ARBITER_STATES][ARBITER_EVENTS] = {
    // request, preempt, change, nothing left
    {ARBITER_RUNNING, MACHINE_FATAL, MACHINE_IGNORE, MACHINE_FATAL},       // idle
    {ARBITER_RUNNING, ARBITER_PREEMPTING, ARBITER_RUNNING, ARBITER_IDLE},  // running
    {MACHINE_IGNORE, MACHINE_FATAL, ARBITER_RUNNING, MACHINE_FATAL},       // preempting
};
constexpr MachineAction entered[] = {becomeIdle, grant, preempt};
constexpr MachineTable arbiter = machine_Table(next, entered, ERROR_EVENT);

// The holder's answer may have overtaken the timer's.
void onGuard() {
    if (self.machine.state != ARBITER_PREEMPTING || osTimer_IsRunning(self.guard)) return;
    sysErr_FatalStop(pers_GetSlotHolderPriority(), pers_BestPendingPriority());
}

Slot* findSlot(const SlotClient* client) {
    if (client == nullptr) sysErr_FatalStop();
    const bool isRegistered =
        client->slot < std::size(self.slots) && self.slots[client->slot].client == client;
    return isRegistered ? &self.slots[client->slot] : nullptr;
}

Slot& takeSlot(SlotClient* client) {
    const SchedulerLock lock;
    if (Slot* known = findSlot(client)) return *known;
    Slot* slot = std::ranges::find(self.slots, nullptr, &Slot::client);
    if (slot == std::end(self.slots) || client->slot != SLOT_UNREGISTERED ||
        client->grant == nullptr || client->preempt == nullptr || client->queued == nullptr) {
        sysErr_FatalStop(client->slot, static_cast<uintptr_t>(slot - self.slots));
    }
    client->slot = static_cast<uint8_t>(slot - self.slots);
    *slot = {.client = client};
    return *slot;
}

void release(SlotClient* client) {
    Slot* slot = findSlot(client);
    if (slot == nullptr) return;
    *slot = {.client = client};
    if (slot != self.holder) return;
    self.holder = nullptr;
    machine_Step(self.machine, ON_CHANGE);
}

void stepAside(SlotClient* client) {
    if (pers_IsSlotHolder(client)) machine_Step(self.machine, ON_CHANGE);
}

void unregister(SlotClient* client, SlotCallback done) {
    release(client);
    if (Slot* slot = findSlot(client)) *slot = {};
    client->slot = SLOT_UNREGISTERED;
    if (done != nullptr) done(&client->argument);
}

}  // namespace

void pers_RegisterSlotClient(SlotClient* client, SlotCallback grant, SlotCallback preempt,
                             SlotCallback queued, uintptr_t argument) {
    const uint8_t slot = findSlot(client) != nullptr ? client->slot : SLOT_UNREGISTERED;
    *client = {grant, preempt, queued, argument, slot};
    takeSlot(client);
}

void pers_PostSlotRequest(SlotClient* client, uint32_t priority) {
    osMsg_Call<pers_SlotRequest>(TASK_ID_PERS, client, priority, priority, false, uintptr_t{0});
}
void pers_PostSlotRelease(SlotClient* client) { osMsg_Call<release>(TASK_ID_PERS, client); }
void pers_PostSlotStepAside(SlotClient* client) { osMsg_Call<stepAside>(TASK_ID_PERS, client); }
void pers_PostSlotUnregister(SlotClient* client, SlotCallback done) {
    osMsg_Call<unregister>(TASK_ID_PERS, client, done);
}

void pers_SlotRequest(SlotClient* client, uint32_t priority, uint32_t heldPriority,
                      bool setsArgument, uintptr_t argument) {
    if (priority == 0 || heldPriority == 0) sysErr_FatalStop(priority, heldPriority);
    if (self.guard == nullptr) {
        self.guard = osTimer_CreateFunction([] { osMsg_Call<onGuard>(TASK_ID_PERS); });
        machine_Start(self.machine, arbiter, ARBITER_IDLE);
    }
    Slot& slot = takeSlot(client);
    slot.isUnanswered = true;
    slot.priority = priority;
    slot.heldPriority = heldPriority;
    if (setsArgument) client->argument = argument;
    machine_Step(self.machine, ON_REQUEST);
}

uint32_t pers_GetSlotHolderPriority() { return self.holder != nullptr ? self.holder->priority : 0; }

uint32_t pers_BestPendingPriority() {
    const Slot* best = bestRequest();
    return best != nullptr ? best->priority : 0;
}

bool pers_IsSlotHolder(const SlotClient* client) {
    return self.holder != nullptr && self.holder->client == client;
}
