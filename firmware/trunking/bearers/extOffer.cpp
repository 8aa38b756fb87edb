#include "trunking/bearers/extOffer.h"

#include <utility>

#include "cp/task/stunKill.h"
#include "pers/core/callArbiter.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "trunking/bearers/extCfg.h"
#include "trunking/bearers/extMessages.h"
#include "trunking/bearers/extQueue.h"
#include "trunking/bearers/extSession.h"
#include "trunking/calls/callRetry.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t SLOT_RETRY_MS = 100;
constexpr uint32_t GIVE_WAY_MS = 5000;  // the arbiter stops the radio after 6 s
constexpr uint32_t TICK_MS = 1000;
constexpr uint32_t WARNING_SECONDS = 3, GRACE_SECONDS = 3;

enum OfferState : uint32_t { OFFER_WAITS_FOR_SLOT, OFFER_REPORTED, OFFER_LOST_SLOT, OFFER_NONE };

void onAnswerTimer(TimeoutHolder*);
void onSlotTimer(TimeoutHolder*);
void onTick(TimeoutHolder*);

constinit struct {
    uint32_t heldBearer;
    CallControlRecord held;  // without a session id: none
    OfferState state = OFFER_NONE;
    bool answerPending;
    TimeoutHolder answerTimer = {.callback = onAnswerTimer};
    SlotClient slot;
    bool isRegistered;
    TimeoutHolder slotTimer = {.callback = onSlotTimer};

    bool counts;
    bool available[BEARER_PLACES];
    uint32_t talkSeconds;
    uint32_t graceSeconds;
    uint64_t nextTickMs;  // 0: no call
    TimeoutHolder tick = {.callback = onTick};
} self{};

uint16_t extOffer_Flags(const CallControlRecord& record) {
    const PartyClass party = extAddr_PartyClass(record.party);
    if (party == PARTY_OTHER) return 0;
    uint16_t flags = record.priorityLevel;
    if (party != PARTY_UNIT) flags |= TRUNK_FLAG_GROUP;
    if (party != PARTY_UNIT && record.receiveOnly) flags |= TRUNK_FLAG_BROADCAST;
    flags |= extAddr_CallFlags(record.party) & TRUNK_FLAG_ALL;
    if (record.emergency) flags |= TRUNK_FLAG_EMERGENCY;
    if (record.autoAnswer) flags |= TRUNK_FLAG_GUARDED;
    return flags;
}

void tellMissedCall(const CallControlRecord& record) {
    hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_MISSED_CALL, {}, extOffer_Flags(record),
                          extAddr_NumberOrGateway(record.unit));
}

// --- The offer

void selectAgain() {
    self.held = {};
    extSession_SelectPending();
}

void extOffer_Withdraw(Membership membership) {
    if (extOffer_IsHeld()) extSession_Answer(self.heldBearer, self.held, membership);
    selectAgain();
}

void present() {
    const CallControlRecord& record = self.held;
    if (!extOffer_IsHeld()) return;
    if (record.autoAnswer && !extCfg_AutoAnswerAllowed())
        return extOffer_Withdraw(MEMBERSHIP_DECLINE);
    const PartyClass party = extAddr_PartyClass(record.party);
    if (party == PARTY_OTHER || self.state == OFFER_WAITS_FOR_SLOT ||
        self.state == OFFER_REPORTED) {
        extSession_Reopen(self.heldBearer, record.sessionId, false);
        return selectAgain();
    }
    if (radioSvc_IsStunnedOrKilled() || hunt_GetStatusBit1()) {
        return extOffer_Withdraw(MEMBERSHIP_DECLINE);
    }
    // While calls are queued, a caller is noted instead.
    if (party == PARTY_UNIT && hunt_IsServiceLevel1() && !record.emergency && !record.autoAnswer) {
        if (hunt_GetServiceBit0()) return extOffer_Withdraw(MEMBERSHIP_DECLINE);
        tellMissedCall(record);
        return extOffer_Withdraw(MEMBERSHIP_NOTED);
    }
    self.state = OFFER_WAITS_FOR_SLOT;
    pers_PostSlotRequest(
        &self.slot, record.autoAnswer ? TRUNK_PRIORITY_LAST_UNSEEN : TRUNK_PRIORITY_INCOMING_CALL);
}

void giveSlotBack() {
    baseLib_TimeoutCancel(&self.slotTimer);
    self.state = OFFER_NONE;
    pers_PostSlotRelease(&self.slot);
}

