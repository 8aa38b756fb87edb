#include "trunking/hunting/huntMachine.h"

#include <utility>

#include "cp/task/cpMessages.h"
#include "cp/task/radioEvents.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/hunting/errcheck.h"
#include "trunking/hunting/huntAdjacent.h"
#include "trunking/hunting/huntBackground.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/huntList.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/hunting/syscheck.h"
#include "trunking/hunting/vnCheck.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntReports.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr const char* stateNames[] = {
    "Stopping_St",     "Stopped_St", "Init_St", "Huntg_St", "ChSelected_St",
    "ChReselected_St", "VSys_St",    "Reg_St",  "",         "Svc_St",
    "Svc_Possible_St", "BH_St",      "VN_St"};
static_assert(std::size(stateNames) == HUNT_VOTES + 1);

enum StartPhase : uint8_t { START_NEVER, START_REQUESTED, START_DONE, START_STOP_REQUESTED };

struct HuntRequest {
    HuntKind kind;  // none: there is no request
    uint16_t key;
    uint16_t value;
};

void hunt_OnBusySyncTimeout(TimeoutHolder*);

constinit struct {
    HuntState state = HUNT_STOPPED;
    StartPhase startPhase;
    bool regRequired = true;
    bool registered;
    uint16_t serviceChannel;

    HuntRequest pendingHunt;  // waits for the protocol's next result
    HuntRequest modeSwitch;   // the first hunt of the other protocol
    TimeoutHolder busySync{.callback = hunt_OnBusySyncTimeout};

    void (*stopCallback)();
    bool deregOnStop;
    void (*completionCallback)(bool inService);  // of an in-call hunt
    void (*tunedCallback)();
} self{};

template <class... States>
bool isIn(States... states) {
    return ((self.state == states) || ...);
}
bool hasService() { return isIn(HUNT_IN_SERVICE, HUNT_SERVICE_POSSIBLE); }
bool isTuning() { return isIn(HUNT_CHANNEL_SELECTED, HUNT_CHANNEL_RESELECTED); }
bool isLookingOut() { return isIn(HUNT_BACKGROUND, HUNT_VOTES); }
// Then a check that runs is the tried channel's, and the hunt waits for its result.
bool triesChannels() { return isIn(HUNT_HUNTING) || isLookingOut(); }
bool isInCallHunt() { return hunt_GetKind() == HUNT_KIND_IN_CALL; }
bool isSearch(HuntKind kind) { return kind >= HUNT_KIND_SINGLE && kind <= HUNT_KIND_COMPREHENSIVE; }

void trace(const char* event, const char* extra = "", uint16_t a = 0, uint16_t b = 0) {
    hunt_TraceLine(event, stateNames[self.state], extra, a, b);
}
void traceState(const char* extra = "", uint16_t a = 0, uint16_t b = 0) {
    trace("SA", extra, a, b);
}

// --- The checks

void hunt_OnSysCheckResult(const ChannelInfo& result);
void hunt_OnErrCheckResult(ErrCheckVerdict verdict);

void startSysCheck(SysCheckKind kind, uint16_t expected) {
    const uint16_t channel = hunt_GetCurrentChannel();
    syscheck_Arm({.kind = kind,
                  .expected = expected,
                  .channel = channel,
                  .searching = hunt_GetListAttributeFlag(channel),
                  .mode = hunt_GetCurrentChannelKind(),
                  .callback = hunt_OnSysCheckResult});
    syscheck_Start();
}
void hunt_StartSysCheckNew() { startSysCheck(SYSCHECK_NEW_CHANNEL, 0); }
void hunt_StartSysCheckService() {
    startSysCheck(SYSCHECK_IN_SERVICE, hunt_GetCurrentSystemNumber());
}

uint32_t supervisionMs() { return hunt_SupervisionSeconds() * 1000; }

void hunt_StartErrCheck() {
    errcheck_Arm({ERRCHECK_SERVICE, ERRCHECK_CONTINUOUS, supervisionMs()}, false,
                 hunt_OnErrCheckResult);
    errcheck_Start();
}

