#include "dmr/calls/dmrTrafficEvents.h"

#include <algorithm>
#include <utility>

#include "cp/channel/channelBusy.h"
#include "dmr/calls/dmrCallListeners.h"
#include "dmr/calls/dmrIdle.h"
#include "dmr/calls/dmrRequests.h"
#include "dmr/calls/dmrTraffic.h"
#include "dmr/calls/dmrTx.h"
#include "dmr/control/dmrRx.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/control/dmrUplink.h"
#include "dmr/conventional/dmrAccess.h"
#include "dmr/formats/dmrTrace.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t ONE_TALKER_MS = 130;
constexpr uint32_t OTHER_BEGINS_MS = 200;
constexpr uint32_t OTHER_ENDS_MS = 400;  // from his release on, to the end of what he has said
constexpr uint32_t TALKER_ENDS_MS = 2000;
constexpr uint32_t CHANNEL_FREE_MS = 60;
constexpr uint32_t SETTLING_MS = 2000;
constexpr uint32_t LEAVING_MS = 3000;  // the site must learn of it, whatever the settings say
constexpr uint8_t IDLE_BURSTS_OF_FREE_SLOT = 8;

enum OneTalker : uint8_t {
    ANYBODY_TALKS,
    OTHER_BEGINS,  // he can't be heard yet: PTT waits
    OTHER_ENDS,    // perhaps: he is still heard after his release, and PTT waits
    OTHER_TALKS,
    THIS_RADIO_TALKS,
};

enum InterruptCall : uint8_t { NO_INTERRUPT, FINDS_CONTROL_CHANNEL, ASKS, WAS_ACCEPTED };

void onOneTalkerOver(TimeoutHolder*);
void onChannelFree(TimeoutHolder*);
void onTalkerGoesOn(TimeoutHolder*);
void onInterruptTimeOver(TimeoutHolder*);
void onSettled(TimeoutHolder*);

constinit struct {
    OneTalker oneTalker;
    bool isPttDown;
    bool pttWaits;  // for the other one to begin and end, or to be interrupted
    bool followsInterrupt;

    bool mayInterrupt;
    bool givesWay;
    bool txRequestPending;
    bool withdrawn;
    InterruptCall interruptCall;

    uint8_t idleBursts;
    TimeoutHolder oneTalkerWindow{.callback = onOneTalkerOver};
    TimeoutHolder channelFree{.callback = onChannelFree};
    TimeoutHolder talkerEnds{.callback = onTalkerGoesOn};
    TimeoutHolder interruptTime{.callback = onInterruptTimeOver};
    TimeoutHolder settling{.callback = onSettled};
} self{};

bool listens() { return dmrTch_State() == TCH_LISTEN_FIRST || dmrTch_State() == TCH_LISTEN; }

// --- Other calls

// Several may need help in one call, and the site names one of them.
bool isSameCall(const DmrGrant& other) {
    const DmrGrant& call = dmrTch_Call();
    const bool isForSameHelp =
        call.isGroupCall && call.emergency && other.isGroupCall && other.emergency;
    return other.target == call.target && (other.source == call.source || isForSameHelp);
}

void moveTo(const DmrGrant& grant) {
    DmrGrant moved = grant;
    moved.source = dmrTch_Call().source;
    moved.answersOwnHelp = dmrTch_Call().answersOwnHelp;
    moved.mayBeOver = dmrTch_Call().mayBeOver;
    dmrTch_StageCall(moved);
}

bool outranksCall(const DmrGrant& other) {
    const DmrGrant& call = dmrTch_Call();
    // The site may have missed the end of the call that its user has had before this one.
    if (call.emergency || other.source == dmrCall_OwnUnit()) return false;
    if (other.emergency && dmrIdle_StaysOutOf(other)) return false;
    if (other.emergency && hunt_EmergencyInterrupts()) return true;
    if (dmrIdle_IsUnwanted(other)) return false;
    if (call.isData && !other.isData) return true;
    return other.isGroupCall && (call.isGroupCall || hunt_SessionOption()) &&
           hunt_HasKind1Address(other.target);
}

void offer(const DmrGrant& grant) {
    dmrRx_PutHandOver(grant);
    dmrRx_WantHandOver();
    dmrTch_SetOffered(true);
    dmrCall_OfferGrant(grant, grant.target);
}

