#include "dmr/calls/dmrOutgoing.h"

#include <algorithm>

#include "dmr/calls/dmrIdle.h"
#include "dmr/calls/dmrIncoming.h"
#include "dmr/calls/dmrRequests.h"
#include "dmr/calls/dmrUdtRecords.h"
#include "dmr/control/dmrRandomAccess.h"
#include "dmr/control/dmrReg.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/control/dmrUplink.h"
#include "platform/BaseLibrary/timeout.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t GRACE_MS = 1000;

void onNoResponse(TimeoutHolder*);
void onGraceOver(TimeoutHolder*);

constinit struct {
    DmrOutgoingRequest outgoing;
    bool isUnderWay;
    bool cancels;
    TrunkEvent cancelEvent;  // why: nobody has answered, or the user doesn't want it any more
    bool isUnwanted;   // no call, so it can't be cancelled; but something else waits for its end
    bool hasOffered;   // another call has come meanwhile
    bool isInGrace;    // the site has just taken the request
    bool rings;        // at the called party
    bool isFetched;    // what the request is about, beside a position
    uint32_t gateway;  // that has asked for what belongs to it; 0: none
    TimeoutHolder response{.callback = onNoResponse};
    TimeoutHolder grace{.callback = onGraceOver};
} self{};

const DmrRandRequest& request() { return self.outgoing.request; }
bool isCall() {
    return request().serviceKind <= DMR_SERVICE_GROUP_DATA ||
           request().serviceKind == DMR_SERVICE_CANCEL;
}
bool isGroupCall() {
    return request().serviceKind == DMR_SERVICE_GROUP_VOICE ||
           request().serviceKind == DMR_SERVICE_GROUP_DATA;
}

// --- The end

// The radio opens its data calls by itself.
bool isOfUser() {
    return request().serviceKind <= DMR_SERVICE_GROUP_VOICE ||
           request().serviceKind == DMR_SERVICE_CANCEL;
}

void dmrOutgoing_End(DmrPhaseEvent next, TrunkEvent event, const DmrGrant* grant = nullptr) {
    const bool begins = next == DMR_PHASE_VOICE_GRANT || next == DMR_PHASE_DATA_GRANT;
    if (isOfUser() && !begins) dmrIdle_ForgetLeftHelp();
    dmrOutgoing_Reset();
    hunt_SendCallMgrEvent(event);
    dmrCall_Event(next, grant);
}
void succeed(TrunkEvent event) { dmrOutgoing_End(DMR_PHASE_DONE, event); }
void fail(TrunkEvent event) { dmrOutgoing_End(DMR_PHASE_FAILED, event); }  // as the site has said
void giveUp(TrunkEvent event) {
    dmrCall_SendCleared(TERM_CLEAR_BY_RADIO);
    fail(event);
}

// --- Waiting

void onGraceOver(TimeoutHolder*) { self.isInGrace = false; }

void dmrOutgoing_OnAccessDone(DmrSigResult result) {
    if (!self.isUnderWay) return;
    if (result != DMR_SIG_DONE) {
        if (self.cancels || self.isUnwanted) return giveUp(self.cancelEvent);
        return giveUp(result == DMR_SIG_FAILED ? TRUNK_EVENT_FAILED : TRUNK_EVENT_NO_SERVICE);
    }
    if (dmrSys_ProtocolLevel() <= 2) return;
    self.isInGrace = true;
    baseLib_TimeoutArm(&self.grace, GRACE_MS);
}

// In the options of a status the same bit says that it goes to a group.
bool callsForHelp() { return isCall() && (request().serviceOptions & DMR_REQUEST_EMERGENCY); }

// Else the site still has the call. Somebody in need calls again at once.
void onAskedBehindFade(DmrSigResult result) {
    if (result == DMR_SIG_DONE || callsForHelp()) dmrOutgoing_OnAccessDone(result);
}

// The site has heard the request, and has so long for its next word.
void dmrOutgoing_Responded() {
    if (dmrRaReq_IsUnsent()) return;
    dmrRaReq_ValidResponse();
    const uint32_t seconds =
        isCall() ? dmrTrunkCfg_CallAnswerSeconds() : dmrTrunkCfg_AnswerSeconds();
    baseLib_TimeoutArm(&self.response, std::max(seconds * 1000, 1u));
}

