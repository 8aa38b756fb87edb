#include "trunking/hunting/huntController.h"

#include <algorithm>
#include <utility>

#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osTimer.h"
#include "trunking/hunting/huntAdjacent.h"
#include "trunking/hunting/huntBackground.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/huntResults.h"
#include "trunking/hunting/huntSearch.h"
#include "trunking/hunting/vnCheck.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint32_t STEP_MS = 40;
constexpr uint32_t WARM_UP_STEP_MS = 70, WARM_UP_MS = 5000;

struct Request {
    HuntKind kind;
    uint16_t key;
    uint16_t value;
};

enum Pending : uint8_t { PENDING_NONE, PENDING_COMMAND, PENDING_STOP };

void onStepTime(TimeoutHolder*);
void endWarmUp(TimeoutHolder*);

constinit struct {
    bool initialised;
    HuntKind kind;
    HuntKind lastKind;
    HuntPhase phase;
    uintptr_t number;  // of the hunt: what is on its way for an older one is dropped

    Request request;
    bool startDeferred;  // until the protocol has closed its channel
    Pending pending;
    Request pendingCommand;
    HuntReport report;
    uint16_t lastTried;

    SoftTimer* huntTimer;
    bool expired;
    TimeoutHolder warmUp{.callback = endWarmUp};
    uint32_t stepMs = STEP_MS;
    TimeoutHolder stepTimer{.callback = onStepTime};
    void (*nextStep)();  // while it runs

    bool hasCallServiceSet;
    BoundedList<uint16_t, HUNT_MOST_CHANNELS> callServiceSet;
} self{};

void onStepTime(TimeoutHolder*) { std::exchange(self.nextStep, nullptr)(); }

void endWarmUp(TimeoutHolder*) {
    baseLib_TimeoutCancel(&self.warmUp);
    hunt_SetStepTime(STEP_MS);
}

void forgetSite() {
    hunt_SetLastControlChannel(0, TRUNK_MODE_NONE);
    hunt_SetActiveConnection(true);
    hunt_SetSiteHunt(false, 0);
}

void reset(bool forget) {
    if (!self.huntTimer) self.huntTimer = osTimer_CreateFunction([] { hunt_SetHuntExpired(true); });
    hunt_EndHunt();
    hunt_SetStepTime(WARM_UP_STEP_MS);
    baseLib_TimeoutArm(&self.warmUp, WARM_UP_MS);
    hunt_InitCallServiceSet();
    self.pending = PENDING_NONE;
    if (forget) forgetSite();
    hunt_BuildChannelList(false);
    hunt_FreeResults();
    vn_ClearTriedChannels();
    hunt_ClearExcludedChannels();
    hunt_ResetBackgroundContext();
    self.initialised = true;
}

// --- The hunts that try no channel

void returnToControl(HuntKind kind, HuntTraceCode trace) {
    const auto [key, mode] = hunt_GetLastControlPair();
    hunt_TraceHuntEvent(trace, key);
    hunt_SetKind(kind);
    hunt_SetPhase(HUNT_PHASE_SEARCHING);
    const bool isKnown = key != 0 && hunt_IsChannelInBandPlan(key);
    hunt_OnHuntFinished(isKnown ? HUNT_OUTCOME_FOUND : HUNT_OUTCOME_NOT_FOUND, key, mode, kind);
}

void restart() {
    hunt_ResetPersistProtocol();
    hunt_SetPersistWord18(1);
    forgetSite();
    hunt_BuildChannelList(false);
    hunt_SetCurrentSystemNumber(0);
    hunt_ClearExcludedChannels();
    hunt_EndSendsGroupsOverride();
    hunt_ResetBackgroundContext();
    hunt_StartPreferredHunt(HUNT_KIND_PREFERRED);
}

// A DMR channel that is named without its timeslot is taken in the one that the settings name.
void holdSite(uint16_t key) {
    if (key != 0 && !(key & HUNT_KEY_SLOTS) && hunt_GetSystemKind() == HUNT_SYSTEM_DMR) {
        key = hunt_MakeHuntKey(key, hunt_FirstVariant().first).key;
    }
    hunt_SetKind(HUNT_KIND_SITE);
    hunt_SetSiteHunt(true, key);
    hunt_SetKind(HUNT_KIND_NONE);
    hunt_SetPhase(HUNT_PHASE_IDLE);
    if (key == 0) return restart();
    hunt_SetHuntingFlag(false);
    hunt_OnHuntFinished(HUNT_OUTCOME_FOUND, key, hunt_ModeOfKey(key), HUNT_KIND_SITE);
}

