#include "dmr/calls/dmrCall.h"

#include <optional>
#include <utility>

#include "dmr/calls/dmrCallListeners.h"
#include "dmr/calls/dmrIdle.h"
#include "dmr/calls/dmrIdleData.h"
#include "dmr/calls/dmrIncoming.h"
#include "dmr/calls/dmrOffer.h"
#include "dmr/calls/dmrOutgoing.h"
#include "dmr/calls/dmrRejoin.h"
#include "dmr/calls/dmrTalker.h"
#include "dmr/calls/dmrTraffic.h"
#include "dmr/calls/dmrTrafficEvents.h"
#include "dmr/calls/dmrTx.h"
#include "dmr/control/dmrBcast.h"
#include "dmr/control/dmrReg.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/control/dmrUplink.h"
#include "dmr/conventional/dmrAccess.h"
#include "dmr/data/dmrLoc.h"
#include "dmr/data/dmrShortData.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/crashDump.h"
#include "platform/osClock.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"
#include "trunking/system/huntTrace.h"

namespace {

constexpr uint32_t GUARD_MS = 3000;
constexpr uint32_t DUPLICATE_MS = 90;
constexpr uint32_t GRANT_IS_KEPT_MS = 3000;

struct PendingIndication {
    TrunkAddress caller;
    uint16_t callFlags;
};

struct KeptGrant {
    uint16_t channelWord;
    DmrMsg message;
    DmrGrant grant;
    uint64_t untilMs;
};

void onGuard(TimeoutHolder*);
void dmrCall_ClearLast(TimeoutHolder*);

constinit struct {
    DmrCallPhase phase;
    void (*stopped)();
    bool guards;
    bool awaitsOfferedCall;  // on no channel, between two calls
    uint8_t optionByte;
    std::optional<PendingIndication> indication;
    std::optional<DmrAck> lastAck;
    DmrAhoy lastRequest;
    DmrGrant pendingCall;
    std::optional<KeptGrant> kept;
    TimeoutHolder guard{.callback = onGuard};
    TimeoutHolder duplicates{.callback = dmrCall_ClearLast};
} self{};

// --- What each phase listens to

struct DmrPhaseTable {
    void (*voiceGrant)(const DmrGrant& grant);
    void (*dataGrant)(const DmrGrant& grant);
    void (*clear)(const DmrClear& clear);
    void (*udt)(const DmrUdt& udt);
    void (*ahoy)(const DmrAhoy& ahoy);
    void (*ack)(const DmrAck& ack);
    void (*protect)(const DmrProtect& protect);
    void (*linkControl)(const DmrMsg& linkControl);
    void (*rcCommand)(uint8_t command);
    void (*usbd)(const DmrUsbd& data, uint16_t channelWord);
    void (*move)(const DmrMove& move);
};
constexpr DmrPhaseTable inactive{.voiceGrant = dmrIdle_OnVoiceGrant,
                                 .dataGrant = dmrIdle_OnDataGrant,
                                 .udt = dmrIdle_OnUdtHeader,
                                 .ahoy = dmrIdle_OnAhoy,
                                 .ack = dmrIdle_OnAck,
                                 .usbd = dmrIdle_OnUsbd,
                                 .move = dmrCtl_MoveFromMessage};
constexpr DmrPhaseTable outgoing{.voiceGrant = dmrOutgoing_OnVoiceGrant,
                                 .dataGrant = dmrOutgoing_OnDataGrant,
                                 .udt = dmrOutgoing_OnUdt,
                                 .ahoy = dmrOutgoing_OnAhoy,
                                 .ack = dmrOutgoing_OnAck,
                                 .move = dmrCtl_MoveFromMessage};
constexpr DmrPhaseTable incoming{.voiceGrant = dmrIncoming_OnVoiceGrant,
                                 .dataGrant = dmrIncoming_OnDataGrant,
                                 .udt = dmrIncoming_OnUdt,
                                 .ahoy = dmrIncoming_OnAhoy,
                                 .ack = dmrIncoming_OnAck,
                                 .move = dmrCtl_MoveFromMessage};
constexpr DmrPhaseTable payload{.voiceGrant = dmrTch_OnGrant,
                                .dataGrant = dmrTch_OnGrant,
                                .clear = dmrTch_OnClear,
                                .ahoy = dmrTch_OnAhoy,
                                .protect = dmrTch_OnProtect,
                                .linkControl = dmrTa_OnLinkControl,
                                .rcCommand = dmrTch_OnRcCommand};
constexpr DmrPhaseTable txInterrupt{.ack = dmrTch_OnInterruptAck};
constexpr DmrPhaseTable phaseTables[] = {inactive, outgoing, incoming, payload, txInterrupt, {}};
static_assert(std::size(phaseTables) == DMR_CALL_STOPPED + 1);

template <class Handler, class... Arguments>
void deliver(Handler DmrPhaseTable::*slot, const Arguments&... arguments) {
    if (const Handler handler = phaseTables[self.phase].*slot) handler(arguments...);
}

// --- The router

constexpr uint8_t MEANS_THIS_RADIO = DMR_MATCH_UNIT | DMR_MATCH_GROUP | DMR_MATCH_SPECIAL;

bool isGrant(uint32_t kind) {
    return (kind >= DMR_GRANT_VOICE && kind <= DMR_GRANT_GROUP_DATA_ITEMS) ||
           (kind >= DMR_GRANT_VOICE_MBC && kind <= DMR_GRANT_GROUP_DATA_ITEMS_MBC);
}

// Back from a call, the radio checks its control channel before it has service again. What can't
// wait for that is taken meanwhile.
bool cannotWait(const DmrMsg& message) {
    if (hunt_GetKind() != HUNT_KIND_RESUMING) return false;
    if (message.kind != DMR_C_UDTHD) return isGrant(message.kind);
    const auto& udt = dmrMsg_Fields<DmrUdt>(message);
    return udt.format == DMR_UDT_OWN && udt.subFormat == DMR_OWN_LOCATION_REQUEST;
}

template <class Fields>
bool meansRadioOrCall(const DmrMsg& message) {
    const auto& fields = dmrMsg_Fields<Fields>(message);
    return (message.destMatch & MEANS_THIS_RADIO) ||
           (fields.isGroup && dmrTch_IsOwnTarget(fields.target));
}

bool meansThisRadio(const DmrMsg& message, const DmrGrant& grant) {
    if ((message.srcMatch & DMR_MATCH_UNIT) || dmrTch_IsOwnChannel(grant.channelHandle))
        return true;
    if (!grant.isGroupCall) return message.destMatch & DMR_MATCH_UNIT;
    return (message.destMatch & (DMR_MATCH_GROUP | DMR_MATCH_SPECIAL)) ||
           dmrOutgoing_IsGroupTarget(grant.target) || dmrTch_IsOwnTarget(grant.target);
}

void routeGrant(const DmrMsg& message) {
    const auto& grant = dmrMsg_Fields<DmrGrant>(message);
    dmrRejoin_NoteCall(grant);
    if (!meansThisRadio(message, grant)) return;
    const bool hasOwnCall = self.phase == DMR_CALL_OUTGOING || self.phase == DMR_CALL_INCOMING;
    const bool isAnothers = !(message.srcMatch & DMR_MATCH_UNIT);  // he may have just cancelled his
    if (hasOwnCall && isAnothers && grant.isGroupCall && !grant.isData) {
        dmrRejoin_SeekCall(grant.target);
    }
    if (!grant.isData) return deliver(&DmrPhaseTable::voiceGrant, grant);
    if (!hunt_BarsDataCalls()) deliver(&DmrPhaseTable::dataGrant, grant);
}

// Messages and polls come also while a call is being set up, or rings, and while the radio sends a
// message: two may well write to each other at the same moment. What it has asked for itself is no
// such message. A poll without an answer would keep the whole site from new calls for seconds.
bool takesBesideCall(uint32_t source, bool isForMany) {
    if (source == dmrCall_OwnUnit() || (!isForMany && dmrAddr_IsGateway(source))) return false;
    if (self.phase == DMR_CALL_INCOMING) return true;
    return self.phase == DMR_CALL_OUTGOING && (isForMany || !dmrOutgoing_AsksForDataOf(source));
}

void routeUdt(const DmrMsg& message) {
    if (!(message.destMatch & MEANS_THIS_RADIO)) return;
    const auto& udt = dmrMsg_Fields<DmrUdt>(message);
    const bool isForMany = udt.destination != dmrCall_OwnUnit();
    if (!udt.supplementary && takesBesideCall(udt.source, isForMany)) {
        return dmrIdle_OnUdtHeader(udt);
    }
    deliver(&DmrPhaseTable::udt, udt);
}

// The site's question to the called party tells the caller that his request has arrived. Once he
// has given the request up, it must not ring at his own radio.
void routeAhoy(const DmrMsg& message) {
    const auto& ahoy = dmrMsg_Fields<DmrAhoy>(message);
    // Stun and kill are no matter of calls.
    if (ahoy.source == DMR_GATEWAY_STUN || ahoy.source == DMR_GATEWAY_KILL) return;
    const bool isOwnRequest =
        (message.srcMatch & DMR_MATCH_UNIT) && self.phase == DMR_CALL_OUTGOING;
    if (!isOwnRequest && !meansRadioOrCall<DmrAhoy>(message)) return;
    const bool isBesideCall =
        dmrIdle_NeedsNoCall(ahoy) && takesBesideCall(ahoy.source, ahoy.isGroup);
    if (isBesideCall) return dmrIdle_OnAhoy(ahoy);
    deliver(&DmrPhaseTable::ahoy, ahoy);
}

void routeAck(const DmrMsg& message) {
    const auto& ack = dmrMsg_Fields<DmrAck>(message);
    const bool isOfRegistration = ack.reasonCode == DMR_REASON_REGISTRATION_REFUSED ||
                                  ack.reasonCode == DMR_REASON_REGISTRATION_DENIED;
    if ((message.destMatch & DMR_MATCH_UNIT) && !isOfRegistration)
        deliver(&DmrPhaseTable::ack, ack);
}

void routeProtect(const DmrMsg& message) {
    const auto& protect = dmrMsg_Fields<DmrProtect>(message);
    const bool concernsAll =
        protect.protectKind == DMR_PROTECT_PARTIES || protect.protectKind == DMR_PROTECT_ONE_TALKER;
    if (concernsAll || meansRadioOrCall<DmrProtect>(message)) {
        deliver(&DmrPhaseTable::protect, protect);
    }
}

void route(uint16_t channelWord, const DmrMsg& message) {
    constexpr uint8_t IS_MOVED = DMR_MATCH_UNIT | DMR_MATCH_EVERY_RADIO | DMR_MATCH_SPECIAL;
    if (isGrant(message.kind)) return routeGrant(message);
    switch (message.kind) {
        case DMR_C_UDTHD:
        case DMR_C_DGNAHD:
            return routeUdt(message);
        case DMR_C_AHOY:
            return routeAhoy(message);
        case DMR_P_CLEAR:
            if (!meansRadioOrCall<DmrClear>(message)) return;
            return deliver(&DmrPhaseTable::clear, dmrMsg_Fields<DmrClear>(message));
        case DMR_P_PROTECT:
            return routeProtect(message);
        case DMR_C_MOVE:
        case DMR_C_MOVE_MBC:
            if (!(message.destMatch & IS_MOVED)) return;
            return deliver(&DmrPhaseTable::move, dmrMsg_Fields<DmrMove>(message));
        case DMR_C_ACKD:
        case DMR_P_ACKD:
            return routeAck(message);
        case DMR_USBD:
            if (!(message.destMatch & DMR_MATCH_UNIT)) return;
            return deliver(&DmrPhaseTable::usbd, dmrMsg_Fields<DmrUsbd>(message), channelWord);
    }
}

// Many a site grants a group's call only once. Whoever just registers joins it behind that.
void keepGroupGrant(uint16_t channelWord, const DmrMsg& message) {
    const auto& grant = dmrMsg_Fields<DmrGrant>(message);
    if (!grant.isGroupCall || !meansThisRadio(message, grant)) return;
    self.kept = {channelWord, message, grant, osClock_Milliseconds() + GRANT_IS_KEPT_MS};
}

void routeKeptGrant(uint16_t channelWord) {
    std::optional<KeptGrant> kept = std::exchange(self.kept, {});
    const bool isOfSite = kept && kept->channelWord == channelWord;
    if (!isOfSite || osClock_Milliseconds() >= kept->untilMs) return;
    if (self.phase > DMR_CALL_OUTGOING) return;
    kept->message.fields = &kept->grant;
    routeGrant(kept->message);
}

// Nor does it repeat what it tells many, who don't answer.
void hearAmidRegistration(uint16_t channelWord, const DmrMsg& message) {
    if (hunt_GetState() != HUNT_REGISTERS) return;
    if (isGrant(message.kind)) return keepGroupGrant(channelWord, message);
    if (message.kind != DMR_C_UDTHD) return;
    if (dmrMsg_Fields<DmrUdt>(message).destination != dmrCall_OwnUnit()) routeUdt(message);
}

// --- Phases

bool isOnPayloadChannel() {
    return self.phase == DMR_CALL_PAYLOAD || self.phase == DMR_CALL_TX_INTERRUPT;
}

void checkChange(DmrCallPhase phase) {
    if (phase == DMR_CALL_OUTGOING && self.phase != DMR_CALL_INACTIVE) {
        sysErr_Record(854, self.phase);
    } else if (phase == DMR_CALL_INCOMING && self.phase > DMR_CALL_OUTGOING) {
        sysErr_Record(859, self.phase);
    } else if (phase == DMR_CALL_PAYLOAD && self.phase == DMR_CALL_STOPPED) {
        sysErr_Record(867, self.phase);
    }
}

void endCall(uint16_t nextChannel) {
    const bool staysOnSite = nextChannel == 0 || nextChannel == hunt_GetLastControlChannel12();
    hunt_OnCallEnd(staysOnSite ? 0 : nextChannel | DMR_SLOTS);
    if (!dmrCall_SendPendingIndication()) dmrCall_SendNoMissedCall();
    dmrCall_SetPhase(DMR_CALL_INACTIVE);
    if (self.stopped) return;
    dmrRejoin_ForgetJoined();
    dmrRejoin_ReturnToCall();
}

void beginPayload(const DmrGrant& grant) {
    dmrRejoin_NoteJoined(grant);
    if (self.phase != DMR_CALL_PAYLOAD) {
        dmrCall_SetPhase(DMR_CALL_PAYLOAD);
        hunt_OnPayloadCall();
    }
    dmrTch_OnGrant(grant);
}

// If nobody takes the offered call after all, the guard leads back to the control channel.
void awaitOfferedCall() {
    dmrCall_SetPhase(DMR_CALL_INACTIVE);
    self.awaitsOfferedCall = true;
    dmrCall_StartGuard();
}

void act(DmrPhaseEvent event, const DmrGrant* grant, uint16_t nextChannel) {
    switch (event) {
        case DMR_PHASE_VOICE_REQUEST:
        case DMR_PHASE_DATA_REQUEST:
            if (self.phase > DMR_CALL_OUTGOING) return;
            dmrCall_SetPhase(DMR_CALL_INCOMING);
            return dmrIncoming_OnAhoy(DmrAhoy{self.lastRequest});
        case DMR_PHASE_FAILED:
            if (self.phase == DMR_CALL_OUTGOING || self.phase == DMR_CALL_INCOMING) endCall(0);
            return;
        case DMR_PHASE_VOICE_GRANT:
        case DMR_PHASE_DATA_GRANT:
            if (!grant) sysErr_FatalStop(event);
            return beginPayload(*grant);
        case DMR_PHASE_DONE:
            if (self.phase != DMR_CALL_OUTGOING && !isOnPayloadChannel()) return;
            return endCall(nextChannel);
        case DMR_PHASE_LEFT_FOR_OFFER:
            if (self.phase == DMR_CALL_PAYLOAD) awaitOfferedCall();
            return;
        case DMR_PHASE_GROUP_TALKS:
            if (self.phase != DMR_CALL_OUTGOING) return;
            dmrCall_SetPhase(DMR_CALL_INACTIVE);
            if (grant) return dmrIdle_PostGrantCheck(*grant);
            sysErr_Record(789);
            return;
        case DMR_PHASE_JOINED:
            return dmrCall_SetPhase(DMR_CALL_PAYLOAD);
        case DMR_PHASE_INTERRUPTS:
            return dmrCall_SetPhase(DMR_CALL_TX_INTERRUPT);
        case DMR_PHASE_NOT_STARTED:
            sysErr_Record(795, event);
            return;
    }
}

void onGuard(TimeoutHolder*) {
    self.guards = false;
    if (self.phase == DMR_CALL_OUTGOING) {
        dmrOutgoing_OnGuardExpiry();
    } else if (isOnPayloadChannel()) {
        dmrCall_ClearPendingIndication();
        dmrTch_Release();
    } else if (self.awaitsOfferedCall) {
        endCall(0);
    }
}

void dmrCall_ClearLast(TimeoutHolder*) { self.lastAck.reset(); }

void onStopped() {
    dmrAccess_Reset();
    dmrRaReq_Close();
    baseLib_TimeoutCancel(&self.duplicates);
    dmrCall_SetPhase(DMR_CALL_STOPPED);
    std::exchange(self.stopped, nullptr)();
}

}  // namespace

