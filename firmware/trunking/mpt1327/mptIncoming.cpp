#include "trunking/mpt1327/mptIncoming.h"

#include <utility>

#include "platform/osClock.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/mpt1327/mptIdentity.h"
#include "trunking/mpt1327/mptOutgoing.h"
#include "trunking/mpt1327/mptRegistration.h"
#include "trunking/mpt1327/mptTimers.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint8_t STATUS_OFF_HOOK = 0, STATUS_ON_HOOK = 31;
constexpr uint32_t ON_HOOK_WAIT_MS = 2000;

enum Told : uint8_t {  // what the radio is telling the site
    TELLS_NOTHING,
    TELLS_ANSWER,
    TELLS_DECLINE,
    WITHDRAWS_ANSWER,
};

struct MptIncomingState {
    TrunkAddress callerAddress;
    MptRequestParties ahy;
    uint16_t site;  // its identity
    bool alerted;
    uint64_t turnedAwayMs;

    Told told;
    MptRequestRecord request;
    bool requestSent;
    bool answerAccepted;
};
constinit MptIncomingState self{};

void mpt_EndIncoming(TrunkEvent event) {
    hunt_SendCallMgrEvent(event);
    mpt_CloseIncoming();
    mpt_SetCallPhase(MPT_PHASE_INACTIVE);
    hunt_PostCallEnd(0);
}

void tellTerminalOfOwnEnd() {
    hunt_SendCallMgrIndicationA(hunt_GetOwnTrunkAddress(), TERM_CLEAR_BY_RADIO);
}

// --- Requests to the site

void tell(Told told, MptRequestClass requestClass, MptMessageKind message, uint8_t status) {
    const MptParty own = mpt_OwnParty();
    self.told = told;
    self.requestSent = false;
    self.request = mpt_InitRequest(requestClass, mpt_GetRequestRepeats(), message,
                                   {.txPfix = own.prefix,
                                    .txIdent1 = MPT_IDENT_SITE,
                                    .txIdent2 = own.ident,
                                    .txStatus = status});
    if (told != TELLS_ANSWER) mpt_StartTimer(MPT_TIMER_STATUS, ON_HOOK_WAIT_MS);
}

void mpt_SendStatusRequest(uint8_t status) {
    tell(status == STATUS_OFF_HOOK ? TELLS_ANSWER : TELLS_DECLINE, MPT_CLASS_STATUS, MPT_KIND_RQQ,
         status);
}

// The site may have heard it all the same, and is given a little time to act on it.
void onGivenUp() {
    mpt_CloseRequest(&self.request);
    const uint32_t waitMs = 1000u * mpt_GetStatusTimeout();
    if (self.told != WITHDRAWS_ANSWER && waitMs < mpt_TimerRemainingMs(MPT_TIMER_INCOMING)) {
        mpt_StartTimer(MPT_TIMER_INCOMING, waitMs);
    }
}

void onAnswerAccepted() {
    if (self.told == WITHDRAWS_ANSWER) return mpt_SendStatusRequest(STATUS_ON_HOOK);
    self.answerAccepted = true;
    mpt_CloseRequest(&self.request);
    hunt_SendCallMgrEvent(TRUNK_EVENT_QUEUED);
}

void onAck(const MptFields& fields) {
    const bool gaveUp = self.told == TELLS_DECLINE || self.told == WITHDRAWS_ANSWER;
    if (fields.func == MPT_ACK && !fields.qual) {
        if (self.told == TELLS_DECLINE) return mpt_EndIncoming(TRUNK_EVENT_CANCELLED);
        onAnswerAccepted();
    } else if (fields.func == MPT_ACK) {
        if (self.told == WITHDRAWS_ANSWER) mpt_EndIncoming(TRUNK_EVENT_CANCELLED);
    } else if (fields.func == MPT_ACKI) {
        if (fields.qual && self.told != TELLS_DECLINE) onAnswerAccepted();
    } else if (fields.func == MPT_ACKQ) {
        hunt_SendCallMgrIndicationB(TERM_RECEIVE_CALLER_BUSY, self.callerAddress);
    } else if (fields.func == MPT_ACKX && gaveUp) {
        mpt_EndIncoming(TRUNK_EVENT_CANCELLED);
    } else if (fields.func == MPT_ACKX) {
        hunt_SendCallMgrIndicationB(TERM_RECEIVE_FAILED, self.callerAddress);
        mpt_EndIncoming(fields.qual ? TRUNK_EVENT_UNAVAILABLE : TRUNK_EVENT_FAILED);
    }
}

void onAhyx(const MptFields& fields) {
    const bool isThisCall =
        MptRequestParties{fields.pfix, fields.ident1, fields.ident2} == self.ahy;
    if (isThisCall) hunt_SendCallMgrIndicationB(TERM_RECEIVE_FAILED, self.callerAddress);
    mpt_SendAck(MPT_ACK, true);
    mpt_MakeAreaCurrent();
    if (!isThisCall) return;
    mpt_NotifyIncomingEnd();
    mpt_EndIncoming(TRUNK_EVENT_CANCELLED);
}