void stopWatchingChannel() {
    hunt_StopErrorRate();
    syscheck_StopUnlessSingle();
    errcheck_StopUnlessMode2();
}

void hunt_StartBusySyncTimer() {
    baseLib_TimeoutArm(&self.busySync, std::max<uint32_t>(supervisionMs(), 1));
}
void hunt_StopBusySyncTimer() { baseLib_TimeoutCancel(&self.busySync); }

void hunt_CompleteRequest(bool inService) {
    if (const auto done = std::exchange(self.completionCallback, nullptr)) done(inService);
}

// --- Entering a state

void onServiceEntered(HuntState former) {
    const uint16_t channel = hunt_GetCurrentChannel();
    if (former == HUNT_CHANNEL_RESELECTED || former == HUNT_VERIFIES_SYSTEM)
        hunt_StartSysCheckService();
    if (former == HUNT_CHANNEL_RESELECTED) return;

    if (hunt_IsChannelAllowed(channel)) {
        hunt_ClearParamOverride();
    } else {
        hunt_SetParamOverride();
    }
    hunt_OpsServiceStart();
    vn_OnServiceReached();
    hunt_OpsResumeService();
    if (former == HUNT_REGISTERS)
        hunt_AddStoredChannel(channel, hunt_GetListAttributeFlag(channel));
}

void hunt_SetState(HuntState state) {
    if (isIn(HUNT_HUNTING) && state != HUNT_STOPPING) hunt_StopStepTimer();
    if (isTuning()) {
        hunt_SetOnControlChannel(true);
        hunt_OpsLeaveChannel();
        hunt_ResetSignalAverage();
    }

    const HuntState former = std::exchange(self.state, state);
    if (isIn(HUNT_HUNTING)) {
        hunt_SetHuntingFlag(true);
        hunt_StopBusySyncTimer();
        if (hunt_IsPayloadPhase()) return;
        hunt_OpsLeaveControl();
        vn_OnControlLeft();
    } else if (hasService() || isIn(HUNT_REGISTERS)) {
        if (former == HUNT_CHANNEL_RESELECTED) hunt_StartErrCheck();
        if (hasService()) onServiceEntered(former);
    }
}

void hunt_TuneChannel(uint16_t key) {
    constexpr uint32_t CONTROL_LINK = 1;
    hunt_SetHuntingFlag(false);
    hunt_StartBusySyncTimer();
    traceState(hunt_FormatChannelText(key).text);
    hunt_OpsTuneChannel(key, CONTROL_LINK, 0, hunt_OnChannelResult);
}

void hunt_EnterVSys() {
    hunt_SetState(HUNT_VERIFIES_SYSTEM);
    hunt_SetInService(false);
    hunt_StopBusySyncTimer();
    hunt_OpsLeaveChannel();
    hunt_ResetSignalAverage();
    hunt_StartErrCheck();
    if (isInCallHunt() || hunt_GetKind() == HUNT_KIND_RESUMING) {
        hunt_StartSysCheckService();
    } else {
        hunt_StartSysCheckNew();
    }
    hunt_StopErrorRate();
    traceState();
}

void hunt_OnRegResult(RegistrationResult result, uint32_t value);

void hunt_EnterReg(uint16_t system, RegistrationKind kind) {
    hunt_SetState(HUNT_REGISTERS);
    if (!hunt_IsChannelAllowed(hunt_GetCurrentChannel())) hunt_ResetPersistProtocol();
    hunt_StartSysCheckService();
    hunt_OpsChannelConfirmed();
    if (kind == REGISTRATION_ON_DEMAND && hunt_GetKind() == HUNT_KIND_RESUMING) {
        hunt_SetKind(HUNT_KIND_SINGLE);
    }
    traceState("", system, kind);
    hunt_OpsRegister(kind, system, [](RegistrationResult result, uint32_t value) {
        osMsg_Call<hunt_OnRegResult>(TASK_ID_CP, result, value);
    });
}

