#include "cp/scan/scanVote.h"

#include <optional>
#include <utility>

#include "cp/scan/eventTimer.h"
#include "cp/scan/scanCheck.h"
#include "cp/scan/scanStep.h"
#include "cp/scan/scanTrace.h"
#include "cp/scan/voteList.h"
#include "platform/BaseLibrary/stateTable.h"
#include "rf/receiver/rxLevel.h"
#include "settings/scanning.h"
#include "storage/config/paramDb.h"

namespace {

constexpr size_t MOST_EVENTS = 10;
constexpr uint32_t DECAY_MS = 10'000;

enum State : uint8_t {
    IDLE,
    RUNNING,
    SUSPENDING,
    RESUMING,  // before it was suspended
    ENDING,
    SUSPENDED,
    SELECTED,  // suspended, on one of its channels
    RESUMED,
    STATES,
};
constexpr uint8_t INPUT_START = 0;  // the events follow
constexpr uint8_t INPUTS = CHECK_EV_START + 1;

constinit struct {
    bool active;
    uint16_t list;
    Machine machine;
    BusyState detection;
    void (*ended)();
    void (*overWithinScan)(bool byRequest);
    ScanTimer<CP_MSG_VOTE_DECAY_TIMER> decay;

    VoteEvent events[MOST_EVENTS];
    size_t first;
    size_t waiting;
    std::optional<VoteEvent> internal;
    bool runs;
} self{};

// --- The control machine

void pauseBoth() {
    scanVote_PushRing(STEP_EV_PAUSE);
    scanVote_PushRing(CHECK_EV_PAUSE);
}

void rest() {}

void tellStarted() {
    if (scanVote_IsWithinScan()) return;
    const ChannelEntry channel = scanVote_Entry(scanStep_Current()).channel;
    osMsg_Send(TASK_ID_PERS,
               ScanStarted{.list = self.list, .channel = channel, .startValue = channel});
}

void beginEnd() {
    if (scanStep_OnChannel()) osMsg_SendEvent(TASK_ID_PERS, CP_SCAN_GOES_ON);
    pauseBoth();
}

void tellSuspended() {
    scanVote_NoteLeft();
    osMsg_Send(TASK_ID_PERS, ScanSuspended{.list = self.list});
}

void jump() { scanVote_PushRing(STEP_EV_JUMP); }

void resumeBoth() {
    scanVote_PushRing(STEP_EV_RESUME);
    scanVote_PushRing(CHECK_EV_RESUME);
    scanHold_AfterResume();
    osMsg_Send(TASK_ID_PERS, ScanResumed{.list = self.list});
}

constexpr MachineAction entered[] = {rest,     tellStarted,   pauseBoth, rest,
                                     beginEnd, tellSuspended, jump,      resumeBoth};

constexpr uint8_t bad = MACHINE_ERROR;
// clang-format off
constexpr uint8_t next[STATES][INPUTS] = {
    // start  suspend     end     paused     resume    select
    {RUNNING, bad,        bad,    IDLE,      bad,      bad},       // IDLE
    {bad,     SUSPENDING, ENDING, bad,       bad,      bad},       // RUNNING
    {bad,     bad,        ENDING, SUSPENDED, RESUMING, bad},       // SUSPENDING
    {bad,     bad,        ENDING, RESUMED,   bad,      bad},       // RESUMING
    {bad,     bad,        ENDING, IDLE,      bad,      bad},       // ENDING
    {bad,     bad,        IDLE,   bad,       RESUMED,  SELECTED},  // SUSPENDED
    {bad,     bad,        ENDING, bad,       RESUMED,  SELECTED},  // SELECTED
    {bad,     SUSPENDING, ENDING, bad,       bad,      bad},       // RESUMED
};
// clang-format on
constexpr MachineTable table = machine_Table(next, entered, 352);

void scanVote_Dispatch(VoteEvent event) {
    if (event >= STEP_EV_JUMP) return scanStep_OnEvent(event);
    if (event >= CHECK_EV_START) return scanCheck_OnEvent(event);
    machine_Step(self.machine, event + 1);
}

// --- What the receiver tells of a channel

void onDetection(VoteEvent event) {
    self.detection = chanStat_BusyState();
    scanVote_PushRing(event);
    scanVote_RunEvents();
}
void postLevel(int16_t, uint32_t, RxDetector, RxDetectorState) {
    osMsg_Call<onDetection>(TASK_ID_CP, CHECK_EV_LEVEL);
}
void postBusyKnown() { osMsg_Call<onDetection>(TASK_ID_CP, CHECK_EV_BUSY_KNOWN); }

// --- Start and end

// False: there is nothing to choose from.
bool begin(uint16_t list, ChannelEntry talksOn, void (*overWithinScan)(bool byRequest)) {
    if (scanVote_BuildList(list) < 2) return false;
    self = {.active = true, .list = list, .overWithinScan = overWithinScan, .decay = self.decay};
    convUsage_ResetIdle();
    scanTimer_Start(self.decay, DECAY_MS);
    scanHold_Create();
    scanStep_Create(talksOn);
    scanCheck_Create();
    scanTrace_OnStart();
    machine_Start(self.machine, table);
    machine_Step(self.machine, INPUT_START);
    return true;
}

void scanVote_Stop() {
    self.active = false;
    scanTrace_VoteEnds();
    scanCheck_Destroy();
    scanStep_Destroy();
    scanHold_Destroy();
    scanTimer_Stop(self.decay);
    scanVote_SetNotifyHooks(false);
    convAdapt_CancelTune();
}

void scanVote_EndNotice() {
    const auto ended = std::exchange(self.ended, nullptr);
    if (self.overWithinScan) {
        self.overWithinScan(true);
    } else {
        osMsg_Send(TASK_ID_PERS, ScanEnded{.list = self.list});
    }
    if (ended) ended();
}

// --- Nuisance delete

std::optional<ScanDeleteRefusal> objectionToDelete() {
    if (scanHold_CallActive()) return SCAN_KEEPS_AS_BUSY;
    if (scanHold_IsHeld() || scanVote_IsSuspended()) return SCAN_KEEPS_NO_MEMBER;
    if (!scanStep_OnChannel()) return SCAN_KEEPS_AS_SEARCHING;
    if (scanVote_UsableCount() <= 1) return SCAN_KEEPS_LAST_MEMBER;
    return std::nullopt;
}

}  // namespace