// --- The site's question

struct Caller {
    TrunkAddress address;
    bool isKnown;
};
bool hasCallerAppended(const MptFields& fields) {
    return fields.ident2 == MPT_IDENT_INCLUDE || fields.ident2 == MPT_IDENT_OTHER_PREFIX;
}
Caller callerOf(const MptReceived& ahy) {
    const MptFields& fields = ahy.fields;
    if (hasCallerAppended(fields) && ahy.appendedIndex != 0 && fields.appAhyKind == 0) {
        return {mpt_Address(fields.headPfix2, fields.appAhyIdent), true};
    }
    const bool isGateway = fields.ident2 == MPT_IDENT_PSTN || fields.ident2 == MPT_IDENT_PABX;
    return {mpt_Address(fields.pfix, fields.ident2), !isGateway && !hasCallerAppended(fields)};
}

bool takesDataCalls() {
    const bool lacksTerminal =
        mpt_SystemParams().dataCalls && !hunt_IsTraceEnabled() && !hunt_PositionInDataCalls();
    return !hunt_BarsDataCalls() && !lacksTerminal;
}

// Another's emergency gets past a request of one's own, unless that is for help as well. A report
// is made again behind the call.
bool isEngaged(const MptFields& ahy) {
    const bool isAsking = mpt_GetCallPhase() == MPT_PHASE_OUTGOING && !mpt_IsReporting();
    if (isAsking && (!ahy.ahyE || mpt_IsOutgoingEmergencyPending())) return true;
    if (!ahy.dFlag) return hunt_GetStatusBit1();
    return hunt_GetStatusBit0() && !(hunt_PositionInDataCalls() && mpt_SystemParams().dataCalls);
}

uint16_t emergencyFlag(const MptFields& ahy) { return ahy.ahyE ? TRUNK_FLAG_EMERGENCY : 0; }

// The user is away: the caller is noted, to be called back. Whoever needs help gets through.
void queueCall(TrunkAddress caller) {
    mpt_SendAck(MPT_ACKB);
    hunt_SendCallMgrIndicationB(TERM_RECEIVE_CALL_BACK, caller);
    hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_MISSED_CALL, {}, 0, caller);
}

void beginCall(const MptFields& ahy, Caller caller, bool alerts) {
    if (mpt_GetCallPhase() == MPT_PHASE_OUTGOING) mpt_GiveWay();
    const bool isAnotherRinging = mpt_GetCallPhase() == MPT_PHASE_INCOMING;
    if (isAnotherRinging && mpt_Call().alertPending) mpt_NotifyIncomingEnd();
    mpt_CloseIncoming();
    self = {.callerAddress = caller.address,
            .ahy = {ahy.pfix, ahy.ident1, ahy.ident2},
            .site = hunt_GetCurrentSystemNumber(),
            .alerted = alerts};
    MptCall& call = mpt_Call();
    call.callControl = 0;
    call.dataCall = ahy.dFlag;
    call.alertPending = !ahy.dFlag;
    call.incomingWord =
        emergencyFlag(ahy) | (ahy.ident2 == MPT_IDENT_INCLUDE ? TRUNK_FLAG_INCLUDE : 0);
    hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
    hunt_SendCallMgrRecord({.holdsRadio = true,
                            .isData = ahy.dFlag,
                            .caller = mpt_CallerBlock(ahy.ident2, caller.address, caller.isKnown),
                            .secondParty = MPT_NO_ADDRESS,
                            .flags = call.incomingWord,
                            .progress = alerts ? INCOMING_RINGS : INCOMING_SET_UP});
    mpt_SetCallPhase(MPT_PHASE_INCOMING);
    hunt_PostCall();
}

}  // namespace

void mpt_InitIncoming() { self = {}; }

bool mpt_IsIncomingAhy(const MptReceived& message) {
    return message.rxKind == MPT_KIND_AHY && !message.fields.ahyPoint &&
           (message.addrMatch & MPT_MATCH_OWN) && !message.answered;
}

void mpt_OnIncomingAhy() {
    const MptReceived& message = mpt_Received();
    const MptFields& ahy = message.fields;
    if (hasCallerAppended(ahy) && message.appendedErrors != 0) return mpt_SendAck(MPT_ACKB, true);
    if (ahy.dFlag && !takesDataCalls()) return mpt_SendAck(MPT_ACKX);
    if (isEngaged(ahy)) return mpt_SendAck(MPT_ACKV, true);
    const Caller caller = callerOf(message);
    const bool isQueued = hunt_IsServiceLevel1() && !ahy.dFlag && !ahy.ahyE && caller.isKnown;
    if (isQueued && !mpt_Call().isSpecialEmergency()) return queueCall(caller.address);

    const bool alerts = ahy.ahyCheck && !ahy.dFlag && hunt_RingsFirst() && !hunt_GetModeFlag1();
    mpt_SendAck(alerts ? MPT_ACKI : MPT_ACK);
    const bool isRepeated =
        mpt_GetCallPhase() == MPT_PHASE_INCOMING && caller.address == self.callerAddress;
    if (isRepeated) {
        self.alerted = alerts;
    } else {
        beginCall(ahy, caller, alerts);
    }
    mpt_StartTimerSeconds(MPT_TIMER_INCOMING, hunt_RingingSeconds());
    mpt_Call().serviceStatus |= MPT_WAITS_INCOMING;
}