void giveUp() {
    giveSlotBack();
    extOffer_Withdraw(MEMBERSHIP_DECLINE);
}

void onSlotTimer(TimeoutHolder*) {
    if (self.state == OFFER_WAITS_FOR_SLOT) return giveUp();
    giveSlotBack();
}

void ring() {
    if (self.state != OFFER_WAITS_FOR_SLOT || !pers_IsSlotHolder(&self.slot)) return;
    if (!extOffer_IsHeld() || extCall_IsActive() || extCall_IsSuspended()) return giveUp();
    self.state = OFFER_REPORTED;
    const CallControlRecord record = std::exchange(self.held, {});
    if (extOffer_Report(self.heldBearer, record, false)) {
        api_VoiceBearerPostSetMembership(self.heldBearer, record.sessionId, record.code,
                                         MEMBERSHIP_RINGING);
        baseLib_TimeoutArm(&self.answerTimer, hunt_RingingSeconds() * 1000u);
        self.answerPending = true;
    } else {
        extOffer_Respond(MEMBERSHIP_ACCEPT);
    }
    extSession_SelectPending();
}

void onGranted(const uintptr_t*) {
    if (self.state == OFFER_NONE) return giveSlotBack();
    if (self.state != OFFER_WAITS_FOR_SLOT) return;
    baseLib_TimeoutCancel(&self.slotTimer);
    extQueue_Post<ring>(EXT_JOB_OFFER_GRANTED);
}

void onLost(const uintptr_t*) {
    if (self.state == OFFER_WAITS_FOR_SLOT) return giveUp();
    if (self.state != OFFER_REPORTED) return;
    self.state = OFFER_LOST_SLOT;
    baseLib_TimeoutArm(&self.slotTimer, GIVE_WAY_MS);
    extMsgTx_Cancel();
    extCall_PostEnd(EXT_END_BY_RADIO);
}

void onBusy(const uintptr_t*) {
    if (self.state == OFFER_WAITS_FOR_SLOT) baseLib_TimeoutArm(&self.slotTimer, SLOT_RETRY_MS);
}

// --- A call that has rung in vain

// True: the caller is noted, and the user may call back.
bool remind() {
    const CallControlRecord& call = *extCall_GetCurrent();
    const AddressScheme party = call.party.scheme;
    self.answerPending = false;
    if (!extAddr_IsUnitLike(party) || party == SCHEME_PSTN || party == SCHEME_PABX ||
        !extAddr_IsUnitLike(call.unit.scheme)) {
        hunt_SendCallMgrBlock(INBOX_STAYS, RECEIVED_UNKNOWN_CALLER, {}, 0,
                              {hunt_GetNumberingScheme()});
        return false;
    }
    tellMissedCall(call);
    return !hunt_IsServiceLevel2() && !hunt_GetServiceBit0();
}

void endRinging() {
    if (!extCall_IsOffered() || !self.answerPending) return;
    extOffer_Respond(remind() ? MEMBERSHIP_NOTED : MEMBERSHIP_NO_ANSWER);
}

void onAnswerTimer(TimeoutHolder*) { extQueue_Post<endRinging>(EXT_JOB_ANSWER); }

// --- Countdowns

void armTick() {
    self.nextTickMs = osClock_Milliseconds() + TICK_MS;
    baseLib_TimeoutArm(&self.tick, TICK_MS);
}

void onTick(TimeoutHolder*) {
    armTick();
    if (self.talkSeconds > 0) {
        self.talkSeconds--;
        if (self.talkSeconds == WARNING_SECONDS) hunt_SendCallActivity(CALL_ACTIVITY_ENDS_SOON);
        if (self.talkSeconds == 0) extCall_PostEnd(EXT_END_TALKED_TOO_LONG);
    }
    if (self.graceSeconds > 0 && --self.graceSeconds == 0) extCall_PostEnd(EXT_END_NO_SERVICE);
}

void stopCounting() {
    baseLib_TimeoutCancel(&self.tick);
    self.nextTickMs = 0;
    self.talkSeconds = 0;
    self.graceSeconds = 0;
}

void applyAvailability(bool available) {
    if (available) self.graceSeconds = 0;
    if (available || self.graceSeconds != 0 || self.nextTickMs == 0) return;
    const bool ticksSoon = self.nextTickMs < osClock_Milliseconds() + TICK_MS / 2;
    self.graceSeconds = ticksSoon ? GRACE_SECONDS + 1 : GRACE_SECONDS;
}

}  // namespace

