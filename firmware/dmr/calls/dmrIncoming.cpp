#include "dmr/calls/dmrIncoming.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "cp/task/stunKill.h"
#include "dmr/calls/dmrAppended.h"
#include "dmr/calls/dmrIdle.h"
#include "dmr/calls/dmrRequests.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/control/dmrUplink.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t CLOSING_MS = 4000;

struct Exchange {
    bool isHeld;       // a request has been taken
    bool awaitsGrant;  // the radio or its user has said yes
    bool isClosing;    // declined or cancelled: only the last word is missing
    bool hasAnswered;  // by random access
    bool withdraws;    // the radio's own call, which has given way
    bool isCancelled;  // by the caller
    bool userHasActed;
    bool isData;
    uint32_t caller;
    uint32_t called;
    uint16_t callFlags;
};

void onRingingOver(TimeoutHolder*);
void onClosingOver(TimeoutHolder*);

constinit struct {
    Exchange call;
    TimeoutHolder ringing{.callback = onRingingOver};
    TimeoutHolder closing{.callback = onClosingOver};
} self{};

TrunkAddress caller() { return dmrCall_Address(self.call.caller); }

// --- The end

void dmrIncoming_ClearState() {
    baseLib_TimeoutCancel(&self.ringing);
    baseLib_TimeoutCancel(&self.closing);
    dmrRaReq_Cancel();
    self.call = {};
}

void dmrIncoming_End(TermClearReason reason, TrunkEvent event = TRUNK_EVENT_CANCELLED) {
    dmrIncoming_ClearState();
    dmrCall_SendCleared(reason);
    hunt_SendCallMgrEvent(event);
    dmrCall_Event(DMR_PHASE_FAILED);
}

void dmrIncoming_ReportEnd() {
    if (!self.call.userHasActed && dmrAddr_IsPlainAddress(self.call.caller)) {
        dmrCall_SendMissedCall(caller(), self.call.callFlags);
    } else {
        dmrCall_SendNoMissedCall();
    }
    dmrCall_ClearPendingIndication();
}

void beginClosing() {
    if (!std::exchange(self.call.isClosing, true)) baseLib_TimeoutArm(&self.closing, CLOSING_MS);
}
void onClosingOver(TimeoutHolder*) { dmrIncoming_End(TERM_CLEAR_NORMAL); }

// --- The user's answer

void ring() {
    baseLib_TimeoutArm(&self.ringing, std::max<uint32_t>(hunt_RingingSeconds() * 1000u, 1));
}

void dmrIncoming_AnswerDone(DmrSigResult result) {
    if (self.call.isClosing && result != DMR_SIG_DONE) dmrIncoming_End(TERM_CLEAR_BY_RADIO);
}

void sendAnswer() {
    dmrRaReq_Cancel();
    dmrRaReq_Submit(dmrReq_BuildAnswer(self.call.isClosing, self.call.caller),
                    dmrIncoming_AnswerDone);
}

// He may change his mind while the first answer is still on its way.
void dmrIncoming_Answer(bool declines) {
    if (self.call.isClosing) return;
    if (declines && !hunt_IsInService()) {
        return dmrIncoming_End(TERM_CLEAR_BY_RADIO, TRUNK_EVENT_NO_SERVICE);
    }
    if (declines) {
        beginClosing();
    } else {
        self.call.awaitsGrant = true;
        ring();  // or its end might come before the site has heard the answer
    }
    self.call.hasAnswered = true;
    if (!self.call.withdraws) sendAnswer();
}

void onWithdrawn(DmrSigResult) {
    self.call.withdraws = false;
    if (self.call.isCancelled) return dmrIncoming_End(TERM_CLEAR_BY_OTHER);
    if (self.call.hasAnswered) sendAnswer();
}
void heardAgain() {
    if (!self.call.withdraws) dmrRaReq_ValidResponse();
}

void onRingingOver(TimeoutHolder*) {
    if (self.call.isClosing) return;
    if (self.call.userHasActed) return dmrIncoming_End(TERM_CLEAR_BY_RADIO, TRUNK_EVENT_FAILED);
    dmrIncoming_ReportEnd();
    dmrIncoming_Answer(true);
}

// --- Requests

void dmrIncoming_AckDone(DmrSigResult result) {
    const bool isOver = self.call.isClosing && !self.call.withdraws;
    if (result == DMR_SIG_DONE && isOver) dmrIncoming_End(TERM_CLEAR_BY_OTHER);
}

void dmrIncoming_ReportCall() {
    const Exchange& call = self.call;
    const bool rings = !call.isData && !(call.callFlags & TRUNK_FLAG_GUARDED) && hunt_RingsFirst();
    hunt_SendCallMgrRecord({.isData = call.isData,
                            .caller = dmrAddr_FromTrunkAddress(caller()),
                            .secondParty = dmrCall_Address(0),
                            .flags = call.callFlags,
                            .progress = rings ? INCOMING_RINGS : INCOMING_SET_UP});
}