void rememberControlChannel() {
    const uint16_t channel = hunt_GetCurrentChannel();
    hunt_SetLastControlChannel(channel, hunt_GetCurrentChannelKind());
    hunt_SetActiveConnection(hunt_IsChannelAllowed(channel));
}

void hunt_EnterServiceCommon(bool registered) {
    const uint16_t channel = hunt_GetCurrentChannel();
    const HuntKind foundBy = hunt_GetKind();
    const bool isNew = std::exchange(self.serviceChannel, channel) != channel;
    self.registered = registered;
    hunt_SetHuntingFlag(false);
    hunt_EndHunt();
    hunt_SetState(registered ? HUNT_IN_SERVICE : HUNT_SERVICE_POSSIBLE);
    hunt_OpsChannelConfirmed();
    hunt_StartErrorRate();
    if (isNew) {
        hunt_OpsChannelChange();
        rememberControlChannel();
        hunt_QueryLearnedChannels(
            {hunt_GetCurrentSystemNumber(), channel, hunt_GetCurrentChannelKind()});
    }
    if (!registered) hunt_ResetPersistProtocol();
    hunt_SetServiceState(registered, true);
    traceState();
    if (registered && (isNew || isSearch(foundBy))) hunt_LogQos(HUNT_QOS_SERVICE);

    // A site that is cut off will do only if a look at the others has found none that isn't.
    if (foundBy == HUNT_KIND_IN_CALL) return hunt_CompleteRequest(registered);
    const bool cameStraight = foundBy == HUNT_KIND_RESUMING || foundBy == HUNT_KIND_SINGLE;
    if (cameStraight && !hunt_GetActiveConnection()) hunt_OnActiveConnection(false);
}
void hunt_EnterSvc() { hunt_EnterServiceCommon(true); }
void hunt_EnterSvcPossible() { hunt_EnterServiceCommon(false); }

void hunt_EnterPayloadPhase() {
    hunt_StopBusySyncTimer();
    hunt_SetCallPhase(HUNT_CALL_PAYLOAD);
    hunt_OpsLeaveControl();
    if (isIn(HUNT_REGISTERS)) hunt_OpsAbortRegistration();  // it begins anew behind the call
    if (!triesChannels()) stopWatchingChannel();
    hunt_ResetSignalAverage();
}

// --- Stopping

// The timer ends the wait even if the result never comes.
void hunt_EnterStopping() {
    hunt_SetState(HUNT_STOPPING);
    hunt_StartBusySyncTimer();
    traceState();
}

void hunt_EnterStopped() {
    hunt_SetState(HUNT_STOPPED);
    traceState();
    if (const auto stopped = std::exchange(self.stopCallback, nullptr)) stopped();
}

void onDeregistered() {
    if (isIn(HUNT_DEREGISTERS)) hunt_EnterStopped();
}

void hunt_CompleteStop() {
    syscheck_Reset();
    errcheck_Reset();
    hunt_StopErrorRate();
    hunt_StopBusySyncTimer();
    hunt_EndHunt();
    self.tunedCallback = nullptr;
    const bool deregisters = hunt_GetTrunkMode() == TRUNK_MODE_DMR && !isIn(HUNT_STOPPED) &&
                             (self.deregOnStop || hunt_Deregisters());
    if (!deregisters) return hunt_EnterStopped();

    const uint16_t system = hunt_GetCurrentSystemNumber();
    hunt_SetState(HUNT_DEREGISTERS);
    traceState("", system, REGISTRATION_LEAVE);
    hunt_OpsRegister(REGISTRATION_LEAVE, system,
                     [](RegistrationResult, uint32_t) { hunt_RunInCp<onDeregistered>(); });
}

// Traces an event. True: a stop has waited for it, and it means nothing else.
bool completesStop(const char* event, const char* extra = "", uint16_t a = 0, uint16_t b = 0) {
    trace(event, extra, a, b);
    if (!isIn(HUNT_STOPPING)) return false;
    hunt_CompleteStop();
    return true;
}