void extOffer_RequestSlot() {
    extOffer_ReleaseSlot();
    pers_RegisterSlotClient(&self.slot, onGranted, onLost, onBusy, 0);
    self.isRegistered = true;
}

void extOffer_ReleaseSlot() {
    if (!std::exchange(self.isRegistered, false)) return;
    baseLib_TimeoutCancel(&self.slotTimer);
    pers_PostSlotUnregister(&self.slot, nullptr);
    self.state = OFFER_NONE;
    self.held = {};
}

void extOffer_Consider(bool hasCurrentCall, uint32_t bearer, const CallControlRecord& record) {
    self.heldBearer = bearer;
    self.held = record;
    if (hasCurrentCall) {
        if (extAddr_PartyClass(record.party) == PARTY_UNIT && !record.emergency) {
            return extOffer_Withdraw(MEMBERSHIP_BUSY);
        }
        extCall_PostEnd(EXT_END_PREEMPTED);
    }
    extSession_SetTakenUp(bearer, record);
    extQueue_Post<present>(EXT_JOB_PRESENT);
}

bool extOffer_IsHeld() { return self.held.sessionId != 0; }

bool extOffer_Report(uint32_t bearer, const CallControlRecord& record, bool fromConnect) {
    extCall_AdoptOffered(record, bearer);
    const bool isForUnit = extAddr_IsUnitLike(record.party.scheme);
    const bool rings = isForUnit && hunt_RingsFirst();
    IncomingCallRecord call{
        .caller = extAddr_ToTrunk(record.unit),
        .secondParty = isForUnit ? extAddr_Number({}) : extAddr_Number(record.party),
        .flags = extOffer_Flags(record),
        .progress = rings ? INCOMING_RINGS : INCOMING_CONNECTED,
        .joinsLate = fromConnect};
    baseLib_StrlcpyUtf8(call.text, record.unit.text, sizeof call.text);
    const ApiAddress own = extAddr_Own();  // it comes back into a group's call that it has begun
    if (record.unit.scheme == own.scheme && record.unit.number == own.number)
        call.caller = {TRUNK_FORM_ANONYMOUS};
    hunt_SendCallMgrRecord(call);
    return rings;
}

void extOffer_Respond(Membership membership) {
    if (!extCall_IsOffered()) return;
    baseLib_TimeoutCancel(&self.answerTimer);
    self.answerPending = false;
    extCall_Respond(membership);
}

void extOffer_RemindIfPending() {
    if (extCall_IsOffered() && self.answerPending) remind();
}

void extOffer_Cancel() {
    extOffer_RemindIfPending();
    extOffer_Respond(MEMBERSHIP_DECLINE);
}

void extOffer_OnIdle() {
    baseLib_TimeoutCancel(&self.answerTimer);
    self.answerPending = false;
    if (self.state == OFFER_REPORTED || self.state == OFFER_LOST_SLOT) giveSlotBack();
    hunt_SendKeyNotice();
    extSession_SelectPending();
}

void extCount_On() { self.counts = true; }

void extCount_Off() {
    self.counts = false;
    stopCounting();
}

void extCount_OnCallState(ExtCallState state, uint32_t bearer) {
    if (!self.counts) return;
    if (state == EXT_CALL_STOPPED || state == EXT_CALL_IDLE || state == EXT_CALL_RELEASING) {
        return stopCounting();
    }
    if (state == EXT_CALL_WAITING || state == EXT_CALL_OFFERED) {
        stopCounting();
        armTick();
        applyAvailability(extCount_IsAvailable(bearer));
    }
    if (state == EXT_CALL_CONNECTED || state == EXT_CALL_RECEIVING) self.talkSeconds = 0;
    if (state == EXT_CALL_TRANSMITTING) self.talkSeconds = extCfg_TxTimeLimit();
}

bool extCount_IsAvailable(uint32_t bearer) {
    return bearer >= BEARER_PLACES || self.available[bearer];
}

void extCount_OnBearerAvailability(uint32_t bearer, bool available) {
    const bool isBack = available && !extCount_IsAvailable(bearer);
    if (bearer < BEARER_PLACES) self.available[bearer] = available;
    if (isBack) extCall_OnBearerBack(bearer, false);
    if (!self.counts) return;
    if (bearer == extCall_Bearer()) applyAvailability(available);
    if (available) extSession_SelectPending();
}