// The user must see whom he answers: a request that is no repeat is reported like the first.
void hold(const DmrAhoy& ahoy, bool isData, uint16_t callFlags) {
    const bool isRepeat = self.call.isHeld && self.call.caller == ahoy.source;
    if (!isRepeat) {
        if (self.call.isHeld && !self.call.isData) dmrIncoming_ReportEnd();
        dmrIncoming_ClearState();
        self.call = {.isHeld = true, .isData = isData, .caller = ahoy.source};
    }
    self.call.called = ahoy.target;
    self.call.callFlags = callFlags;
    if (!isRepeat) dmrIncoming_ReportCall();
    ring();
    dmrCall_SetLastRequest(ahoy);
}

void agree() {
    self.call.awaitsGrant = true;
    dmrRaReq_AnswerWithSystem(DMR_REASON_ACCEPTED, self.call.caller);
}

void dmrIncoming_TakeWithAnswer(const DmrAhoy& ahoy) {
    hold(ahoy, true, dmrReq_OptionsFromDataOptions(ahoy.serviceOptions));
    agree();
}

void dmrIncoming_TakeRequest(const DmrAhoy& ahoy) {
    hold(ahoy, false, dmrReq_OptionsFromAhoy(ahoy));
    if (ahoy.ambientListening) return agree();
    if (ahoy.serviceKindFlag && hunt_RingsFirst()) {
        return dmrRaReq_AnswerWithSystem(DMR_REASON_ALERTING, self.call.caller);
    }
    agree();
    if (self.call.userHasActed) return;  // and was asked to wait for a channel
    dmrCall_SetPendingIndication(caller(), self.call.callFlags);
}

// Speech and data are the business of different clients: the new request is offered to them. Should
// none take it, the guard of the closing ends the phase.
void giveWayTo(const DmrAhoy& ahoy, bool isData) {
    dmrIncoming_ReportEnd();
    dmrCall_NotifyState(DMR_PHASE_FAILED);
    hunt_SendCallMgrEvent(TRUNK_EVENT_CANCELLED);
    hunt_SendCallMgrIndicationB(TERM_RECEIVE_FAILED, caller());
    dmrIncoming_ClearState();
    baseLib_TimeoutArm(&self.closing, CLOSING_MS);
    dmrCall_OfferRequest(ahoy, isData);
}

void onVoiceRequest(const DmrAhoy& ahoy) {
    if (ahoy.ambientListening && !dmrTrunkCfg_AnswersByItself()) {
        return dmrRaReq_AnswerWithSystem(DMR_REASON_NOT_SUPPORTED, ahoy.source);
    }
    heardAgain();
    if (self.call.isHeld && self.call.isData) return giveWayTo(ahoy, false);
    dmrIncoming_TakeRequest(ahoy);
}

void onDataRequest(const DmrAhoy& ahoy) {
    heardAgain();
    if (radioSvc_IsStunnedOrKilled() || hunt_BarsDataCalls()) {
        dmrRaReq_AnswerWithSystem(DMR_REASON_REFUSED, ahoy.source);
        hunt_SendCallMgrIndicationB(TERM_RECEIVE_CALL_BACK, dmrCall_Address(ahoy.source));
        if (!self.call.isHeld) dmrIncoming_End(TERM_CLEAR_BY_RADIO);
        return;
    }
    if (self.call.isHeld && !self.call.isData) return giveWayTo(ahoy, true);
    dmrIncoming_TakeWithAnswer(ahoy);
}

void onCancel(const DmrAhoy& ahoy) {
    if (!self.call.isHeld) return;
    self.call.isCancelled = true;
    if (!self.call.withdraws) dmrRaReq_Cancel();  // or the one whom this radio has called rings on
    hunt_SendCallMgrIndicationB(TERM_RECEIVE_FAILED, caller());
    dmrIncoming_ReportEnd();
    beginClosing();
    dmrRaReq_AnswerWithSystem(DMR_REASON_ACCEPTED, ahoy.source, dmrIncoming_AckDone);
}

// --- The site's answers

void tellAnswer(const DmrAck& ack, DmrReason reason, TermResult result) {
    if (ack.reasonCode != reason) return;
    hunt_SendCallMgrIndicationC(TERM_CLASS_ANSWER, result, dmrCall_Address(ack.source),
                                hunt_GetOwnTrunkAddress());
}

void connect(const DmrGrant& grant) {
    const Exchange& call = self.call;
    if (!call.awaitsGrant || call.isClosing || grant.isGroupCall) return;
    dmrRaReq_ValidResponse();
    dmrIncoming_ClearState();
    hunt_SendCallMgrIndicationD(dmrCall_Address(grant.source), grant.isData ? TERM_CONNECT_DATA : 0,
                                true);
    hunt_SendCallMgrEvent(TRUNK_EVENT_CONNECTED);
    dmrCall_Event(grant.isData ? DMR_PHASE_DATA_GRANT : DMR_PHASE_VOICE_GRANT, &grant);
}

}  // namespace