// --- Starting

void continueHunt() {
    const HuntKind kind = self.kind;
    if (kind == HUNT_KIND_ADJACENT) return hunt_ContinueAdjacentHunt();
    if (kind == HUNT_KIND_PREFERRED || kind == HUNT_KIND_PREFERRED_BETWEEN) {
        return hunt_ContinuePreferredHunt();
    }
    if (kind == HUNT_KIND_COMPREHENSIVE) return hunt_ContinueComprehensiveHunt();
    if ((kind == HUNT_KIND_BACKGROUND || kind == HUNT_KIND_VOTE) && hunt_GetServiceChannel() != 0) {
        return hunt_StartSingleHunt(hunt_GetServiceChannel());
    }
    hunt_StartPreferredHunt(HUNT_KIND_PREFERRED);
}

void hunt_StartRequestedHunt() {
    self.number++;
    if (!osTimer_IsRunning(self.huntTimer)) {
        hunt_SetHuntExpired(false);
        osTimer_Start(self.huntTimer, hunt_LongestSearchSeconds() * 1000);
    }
    const auto [kind, key, value] = self.request;
    switch (kind) {
        case HUNT_KIND_IN_CALL:
            return returnToControl(kind, HUNT_TRACE_IN_CALL_HUNT);
        case HUNT_KIND_RESUMING:
            return returnToControl(kind, HUNT_TRACE_RESUMING_HUNT);
        case HUNT_KIND_SINGLE:
            return hunt_StartSingleHunt(key);
        case HUNT_KIND_ADJACENT:
            hunt_ResetBackgroundContext();
            return hunt_StartAdjacentHunt();
        case HUNT_KIND_PREFERRED:
            hunt_ResetBackgroundContext();
            return hunt_StartPreferredHunt(kind);
        case HUNT_KIND_PREFERRED_BETWEEN:
            return hunt_StartPreferredHunt(kind);
        case HUNT_KIND_COMPREHENSIVE:
            hunt_ResetBackgroundContext();
            return hunt_StartComprehensiveHunt();
        case HUNT_KIND_BACKGROUND:
            return hunt_StartBackgroundPreHunt();
        case HUNT_KIND_VOTE:
            return vn_Start(key, value);
        case HUNT_KIND_SITE:
            return holdSite(key);
        case HUNT_KIND_RESTART:
            return restart();
        case HUNT_KIND_CONTINUE:
            return continueHunt();
        case HUNT_KIND_MOVE:
            return hunt_StartMoveHunt(key);
        case HUNT_KIND_NONE:
            break;
    }
    sysErr_Record(345, kind);
}

void startDeferred() {
    if (std::exchange(self.startDeferred, false)) hunt_StartRequestedHunt();
}

void hunt_RequestHunt(Request request) {
    if (request.kind == HUNT_KIND_NONE) return;
    const bool inService = request.kind == HUNT_KIND_BACKGROUND || request.kind == HUNT_KIND_VOTE;
    if (!inService) hunt_EnterHunting(request.kind, request.key);
    self.request = request;
    if (!inService && !self.startDeferred) {
        self.startDeferred = hunt_SetTunedCallback([] { osMsg_Call<startDeferred>(TASK_ID_CP); });
    }
    if (inService || !self.startDeferred) hunt_StartRequestedHunt();
}

bool isRunning() { return self.phase != HUNT_PHASE_IDLE; }

void refuse(HuntKind command) {
    hunt_OnHuntResult(HUNT_OUTCOME_REFUSED, 0, TRUNK_MODE_NONE, command);
}

// --- Reports

uintptr_t hunt_DispatchReport(uintptr_t number) {
    if (number != self.number) return 0;
    const HuntReport report = self.report;
    switch (isRunning() ? self.kind : HUNT_KIND_NONE) {
        case HUNT_KIND_SINGLE:
            hunt_OnSingleReport(report);
            break;
        case HUNT_KIND_ADJACENT:
            hunt_OnAdjacentReport(report);
            break;
        case HUNT_KIND_PREFERRED:
        case HUNT_KIND_PREFERRED_BETWEEN:
            hunt_OnPreferredReport(report);
            break;
        case HUNT_KIND_COMPREHENSIVE:
            hunt_OnComprehensiveReport(report);
            break;
        case HUNT_KIND_BACKGROUND:
            hunt_OnBackgroundReport(report);
            break;
        case HUNT_KIND_VOTE:
            vn_OnReport(report);
            break;
        case HUNT_KIND_MOVE:
            hunt_OnMoveReport(report);
            break;
        case HUNT_KIND_NONE:
        case HUNT_KIND_IN_CALL:
        case HUNT_KIND_RESUMING:
        case HUNT_KIND_SITE:
        case HUNT_KIND_RESTART:
        case HUNT_KIND_CONTINUE:
            sysErr_Record(91, self.kind);
            break;
    }
    return 0;
}