// A call that the site may know of is cancelled there, so that it reserves no channel for nobody.
// A message that it hasn't heard yet makes way.
void dmrOutgoing_OnTimeout(bool fromTimer) {
    const TrunkEvent event = fromTimer ? TRUNK_EVENT_FAILED : TRUNK_EVENT_CANCELLED;
    if (self.cancels) return;
    if (!hunt_IsInService() || (fromTimer && !isCall())) return giveUp(event);
    dmrCall_StartGuard();
    self.cancelEvent = event;
    self.isUnwanted = !isCall();
    if (self.isUnwanted) return dmrRa_EndTime(DMR_RA_CALLS);
    self.cancels = true;
    dmrRaReq_Cancel();
    self.outgoing.request = dmrReq_BuildCancel(request().target);
    dmrRaReq_Submit(request(), dmrOutgoing_OnAccessDone);
}
void onNoResponse(TimeoutHolder*) { dmrOutgoing_OnTimeout(true); }

// --- Acknowledgements

template <class Value>
struct ReasonRow {
    DmrReason reason;
    Value value;
};
template <class Value, size_t Count>
Value lookUp(const ReasonRow<Value> (&rows)[Count], uint8_t reason, Value otherwise) {
    for (const ReasonRow<Value>& row : rows) {
        if (row.reason == reason) return row.value;
    }
    return otherwise;
}

constexpr ReasonRow<TermResult> results[] = {
    {DMR_REASON_BUSY, TERM_RESULT_REJECTED},
    {DMR_REASON_EQUIPMENT_BUSY, TERM_RESULT_REJECTED},
    {DMR_REASON_REFUSED, TERM_RESULT_REJECTED},
    {DMR_REASON_CUSTOM_REFUSED, TERM_RESULT_REJECTED},
    {DMR_REASON_OVERLOAD, TERM_RESULT_OVERLOAD},
    {DMR_REASON_PARTY_UNREGISTERED, TERM_RESULT_UNREACHABLE},
    {DMR_REASON_PARTY_AWAY, TERM_RESULT_UNREACHABLE},
    {DMR_REASON_DIVERSION_FAILED, TERM_RESULT_UNREACHABLE},
    {DMR_REASON_SITE_BUSY, TERM_RESULT_OVERLOAD},
    {DMR_REASON_CANCELLED, TERM_RESULT_ABORTED},
    {DMR_REASON_NOT_REGISTERED, TERM_RESULT_UNREACHABLE},
    {DMR_REASON_PARTY_BUSY, TERM_RESULT_REJECTED},
    {DMR_REASON_ACCEPTED, TERM_RESULT_DONE},
    {DMR_REASON_CALL_BACK, TERM_RESULT_WILL_CALL_BACK},
    {DMR_REASON_ALERTING, TERM_RESULT_ALERTING},
    {DMR_REASON_SITE_ACCEPTED, TERM_RESULT_DONE},
    {DMR_REASON_STORED, TERM_RESULT_DONE},
    {DMR_REASON_SITE_POLLED_STATUS, TERM_RESULT_DONE},
    {DMR_REASON_GROUPS_ATTACHED, TERM_RESULT_DONE},
    {DMR_REASON_QUEUED, TERM_RESULT_SYSTEM_BUSY},
    {DMR_REASON_QUEUED_FOR_PARTY, TERM_RESULT_SYSTEM_BUSY},
    {DMR_REASON_WAIT, TERM_RESULT_NOT_TOLD},
};
constexpr ReasonRow<TrunkEvent> refusals[] = {
    {DMR_REASON_NOT_SUPPORTED, TRUNK_EVENT_NOT_SUPPORTED},
    {DMR_REASON_BUSY, TRUNK_EVENT_BUSY},
    {DMR_REASON_EQUIPMENT_BUSY, TRUNK_EVENT_BUSY},
    {DMR_REASON_REFUSED, TRUNK_EVENT_BUSY},
    {DMR_REASON_CUSTOM_REFUSED, TRUNK_EVENT_BUSY},
    {DMR_REASON_LAST_REFUSAL, TRUNK_EVENT_BUSY},
    {DMR_REASON_SITE_NOT_SUPPORTED, TRUNK_EVENT_NOT_SUPPORTED},
    {DMR_REASON_NOT_PERMITTED, TRUNK_EVENT_UNOBTAINABLE},
    {DMR_REASON_REFUSED_FOR_NOW, TRUNK_EVENT_UNOBTAINABLE},
    {DMR_REASON_OVERLOAD, TRUNK_EVENT_UNAVAILABLE},
    {DMR_REASON_PARTY_UNREGISTERED, TRUNK_EVENT_UNOBTAINABLE},
    {DMR_REASON_PARTY_AWAY, TRUNK_EVENT_UNOBTAINABLE},
    {DMR_REASON_DIVERSION_FAILED, TRUNK_EVENT_UNOBTAINABLE},
    {DMR_REASON_SITE_BUSY, TRUNK_EVENT_UNAVAILABLE},
    {DMR_REASON_SITE_NOT_READY, TRUNK_EVENT_UNOBTAINABLE},
    {DMR_REASON_NO_IP_CONNECTION, TRUNK_EVENT_UNOBTAINABLE},
    {DMR_REASON_NOT_REGISTERED, TRUNK_EVENT_NO_SERVICE},
    {DMR_REASON_PARTY_BUSY, TRUNK_EVENT_BUSY},
    {DMR_REASON_GROUP_NOT_ALLOWED, TRUNK_EVENT_UNOBTAINABLE},
    {DMR_REASON_LAST_SITE_REFUSAL, TRUNK_EVENT_UNOBTAINABLE},
};

