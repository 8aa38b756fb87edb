#include "cp/audio/lastOver.h"

#include <ctime>
#include <utility>

#include "hal/dsp/dspCommands.h"
#include "platform/BaseLibrary/slotPool.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osMsg.h"

namespace {

constexpr uint32_t POLL_MS = 10, LOCKS = 32;
constexpr uint16_t RECORDING_TENTHS = 100;
constexpr int ERROR_EVENT = 213, ERROR_LOCKS = 424;

enum LastOverEvent : uint8_t {
    LO_EV_MARK_START,
    LO_EV_STARTED,
    LO_EV_MARK_END,
    LO_EV_ENDED,
    LO_EV_DELETE,
    LO_EV_DELETED,
    LO_EV_DISABLED,
    LO_EV_ENABLED,
    LO_EV_POLL,
    LAST_OVER_EVENTS,
};

constinit struct {
    Machine machine;
    bool isActive;
    bool isWanted;
    bool isToBeDeleted;
    bool isDisabled;
    TimeoutHolder poll;
    SlotPool locks;
} self{};

void step(LastOverEvent event) { machine_Step(self.machine, event); }

// True: what had to wait has been taken up.
bool takeUpObstacle() {
    if (!self.isToBeDeleted && !self.isDisabled) return false;
    step(self.isToBeDeleted ? LO_EV_DELETE : LO_EV_DISABLED);
    return true;
}

// This DSP has no commands for the three marks: the poll moves the machine on.
void awaitDsp() { baseLib_TimeoutArm(&self.poll, POLL_MS); }

void lastOver_ToIdle() {
    baseLib_TimeoutDisable(&self.poll);
    if (!takeUpObstacle() && self.isWanted) step(LO_EV_MARK_START);
}

void lastOver_SendDelete() {
    self.isToBeDeleted = false;
    awaitDsp();
}

void lastOver_EnterDisabled() {}

void lastOver_Started() {
    baseLib_TimeoutDisable(&self.poll);
    if (!takeUpObstacle() && !self.isWanted) step(LO_EV_MARK_END);
}

void lastOver_StartFailed() {
    self.isWanted = false;
    step(LO_EV_MARK_END);
}

constexpr uint8_t _ = MACHINE_IGNORE, X = MACHINE_ERROR;
// clang-format off
constexpr uint8_t next[LAST_OVER_STATES][LAST_OVER_EVENTS] = {
    // mark start   started         mark end     ended      delete         deleted    disabled       enabled    poll
    {LoStarting_St, X,              _,           X,         LoDeleting_St, X,         LoDisabled_St, X,         X},                 // idle
    {_,             X,              _,           X,         _,             LoIdle_St, _,             X,         LoIdle_St},         // deleting
    {_,             X,              _,           X,         _,             X,         _,             LoIdle_St, X},                 // disabled
    {_,             LoRecording_St, _,           X,         _,             X,         _,             X,         LoStartFailed_St},  // starting
    {_,             X,              LoEnding_St, X,         LoEnding_St,   X,         LoEnding_St,   X,         X},                 // recording
    {_,             X,              _,           LoIdle_St, _,             X,         _,             X,         LoIdle_St},         // ending
    {_,             X,              LoEnding_St, X,         _,             X,         _,             X,         X},                 // start failed
};
// clang-format on
constexpr MachineAction entered[] = {
    lastOver_ToIdle, lastOver_SendDelete, lastOver_EnterDisabled, awaitDsp, lastOver_Started,
    awaitDsp,        lastOver_StartFailed};
constexpr MachineTable table = machine_Table(next, entered, ERROR_EVENT);

bool canRecord() { return dsp_Cmd37() == 1; }

void markStart() {
    self.isWanted = canRecord();
    if (self.isWanted) step(LO_EV_MARK_START);
}

void markEnd() {
    self.isWanted = false;
    step(LO_EV_MARK_END);
}

void deleteRecording() {
    self.isToBeDeleted = true;
    step(LO_EV_DELETE);
}

void lastOver_OnFirstLock() {
    self.isDisabled = true;
    osMsg_Call<step>(TASK_ID_CP, LO_EV_DISABLED);
}

void lastOver_OnLastUnlock() {
    if (!self.isActive) return;
    self.isDisabled = false;
    osMsg_Call<step>(TASK_ID_CP, LO_EV_ENABLED);
}

}  // namespace

void lastOver_Init() {
    lastOver_Shutdown();
    self = {};
    baseLib_TimeoutInit(&self.poll, [](TimeoutHolder*) { step(LO_EV_POLL); });
    machine_Start(self.machine, table, LoIdle_St);
    const uint32_t locks =
        baseLib_SlotPoolInit(&self.locks, LOCKS, lastOver_OnFirstLock, lastOver_OnLastUnlock);
    if (locks < LOCKS) sysErr_Record(ERROR_LOCKS, locks);
    self.isActive = true;
}

void lastOver_Shutdown() {
    if (!self.isActive) return;
    self.isActive = false;
    self.machine = {};
    baseLib_TimeoutCancel(&self.poll);
    baseLib_SlotPoolClose(&self.locks);
}

void lastOver_MarkStart() { osMsg_Call<markStart>(TASK_ID_CP); }
void lastOver_MarkEnd() { osMsg_Call<markEnd>(TASK_ID_CP); }
void lastOver_Delete() { osMsg_Call<deleteRecording>(TASK_ID_CP); }

void lastOver_Disable(int* handle) {
    if (*handle == LAST_OVER_NO_LOCK && self.isActive)
        *handle = baseLib_SlotPoolAcquire(&self.locks);
}

void lastOver_Enable(int* handle) {
    const int lock = std::exchange(*handle, LAST_OVER_NO_LOCK);
    if (lock != LAST_OVER_NO_LOCK && self.isActive)
        baseLib_SlotPoolRelease(&self.locks, static_cast<uint32_t>(lock));
}

uint16_t lastOver_AvailableTime() { return canRecord() ? RECORDING_TENTHS : 0; }

bool lastOver_GetStopTime(tm* time) {
    *time = {};
    return false;
}

LastOverState lastOver_State() { return static_cast<LastOverState>(self.machine.state); }

void lastOver_OnStarted() { step(LO_EV_STARTED); }
void lastOver_OnEnded() { step(LO_EV_ENDED); }
void lastOver_OnDeleted() { step(LO_EV_DELETED); }