void hunt_BeginMachineStop(void (*stopped)(), bool deregister) {
    self.stopCallback = stopped;
    self.deregOnStop = deregister;
    hunt_OpsChannelChange();
    hunt_OpsLeaveControl();
    vn_OnControlLeft();
    switch (self.state) {
        case HUNT_STOPPING:
            return;
        case HUNT_HUNTING:
            return hunt_RequestStop() ? hunt_CompleteStop() : hunt_EnterStopping();
        case HUNT_REGISTERS:
            hunt_OpsAbortRegistration();
            return hunt_CompleteStop();
        case HUNT_STOPPED:
        case HUNT_INIT:
        case HUNT_VERIFIES_SYSTEM:
            return hunt_CompleteStop();
        case HUNT_IN_SERVICE:
        case HUNT_SERVICE_POSSIBLE:
            return hunt_IsInCall() ? hunt_EnterStopping() : hunt_CompleteStop();
        case HUNT_CHANNEL_SELECTED:
        case HUNT_CHANNEL_RESELECTED:
        case HUNT_BACKGROUND:
        case HUNT_VOTES:
            return hunt_EnterStopping();
        case HUNT_DEREGISTERS:
            sysErr_Record(248);
            return;
    }
}

void stop(void (*stopped)(), bool deregister) {
    if (std::exchange(self.startPhase, START_STOP_REQUESTED) == START_DONE) {
        return hunt_BeginMachineStop(stopped, deregister);
    }
    if (stopped) stopped();
}

// --- Hunts

// Once it is stopping the machine looks for no channel; a farewell without one is over.
void hunt(HuntKind kind, uint16_t key = 0, uint16_t value = 0) {
    if (isIn(HUNT_DEREGISTERS)) {
        hunt_OpsAbortRegistration();
        return onDeregistered();
    }
    if (!isIn(HUNT_STOPPING, HUNT_STOPPED)) hunt_HandleCommand(kind, key, value);
}

bool hunt_RunPendingHunt() {
    const auto [kind, key, value] = std::exchange(self.pendingHunt, {});
    if (kind == HUNT_KIND_NONE) return false;
    hunt(kind, key, value);
    return true;
}

void onChannelLost() {
    if (hunt_RunPendingHunt()) return;
    if (!hunt_IsSiteHuntActive() || isIn(HUNT_DEREGISTERS)) return hunt(HUNT_KIND_ADJACENT);
    if (hunt_IsInService()) hunt_SetServiceState(false, true);
    hunt_EnterVSys();
}

void lookOut(HuntState state, HuntRequest request) {
    hunt_SetHuntingFlag(true);
    hunt_SetState(state);
    hunt_OpsLeaveChannel();
    stopWatchingChannel();
    hunt_SetServiceState(false, false);
    traceState(state == HUNT_VOTES ? hunt_FormatChannelText(request.key).text : "", request.value);
    hunt(request.kind, request.key, request.value);
}

void hunt_OnBhSample(HuntRequest request) {
    const auto [kind, key, value] = request;
    const bool isUsers = kind == HUNT_KIND_SITE || kind == HUNT_KIND_RESTART;
    if (kind != HUNT_KIND_VOTE) trace("BHSample", "", kind, key);
    if (kind == HUNT_KIND_BACKGROUND) {
        if (hasService() && hunt_BackgroundHuntAllowed()) return lookOut(HUNT_BACKGROUND, request);
    } else if (kind == HUNT_KIND_VOTE) {
        if (hasService() && vn_IsCandidateAcceptable(key, value))
            return lookOut(HUNT_VOTES, request);
    } else if ((isTuning() || hunt_IsPayloadPhase()) && kind != HUNT_KIND_IN_CALL) {
        self.pendingHunt = request;  // amid a call it would close the call's channel
    } else if (isLookingOut()) {
        if (isUsers) self.pendingHunt = request;
    } else if (!isIn(HUNT_STOPPING, HUNT_STOPPED, HUNT_DEREGISTERS)) {
        return hunt(kind, key, value);
    }
    // MPT1327 stops listening as soon as it asks, also when no hunt comes of it.
    hunt_SetHuntingFlag(isIn(HUNT_HUNTING) || isLookingOut());
}