bool setsDiversion() { return request().serviceOptions & DMR_DIVERSION_SET; }

void dmrOutgoing_ReportResponse(uint8_t reason, uint8_t serviceKind) {
    uint32_t party = request().target;
    if (serviceKind == DMR_SERVICE_DIVERSION && reason == DMR_REASON_SITE_ACCEPTED) {
        party = setsDiversion() ? self.outgoing.divertedTo : 0;
    }
    hunt_SendCallMgrIndicationC(dmrReq_ServiceCode(serviceKind),
                                lookUp(results, reason, TERM_RESULT_INVALID),
                                dmrCall_Address(request().source), dmrCall_Address(party));
}

void accept(const DmrAck& ack) {
    dmrOutgoing_Responded();
    dmrOutgoing_ReportResponse(ack.reasonCode, request().serviceKind);
}

void onCallAccepted(const DmrAck& ack) {
    if (ack.reasonCode == DMR_REASON_SITE_ACCEPTED) return;
    // Asked behind a fade, the site says so again. That mustn't keep the call ringing.
    const bool isSaidAgain = self.rings && dmrRa_IsActive(DMR_RA_CALLS);
    if (isSaidAgain && ack.reasonCode == DMR_REASON_ALERTING) return dmrRaReq_ValidResponse();
    accept(ack);
    if (ack.reasonCode == DMR_REASON_CALL_BACK) fail(TRUNK_EVENT_WILL_CALL_BACK);
    if (ack.reasonCode != DMR_REASON_ALERTING) return;
    self.rings = true;
    hunt_SendCallMgrEvent(TRUNK_EVENT_RINGING);
}

void finish(const DmrAck& ack, TrunkEvent event) {
    accept(ack);
    succeed(event);
}

TrunkEvent diversionEvent() {
    if (setsDiversion()) return TRUNK_EVENT_DIVERSION_SET;
    return request().target == DMR_GATEWAY_DIVERSION ? TRUNK_EVENT_INCOMING_DIVERSIONS_CANCELLED
                                                     : TRUNK_EVENT_DIVERSION_CANCELLED;
}