// Whoever has just begun to talk means the group's next call.
void endAsSiteHas(TermClearReason reason, uint16_t nextChannel = 0) {
    const bool isTooLate = dmrTch_Call().isGroupCall && dmrTx_HasJustBegun();
    if (isTooLate) hunt_SendCallActivity(CALL_ACTIVITY_TOO_LATE);
    dmrTch_EndCall(reason, nextChannel);
}

// --- A timeslot that the site has given up carries idle bursts. Just after the grant it may still.

bool isSettling() { return dmrTch_State() <= TCH_LISTEN_FIRST && !dmrTch_Call().mayBeOver; }

bool onIdleBurst(const DmrReceivedPdu& pdu) {
    dmr_CsbkTraceName(pdu.kind, pdu.channelWord, pdu.octets, DMR_TRACE_RECEIVED);
    if (self.idleBursts++ == 0 && isSettling()) baseLib_TimeoutArm(&self.settling, SETTLING_MS);
    // Whoever calls for help mustn't miss that the site has ended his call, or he would call again.
    const bool mayHearMore = isSettling() || dmrTch_IsOwnHelp();
    if (!mayHearMore || self.idleBursts >= IDLE_BURSTS_OF_FREE_SLOT) {
        endAsSiteHas(TERM_CLEAR_BY_OTHER);
    }
    return true;
}

void onSettled(TimeoutHolder*) {
    self.idleBursts = 0;
    dmrTch_Event(TCH_ON_SETTLED);
}

// --- PTT

void letOneTalk(OneTalker talker, uint32_t ms) {
    self.oneTalker = talker;
    baseLib_TimeoutArm(&self.oneTalkerWindow, ms);
}

// A group waits for its caller; of two, who has answered himself may speak first.
bool otherBegins() {
    const DmrGrant& call = dmrTch_Call();
    return dmrTch_IsOwnCall() != (call.isGroupCall || call.emergency);
}

bool waitsForOtherToBegin() {
    const bool isOnItsWay = dmrTch_State() == TCH_JOINING || dmrTch_State() == TCH_JOIN_WAIT;
    if (isOnItsWay) return otherBegins();
    return self.oneTalker == OTHER_BEGINS && listens();
}

bool mayTalkNow() {
    if (!dmrTch_IsTransmitAllowed() || self.oneTalker == OTHER_TALKS) return false;
    const bool receives = dmrTch_State() == TCH_RECEIVE;
    if (self.oneTalker == THIS_RADIO_TALKS) return listens() || receives;
    return (listens() && !self.txRequestPending) || (receives && dmrTch_TalksOver());
}

// Who has answered may just have touched PTT: a caller who still holds his then talks on.
bool isNextToTalk() {
    return dmrTch_State() == TCH_RECEIVE && dmrTch_IsOwnCall() && otherBegins() && !mayTalkNow();
}

void onOneTalkerOver(TimeoutHolder*) {
    const bool shouldHaveEnded = std::exchange(self.oneTalker, ANYBODY_TALKS) == OTHER_ENDS;
    if (!self.pttWaits || self.txRequestPending) return;
    if (!shouldHaveEnded && isNextToTalk()) {
        self.followsInterrupt = true;
        return letOneTalk(OTHER_BEGINS, OTHER_BEGINS_MS);
    }
    self.pttWaits = false;
    const bool goesOn = shouldHaveEnded && dmrTch_State() == TCH_RECEIVE;
    if (goesOn) return hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
    dmrTch_PttRequest(DMR_PTT_PRESS);
}

bool mustProbe() {
    const bool callsItself = dmrTch_IsOwnCall() && dmrTch_Call().target == dmrCall_OwnUnit();
    return dmrAccess_IsEnabled() && !dmrTch_TalksOver() && !dmrTch_IsListenedTo() &&
           self.oneTalker != THIS_RADIO_TALKS && !callsItself;
}

bool canInterrupt() {
    return dmrTch_State() == TCH_RECEIVE && dmrTrunkCfg_InterruptEnabled() && self.mayInterrupt &&
           dmrSys_ProtocolLevel() > 2 && !self.txRequestPending;
}

// Everybody waits for the same time, so that two begin together no more often than they press.
// Those who need help take turns.
bool mayBeHisTurn() {
    const DmrGrant& call = dmrTch_Call();
    const bool needsHelp = call.answersOwnHelp || (call.emergency && dmrTch_IsOwnCall());
    return dmrTch_State() == TCH_RECEIVE && dmrTch_IsTransmitAllowed() &&
           self.oneTalker != OTHER_TALKS && !needsHelp;
}

