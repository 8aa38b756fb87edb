#include "trunking/mpt1327/mptTask.h"

#include <utility>

#include "cp/transmit/dialTones.h"
#include "data/map27Link.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/hunting/huntList.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/mpt1327/mptBroadcasts.h"
#include "trunking/mpt1327/mptCall.h"
#include "trunking/mpt1327/mptControl.h"
#include "trunking/mpt1327/mptIdle.h"
#include "trunking/mpt1327/mptIncoming.h"
#include "trunking/mpt1327/mptMessaging.h"
#include "trunking/mpt1327/mptOps.h"
#include "trunking/mpt1327/mptOutgoing.h"
#include "trunking/mpt1327/mptReceive.h"
#include "trunking/mpt1327/mptRegistration.h"
#include "trunking/mpt1327/mptRequest.h"
#include "trunking/mpt1327/mptTcData.h"
#include "trunking/mpt1327/mptTimers.h"
#include "trunking/mpt1327/mptTraffic.h"
#include "trunking/mpt1327/mptWithdrawal.h"
#include "trunking/mptLink/mptModem.h"
#include "trunking/mptLink/mptMonitor.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/mptLink/mptTransmit.h"
#include "trunking/mptLink/mptTune.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/dtmf.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint32_t START_DELAY_MS = 200;  // in which the CP task loads the system
constexpr uint32_t CHANNEL_STATUS_MS = 500;
constexpr int ERROR_NO_SUCH_CHANNEL = 1694;

constinit struct {
    bool stopped = true;
    bool synthUnlocked;
} self{};

// On a mixed system the task also tries channels while DMR runs.
bool isMptMode() { return hunt_GetTrunkMode() == TRUNK_MODE_MPT; }

struct Phase {
    MptCallPhase phase;
    void (*onCodeword)();  // on a control channel: at each slot's end
    void (*onTimer)(MptTimer timer);
    void (*onHook)();  // the user takes part in the call, or no longer
};
constexpr Phase phases[] = {
    {MPT_PHASE_INACTIVE, mpt_OnInactiveSlot, nullptr, nullptr},
    {MPT_PHASE_OUTGOING, mpt_OnOutgoingSlot, mpt_OnOutgoingTimer, mpt_OnOutgoingHook},
    {MPT_PHASE_INCOMING, mpt_OnIncomingSlot, mpt_OnIncomingTimer, mpt_OnIncomingHook},
    {MPT_PHASE_PAYLOAD, mpt_OnPayloadCodeword, mpt_OnPayloadTimer, mpt_OnPayloadHook},
};
static_assert(table_IsIndexedBy(&Phase::phase, phases));
const Phase& phase() { return phases[mpt_GetCallPhase()]; }

// --- Received codewords

bool isOccupied() { return hunt_GetHuntingFlag() || mpt_IsRegistering(); }

// What the site says to the radio, whatever the phase.
void handleMessage(MptMessageKind message) {
    if (mpt_IsRegistering()) {
        if (message == MPT_KIND_ALH) mpt_OnRegistrationAloha();
        if (message == MPT_KIND_GTC) mpt_OnGtcAmidRegistration();
    } else if (!hunt_IsRegRequired()) {
        if (message == MPT_KIND_ALH || message == MPT_KIND_MOVE) mpt_OnControlMessage();
    } else if (hunt_IsOnControlChannel() && !mpt_IsRegisteredHere()) {
        mpt_Reregister(REGISTRATION_RANDOM_ACCESS);
    } else {
        mpt_OnControlMessage();
    }
}

void onTrafficCodeword() {
    if (mpt_IsChannelConfirmed() && mpt_Received().appendedIndex == 0) {
        handleMessage(mpt_Received().rxKind);
    }
    if (mpt_GetCallPhase() == MPT_PHASE_PAYLOAD && !hunt_IsOnControlChannel()) phase().onCodeword();
}

void onSlotEnd() {
    const bool wasOccupied = isOccupied();
    const bool wasRegistering = mpt_IsRegistering();
    const MptReceived& message = mpt_Received();
    if (mpt_IsChannelConfirmed() && message.isComplete()) handleMessage(message.rxKind);
    if (mpt_IsSupervisingForeign()) return;
    if (wasRegistering && mpt_IsRegistering() && !message.answered) mpt_RegistrationMessageStep();
    const bool isServed = mpt_IsChannelConfirmed() && !wasOccupied && !isOccupied();
    if (!isServed || mpt_GetCallPhase() == MPT_PHASE_PAYLOAD || mpt_FollowLateGrant()) return;
    phase().onCodeword();
}