void dmrCall_Start(const SignallingStartParams& params) {
    sysErr_KeepWords(CRASH_WORDS_DMR_STATE, &self.phase);
    dmrCall_ClearListeners();
    dmrRaReq_Open();
    dmrTx_SetReceiving(true);
    dmrLoc_Start();
    hunt_SetStatusBits(params.huntBits);
    hunt_SetServiceBits(params.huntFlags);
    hunt_SetServiceLevel(params.huntMode);
    hunt_SetTrunkWordB(1);
    self.lastAck.reset();
    dmrCall_ClearPendingIndication();
    dmrOutgoing_Reset();
    dmrTch_Start();
    dmrAccess_Configure({.enabled = dmrTrunkCfg_AccessEnabled(),
                         .useSignallingService = true,
                         .ownAddress = dmrCall_OwnUnit(),
                         .responseTimeMs = dmrTrunkCfg_AccessResponseMs(),
                         .maxAttempts = dmrTrunkCfg_AccessAttempts(),
                         .backoffSlots = dmrTrunkCfg_AccessBackoff()});
    dmrOffer_Start();
    dmrRejoin_Start();
    dmrCall_SetPhase(DMR_CALL_INACTIVE);
}

void dmrCall_Stop(SignallingStop reason, void (*done)()) {
    if (self.phase == DMR_CALL_STOPPED) return done();
    self.stopped = done;
    dmrOffer_Stop();
    dmrTx_SetReceiving(false);
    dmrLoc_Stop();
    dmrIdle_Stop();
    dmrRejoin_Stop();
    if (self.phase == DMR_CALL_OUTGOING) dmrOutgoing_Stop(reason == SIGNALLING_STOP_FOR_OTHER);
    if (self.phase == DMR_CALL_INCOMING) dmrIncoming_Stop();
    hunt_FreeHeldBuffer();
    if (isOnPayloadChannel()) return dmrTch_Stop(onStopped);
    onStopped();
}