void pressAgain() {
    if (!std::exchange(self.pttWaits, false)) return;
    self.followsInterrupt = true;
    dmrTch_PttRequest(DMR_PTT_PRESS);
}

// --- Interrupting the talker

void finish(InterruptNotice result) {
    if (result != INTERRUPT_CHANNEL_FREE || dmrTch_Call().isBroadcast) {
        if (std::exchange(self.pttWaits, false)) hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
    } else if (self.pttWaits) {
        osMsg_Call<pressAgain>(TASK_ID_CP);
    }
    hunt_SendCallMgrWordB(result);
    self.txRequestPending = false;
    self.interruptCall = NO_INTERRUPT;
    baseLib_TimeoutCancel(&self.channelFree);
    baseLib_TimeoutCancel(&self.talkerEnds);
}

void onChannelFree(TimeoutHolder*) {
    if (dmrTch_State() != TCH_RECEIVE) dmrTch_FinishTxRequest(INTERRUPT_CHANNEL_FREE);
}
void onTalkerGoesOn(TimeoutHolder*) { dmrTch_FinishTxRequest(INTERRUPT_FAILED); }

bool isOnControlChannel() {
    return self.interruptCall == FINDS_CONTROL_CHANNEL || self.interruptCall == ASKS;
}

void leaveControlChannel() {
    dmrRaReq_Cancel();
    baseLib_TimeoutCancel(&self.interruptTime);
    self.interruptCall = NO_INTERRUPT;
    dmrCall_SetPhase(DMR_CALL_PAYLOAD);
    hunt_OnPayloadCall();
}

void returnToCall(InterruptNotice result) {
    leaveControlChannel();
    if (result == INTERRUPT_ACCEPTED && dmrTch_LeavesByInterrupt()) dmrTch_NoteSiteTold();
    if (result != INTERRUPT_ACCEPTED) {
        dmrTch_FinishTxRequest(result);
    } else if (self.txRequestPending) {
        self.interruptCall = WAS_ACCEPTED;
        hunt_SendCallMgrWordB(result);
    }
    dmrTch_Event(TCH_ON_INTERRUPT_OVER);
}

void onInterruptTimeOver(TimeoutHolder*) { returnToCall(INTERRUPT_FAILED); }

void onInterruptAsked(DmrSigResult result) {
    if (result != DMR_SIG_DONE) return returnToCall(INTERRUPT_FAILED);
    hunt_SendCallMgrWordB(INTERRUPT_ASKED);
}

DmrRandRequest statusFor(uint32_t party, uint8_t status) {
    return dmrReq_BuildStatusTransport(trunkAddr_Block(dmrCall_Address(party)),
                                       dmrTch_Call().isGroupCall ? TRUNK_FLAG_GROUP : 0, status);
}

void onControlChannel(bool inService) {
    if (self.interruptCall != FINDS_CONTROL_CHANNEL) return;
    if (!inService || self.withdrawn) return returnToCall(INTERRUPT_FAILED);
    self.interruptCall = ASKS;
    dmrRaReq_Submit(dmrTch_LeavesByInterrupt()
                        ? dmrTch_EndRequest()
                        : statusFor(dmrTch_OtherParty(), DMR_STATUS_INTERRUPT),
                    onInterruptAsked);
}

}  // namespace

// Another one who needs help isn't interrupted by the end of this radio's emergency.
DmrRandRequest dmrTch_EndRequest() {
    const uint32_t party = dmrTch_OtherParty();
    if (dmrSys_ProtocolLevel() > 4 && !dmrTch_IsOwnHelp())
        return statusFor(party, DMR_STATUS_END_CALL);
    const bool isAnothersCall = !dmrTch_Call().isGroupCall && !dmrTch_IsOwnCall();
    return isAnothersCall ? dmrReq_BuildAnswer(true, party) : dmrReq_BuildCancel(party);
}

void dmrTch_OnGrant(const DmrGrant& grant) {
    if (!dmrTch_HasJoined()) return dmrTch_StageCall(grant);
    const DmrGrant& call = dmrTch_Call();
    if (grant.channelHandle == call.channelHandle) {
        const bool isRepeat = grant.target == call.target && grant.isGroupCall == call.isGroupCall;
        if (!isRepeat) dmrTch_EndCall(TERM_CLEAR_BY_OTHER);
        return;
    }
    if (!dmrReq_IsChannelUsable(grant)) return;
    if (isSameCall(grant)) return moveTo(grant);
    if (outranksCall(grant)) offer(grant);
}