void onRxEvent(const MptRxEvent& event) {
    if (!mpt_OnRxEvent(event)) return;
    if (isMptMode()) {
        if (!hunt_IsOnControlChannel()) {
            onTrafficCodeword();
        } else if (mpt_IsSlotEnd()) {
            onSlotEnd();
        }
    }
    mpt_AfterMessage();
}

// --- The receiver

void onTuned(const MptTuned& tuned) {
    hunt_ResetSignalAverage();
    mpt_ChannelCheckStep(mpt_LockResult(tuned));
    if (std::exchange(self.synthUnlocked, false)) {
        hunt_TraceHuntEvent(HUNT_TRACE_IN_LOCK, hunt_GetCurrentChannel());
    }
}

void onUnlocked() {
    mpt_ChannelCheckStep(CHANNEL_RESULT_UNLOCKED);
    if (!std::exchange(self.synthUnlocked, true)) {
        hunt_TraceHuntEvent(HUNT_TRACE_OUT_OF_LOCK, hunt_GetCurrentChannel());
    }
}

void onRxEnable(const TaskEvent& carrier) {
    mpt_SetReceptionEnabled(carrier.value != 0);
    hunt_ResetSignalAverage();
}

void mpt_OnModemReturned() {
    if (mpt_GetCallPhase() == MPT_PHASE_PAYLOAD) return mpt_ReturnToTrafficChannel();
    const uint16_t channel = hunt_GetCurrentChannel();
    mpt_TuneChannel(channel, false);
    mpt_ResumeReceive();
    if (mpt_GetCallPhase() == MPT_PHASE_INACTIVE && hunt_IsInService()) {
        mpt_ReportHuntResult(HUNT_KIND_VOTE, channel, hunt_GetCurrentSystemNumber());
    }
}

void mpt_OnModemRequest() {
    mpt_SetKeying(false);
    mpt_SetReceiveMode(MPT_RECEIVE_OFF);
    mpt_LendModem(mpt_OnModemReturned);
}

// --- Timers

void onTimer(const MptTimerEvent& event) {
    if (!mpt_IsCurrent(event)) return;
    const MptTimer timer = event.timer;
    if (timer >= MPT_TIMER_REG_ANSWER && timer <= MPT_TIMER_REG_REQUEST) {
        mpt_OnRegistrationTimer(timer);
    } else if (timer == MPT_TIMER_BLOCK) {
        mpt_EndRequestBlock();
    } else if (timer == MPT_TIMER_DATA_A || timer == MPT_TIMER_DATA_B) {
        mpt_EndDataReception();
    } else if (timer == MPT_TIMER_LEFT_GROUP) {
        mpt_ForgetGtc();
    } else if (timer == MPT_TIMER_CHANNEL_STATUS) {
        hunt_UpdateChannelStatus(true);
    } else if (phase().onTimer) {
        phase().onTimer(timer);
    }
}

// --- The call manager's requests

void setModeFlag(HuntModeFlag flag, bool on) {
    if (on) {
        hunt_SetModeFlags(flag);
    } else {
        hunt_ClearModeFlags(flag);
    }
}

void onHook(const TaskEvent& takesPart) {
    setModeFlag(HUNT_MODE_USER_TAKES_PART, takesPart.value != 0);
    if (phase().onHook) phase().onHook();
}

// The call may have ended meanwhile. Nobody would tell of the key's release before the next one,
// which the user begins with it if he still holds it.
void onKey(const TaskEvent& key) {
    if (mpt_GetCallPhase() != MPT_PHASE_PAYLOAD) {
        if (key.value == TRUNK_KEY_DOWN) hunt_SendCallActivity(CALL_ACTIVITY_TOO_LATE);
        return;
    }
    setModeFlag(HUNT_MODE_KEY_PRESSED, key.value == TRUNK_KEY_DOWN);
    mpt_UpdateTransmitState();
}

void onDtmfKey(const DtmfKeyDown& key) {
    if (mpt_GetCallPhase() == MPT_PHASE_PAYLOAD) dtmf_OnKeyDown(key);
}