void hunt_EnterInit() {
    self.state = HUNT_INIT;
    self.stopCallback = nullptr;
    self.deregOnStop = false;
    self.serviceChannel = 0;
    self.regRequired = true;
    self.registered = false;
    self.pendingHunt = {};
    self.completionCallback = nullptr;
    hunt_SetCallPhase(HUNT_CALL_NONE);
    traceState();
}

uintptr_t hunt_StartFromInit(uintptr_t) {
    if (self.startPhase == START_STOP_REQUESTED) return 0;
    self.startPhase = START_DONE;
    hunt_EnterInit();
    HuntRequest first = std::exchange(self.modeSwitch, {});
    if (first.kind == HUNT_KIND_NONE) first.key = hunt_GetLastControlChannel();
    const bool isOwn = hunt_GetSystemKind() == HUNT_SYSTEM_MIXED ||
                       hunt_ModeOfKey(first.key) == hunt_GetTrunkMode();
    hunt_SubmitHuntRequest(first.kind == HUNT_KIND_SITE ? HUNT_KIND_SITE : HUNT_KIND_SINGLE,
                           isOwn ? first.key : 0);
    return 0;
}

void selectChannel(uint16_t key, HuntKind foundBy) {
    hunt_ReportHuntResults();
    hunt_SetState(HUNT_CHANNEL_SELECTED);
    if (key != hunt_GetLastControlChannel()) {
        hunt_ClearAdjacentMark();
        hunt_ReloadVoteMargin();
        hunt_ReloadGoodLevel();
    }
    hunt_TuneChannel(key);
    if ((isSearch(foundBy) && foundBy != HUNT_KIND_SINGLE) || foundBy == HUNT_KIND_MOVE) {
        hunt_OpsServiceStart();
    }
}

void hunt_OnHuntOk(uint16_t key, TrunkMode mode, HuntKind foundBy) {
    if (completesStop("HuntOK", hunt_FormatChannelText(key).text)) return;
    if (!isIn(HUNT_HUNTING) && !isLookingOut()) {
        if (!isIn(HUNT_REGISTERS)) sysErr_Record(354, self.state, foundBy);
        return;
    }
    if (hunt_GetSystemKind() != HUNT_SYSTEM_MIXED || mode == hunt_GetTrunkMode()) {
        return selectChannel(key, foundBy);
    }
    hunt_EnterStopped();
    self.modeSwitch = {.kind = foundBy, .key = key};
    callMgr_SwitchSignalling(mode);
}

void hunt_OnHuntNg(HuntOutcome reason) {
    const bool huntGoesOn = reason == HUNT_OUTCOME_REFUSED || reason == HUNT_OUTCOME_CHANNEL_NOTED;
    if (huntGoesOn) return trace("HuntNG", "", reason);
    if (completesStop("HuntNG", "", reason)) return;
    if (isIn(HUNT_HUNTING)) {
        if (isInCallHunt()) return hunt_CompleteRequest(false);
        sysErr_Record(380, reason);
        hunt(HUNT_KIND_PREFERRED);
    } else if (isLookingOut() && reason == HUNT_OUTCOME_NOTHING_BETTER) {
        hunt_SetState(HUNT_CHANNEL_RESELECTED);
        hunt_TuneChannel(hunt_GetLastControlChannel());
    }
}

// --- A channel is tuned

void hunt_OnBusySyncTimeout(TimeoutHolder*) {
    if (completesStop("BusySyncTO")) return;
    if (isTuning() && isInCallHunt()) return hunt_CompleteRequest(false);
    if (isTuning() || isIn(HUNT_REGISTERS)) return onChannelLost();
    if (isIn(HUNT_STOPPED, HUNT_DEREGISTERS) || hunt_RunPendingHunt()) return;
    if (hunt_IsSiteHuntActive()) hunt_EnterVSys();
}