void dmrCall_OnNewSite() {
    if (self.phase == DMR_CALL_OUTGOING) dmrOutgoing_OnNewSite();
    if (self.phase == DMR_CALL_INCOMING) dmrIncoming_OnNewSite();
    if (self.phase == DMR_CALL_INACTIVE) dmrRejoin_OnSite(true);
}

void dmrCall_OnSiteAgain() {
    if (self.phase == DMR_CALL_OUTGOING) dmrOutgoing_OnNewSite();
    if (self.phase == DMR_CALL_INACTIVE) dmrRejoin_OnSite(false);
}

void dmrCall_OnFadeOver() {
    if (self.phase == DMR_CALL_OUTGOING) dmrOutgoing_OnFadeOver();
}

void dmrCall_Route(uint16_t channelWord, const DmrMsg& message) {
    if (self.phase == DMR_CALL_STOPPED) return;
    if (!hunt_IsInService() && !cannotWait(message))
        return hearAmidRegistration(channelWord, message);
    routeKeptGrant(channelWord);
    // Signalling in the timeslot: whoever talked there has ended.
    if (dmrTch_State() == TCH_RECEIVE) dmrTch_Event(TCH_ON_SPEECH_OVER);
    dmrSd_ClearChannelBusy();
    route(channelWord, message);
}