void huntAnew() {
    osMsg_Call<hunt_SetSiteHunt>(TASK_ID_CP, false, uint16_t{0});
    mpt_ResetRegistration(true);
    mpt_ReportHuntResult(HUNT_KIND_RESTART);
    hunt_UpdateChannelStatus(true);
}

void onChannelRequest(const MptChannelRequest& message) {
    const uint16_t channel = message.request.settingValue;
    if (message.request.cleared) return huntAnew();
    if (!hunt_IsChannelInBandPlan(channel)) {
        sysErr_Record(ERROR_NO_SUCH_CHANNEL, channel);
        return;
    }
    mpt_ReportHuntResult(HUNT_KIND_SITE, channel);
    hunt_UpdateChannelStatus(true);
}

void onHuntWords(const MptHuntWords& message) {
    hunt_SetTrunkWordB(message.request);
    hunt_SetTrunkWordA(message.request);
}

constexpr MsgRow inAnyMode[] = {
    on<MptTuned::ID, onTuned>,         on<MptTimerEvent::ID, onTimer>,
    on<MptRxEvent::ID, onRxEvent>,     on<MptRxWord::ID, mpt_AssembleRxWords>,
    on<MPT_MSG_RX_ENABLE, onRxEnable>, on<MPT_MSG_SYNTH_UNLOCKED, onUnlocked>,
};
constexpr MsgRow inMptMode[] = {
    on<DtmfKeyDown::ID, onDtmfKey>,
    on<CP_MSG_DTMF_KEY_UP, dtmf_OnKeyUp>,
    on<MptHuntBits::ID, [](const MptHuntBits& bits) { hunt_UpdateStatusBits(bits.request); }>,
    on<MPT_MSG_SET_OPTION1, onHook>,
    on<MPT_MSG_SET_OPTION0, onKey>,
    on<MPT_MSG_CLEAR_DOWN, mpt_EndAtTimeLimit>,
    on<MptChannelRequest::ID, onChannelRequest>,
    on<MPT_MSG_SET_HUNT_MODE, [](const TaskEvent& mode) { hunt_SetServiceLevel(mode.value); }>,
    on<MPT_MSG_SET_HUNT_FLAGS, [](const TaskEvent& flags) { hunt_SetServiceBits(flags.value); }>,
    on<MptHuntWords::ID, onHuntWords>,
    on<MPT_MSG_MODEM_REQUEST, mpt_OnModemRequest>,
    on<MPT_MSG_AIR_RESET, huntAnew>,
};

void mpt_DispatchMessage(const TaskMessageBody& body) {
    if (osMsg_Dispatch<inAnyMode>(body) || !isMptMode()) return;
    if (osMsg_Dispatch<inMptMode>(body) || dialTones_HandleMessage(body)) return;
    const bool isFree = mpt_GetCallPhase() == MPT_PHASE_INACTIVE || mpt_MayBeOver();
    if (isFree) mpt_StartOutgoingRequest(body);
}

// --- Start and stop

void mpt_StartProcedures(const SignallingStartParams& params) {
    const bool first = params.startKind == SIGNALLING_FIRST_START;
    mpt_StartRegistrationFile(first, params.startOption);
    mpt_EndRequestBlock();
    mpt_SetCallPhase(MPT_PHASE_INACTIVE);
    mpt_InitCallParams();
    mpt_Call() = {};
    hunt_SetServiceBits(params.huntFlags);
    hunt_SetServiceLevel(params.huntMode);
    hunt_SetStatusBits(params.huntBits);
    hunt_SetTrunkWordB(1);
    if (map27_ConfigFlagEnabled()) osMsg_SendEvent(TASK_ID_MPT_PAI, MPT_PAI_MSG_START);
    mpt_StartPeriodicTimer(MPT_TIMER_CHANNEL_STATUS, CHANNEL_STATUS_MS);
    if (hunt_IsHuntingActive()) {
        hunt_PostRegRequired();
    } else {
        hunt_ResetController(first);
        hunt_PostStart();
    }
    callMgr_PostStartRecord(mpt_StartRecord());
}