void hunt_OnSyncOk() {
    if (completesStop("SyncOK")) return;
    if (isTuning()) hunt_StopBusySyncTimer();
    if (hunt_RunPendingHunt() || !isTuning()) return;
    if (isIn(HUNT_CHANNEL_SELECTED)) return hunt_EnterVSys();
    if (!self.regRequired) return hunt_EnterSvcPossible();
    if (self.registered) return hunt_EnterSvc();
    hunt_EnterReg(hunt_GetCurrentSystemNumber(), REGISTRATION_RANDOM_ACCESS);
}

void hunt_OnSyncNg() {
    if (!completesStop("SyncNG") && !isIn(HUNT_STOPPED)) hunt_StartBusySyncTimer();
}

void hunt_OnChBusy() {
    if (!completesStop("ChBusy") && !hunt_OpsIsChannelBusy(false)) hunt_OnSyncOk();
}

void hunt_OnChNotBusy() {
    if (!completesStop("ChNotBusy") && !isIn(HUNT_STOPPED, HUNT_INIT)) hunt_OnChBusy();
}

void hunt_OnChNg() {
    if (!completesStop("ChNG") && !isIn(HUNT_REGISTERS)) hunt(HUNT_KIND_PREFERRED);
}

void onChannelResult(ChannelResult result) {
    switch (result.code) {
        case CHANNEL_RESULT_CLOSED:
            if (const auto closed = std::exchange(self.tunedCallback, nullptr)) closed();
            return;
        case CHANNEL_RESULT_BUSY:
            return hunt_OnChBusy();
        case CHANNEL_RESULT_NOT_BUSY:
            return hunt_OnChNotBusy();
        case CHANNEL_RESULT_UNLOCKED:
        case CHANNEL_RESULT_FAILED:
            return hunt_OnChNg();
        case CHANNEL_RESULT_SYNC:
            return hunt_OnSyncOk();
        case CHANNEL_RESULT_NO_SYNC:
            return hunt_OnSyncNg();
        case CHANNEL_RESULT_NONE:
            return;
    }
}

// --- It is checked

void onCheckFailed(const char* event, uint16_t system) {
    const bool inCall = isInCallHunt();
    const bool leaves = !completesStop(event, "", system) && !isIn(HUNT_STOPPED) && !isTuning();
    if (isIn(HUNT_REGISTERS)) hunt_OpsAbortRegistration();
    if (inCall) return hunt_CompleteRequest(false);
    if (leaves) onChannelLost();
}

void hunt_OnSysOk(uint16_t system) {
    if (completesStop("SysOK", "", system) || !isIn(HUNT_VERIFIES_SYSTEM)) return;
    rememberControlChannel();
    hunt_SetCurrentSystemNumber(system);
    if (!self.regRequired) return hunt_EnterSvcPossible();
    hunt_EnterReg(system, REGISTRATION_RANDOM_ACCESS);
}

void hunt_OnSysCheckResult(const ChannelInfo& result) {
    if (result.code == CHANNEL_INFO_VALID) return hunt_OnSysOk(result.systemNumber);
    onCheckFailed("SysNG", result.systemNumber);
}

void hunt_OnErrCheckResult(ErrCheckVerdict verdict) {
    if (verdict == ERRCHECK_GOOD) return;
    onCheckFailed("ErrCheckNG", 0);
    hunt_LogQos(HUNT_QOS_CONTROL_QUALITY);
}

// --- The radio registers

void hunt_OnRegNg() {
    if (completesStop("RegNG") || hunt_RunPendingHunt()) return;
    if (!isIn(HUNT_REGISTERS)) return;
    hunt_CompleteRequest(false);
    hunt(HUNT_KIND_CONTINUE);
}

void hunt_OnRegOk(uint32_t value, bool wasAsked) {
    if (completesStop("RegOK") || hunt_RunPendingHunt() || !isIn(HUNT_REGISTERS)) return;
    hunt_SendRegistrationResult(value, wasAsked);
    hunt_EnterSvc();
}

void hunt_OnRegResult(RegistrationResult result, uint32_t value) {
    switch (result) {
        case REGISTRATION_NO_ANSWER:
        case REGISTRATION_REFUSED:
            hunt_OnRegNg();
            return radioSvc_BroadcastEvent(RADIO_EVENT_NOT_REGISTERED);
        case REGISTRATION_ACCEPTED:
        case REGISTRATION_NOT_NEEDED:
            hunt_OnRegOk(value, result == REGISTRATION_ACCEPTED);
            return radioSvc_BroadcastEvent(RADIO_EVENT_REGISTERED);
    }
    sysErr_Record(343, result);
}