void onReport(const HuntReport& report) {
    self.report = report;
    osTask_RunWhenIdle(hunt_DispatchReport, self.number);
}

void tellMachine(HuntOutcome outcome, uint16_t key, TrunkMode mode, HuntKind kind) {
    self.phase = HUNT_PHASE_IDLE;  // kind and results stay, for a request to continue
    hunt_OnHuntResult(outcome, key, mode, kind);
}

void followFailedHunt() {
    const HuntKind kind = self.kind;
    switch (kind) {
        case HUNT_KIND_IN_CALL:
            return tellMachine(HUNT_OUTCOME_NOT_FOUND, 0, TRUNK_MODE_NONE, kind);
        case HUNT_KIND_RESUMING:
        case HUNT_KIND_SINGLE:
            return hunt_StartAdjacentHunt();
        case HUNT_KIND_ADJACENT:
            return hunt_StartPreferredHunt(HUNT_KIND_PREFERRED);
        case HUNT_KIND_PREFERRED:
            if (hunt_TriesListOnly()) return hunt_StartPreferredHunt(kind);
            return hunt_StartComprehensiveHunt();
        case HUNT_KIND_PREFERRED_BETWEEN:
            return hunt_ContinueComprehensiveHunt();
        case HUNT_KIND_BACKGROUND:
        case HUNT_KIND_VOTE:
            hunt_EndHunt();
            return tellMachine(HUNT_OUTCOME_NOTHING_BETTER, 0, TRUNK_MODE_NONE, kind);
        case HUNT_KIND_SITE:
            sysErr_Record(612);
            return tellMachine(HUNT_OUTCOME_SITE_FAILED, 0, TRUNK_MODE_NONE, kind);
        case HUNT_KIND_MOVE:
            sysErr_Record(618);
            return tellMachine(HUNT_OUTCOME_NOTHING_BETTER, 0, TRUNK_MODE_NONE, kind);
        case HUNT_KIND_NONE:  // it was ended while this step was on its way
            return;
        case HUNT_KIND_COMPREHENSIVE:
        case HUNT_KIND_RESTART:
        case HUNT_KIND_CONTINUE:
            sysErr_FatalStop(kind);
    }
}

void addCallServiceChannel(uint16_t key, void (*answer)(bool added)) {
    const bool isNew = self.hasCallServiceSet && !hunt_IsCallServiceChannel(key);
    if (isNew) {
        if (self.callServiceSet.full()) self.callServiceSet.dropFirst();
        self.callServiceSet.add(hunt_ChannelOf(key));
        hunt_OnHuntResult(HUNT_OUTCOME_CHANNEL_NOTED, 0, TRUNK_MODE_NONE, HUNT_KIND_NONE);
    }
    if (answer) answer(isNew);
}

void clearCallServiceSet() { self.callServiceSet.count = 0; }

}  // namespace

// --- For the protocols

void hunt_PostResult(const HuntReport& report) { osMsg_Call<onReport>(TASK_ID_CP, report); }
void hunt_ResetController(bool forget) { hunt_RunInCp<reset>(forget); }

bool hunt_RequestStop() {
    if (!isRunning()) return true;
    endWarmUp(nullptr);
    self.pending = PENDING_STOP;
    return false;
}

uint32_t hunt_TimeLeft() {
    constexpr uint32_t MARGIN_MS = 10;
    if (self.expired) return 0;
    if (self.huntTimer && osTimer_IsRunning(self.huntTimer)) {
        return osTimer_Remaining(self.huntTimer) + MARGIN_MS;
    }
    return hunt_LongestSearchSeconds() * 1000;
}

void hunt_SetHuntExpired(bool expired) { self.expired = expired; }
void hunt_StopHuntTimer() {
    if (self.huntTimer) osTimer_Stop(self.huntTimer);
}