void dmrCall_DeliverLc(const DmrMsg& linkControl) {
    if (hunt_IsInService()) deliver(&DmrPhaseTable::linkControl, linkControl);
}
void dmrCall_DeliverRcCommand(uint8_t command) { deliver(&DmrPhaseTable::rcCommand, command); }
void dmrCall_DeliverToSlot1(const DmrGrant& grant) { deliver(&DmrPhaseTable::voiceGrant, grant); }

DmrCallPhase dmrCall_GetPhase() { return self.phase; }
bool dmrCall_IsStopped() { return self.phase == DMR_CALL_STOPPED; }

void dmrCall_SetPhase(DmrCallPhase phase) {
    if (phase > DMR_CALL_STOPPED) sysErr_FatalStop(phase, DMR_CALL_STOPPED);
    const bool isOfCall = phase >= DMR_CALL_OUTGOING && phase <= DMR_CALL_PAYLOAD;
    if (phase != DMR_CALL_INACTIVE) dmrIdle_Leave();
    if (self.phase == DMR_CALL_INACTIVE && isOfCall) hunt_OnCall();
    // What the guard watches over ends with its phase, but for a call's way to the control channel
    // and back.
    if (!isOnPayloadChannel() || !(isOfCall || phase == DMR_CALL_TX_INTERRUPT)) dmrCall_StopGuard();
    if (phase == DMR_CALL_INACTIVE || phase == DMR_CALL_INCOMING) self.optionByte = 0;
    self.awaitsOfferedCall = false;
    checkChange(phase);
    hunt_TraceCallPhase(phase, self.phase);
    self.phase = phase;
}