void scanVote_PushRing(VoteEvent event) {
    if (!self.active || self.waiting == MOST_EVENTS) return;
    self.events[(self.first + self.waiting++) % MOST_EVENTS] = event;
}

void scanVote_RaiseInternal(VoteEvent event) {
    if (!self.internal) self.internal = event;
}

void scanVote_RunEvents() {
    if (!self.active || std::exchange(self.runs, true)) return;
    self.internal.reset();
    while (self.waiting != 0) {
        const VoteEvent event = self.events[self.first];
        self.first = (self.first + 1) % MOST_EVENTS;
        self.waiting--;
        scanVote_Dispatch(event);
        while (self.internal) scanVote_Dispatch(*std::exchange(self.internal, std::nullopt));
    }
    self.runs = false;
    if (self.machine.state != IDLE) return;
    scanVote_Stop();
    scanVote_EndNotice();
}

uint16_t scanVote_List() { return self.list; }
bool scanVote_ChecksSignal() { return paramDb_ReadField(scanList_voteChecksTone, self.list) == 1; }
BusyState scanVote_Detection() { return self.detection; }
void scanVote_SetDetection(BusyState busy) { self.detection = busy; }

void scanVote_SetNotifyHooks(bool on) {
    if (on) {
        chanStat_SetHook(postBusyKnown);
        rx_AddLevelListener(postLevel, 0, RX_DETECTOR_CHANNEL, false);
    } else {
        chanStat_ClearHook(postBusyKnown);
        rx_RemoveLevelListener(postLevel);
    }
}