// A bit for each group that the site has attached, the first group's highest.
void dmrOutgoing_ReportUnitList(uint8_t attached) {
    GasChannelRecord record{.count = self.outgoing.groupCount, .channel = hunt_GetCurrentChannel()};
    for (size_t i = 0; i < record.count; i++) {
        record.addresses[i] = self.outgoing.groups[i];
        record.accepted[i] = attached >> (DMR_MOST_ATTACHED_GROUPS - 1 - i) & 1;
    }
    hunt_SendCallServiceRecord(record);
}

void onRegistrationDone(const DmrAck& ack) {
    constexpr uint8_t ALL_ATTACHED = 0x7F;
    accept(ack);
    if (ack.reasonCode == DMR_REASON_GROUPS_ATTACHED && ack.responseInfo != ALL_ATTACHED) {
        dmrOutgoing_ReportUnitList(ack.responseInfo);
        fail(TRUNK_EVENT_UNOBTAINABLE);
    } else {
        succeed(TRUNK_EVENT_DATA_SENT);
    }
    dmrReg_StartRefreshTimer();
}

// A site may say once more that it has taken an earlier request. Its IP gateway may know the
// radio's address without having fetched it.
bool isOfEarlierRequest(const DmrAck& ack) {
    const auto has = [](const std::optional<DmrUdt>& item) { return item.has_value(); };
    const auto& items = self.outgoing.items;
    const bool hasContent = std::ranges::count_if(items, has) > has(items[DMR_ITEM_POSITION]);
    return hasContent && !self.isFetched && ack.source != DMR_GATEWAY_IP;
}

void onAccepted(const DmrAck& ack) {
    if (isCall()) return onCallAccepted(ack);
    if (isOfEarlierRequest(ack)) return;
    switch (request().serviceKind) {
        case DMR_SERVICE_SHORT_DATA:
        case DMR_SERVICE_GROUP_SHORT_DATA:
            return finish(ack, TRUNK_EVENT_DATA_SENT);
        case DMR_SERVICE_STATUS:
            return finish(ack, TRUNK_EVENT_STATUS_SENT);
        case DMR_SERVICE_DIVERSION:
            return finish(ack, diversionEvent());
        case DMR_SERVICE_MAKER: {
            const uint8_t function = dmrReq_MakerFunction(request().serviceOptions);
            if (function < DMR_MAKER_SETS_GROUPS || function == DMR_MAKER_ASKS_GROUPS) return;
            return finish(ack, TRUNK_EVENT_DATA_SENT);
        }
        case DMR_SERVICE_REGISTRATION:
            return onRegistrationDone(ack);
    }
}

void onRefused(const DmrAck& ack) {
    accept(ack);
    fail(lookUp(refusals, ack.reasonCode, TRUNK_EVENT_FAILED));
    if (ack.reasonCode != DMR_REASON_NOT_REGISTERED) return;
    hunt_ResetPersistProtocol();
    hunt_OnForceReg(hunt_GetCurrentSystemNumber(), REGISTRATION_ON_DEMAND);
}

void onCancelAnswered(const DmrAck& ack) {
    if (ack.reasonCode != DMR_REASON_SITE_ACCEPTED && ack.reasonCode != DMR_REASON_CANCELLED)
        return;
    accept(ack);
    giveUp(self.cancelEvent);
}

void onPolledStatus(const DmrAck& ack) {
    dmrOutgoing_Responded();
    dmrOutgoing_ReportResponse(ack.reasonCode, DMR_SERVICE_STATUS);
    if (dmrAddr_IsPlainAddress(ack.source)) {
        hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_STATUS, {{ack.responseInfo}}, 0,
                              dmrCall_Address(ack.source));
    }
    succeed(TRUNK_EVENT_STATUS_SENT);
}

// --- Questions. Each answers whether it was the one that was meant.

bool sendItem(DmrOutgoingItem which) {
    const std::optional<DmrUdt>& item = self.outgoing.items[which];
    if (!item) return false;
    if (dmrRaReq_IsUnsent()) return true;
    if (which != DMR_ITEM_POSITION) self.isFetched = true;
    dmrOutgoing_Responded();
    dmrRaReq_SendUdtHeader(*item);
    return true;
}