// Where the radio goes when it leaves a traffic channel.
void planReturn(uint16_t controlChannel) {
    const uint16_t last = hunt_GetLastControlChannel();
    if (controlChannel != 0 && controlChannel != last && !hunt_IsSiteHuntActive()) {
        self.pendingHunt = {.kind = HUNT_KIND_SINGLE, .key = controlChannel};
    } else if (hunt_GetReturnToControl()) {
        hunt_SetReturnToControl(false);
        self.pendingHunt = {.kind = HUNT_KIND_SINGLE, .key = last};
    } else if (self.pendingHunt.kind == HUNT_KIND_NONE) {
        self.pendingHunt = {.kind = HUNT_KIND_RESUMING};
    }
}

void onStatusQuery(const TaskEvent& query) {
    const bool wantsFrequencies = query.value == 1;
    if (wantsFrequencies) return hunt_ReportFrequencies();
    hunt_ReportChannelStatus();
}

constexpr MsgRow messages[] = {on<CP_MSG_TRUNK_CHANNEL_STATUS, onStatusQuery>};

}  // namespace

HuntState hunt_GetState() { return self.state; }
bool hunt_IsRegRequired() { return self.regRequired; }
uint16_t hunt_GetServiceChannel() { return self.serviceChannel; }

bool hunt_IsUnregisteredService() {
    if (isIn(HUNT_CHANNEL_RESELECTED) || isLookingOut()) return !self.registered;
    return isIn(HUNT_SERVICE_POSSIBLE);
}

// --- Requests

void hunt_Start() {
    self.startPhase = START_REQUESTED;
    osTask_RunWhenIdle(hunt_StartFromInit, 0);
}
void hunt_PostStart() { osMsg_Call<hunt_Start>(TASK_ID_CP); }
void hunt_Stop(void (*stopped)(), bool deregister) { hunt_RunInCp<stop>(stopped, deregister); }

void hunt_SubmitHuntRequest(HuntKind kind, uint16_t key, uint16_t value) {
    hunt_RestoreOwnAddress();
    hunt_OnBhSample({kind, key, value});
}

void hunt_PostHuntRequest(HuntKind kind, uint16_t key, uint16_t value) {
    if (kind == HUNT_KIND_VOTE)
        return osMsg_Call<hunt_RequestVnCheckA>(TASK_ID_CP, key, value, 0, 0);
    osMsg_Call<hunt_SubmitHuntRequest>(TASK_ID_CP, kind, key, value);
}

// The former one may have taken too long for its call: it has left the machine where it was.
void hunt_RequestInCallHunt(void (*done)(bool inService)) {
    self.completionCallback = done;
    hunt_EnterPayloadPhase();
    hunt_OnBhSample({.kind = HUNT_KIND_IN_CALL});
}

void hunt_RequestResumeHunt() {
    self.pendingHunt = {HUNT_KIND_SINGLE, hunt_GetCurrentChannel(), hunt_GetCurrentSystemNumber()};
    if (!hunt_IsInCall()) hunt_RunPendingHunt();
    hunt_SendGroupServiceReset();
}

// --- What the protocol tells

void hunt_OnCall() {
    if (completesStop("Call")) return;
    hunt_SetCallPhase(HUNT_CALL_SET_UP);
    if (!triesChannels()) errcheck_StopUnlessMode2();
    hunt_OpsLeaveControl();
}

void hunt_OnPayloadCall() {
    if (!hunt_IsInService()) hunt_SetServiceState(true, true);
    hunt_SetOnControlChannel(false);
    if (completesStop("PayloadCall", hunt_FormatChannelText(hunt_GetCurrentChannel()).text)) return;
    hunt_EnterPayloadPhase();
}