HuntKind hunt_GetKind() { return self.kind; }
HuntKind hunt_GetLastKind() { return self.lastKind; }
HuntPhase hunt_GetPhase() { return self.phase; }
bool hunt_IsBackgroundPhase() { return self.phase == HUNT_PHASE_IN_SERVICE; }
void hunt_SetLastTriedChannel(uint16_t key) { self.lastTried = key; }
uint16_t hunt_GetLastTriedChannel() { return self.lastTried; }

// --- Sites that lack some of the radio's groups

void hunt_AddCallServiceChannel(uint16_t key, void (*answer)(bool added)) {
    osMsg_Call<addCallServiceChannel>(TASK_ID_CP, key, answer);
}
void hunt_ClearCallServiceSet() { osMsg_Call<clearCallServiceSet>(TASK_ID_CP); }
bool hunt_IsCallServiceChannel(uint16_t key) {
    return std::ranges::count(self.callServiceSet, hunt_ChannelOf(key)) != 0;
}

void hunt_InitCallServiceSet() {
    clearCallServiceSet();
    self.hasCallServiceSet = true;
}
void hunt_DeleteCallServiceSet() {
    clearCallServiceSet();
    self.hasCallServiceSet = false;
}

// --- For the machine

void hunt_HandleCommand(HuntKind command, uint16_t key, uint16_t value) {
    if (!self.initialised) reset(false);
    const Request request{command, key, value};
    if (command == HUNT_KIND_IN_CALL) {
        if (isRunning()) hunt_EndHunt();
        return hunt_RequestHunt(request);
    }
    if (command == HUNT_KIND_SITE || command == HUNT_KIND_RESTART) {
        if (!isRunning()) return hunt_RequestHunt(request);
        self.pending = PENDING_COMMAND;
        self.pendingCommand = request;
        return;
    }
    if (isRunning()) return refuse(command);
    if (hunt_IsSiteHuntActive() && command != HUNT_KIND_RESUMING) {
        return hunt_RequestHunt({.kind = HUNT_KIND_SITE, .key = hunt_GetLastControlChannel()});
    }
    hunt_RequestHunt(request);
}

void hunt_EndHunt() {
    const HuntKind kind = std::exchange(self.kind, HUNT_KIND_NONE);
    if (kind == HUNT_KIND_ADJACENT) hunt_StopAdjacentHunt();
    if (kind == HUNT_KIND_PREFERRED || kind == HUNT_KIND_PREFERRED_BETWEEN)
        hunt_StopPreferredHunt();
    if (kind == HUNT_KIND_COMPREHENSIVE) hunt_StopComprehensiveHunt();
    if (kind == HUNT_KIND_BACKGROUND) hunt_StopBackgroundHunt();
    self.phase = HUNT_PHASE_IDLE;
    self.number++;
    self.startDeferred = false;
    hunt_StopHuntTimer();
    hunt_SetHuntExpired(false);
    endWarmUp(nullptr);
}

// --- For the hunts

void hunt_SetKind(HuntKind kind) {
    self.kind = kind;
    if (kind != HUNT_KIND_NONE) self.lastKind = kind;
}
void hunt_SetPhase(HuntPhase phase) { self.phase = phase; }

bool hunt_RunPendingCommand() {
    const Pending pending = std::exchange(self.pending, PENDING_NONE);
    if (pending == PENDING_NONE) return false;
    hunt_EndHunt();
    if (pending == PENDING_STOP) {
        hunt_OnHuntResult(HUNT_OUTCOME_STOPPED, 0, TRUNK_MODE_NONE, HUNT_KIND_NONE);
    } else {
        const auto [command, key, value] = self.pendingCommand;
        hunt_HandleCommand(command, key, value);
    }
    return true;
}

void hunt_OnHuntFinished(HuntOutcome outcome, uint16_t key, TrunkMode mode, HuntKind kind) {
    if (hunt_RunPendingCommand()) return;
    if (outcome == HUNT_OUTCOME_FOUND) return tellMachine(outcome, key, mode, kind);
    followFailedHunt();
}

void hunt_StartStepTimer(void (*next)()) {
    self.nextStep = next;
    baseLib_TimeoutArm(&self.stepTimer, self.stepMs);
}
void hunt_StopStepTimer() {
    self.nextStep = nullptr;
    baseLib_TimeoutCancel(&self.stepTimer);
}
bool hunt_IsStepTimerRunning() { return self.nextStep; }
void hunt_SetStepTime(uint32_t ms) { self.stepMs = ms; }