bool answerGateway(const DmrAhoy& ahoy) {
    switch (ahoy.source) {
        case DMR_GATEWAY_PSTN:
        case DMR_GATEWAY_PABX:
        case DMR_GATEWAY_LINE:
        case DMR_GATEWAY_IP:
        case DMR_GATEWAY_DISPATCHER:
        case DMR_GATEWAY_DIVERSION:
        case DMR_GATEWAY_UNIT:
        case DMR_GATEWAY_GROUP:
            return sendItem(DMR_ITEM_PARTY);
        case DMR_GATEWAY_SUPPLEMENTARY:
            return sendItem(DMR_ITEM_POSITION);
        case DMR_GATEWAY_OLD_GROUP_LISTS:
        case DMR_GATEWAY_GROUP_LISTS: {
            const std::optional<DmrUdt>& list = self.outgoing.items[DMR_ITEM_GROUPS];
            return list && list->format == DMR_UDT_SUPPLEMENTARY &&
                   dmrReq_ListFunction(list->octets[0]) ==
                       dmrReq_MakerFunction(ahoy.serviceOptions) &&
                   sendItem(DMR_ITEM_GROUPS);
        }
    }
    return false;
}

void offerCall(const DmrAhoy& ahoy, bool isData) {
    if (isData && (dmrPos_IsStunned() || hunt_BarsDataCalls())) {
        dmrRaReq_AnswerWithSystem(DMR_REASON_REFUSED, ahoy.source);
        return hunt_SendCallMgrIndicationB(TERM_RECEIVE_CALL_BACK, dmrCall_Address(ahoy.source));
    }
    if (!isData && ahoy.ambientListening && !dmrTrunkCfg_AnswersByItself()) {
        return dmrRaReq_AnswerWithSystem(DMR_REASON_NOT_SUPPORTED, ahoy.source);
    }
    // Two who call each other at once: there the radio has taken this one's call already.
    const bool isEmergency = ahoy.serviceOptions & DMR_REQUEST_EMERGENCY;
    if (self.rings && ahoy.source == request().target && !isEmergency) {
        return dmrRaReq_AnswerWithSystem(DMR_REASON_REFUSED, ahoy.source);
    }
    const bool getsThrough = isData || ahoy.ambientListening || isEmergency;
    if (!getsThrough && dmrIdle_TurnsAway(ahoy)) return;
    self.hasOffered = true;
    dmrCall_OfferRequest(ahoy, isData);
    if (self.isUnwanted) dmrOutgoing_Cancel();
}

bool answerService(const DmrAhoy& ahoy) {
    switch (ahoy.serviceKind) {
        case DMR_SERVICE_VOICE:
        case DMR_SERVICE_DATA:
            offerCall(ahoy, ahoy.serviceKind == DMR_SERVICE_DATA);
            return true;
        case DMR_SERVICE_GROUP_VOICE:  // only asks whether anybody is there; the grant is offered
        case DMR_SERVICE_GROUP_DATA:
            dmrIdle_OnAhoy(ahoy);
            return true;
        case DMR_SERVICE_SHORT_DATA:
        case DMR_SERVICE_GROUP_SHORT_DATA:
            return sendItem(DMR_ITEM_STATUS) || sendItem(DMR_ITEM_DATA);
        case DMR_SERVICE_REGISTRATION:
            return sendItem(ahoy.serviceKindFlag ? DMR_ITEM_GROUPS : DMR_ITEM_IP_ADDRESS);
    }
    return false;
}

// --- Grants

// Units and groups may have the same numbers.
bool isWanted(const DmrGrant& grant) {
    return grant.target == request().target && grant.isGroupCall == isGroupCall() &&
           dmrReq_IsChannelUsable(grant);
}

// An emergency waits for its own grant, which may not say so, and doesn't slip into a call that
// isn't its own to end. The site must also learn of it, or it would end the call as soon as the
// others there need no more help, and wouldn't tell those who come later.
bool answersHelp(const DmrGrant& grant) {
    const bool isOwn = grant.source == request().source;
    const bool mayNotTalk = grant.isBroadcast && !isOwn;
    if (mayNotTalk || dmrRaReq_IsUnsent()) return false;
    const bool isDue = self.isInGrace || dmrRa_IsAnswerDue(DMR_RA_CALLS);
    const bool isOthersToEnd = grant.lateEntry || !(grant.emergency || isOwn);
    if (isOthersToEnd) return !isDue;
    const bool asksAgain = !isDue && dmrRa_IsActive(DMR_RA_CALLS);  // he hasn't been heard
    return isOwn || !asksAgain;
}