void dmrTch_OnClear(const DmrClear& clear) { endAsSiteHas(TERM_CLEAR_NORMAL, clear.channel); }

void dmrTch_OnAhoy(const DmrAhoy& ahoy) {
    switch (ahoy.serviceKind) {
        case DMR_SERVICE_VOICE:
        case DMR_SERVICE_GROUP_VOICE:
            return dmrRaReq_SendAck(DMR_REASON_ACCEPTED, ahoy.source);
        case DMR_SERVICE_CANCEL:
            dmrRaReq_SendAck(DMR_REASON_ACCEPTED, ahoy.source);
            return dmrTch_EndCall(TERM_CLEAR_NORMAL);
        case DMR_SERVICE_REGISTRATION:  // a challenge, which the control channel's modules answer
            return;
    }
    sysErr_Record(71, ahoy.serviceKind, ahoy.source);
}

void dmrTch_OnProtect(const DmrProtect& protect) {
    const DmrGrant& call = dmrTch_Call();
    switch (protect.protectKind) {
        case DMR_PROTECT_NO_PTT:
        case DMR_PROTECT_PTT:
            dmrTch_SetTransmitAllowed(protect.protectKind == DMR_PROTECT_PTT);
            break;
        case DMR_PROTECT_PARTIES:
            if (protect.target != call.target ||
                (!call.isGroupCall && protect.source != call.source &&
                 protect.source != DMR_GATEWAY_SITE)) {
                return dmrTch_EndCall(TERM_CLEAR_BY_OTHER);
            }
            break;
        case DMR_PROTECT_ONE_TALKER:
            letOneTalk(protect.target == dmrCall_OwnUnit() ? THIS_RADIO_TALKS : OTHER_TALKS,
                       ONE_TALKER_MS);
            break;
        default:
            sysErr_Record(101, protect.protectKind);
            return;
    }
    dmrTch_Event(TCH_ON_SETTLED);
}

void dmrTch_OnRcCommand(uint8_t command) {
    constexpr uint8_t CEASE = 4, CEASE_PLEASE = 5;
    if (command != CEASE && !(command == CEASE_PLEASE && self.givesWay)) return;
    if (dmrTch_Call().isData) {
        dmrMac_CancelData(DMR_ALL_JOBS, DMR_CANCEL_WITHDRAWN);
    } else if (dmrTch_State() == TCH_TX_ACTIVE) {
        dmrTch_PttRequest(DMR_PTT_RELEASE);
        if (!dmrTch_IsListenedTo()) hunt_SendCallMgrWordB(INTERRUPT_BY_OTHER);
    }
}

void dmrTch_OnInterruptAck(const DmrAck& ack) {
    if (dmrCall_IsDuplicate(ack) || self.interruptCall != ASKS) return;
    const bool isOfCancel = dmrTch_LeavesByInterrupt() && ack.source == dmrTch_OtherParty();
    if ((ack.source != DMR_GATEWAY_SITE && !isOfCancel) || dmrRaReq_IsUnsent()) return;
    dmrRaReq_ValidResponse();
    if (dmrReason_Class(ack.reasonCode) == DMR_ACK) {
        returnToCall(INTERRUPT_ACCEPTED);
    } else if (ack.reasonCode == DMR_REASON_SITE_NOT_SUPPORTED) {
        returnToCall(INTERRUPT_NOT_SUPPORTED);
    } else if (ack.reasonCode == DMR_REASON_NOT_PERMITTED) {
        returnToCall(INTERRUPT_NOT_PERMITTED);
    } else if (dmrReason_Class(ack.reasonCode) == DMR_NACK) {
        returnToCall(INTERRUPT_FAILED);
    }
}