void dmrIncoming_OnVoiceGrant(const DmrGrant& grant) {
    if (!dmrReq_IsChannelUsable(grant) || dmrIdle_StaysOutOf(grant)) return;
    if (grant.isGroupCall && grant.emergency && hunt_EmergencyInterrupts()) {
        if (!self.call.isData) dmrIncoming_ReportEnd();
        dmrIncoming_End(TERM_CLEAR_BY_OTHER);
        return dmrIdle_OnVoiceGrant(grant);
    }
    if (self.call.isData && grant.isGroupCall && !dmrIdle_IsUnwanted(grant)) {
        return dmrCall_OfferGrant(grant, grant.source);
    }
    connect(grant);
}

void dmrIncoming_OnDataGrant(const DmrGrant& grant) {
    if (self.call.isData && dmrReq_IsChannelUsable(grant)) connect(grant);
}

void dmrIncoming_OnUdt(const DmrUdt&) { heardAgain(); }

void dmrIncoming_OnAhoy(const DmrAhoy& ahoy) {
    if (self.call.isClosing) return;
    switch (ahoy.serviceKind) {
        case DMR_SERVICE_VOICE:
            return onVoiceRequest(ahoy);
        case DMR_SERVICE_DATA:
            return onDataRequest(ahoy);
        case DMR_SERVICE_CANCEL:
            return onCancel(ahoy);
    }
}

void dmrIncoming_OnAck(const DmrAck& ack) {
    if (self.call.withdraws) {
        const bool isDone = ack.reasonCode == DMR_REASON_SITE_ACCEPTED ||
                            dmrReason_Class(ack.reasonCode) == DMR_NACK;
        if (isDone) dmrRaReq_ValidResponse();
        return;
    }
    if (!self.call.hasAnswered || dmrRaReq_IsUnsent() || ack.target != self.call.called) return;
    // The late refusal of an earlier request of this radio's, for a third unit.
    const bool isOfThirdUnit = !dmrAddr_IsGateway(ack.source) && ack.source != caller().value;
    if (isOfThirdUnit && dmrReason_Class(ack.reasonCode) == DMR_NACK) return;
    switch (dmrReason_Class(ack.reasonCode)) {
        case DMR_ACK:
            if (!self.call.isClosing) return;
            tellAnswer(ack, DMR_REASON_SITE_ACCEPTED, TERM_RESULT_DONE);
            dmrRaReq_ValidResponse();
            return dmrIncoming_End(TERM_CLEAR_NORMAL);
        case DMR_NACK:
            tellAnswer(ack, DMR_REASON_CANCELLED, TERM_RESULT_INVALID);
            dmrRaReq_ValidResponse();
            // The caller had hung up before, where this radio didn't hear the site.
            if (ack.reasonCode == DMR_REASON_CANCELLED) return dmrIncoming_End(TERM_CLEAR_BY_OTHER);
            return ring();
        case DMR_QACK:
            return;
        case DMR_WACK:
            tellAnswer(ack, DMR_REASON_WAIT, TERM_RESULT_SYSTEM_BUSY);
            ring();
            dmrRaReq_ValidResponse();
            hunt_SendCallMgrEvent(TRUNK_EVENT_QUEUED);
            return hunt_SendCallMgrIndicationB(TERM_RECEIVE_CALLER_BUSY,
                                               dmrCall_Address(ack.source));
    }
}

bool dmrIncoming_AcceptOffer(DmrOfferKind kind) {
    const DmrAhoy request = dmrCall_LastRequest();
    if (kind == DMR_OFFER_DATA_REQUEST) dmrIncoming_TakeWithAnswer(request);
    if (kind == DMR_OFFER_VOICE_REQUEST) dmrIncoming_TakeRequest(request);
    return dmrCall_IsRequestOffer(kind);
}

void dmrIncoming_AnswerOffer(DmrOfferKind kind, DmrReason reason) {
    if (dmrCall_IsRequestOffer(kind))
        dmrRaReq_AnswerWithSystem(reason, dmrCall_LastRequest().source);
    dmrIncoming_End(TERM_CLEAR_BY_RADIO);
}

void dmrIncoming_WithdrawOwnCall(uint32_t called) {
    if (!self.call.isHeld) return;
    self.call.withdraws = true;
    dmrRaReq_Submit(dmrReq_BuildCancel(called), onWithdrawn);
}

void dmrIncoming_AnswerFromCallManager(bool declines) {
    if (!self.call.isHeld) return;
    self.call.userHasActed = true;
    dmrIncoming_Answer(declines);
}

void dmrIncoming_OnNewSite() {
    if (!self.call.isClosing) dmrIncoming_ReportEnd();
    dmrIncoming_End(TERM_CLEAR_NO_SERVICE);
}

void dmrIncoming_Stop() { dmrIncoming_End(TERM_CLEAR_NORMAL); }