void takeGrant(const DmrGrant& grant) {
    DmrGrant taken = grant;
    if (grant.source != request().source) {
        if (!grant.isGroupCall) return giveUp(TRUNK_EVENT_FAILED);
        taken.answersOwnHelp = callsForHelp();
        taken.isAskedFor = true;
        return dmrOutgoing_End(DMR_PHASE_GROUP_TALKS, TRUNK_EVENT_INCOMING, &taken);
    }
    taken.emergency |= callsForHelp();
    dmrRaReq_ValidResponse();
    const uint8_t flags = TERM_CONNECT_OWN_CALL | (grant.isData ? TERM_CONNECT_DATA : 0);
    hunt_SendCallMgrIndicationD(dmrCall_Address(grant.target), flags, true);
    dmrOutgoing_End(grant.isData ? DMR_PHASE_DATA_GRANT : DMR_PHASE_VOICE_GRANT,
                    TRUNK_EVENT_CONNECTED, &taken);
}

// --- Data

// The called party has diverted its calls: the call manager asks again, for the new one.
void onDiverted(const DmrUdt& udt, const TrunkAddressBlock& party) {
    dmrRaReq_ValidResponse();
    if (udt.source == DMR_GATEWAY_UNIT && party.address.value == dmrCall_OwnUnit()) {
        return giveUp(TRUNK_EVENT_FAILED);
    }
    const uint32_t ofGroups =
        dmrSys_ProtocolLevel() > 1 ? DMR_GATEWAY_GROUP : DMR_GATEWAY_OLD_GROUP;
    const TermRequestClass service = dmrReq_ServiceCode(request().serviceKind);
    succeed(TRUNK_EVENT_DIVERTED);
    hunt_SendCallMgrListEntry(service, party, udt.source == ofGroups);
}

TrunkDataBlock polledData(const DmrUdt& udt) {
    if (udt.format == DMR_UDT_POSITION) return dmrUdtRec_Nmea(udt.position);
    if (udt.format != DMR_UDT_OWN) return {.dataType = TRUNK_DATA_UNKNOWN};
    TrunkDataBlock block = dmrUdtRec_OwnFormat(udt);
    if (block.dataType >= TRUNK_DATA_BOARD_NAME && block.dataType <= TRUNK_DATA_ALIAS) {
        block.dataType = TRUNK_DATA_TEXT_8;
    }
    return block;
}

}  // namespace

void dmrOutgoing_Submit(const DmrOutgoingRequest& outgoing) {
    self.outgoing = outgoing;
    self.isUnderWay = true;
    if (callsForHelp()) dmrIdle_ForgetOwnHelp();
    dmrRaReq_Submit(request(), dmrOutgoing_OnAccessDone);
    if (self.isUnderWay) hunt_SendCallMgrEvent(TRUNK_EVENT_SETUP);
}

bool dmrOutgoing_IsIdle() { return !self.isUnderWay; }
bool dmrOutgoing_AsksForDataOf(uint32_t party) {
    const uint8_t kind = request().serviceKind;
    const bool asksForData = kind == DMR_SERVICE_POLL || kind == DMR_SERVICE_MAKER;
    return self.isUnderWay && asksForData && request().target == party;
}

bool dmrOutgoing_IsGroupTarget(uint32_t group) {
    return self.isUnderWay && request().target == group && isGroupCall();
}

// What the former site has taken is asked for again, but for a message, which may have arrived.
void dmrOutgoing_OnNewSite() {
    if (!isCall() || dmrRa_IsActive(DMR_RA_CALLS)) return;
    if (self.cancels) return giveUp(self.cancelEvent);
    baseLib_TimeoutCancel(&self.response);
    self.rings = false;
    dmrRaReq_Submit(request(), dmrOutgoing_OnAccessDone);
}