bool dmrTch_PttRequest(DmrPtt ptt) {
    self.isPttDown = dmrTch_IsPress(ptt);
    if (!self.isPttDown) {
        self.pttWaits = self.followsInterrupt = false;
        dmrTch_Event(TCH_ON_RELEASE);
    } else if (ptt == DMR_PTT_PRESS && waitsForOtherToBegin()) {
        self.pttWaits = true;
    } else if (mayTalkNow()) {
        chanStat_PostExternalDetector(false);
        dmrTch_Event(mustProbe() ? TCH_ON_MUST_PROBE : TCH_ON_MAY_TRANSMIT);
    } else if (ptt == DMR_PTT_PRESS && canInterrupt()) {
        self.pttWaits = true;
        dmrTch_InterruptRequest();
    } else if (ptt == DMR_PTT_PRESS && mayBeHisTurn()) {
        self.pttWaits = true;
        letOneTalk(OTHER_ENDS, OTHER_ENDS_MS);
    } else if (ptt == DMR_PTT_PRESS && dmrTch_CallEnds()) {
        self.pttWaits = true;
    } else if (dmrTch_State() < TCH_TX_START || dmrTch_State() > TCH_TX_ACTIVE) {
        hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
        return false;
    }
    return true;
}

bool dmrTch_IsPttDown() { return self.isPttDown; }
bool dmrTch_CallEnds() {
    const DmrTchState state = dmrTch_State();
    return (state >= TCH_LEAVING && state <= TCH_TX_ABORT) || state == TCH_DISCONNECTED;
}
void dmrTch_KeepPtt() { self.pttWaits = self.isPttDown; }

// After an interruption the user has waited, and must hear when it is his turn.
bool dmrTch_NeedsPermitTone() {
    return !dmrTch_IsListenedTo() && (dmrTrunkCfg_TxConfirmRequired() || self.followsInterrupt);
}

void dmrTch_InterruptRequest() {
    self.followsInterrupt = self.withdrawn = false;
    if (dmrSys_ProtocolLevel() <= 2) return finish(INTERRUPT_NOT_SUPPORTED);
    if (!self.mayInterrupt) return finish(INTERRUPT_DISABLED);
    hunt_SendCallMgrWordB(INTERRUPT_BEGUN);
    if (dmrTch_State() != TCH_RECEIVE) return finish(INTERRUPT_CHANNEL_FREE);
    self.txRequestPending = true;
    dmrTch_Event(TCH_ON_INTERRUPT);
}

bool dmrTch_TxRequestPending() { return self.txRequestPending; }

void dmrTch_SetInterruptOptions(bool enabled, bool givesWay) {
    self.mayInterrupt = enabled;
    self.givesWay = givesWay;
}

void dmrTch_ResetPermission(CallActivity answerToPtt) {
    if (self.pttWaits) hunt_SendCallActivity(answerToPtt);
    baseLib_TimeoutCancel(&self.oneTalkerWindow);
    self.oneTalker = ANYBODY_TALKS;
    self.isPttDown = self.pttWaits = self.followsInterrupt = self.withdrawn = false;
}

// Back from the control channel, the radio listens whether the talker has given way.
void dmrTch_OnJoined(bool again) {
    self.idleBursts = 0;
    dmrMacRx_Register(DMR_PDU_IDLE, onIdleBurst);
    if (!again && otherBegins()) letOneTalk(OTHER_BEGINS, OTHER_BEGINS_MS);
    if (!again || !self.txRequestPending) return;
    baseLib_TimeoutArm(&self.channelFree, CHANNEL_FREE_MS);
    baseLib_TimeoutArm(&self.talkerEnds, TALKER_ENDS_MS);
}

void dmrTch_OnChannelLeft() {
    baseLib_TimeoutCancel(&self.settling);
    if (dmrMacRx_ServicesReady()) dmrMacRx_Unregister(DMR_PDU_IDLE);
}

void dmrTch_FinishTxRequest(InterruptNotice result) {
    if (self.txRequestPending) finish(result);
}

void dmrTch_StartInterruptCall() {
    dmrCall_Event(DMR_PHASE_INTERRUPTS);
    self.interruptCall = FINDS_CONTROL_CHANNEL;
    const uint32_t leastMs = dmrTch_LeavesByInterrupt() ? LEAVING_MS : 1;
    baseLib_TimeoutArm(&self.interruptTime, std::max(dmrTrunkCfg_InterruptTimeMs(), leastMs));
    hunt_RequestInCallHunt(onControlChannel);
}

void dmrTch_EndInterruptCall() {
    if (isOnControlChannel()) leaveControlChannel();
}

// A hunt that runs is waited for.
void dmrTch_WithdrawInterruptCall() {
    self.withdrawn = true;
    if (self.interruptCall == ASKS) returnToCall(INTERRUPT_FAILED);
}