bool dmrCall_CanStartProcedure() {
    if (self.phase == DMR_CALL_STOPPED) return false;
    if (self.awaitsOfferedCall) endCall(0);  // the own call comes first, and needs the site
    const bool isFree = self.phase == DMR_CALL_INACTIVE && dmrOutgoing_IsIdle();
    if (isFree && dmrReg_MayProceed()) return true;
    hunt_SendSignalHold();
    if (!isFree) return false;
    hunt_SendCallMgrEvent(TRUNK_EVENT_NO_SERVICE);
    dmrCall_SendCleared(TERM_CLEAR_NO_SERVICE);
    return false;
}

void dmrCall_Event(DmrPhaseEvent event, const DmrGrant* grant, uint16_t nextChannel) {
    if (self.phase == DMR_CALL_STOPPED) return;
    act(event, grant, nextChannel);
    dmrCall_NotifyState(event);
}

void dmrCall_StartGuard() {
    if (!std::exchange(self.guards, true)) baseLib_TimeoutArm(&self.guard, GUARD_MS);
}
void dmrCall_StopGuard() {
    self.guards = false;
    baseLib_TimeoutCancel(&self.guard);
}

bool dmrCall_IsDuplicate(const DmrAck& ack) {
    const std::optional<DmrAck> last = std::exchange(self.lastAck, ack);
    baseLib_TimeoutArm(&self.duplicates, DUPLICATE_MS);
    return last && last->fid == ack.fid && last->responseInfo == ack.responseInfo &&
           last->reasonCode == ack.reasonCode && last->source == ack.source;
}