// The grant may have been lost.
void dmrOutgoing_OnFadeOver() {
    if (!isCall() || self.cancels || dmrRa_IsActive(DMR_RA_CALLS)) return;
    dmrRaReq_Submit(request(), onAskedBehindFade);
}

// For an offered call the request only steps back: it goes on if nobody takes that one.
void dmrOutgoing_Cancel() {
    if (!self.hasOffered) return dmrOutgoing_OnTimeout(false);
    hunt_SendCallMgrEvent(TRUNK_EVENT_CANCELLED);
    dmrCall_NotifyState(DMR_PHASE_FAILED);
}

void dmrOutgoing_OnGuardExpiry() {
    if (self.isUnderWay) giveUp(self.cancels ? self.cancelEvent : TRUNK_EVENT_CANCELLED);
}

void dmrOutgoing_Stop(bool isMadeAgain) {
    const bool mayHaveArrived = !isCall() && !dmrRa_IsActive(DMR_RA_CALLS);
    if (!isMadeAgain || self.cancels || self.isUnwanted || mayHaveArrived) {
        return giveUp(TRUNK_EVENT_CANCELLED);
    }
    dmrOutgoing_Reset();
    dmrCall_Event(DMR_PHASE_FAILED);
}

void dmrOutgoing_Reset() {
    dmrRaReq_Cancel();
    self.isUnderWay = self.cancels = self.isUnwanted = false;
    self.hasOffered = self.isInGrace = self.rings = self.isFetched = false;
    self.gateway = 0;
    baseLib_TimeoutCancel(&self.response);
    baseLib_TimeoutCancel(&self.grace);
}

void dmrOutgoing_OnVoiceGrant(const DmrGrant& grant) {
    if (self.cancels) return;
    const bool isAnothersHelp = grant.isGroupCall && grant.emergency && !callsForHelp() &&
                                hunt_EmergencyInterrupts() && !isWanted(grant);
    if (request().serviceKind > DMR_SERVICE_GROUP_VOICE || isAnothersHelp) {
        // The site may have missed the end of the user's own last call.
        const bool isOwn = grant.source == dmrCall_OwnUnit();
        if (dmrIdle_IsUnwanted(grant)) return;
        if (isOwn || dmrIdle_StaysOutOf(grant) || !dmrReq_IsChannelUsable(grant)) return;
        self.hasOffered = true;
        return dmrCall_OfferGrant(grant, grant.source);
    }
    if (callsForHelp() && !answersHelp(grant)) return;
    if (isWanted(grant)) takeGrant(grant);
}

void dmrOutgoing_OnDataGrant(const DmrGrant& grant) {
    if (!self.cancels && isCall() && isWanted(grant)) takeGrant(grant);
}

void dmrOutgoing_OnUdt(const DmrUdt& udt) {
    if (udt.destination != dmrCall_OwnUnit() || dmrRaReq_IsUnsent()) return;
    TrunkAddressBlock party;
    if (udt.supplementary && dmrAddr_FromGatewayUdt(udt, &party)) return onDiverted(udt, party);
    const TrunkAddressBlock sender = trunkAddr_Block(dmrCall_Address(udt.source));
    if (request().serviceKind == DMR_SERVICE_MAKER) {
        if (udt.format != DMR_UDT_SUPPLEMENTARY) return;
        hunt_SendCallMgrBlocksKind7(sender, dmrUdtRec_Octets(TRUNK_DATA_GROUP_LIST, udt));
    } else if (request().serviceKind != DMR_SERVICE_POLL) {
        return;
    } else if (hunt_IsTraceEnabled()) {
        hunt_SendCallMgrBlocks(sender, 0, polledData(udt), 0);
    }
    dmrRaReq_ValidResponse();
    dmrRaReq_AnswerWithSystem(DMR_REASON_ACCEPTED, udt.source);
    succeed(TRUNK_EVENT_CLEARED);
}