bool scanVote_IsWithinScan() { return self.overWithinScan != nullptr; }

void scanVote_OnNobodyThere() {
    scanVote_Stop();
    self.overWithinScan(false);
}

void scanVote_Start(uint16_t list, bool held, ChannelEntry talksOn) {
    if (!begin(list, talksOn, nullptr)) {
        return osMsg_Send(TASK_ID_PERS, ScanRefused{.list = list, .reason = SCAN_REFUSED_NO_VOTE});
    }
    if (held) {
        scanHold_HoldNow();
    } else {
        scanVote_PushRing(STEP_EV_LEAVE);
    }
    scanVote_RunEvents();
}

void scanVote_StartWithinScan(uint16_t list, void (*over)(bool byRequest)) {
    if (!begin(list, SCAN_NO_CHANNEL, over)) return over(false);
    scanVote_PushRing(STEP_EV_LEAVE);
    scanVote_RunEvents();
}

void scanVote_End(void (*ended)()) {
    self.ended = ended;
    scanVote_PushRing(CONTROL_EV_END);
}
void scanVote_Suspend() { scanVote_PushRing(CONTROL_EV_SUSPEND); }
void scanVote_Resume() { scanVote_PushRing(CONTROL_EV_RESUME); }

void scanVote_Select(ChannelEntry channel) {
    scanVote_PushRing(CONTROL_EV_SELECT);
    scanStep_Select(scanVote_FindChannel(channel));
}

void scanVote_GoTo(ChannelEntry channel) {
    if (scanVote_IsSuspended()) return;  // PERS asks again when it has resumed
    scanVote_PushRing(STEP_EV_JUMP);
    scanStep_Select(scanVote_FindChannel(channel));
    scanHold_GoToChannel();
}

void scanVote_DeleteChannel() {
    if (const auto objection = objectionToDelete()) {
        return osMsg_Send(TASK_ID_PERS, ScanDeleteRefused{.reason = *objection});
    }
    scanVote_Delete(scanStep_Current());
    scanHold_ResumeAfterDelete();
    scanStep_SetCurrent(scanWalk_Restart());
    osMsg_SendEvent(TASK_ID_PERS, CP_SCAN_CHANNEL_DELETED);
}

void scanVote_OnChannelEntered() {
    scanVote_NoteEntered();
    scanVote_PushRing(STEP_EV_ENTERED);
    scanVote_PushRing(CHECK_EV_ENTERED);
}

void scanVote_OnChannelUnusable() {
    scanVote_PushRing(STEP_EV_NOT_ENTERED);
    scanVote_PushRing(CHECK_EV_NOT_ENTERED);
}

void scanVote_OnVerdict(bool qualified, BusyState busy) {
    self.detection = busy;
    scanVote_PushRing(qualified ? STEP_EV_QUALIFIED : STEP_EV_NOT_QUALIFIED);
    if (!chanSweep_IsRunning()) scanVote_PushRing(qualified ? CHECK_EV_SIGNAL : CHECK_EV_NO_SIGNAL);
    scanVote_RunEvents();
    scanHold_ResumeCheck();
    scanVote_RunEvents();
}

void scanVote_DecayDetectSettings() {
    if (!scanTimer_TakeExpiry(self.decay)) return;
    scanVote_RelaxDetectSettings();
    scanTimer_Start(self.decay, DECAY_MS);
}

bool scanVote_IsEngaged() { return self.active; }
bool scanVote_IsSuspended() {
    return self.active && self.machine.state != RUNNING && self.machine.state != RESUMED;
}
bool scanVote_IsOnChannel() { return self.active && scanStep_OnChannel(); }
bool scanVote_WantsEnteredEvents() {
    if (!self.active || self.machine.state == SUSPENDED) return false;
    return self.machine.state != SELECTED || !scanStep_OnChannel();
}