void mpt_OnStartRequest(const MptStart& start) {
    const SignallingStartParams& params = start.request;
    const bool isMeant = params.signalling == TRUNK_SIGNALLING_MPT;
    if (isMeant) {
        osTask_SleepMs(START_DELAY_MS);
        hunt_SetSignallingOwner(SIGNALLING_OWNER_MPT);
        hunt_SetTrunkMode(TRUNK_MODE_MPT);
    }
    hunt_SelectSystemIndex(params.systemIndex);
    mpt_LoadSystemParams(params.systemIndex);
    self.stopped = false;
    if (!hunt_IsHuntingActive()) {
        mpt_InitReceive();
        mpt_InitBroadcasts();
    }
    mpt_StartReceive();
    mpt_EndDataReception();
    if (isMeant) mpt_StartProcedures(params);
}

void mpt_ResetProcedures() {
    const MptCallPhase before = mpt_GetCallPhase();
    mpt_ResetTrafficChannel();
    mpt_CloseOutgoing();
    mpt_CloseIncoming();
    mpt_SetCallPhase(MPT_PHASE_INACTIVE);
    if (before != MPT_PHASE_INACTIVE) hunt_PostCallEnd(0);
    mptPai_PostStop();
}

void confirmStop() {
    osMsg_Call<hunt_FreeHeldBuffer>(TASK_ID_CP);
    hunt_SetSignallingOwner(SIGNALLING_OWNER_NONE);
    callMgr_PostStopConfirm();
}

void mpt_Stop() {
    if (!std::exchange(self.stopped, true)) {
        mpt_SetKeying(false);
        mpt_SetReceiveMode(MPT_RECEIVE_OFF);
        mpt_ResetProcedures();
        mpt_StopAllTimers();
        mpt_ReleaseRfCallbacks();
        mpt_FreeSystemParams();
        mpt_RunFileInits();
    }
    confirmStop();
}
void mpt_PostStop() { osMsg_Call<mpt_Stop>(TASK_ID_MPT); }

// For an outside bearer the radio only stops calling: it keeps its site, without registering.
void mpt_OnShutdownRequest(SignallingStop reason) {
    if (self.stopped) return callMgr_PostStopConfirm();
    // Nobody has answered it yet, so a call for help is asked for again by whatever comes next.
    if (mpt_GetCallPhase() == MPT_PHASE_OUTGOING) {
        mpt_StopOutgoing(reason == SIGNALLING_STOP_FOR_OTHER);
    }
    if (mpt_GetCallPhase() != MPT_PHASE_INACTIVE) {
        mpt_CloseIncoming();
        mpt_LeaveCall(TERM_CLEAR_BY_RADIO);
    }
    if (reason != SIGNALLING_STOP_FOR_BEARER) {
        return hunt_Stop(mpt_PostStop, reason == SIGNALLING_STOP_FOR_AIR);
    }
    mpt_ResetProcedures();
    mpt_EndDataReception();
    mpt_ForgetGtc();
    mpt_ForgetLateGrant();
    mpt_StopTimer(MPT_TIMER_REG_AGEING);
    hunt_PostRegNotRequired();
    confirmStop();
}

constexpr MsgRow evenWhenStopped[] = {
    on<MptPayloadData::ID, [](const MptPayloadData& data) { mpt_SendPayloadData(data.request); }>,
    on<MptStart::ID, mpt_OnStartRequest>,
};

}  // namespace

void mpt_TaskStartHook() {
    self.stopped = true;
    trunk_OfferOps(&mptProtocolOps);
}

void mpt_TaskMessageHandler(const TaskMessageBody& body) {
    if (!osMsg_Dispatch<evenWhenStopped>(body) && !self.stopped) mpt_DispatchMessage(body);
}

void mpt_RunFileInits() {
    self.synthUnlocked = false;
    mpt_InitReceive();
    mpt_InitTransmit();
    mpt_InitBroadcasts();
    mpt_InitCall();
    mpt_InitInactive();
    mpt_InitIncoming();
    mpt_InitOutgoing();
    mpt_InitWithdrawal();
    mpt_EndRequestBlock();
    mpt_InitRegistration();
    mpt_InitTraffic();
    mpt_InitControl();
    mpt_EndDataReception();
    dtmf_ClearState();
}

void mpt_SendStartRequest(const SignallingStartParams& params) {
    osMsg_Send(TASK_ID_MPT, MptStart{.request = params});
}
void mpt_PostShutdownRequest(SignallingStop reason) {
    osMsg_Call<mpt_OnShutdownRequest>(TASK_ID_MPT, reason);
}
bool mpt_IsStopped() { return self.stopped; }
bool mpt_IsSynthUnlocked() { return self.synthUnlocked; }