void dmrOutgoing_OnAhoy(const DmrAhoy& ahoy) {
    if (ahoy.source == dmrCall_OwnUnit()) {
        const bool repeats =
            ahoy.target == request().target && ahoy.serviceKind == request().serviceKind;
        if (repeats) dmrOutgoing_Responded();
        return;
    }
    // What another unit wants of this one is no sign that the site has heard the request.
    const bool isCallOffer = ahoy.serviceKind <= DMR_SERVICE_GROUP_DATA;
    if (!isCallOffer && !dmrAddr_IsGateway(ahoy.source) && dmrRa_IsActive(DMR_RA_CALLS)) return;
    if (answerGateway(ahoy) || answerService(ahoy)) {
        if (dmrAddr_IsGateway(ahoy.source)) self.gateway = ahoy.source;
        return;
    }
    // Nor is the site's question for a message that has made way for this call. Without an answer
    // it would ask for seconds, and deal with no call meanwhile.
    const bool isForMessage = ahoy.serviceKind == DMR_SERVICE_SHORT_DATA ||
                              ahoy.serviceKind == DMR_SERVICE_GROUP_SHORT_DATA ||
                              ahoy.serviceKind == DMR_SERVICE_DIVERSION;
    if (isCall() && isForMessage) {
        if (ahoy.source == DMR_GATEWAY_MESSAGES) {
            dmrRaReq_AnswerWithSystem(DMR_REASON_REFUSED, ahoy.source);
        }
        return;
    }
    if (ahoy.serviceKind != DMR_SERVICE_POLL && ahoy.serviceKind != DMR_SERVICE_CANCEL) {
        dmrOutgoing_Responded();
    }
}

// The site answers in the name of whom the request was for, or of the gateway that has taken its
// data.
void dmrOutgoing_OnAck(const DmrAck& ack) {
    const bool isAnswer = ack.source == request().target || ack.source == DMR_GATEWAY_SITE ||
                          (self.gateway != 0 && ack.source == self.gateway) ||
                          request().serviceKind == DMR_SERVICE_REGISTRATION;
    if (!isAnswer || dmrCall_IsDuplicate(ack) || dmrRaReq_IsUnsent()) return;
    if (!self.isUnderWay) {
        sysErr_Record(201, ack.reasonCode);
        return;
    }
    if (ack.reasonCode == DMR_REASON_SITE_POLLED_STATUS) return onPolledStatus(ack);
    if (self.cancels) return onCancelAnswered(ack);
    switch (dmrReason_Class(ack.reasonCode)) {
        case DMR_ACK:
            return onAccepted(ack);
        case DMR_NACK:
            return onRefused(ack);
        case DMR_QACK:
            hunt_SendCallMgrEvent(TRUNK_EVENT_QUEUED);
            return accept(ack);
        case DMR_WACK:
            return accept(ack);
    }
}

bool dmrOutgoing_AcceptOffer(DmrOfferKind kind) {
    // A terminal sees that another call has taken the place of its own, but not what has become of
    // its message.
    if (!isCall()) dmrCall_SendCleared(TERM_CLEAR_BY_RADIO);
    hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
    if (dmrCall_IsRequestOffer(kind)) {
        const bool isKnown = isCall() && (self.cancels || !dmrRa_HasNotBegun(DMR_RA_CALLS));
        dmrOutgoing_Reset();
        dmrCall_Event(kind == DMR_OFFER_DATA_REQUEST ? DMR_PHASE_DATA_REQUEST
                                                     : DMR_PHASE_VOICE_REQUEST);
        if (isKnown) dmrIncoming_WithdrawOwnCall(request().target);
        return true;
    }
    DmrGrant grant = dmrCall_PendingCall();
    grant.mayBeOver = false;  // the user is told of it
    dmrCall_ReportGrantedCall(grant, false);
    dmrOutgoing_End(grant.isData ? DMR_PHASE_DATA_GRANT : DMR_PHASE_VOICE_GRANT,
                    TRUNK_EVENT_CONNECTED, &grant);
    return true;
}

void dmrOutgoing_AnswerOffer(DmrOfferKind kind, DmrReason reason) {
    self.hasOffered = false;
    dmrIdle_AnswerOffer(kind, reason);
}