void hunt_OnCallEnd(uint16_t controlChannel) {
    hunt_ClearModeFlags(HUNT_MODE_USER_TAKES_PART | HUNT_MODE_RECEIVING);
    hunt_SendCallActivity(CALL_ACTIVITY_OFF);
    if (triesChannels()) hunt_SetOnControlChannel(true);  // the hunt has gone on during the call
    if (!completesStop("CallEnd", "", controlChannel)) {
        if (hunt_IsPayloadPhase()) {
            planReturn(controlChannel);
        } else if (hasService()) {
            hunt_StartErrorRate();
            hunt_StartErrCheck();
            hunt_OpsResumeService();
        }
        hunt_RunPendingHunt();
    }
    hunt_SetCallPhase(HUNT_CALL_NONE);
}

void hunt_OnForceReg(uint16_t system, RegistrationKind kind) {
    if (completesStop("ForceReg", "", system, kind) || !isIn(HUNT_IN_SERVICE)) return;
    const bool isMpt = hunt_GetTrunkMode() == TRUNK_MODE_MPT;
    const bool callForbids = isMpt ? hunt_IsPayloadPhase() : hunt_IsInCall();
    if (!callForbids) hunt_EnterReg(system, kind);
}

void hunt_OnRegRequired() {
    self.regRequired = true;
    if (isIn(HUNT_SERVICE_POSSIBLE)) {
        hunt_EnterReg(hunt_GetCurrentSystemNumber(), REGISTRATION_RANDOM_ACCESS);
    }
}

void hunt_OnRegNotRequired() {
    self.regRequired = false;
    if (isIn(HUNT_REGISTERS)) hunt_OpsAbortRegistration();
    if (isIn(HUNT_REGISTERS, HUNT_IN_SERVICE)) hunt_EnterSvcPossible();
}

void hunt_OnActiveConnection(bool active) {
    trace(active ? "ActConn" : "NoActConn");
    hunt_SendGroupServiceReset();
    hunt(HUNT_KIND_PREFERRED);
}

void hunt_OnChannelResult(ChannelResult result) { hunt_RunInCp<onChannelResult>(result); }

void hunt_PostCall() { osMsg_Call<hunt_OnCall>(TASK_ID_CP); }
void hunt_PostPayloadCall() { osMsg_Call<hunt_OnPayloadCall>(TASK_ID_CP); }
void hunt_PostCallEnd(uint16_t controlChannel) {
    osMsg_Call<hunt_OnCallEnd>(TASK_ID_CP, controlChannel);
}
void hunt_PostForceReg(uint16_t system, RegistrationKind kind) {
    osMsg_Call<hunt_OnForceReg>(TASK_ID_CP, system, kind);
}
void hunt_PostRegRequired() { osMsg_Call<hunt_OnRegRequired>(TASK_ID_CP); }
void hunt_PostRegNotRequired() { osMsg_Call<hunt_OnRegNotRequired>(TASK_ID_CP); }

// --- For the controller and its hunts

void hunt_EnterHunting(HuntKind kind, uint16_t key) {
    hunt_SetState(HUNT_HUNTING);
    hunt_OpsLeaveChannel();
    stopWatchingChannel();
    hunt_ResetSignalAverage();
    hunt_SetOnControlChannel(true);
    hunt_SetServiceState(false, kind != HUNT_KIND_IN_CALL && kind != HUNT_KIND_RESUMING);
    hunt_OpsAbortRegistration();
    if (isSearch(kind)) hunt_LogQos(HUNT_QOS_HUNT);
    traceState(hunt_FormatChannelText(key).text, kind);
}

void hunt_OnHuntResult(HuntOutcome outcome, uint16_t key, TrunkMode mode, HuntKind kind) {
    if (outcome == HUNT_OUTCOME_FOUND) return hunt_OnHuntOk(key, mode, kind);
    hunt_OnHuntNg(outcome);
}

bool hunt_SetTunedCallback(void (*closed)()) {
    self.tunedCallback = closed;
    if (hunt_OpsIsTuned()) return true;
    self.tunedCallback = nullptr;
    return false;
}

bool huntMachine_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
