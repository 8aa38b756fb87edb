#include "cp/channel/contextSwitch.h"

#include <utility>

#include "platform/BaseLibrary/stateTable.h"
#include "platform/osMsg.h"
#include "rf/receiver/rfMonitor.h"
#include "storage/config/dbGet.h"

namespace {

enum ContextSwitchState : uint8_t {
    CsIdle_St,
    CsCreating_St,
    CsKindEntering_St,
    CsKindStarting_St,
    CsActive_St,
    CsKindStopping_St,
    CsReleasing_St,
    CsKindEnding_St,
    CsWaitSwitch_St,
    CsClearing_St,
    CONTEXT_SWITCH_STATES,
};

enum ContextSwitchEvent : uint8_t {
    CTX_EV_SWITCH,
    CTX_EV_CONFIGURED,
    CTX_EV_CLEAR,
    CTX_EV_KIND_ENTERED,
    CTX_EV_KIND_STARTED,
    CTX_EV_KIND_STOPPED,
    CTX_EV_RELEASED,
    CTX_EV_KIND_ENDED,
    CTX_EV_MAY_SWITCH,
    CONTEXT_SWITCH_EVENTS,
};

struct Context {
    const ChannelHandlerSet* handlers;
    ContextRecord* record;
};

constinit struct {
    Machine machine;
    ContextRequest request;
    Context pending;
    Context current;
} self{};

template <ContextSwitchEvent Event>
void step() {
    machine_Step(self.machine, Event);
}
template <ContextSwitchEvent Event>
void postStep() {
    osMsg_Call<step<Event>>(TASK_ID_CP);
}

void destroy(Context& context) {
    if (context.handlers && context.handlers->destroy) context.handlers->destroy(context.record);
    context = {};
}
void tellEntered(const Context& context) {
    if (context.handlers->entered) context.handlers->entered(context.record);
}

TxPathMode pathOf(ContextKind contextKind) {
    switch (contextKind) {
        case CONTEXT_DMR:
            return TX_PATH_DSP;
        case CONTEXT_KIND_2:
            return TX_PATH_DSP_2;
        case CONTEXT_CONVENTIONAL:
        case CONTEXT_KIND_1:
        case CONTEXT_KINDS:
        case CONTEXT_NONE:
            break;
    }
    return TX_PATH_NORMAL;
}

// --- What the states do

void idle() {
    if (self.request == CONTEXT_LEAVE) {
        // Whoever has asked hears of it too, though the context may have been a sweep's.
        const bool wasOthers = self.pending.handlers != self.current.handlers;
        destroy(self.current);
        if (wasOthers) destroy(self.pending);
    }
    self.pending = {};
    self.current = {};
}

// A probe works with the present context's frequencies.
void createProbe(ContextRecord* record) {
    if (!self.current.record) machine_FatalStop(self.machine);
    const ContextKind contextKind = record->contextKind;
    *record = *self.current.record;
    record->contextKind = contextKind;
}

void create() {
    const ChannelHandlerSet* handlers = self.pending.handlers;
    if (!handlers || !handlers->create) machine_FatalStop(self.machine);
    ContextRecord* record = self.pending.record = handlers->create();
    if (!record) machine_FatalStop(self.machine);
    if (dbGet_FlagA()) {
        record->contextKind = CONTEXT_CONVENTIONAL;
        dbGet_SetFlagA(false);
    }
    if (self.request == CONTEXT_PROBE) {
        createProbe(record);
        if (pathOf(record->contextKind) == pathOf(self.current.record->contextKind)) {
            return step<CTX_EV_CONFIGURED>();
        }
    }
    ctxParam_Take(*record);
    ctxParam_Configure(pathOf(record->contextKind), step<CTX_EV_CONFIGURED>);
}

void enterKind() {
    const ContextKind contextKind = self.pending.record->contextKind;
    if (!ctxKind_Enter(contextKind)) {
        sysErr_Record(596, contextKind);
        machine_FatalStop(self.machine);
    }
    step<CTX_EV_KIND_ENTERED>();
}

void startKind() {
    ContextRecord* record =
        self.request == CONTEXT_PROBE ? self.current.record : self.pending.record;
    if (self.pending.handlers->prepare) self.pending.handlers->prepare(record);
    if (!ctxKind_Start(self.pending.record->contextKind, record, postStep<CTX_EV_KIND_STARTED>)) {
        machine_FatalStop(self.machine);
    }
}

void activate() {
    if (self.request == CONTEXT_PROBE) {
        tellEntered(self.pending);
        return destroy(self.pending);
    }
    destroy(self.current);
    self.current = std::exchange(self.pending, {});
    tellEntered(self.current);
    rfMon_ForceRxAlarm();  // the new frequency counts as locked until the monitor knows better
}

void stopKind() {
    if (ctxKind_Stop(postStep<CTX_EV_KIND_STOPPED>)) return;
    sysErr_Record(700, ctxKind_CurrentIndex());
    postStep<CTX_EV_KIND_STOPPED>();
}

void release() {
    const ChannelHandlerSet* handlers = self.current.handlers;
    const bool released = self.request == CONTEXT_PROBE || !handlers->release ||
                          handlers->release(self.current.record, postStep<CTX_EV_RELEASED>);
    if (released) step<CTX_EV_RELEASED>();
}

void endKind() {
    if (!ctxKind_End()) {
        sysErr_Record(741);
        machine_FatalStop(self.machine);
    }
    step<CTX_EV_KIND_ENDED>();
}

// Whoever waits for a message of the old context gets it before the new one comes.
void waitForOthers() {
    if (self.request == CONTEXT_LEAVE) return step<CTX_EV_CLEAR>();
    const bool stays = self.request == CONTEXT_PROBE;
    const auto mustWait = self.pending.handlers->waitsForOthers;
    if (mustWait ? !mustWait(stays) : stays) return postStep<CTX_EV_MAY_SWITCH>();
    osTask_PostWhenIdle(
        [](uintptr_t) -> uintptr_t {
            step<CTX_EV_MAY_SWITCH>();
            return 0;
        },
        0);
}

void clear() {
    ctxParam_Clear();
    ctxParam_Configure(TX_PATH_NORMAL, step<CTX_EV_CONFIGURED>);
}

constexpr MachineAction entered[] = {
    idle, create, enterKind, startKind, activate, stopKind, release, endKind, waitForOthers, clear,
};

struct Transition {
    ContextSwitchState from;
    ContextSwitchEvent event;
    ContextSwitchState to;
};
constexpr Transition transitions[] = {
    // every other event stops the radio
    {CsIdle_St, CTX_EV_SWITCH, CsCreating_St},
    {CsCreating_St, CTX_EV_CONFIGURED, CsKindEntering_St},
    {CsCreating_St, CTX_EV_CLEAR, CsClearing_St},
    {CsKindEntering_St, CTX_EV_KIND_ENTERED, CsKindStarting_St},
    {CsKindStarting_St, CTX_EV_KIND_STARTED, CsActive_St},
    {CsActive_St, CTX_EV_SWITCH, CsKindStopping_St},
    {CsKindStopping_St, CTX_EV_KIND_STOPPED, CsReleasing_St},
    {CsReleasing_St, CTX_EV_RELEASED, CsKindEnding_St},
    {CsKindEnding_St, CTX_EV_KIND_ENDED, CsWaitSwitch_St},
    {CsWaitSwitch_St, CTX_EV_CLEAR, CsClearing_St},
    {CsWaitSwitch_St, CTX_EV_MAY_SWITCH, CsCreating_St},
    {CsClearing_St, CTX_EV_CONFIGURED, CsIdle_St},
};

struct Cells {
    uint8_t next[CONTEXT_SWITCH_STATES][CONTEXT_SWITCH_EVENTS];
};
constexpr Cells cells = [] {
    Cells filled{};
    for (auto& row : filled.next) {
        for (uint8_t& cell : row) cell = MACHINE_FATAL;
    }
    for (const Transition& t : transitions) filled.next[t.from][t.event] = t.to;
    return filled;
}();
constexpr MachineTable table = machine_Table(cells.next, entered, 822);

bool isIn(ContextSwitchState state) { return self.machine.table && self.machine.state == state; }

}  // namespace

void ctxSw_Init() {
    ctxParam_Init();
    if (!self.machine.table) machine_Start(self.machine, table);
    ctxKind_RegisterMonitors();
}

ContextAnswer ctxSw_RequestSwitch(ContextRequest request, const ChannelHandlerSet& handlers) {
    if (ctxSw_IsChanging()) return CONTEXT_CHANGES_ALREADY;
    if (ctxSw_IsSwitchIdle() && request != CONTEXT_ENTER) return CONTEXT_HAS_NONE;
    if (ctxKind_IsBusy()) return CONTEXT_TRANSMITS;
    if (self.pending.record) sysErr_Record(351);
    if (self.pending.handlers) sysErr_Record(352);
    self.request = request;
    self.pending = {.handlers = &handlers, .record = nullptr};
    step<CTX_EV_SWITCH>();
    return CONTEXT_SWITCHES;
}

bool ctxSw_IsSwitchIdle() { return isIn(CsIdle_St); }
bool ctxSw_IsActive() { return isIn(CsActive_St); }
bool ctxSw_IsChanging() { return !ctxSw_IsSwitchIdle() && !ctxSw_IsActive(); }