void dmrCall_SetLastRequest(const DmrAhoy& request) { self.lastRequest = request; }
const DmrAhoy& dmrCall_LastRequest() { return self.lastRequest; }
void dmrCall_SetPendingCall(const DmrGrant& grant) { self.pendingCall = grant; }
const DmrGrant& dmrCall_PendingCall() { return self.pendingCall; }

void dmrCall_SetPendingIndication(TrunkAddress caller, uint16_t callFlags) {
    if (hunt_GetTrunkWordA() == 0 || !dmrAddr_IsPlainAddress(caller.value)) return;
    self.indication = {caller, callFlags};
}
void dmrCall_ClearPendingIndication() { self.indication.reset(); }
bool dmrCall_SendPendingIndication() {
    const std::optional<PendingIndication> missed = std::exchange(self.indication, {});
    if (missed) dmrCall_SendMissedCall(missed->caller, missed->callFlags);
    return missed.has_value();
}

void dmrCall_SendMissedCall(TrunkAddress caller, uint16_t callFlags) {
    hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_MISSED_CALL, {}, callFlags, caller);
}
void dmrCall_SendNoMissedCall() {
    hunt_SendCallMgrBlock(INBOX_STAYS, RECEIVED_UNKNOWN_CALLER, {}, 0, {});
}
void dmrCall_SendCleared(TermClearReason reason) {
    hunt_SendCallMgrIndicationA(hunt_GetOwnTrunkAddress(), reason);
}

void dmrCall_SetOptionByte(uint8_t options) { self.optionByte = options; }
bool dmrCall_OptionBit6() { return self.optionByte & TRUNK_EXTENSION_ON; }

TrunkAddress dmrCall_Address(uint32_t value) { return {hunt_GetNumberingScheme(), value}; }
uint32_t dmrCall_OwnUnit() { return hunt_GetOwnTrunkAddress().value; }