void mpt_OnIncomingSlot() {
    const MptReceived& message = mpt_Received();
    const MptFields& fields = message.fields;
    if (!message.isComplete()) return;
    if (mpt_IsIncomingAhy(message)) {
        mpt_OnIncomingAhy();
    } else if (message.rxKind == MPT_KIND_AHYX && (message.addrMatch & MPT_MATCH_OWN) &&
               !message.answered) {
        onAhyx(fields);
    } else if (message.rxKind == MPT_KIND_ACK && self.told != TELLS_NOTHING &&
               (message.addrMatch & MPT_MATCH_CALLER) && fields.ident1 == MPT_IDENT_SITE) {
        onAck(fields);
    }
    if (self.request.state == MPT_REQUEST_GIVEN_UP) {
        onGivenUp();
    } else if (mpt_RequestSlotStep(&self.request)) {
        self.requestSent = true;
    }
}

void mpt_OnIncomingTimer(MptTimer timer) {
    if (timer == MPT_TIMER_STATUS) return mpt_EndIncoming(TRUNK_EVENT_CANCELLED);
    if (timer != MPT_TIMER_INCOMING) return;
    mpt_NotifyIncomingEnd();
    mpt_SendStatusRequest(STATUS_ON_HOOK);
    mpt_MakeAreaCurrent();
    tellTerminalOfOwnEnd();
}

void mpt_OnIncomingHook() {
    mpt_Call().alertPending = false;
    if (hunt_GetModeFlag1()) {
        if (self.alerted && self.told == TELLS_NOTHING) mpt_SendStatusRequest(STATUS_OFF_HOOK);
        return;
    }
    if (self.told == TELLS_DECLINE || self.told == WITHDRAWS_ANSWER) return;
    tellTerminalOfOwnEnd();
    if (!self.alerted) {
        self.turnedAwayMs = osClock_Milliseconds();
        mpt_EndIncoming(TRUNK_EVENT_CANCELLED);
    } else if (self.told == TELLS_ANSWER && self.requestSent && !self.answerAccepted) {
        tell(WITHDRAWS_ANSWER, MPT_CLASS_CANCEL, MPT_KIND_RQX, 0);
    } else {
        mpt_SendStatusRequest(STATUS_ON_HOOK);
    }
}

void mpt_CloseIncoming() {
    mpt_CloseRequest(&self.request);
    mpt_StopTimer(MPT_TIMER_INCOMING);
    mpt_StopTimer(MPT_TIMER_STATUS);
    mpt_Call().serviceStatus &= ~MPT_WAITS_INCOMING;
}

void mpt_EndIncomingElsewhere() {
    const bool isWaiting = mpt_GetCallPhase() == MPT_PHASE_INCOMING;
    if (!isWaiting || mpt_IsSameSite(self.site, hunt_GetCurrentSystemNumber())) return;
    mpt_NotifyIncomingEnd();
    tellTerminalOfOwnEnd();
    mpt_EndIncoming(TRUNK_EVENT_CANCELLED);
}

bool mpt_IsIncomingDeclined() {
    return mpt_GetCallPhase() == MPT_PHASE_INCOMING && self.told >= TELLS_DECLINE;
}

bool mpt_HasTurnedAway(const MptRequestParties& grant) {
    constexpr uint32_t GRANTED_WITHIN_MS = 2000;
    return grant == self.ahy && osClock_Milliseconds() < self.turnedAwayMs + GRANTED_WITHIN_MS;
}

void mpt_NotifyIncomingEnd() {
    MptCall& call = mpt_Call();
    if (std::exchange(call.alertPending, false)) {
        hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_MISSED_CALL, {}, call.incomingWord,
                              self.callerAddress);
    } else {
        hunt_SendCallMgrBlock(INBOX_STAYS, RECEIVED_UNKNOWN_CALLER, {}, 0, MPT_NO_ADDRESS);
    }
}

bool mpt_IsIncomingEmergency() {
    return mpt_GetCallPhase() == MPT_PHASE_INCOMING &&
           (mpt_Call().incomingWord & TRUNK_FLAG_EMERGENCY);
}
bool mpt_IsCaller(MptParty party) { return mpt_PartyOf(self.callerAddress) == party; }
