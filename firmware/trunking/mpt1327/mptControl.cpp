#include "trunking/mpt1327/mptControl.h"

#include <algorithm>
#include <utility>

#include "cp/task/powerDown.h"
#include "cp/task/radioEvents.h"
#include "cp/task/stunKill.h"
#include "platform/osBoot.h"
#include "platform/osClock.h"
#include "storage/flash/clientRegion.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/mpt1327/mptBroadcasts.h"
#include "trunking/mpt1327/mptIdentity.h"
#include "trunking/mpt1327/mptIncoming.h"
#include "trunking/mpt1327/mptMessaging.h"
#include "trunking/mpt1327/mptOutgoing.h"
#include "trunking/mpt1327/mptRegistration.h"
#include "trunking/mpt1327/mptRequest.h"
#include "trunking/mpt1327/mptTimers.h"
#include "trunking/mpt1327/mptTraffic.h"
#include "trunking/mpt1327/mptWithdrawal.h"
#include "trunking/mptLink/mptAppended.h"
#include "trunking/mptLink/mptPai.h"
#include "trunking/system/bandPlan.h"
#include "trunking/system/grantedCalls.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint8_t ALHR = 4;
constexpr uint8_t AS_UNIT = MPT_MATCH_OWN | MPT_MATCH_CALLER;
constexpr uint32_t LATE_SECONDS = 10;
constexpr uint32_t SILENT_CALL_MS = 20'000;  // the site has ended it by then

// The group's call that the radio is in is kept over a restart. With other fields it needs another
// format there.
constexpr const char* KEPT_CALL = "mptGroupCall";
static_assert(sizeof(MptGrant) == 14);

constinit struct {
    MptGrant* joined;  // kept; on channel 0: none
    MptGrant grant;
    MptGrant left;
    bool isJoined;    // the own request has led into a call that another one had begun
    uint64_t lateMs;  // when the grant has been missed, or left; the radio joins it no earlier
    GrantedCalls<MptGrant> calls;
} self{};

// Data calls that the radio serves by itself, even when it is stunned.
bool servesData(bool isData) {
    return isData && mpt_SystemParams().dataCalls && hunt_PositionInDataCalls();
}

// --- GTC

MptParty calledOf(const MptGrant& grant) { return {grant.gtcPfix, grant.gtcIdent1}; }
bool isOwnRequest() { return mpt_IsOutgoingRequest(self.grant.gtcMatch, calledOf(self.grant)); }
bool isOwnCall() { return isOwnRequest() && mpt_AwaitsGrant(self.grant.gtcMatch); }

bool wantsGroupCall(bool isData, bool disabled) {
    if (!isData) return !disabled && !hunt_GetStatusBit1();
    if (servesData(isData)) return true;
    return !disabled && !hunt_GetStatusBit0() &&
           (!mpt_SystemParams().dataCalls || hunt_IsTraceEnabled());
}

bool wants(const MptGrant& grant) {
    const bool disabled = radioSvc_IsStunnedOrKilled();
    const bool onlyAsGroup = !(grant.gtcMatch & (AS_UNIT | MPT_MATCH_ALL));
    const bool asGroup = grant.gtcMatch & MPT_MATCH_GROUP;
    const bool isInOwnName = grant.gtcMatch & MPT_MATCH_CALLER;
    if (!mpt_IsInvitationValid(calledOf(grant), isInOwnName)) return false;
    if (mpt_AwaitsData() && onlyAsGroup) return false;
    if (mpt_GetCallPhase() == MPT_PHASE_OUTGOING) {
        const bool isForMany = asGroup || calledOf(grant) == mpt_CalledParty();
        const bool isFirstHalf = isForMany && grant.gtcIdent2 == MPT_IDENT_OTHER_PREFIX;
        if (mpt_IsReportWaiting() && onlyAsGroup) {
            return !isFirstHalf && wantsGroupCall(grant.gtcData, disabled);
        }
        const bool isWanted = mpt_IsOutgoingEmergencyPending() ? isOwnCall() : isOwnRequest();
        return isWanted && !isFirstHalf && !disabled;
    }
    if (mpt_IsIncomingEmergency()) return (grant.gtcMatch & AS_UNIT) && !disabled;
    if (mpt_GetCallPhase() == MPT_PHASE_INCOMING) {
        return !onlyAsGroup && (!disabled || servesData(grant.gtcData));
    }
    // Whoever is about to call for help again bars calls, and so his invitation to the former one.
    const bool isOwnFormerCall = isInOwnName && !grant.gtcData;
    return asGroup || isOwnFormerCall ? wantsGroupCall(grant.gtcData, disabled) : !disabled;
}

// Whoever writes one message after the other would else be deaf to his group until the last one.
bool wantsLate(const MptGrant& grant) {
    if (grant.mayBeAnothers && isOwnCall()) return false;  // the site knows, and answers sooner
    if (!mpt_LooksFirst()) return wants(grant);
    return !mpt_AwaitsData() && wantsGroupCall(grant.gtcData, radioSvc_IsStunnedOrKilled());
}

// A choice counts a moment after its last step: the call of a group that he has only passed may
// have drawn him in meanwhile.
bool hearsPassedGroup() {
    const bool listens = mpt_GetCallPhase() == MPT_PHASE_PAYLOAD && !mpt_IsKeyed();
    return listens && self.grant.gtcMatch == MPT_MATCH_GROUP && !mpt_Call().isSpecialEmergency() &&
           mpt_MatchAddresses(self.grant.gtcPfix, self.grant.gtcIdent1) == 0;
}

// Only the radio's own business keeps it from this call.
bool mayComeLateTo(const MptGrant& grant) {
    const bool isBusy =
        mpt_AwaitsData() || mpt_IsRegistering() || mpt_GetCallPhase() != MPT_PHASE_INACTIVE;
    return isBusy && grant.gtcMatch == MPT_MATCH_GROUP &&
           mpt_IsInvitationValid(calledOf(grant), false);
}

void awaitEndOfBusiness() { mpt_StartTimerSeconds(MPT_TIMER_LATE_GRANT, LATE_SECONDS); }
void comeLater() {
    self.lateMs = osClock_Milliseconds();
    awaitEndOfBusiness();
}

void forgetCallOn(uint16_t channel) {
    self.calls.forget([&](const MptGrant& call) { return call.gtcChan == channel; });
}
void noteCall(const MptGrant& grant) {
    forgetCallOn(grant.gtcChan);
    self.calls.note(grant);
}

// The site grants both alike. Only who has begun a group's call ends it when he leaves.
bool joinsRunningCall(const MptGrant& grant) {
    const MptGrant* before = self.calls.find([&](const MptGrant& call) {
        return call.gtcChan == grant.gtcChan && calledOf(call) == calledOf(grant);
    });
    if (!before || !(grant.gtcMatch & MPT_MATCH_CALLER)) return false;
    return before->gtcIdent2 != grant.gtcIdent2 || self.isJoined;
}

void comeTo(const MptGrant& call, bool isReturn) {
    self.grant = call;
    self.grant.isReturn = isReturn;
    self.grant.gtcMatch = MPT_MATCH_GROUP;  // also where he has begun it
    comeLater();
}
void comeToCallOf(MptParty group, bool isReturn) {
    const MptGrant* call = self.calls.find(
        [&](const MptGrant& granted) { return calledOf(granted) == group && !granted.gtcData; });
    if (call) comeTo(*call, isReturn);
}

void mpt_StartGtcMemory() { mpt_StartTimerSeconds(MPT_TIMER_LEFT_GROUP, hunt_LeftGroupSeconds()); }

bool hasLeft(const MptGrant& grant) {
    const MptGrant& left = self.left;
    if (grant.gtcMatch & MPT_MATCH_CALLER) return false;
    return mpt_IsTimerRunning(MPT_TIMER_LEFT_GROUP) && left.gtcPfix == grant.gtcPfix &&
           left.gtcIdent1 == grant.gtcIdent1 && left.gtcIdent2 == grant.gtcIdent2 &&
           left.gtcChan == grant.gtcChan;
}

MptGrant& joinedCall() {
    uint32_t size;
    bool isNew;
    if (!self.joined) {
        self.joined = static_cast<MptGrant*>(clientRegion_Get(KEPT_CALL, &size, &isNew));
    }
    return *self.joined;
}
void noteJoined(const MptGrant& grant) {
    const bool isOfGroup = grant.gtcMatch & MPT_MATCH_GROUP;
    joinedCall() = isOfGroup && !grant.gtcData ? grant : MptGrant{};
}

// The radio restarts when an engine is started. On a control channel, in each slot:
void returnBehindRestart() {
    // Whoever asks the site for something hears from it where to go.
    if (mpt_GetCallPhase() != MPT_PHASE_INACTIVE || powerDown_IsUnderway()) return;
    MptGrant call = std::exchange(joinedCall(), {});
    const bool hasNewerOne = mpt_IsTimerRunning(MPT_TIMER_LATE_GRANT);
    if (call.gtcChan == 0 || !osTask_HasRestarted() || hasNewerOne) return;
    call.mayBeAnothers = false;  // hardly so soon, and who needs help there must be heard at once
    comeTo(call, true);
}

// A call that nobody has announced: a group's, or one that is under way.
void announce(const MptGrant& grant) {
    MptCall& call = mpt_Call();
    call.callControl = 0;
    call.alertPending = false;
    call.incomingWord = mpt_CallFlagsOf(grant.gtcMatch);
    const TrunkAddressBlock caller =
        mpt_CallerBlock(grant.gtcIdent2, mpt_Address(grant.callPfix, grant.gtcIdent2),
                        grant.gtcIdent2 != MPT_IDENT_OTHER_PREFIX);
    const bool isFromGateway = caller.form == TRUNK_FORM_PSTN || caller.form == TRUNK_FORM_PABX;
    hunt_SendCallMgrEvent(TRUNK_EVENT_INCOMING);
    hunt_SendCallMgrRecord({.holdsRadio = true,
                            .isData = grant.gtcData,
                            .caller = caller,
                            .secondParty = isFromGateway
                                               ? TrunkAddress{}
                                               : mpt_Address(grant.gtcPfix, grant.gtcIdent1),
                            .flags = call.incomingWord,
                            .progress = INCOMING_CONNECTED});
}

// False: the user has left this call.
bool follow(const MptGrant& grant, bool mayBeOver = false) {
    if (hasLeft(grant)) {
        mpt_StartGtcMemory();
        return false;
    }
    if (mpt_IsReportWaiting() || (isOwnRequest() && !isOwnCall())) mpt_GiveWay();
    const bool isTooLate = mpt_IsOutgoingCancelled() || mpt_IsIncomingDeclined();
    noteJoined(grant);
    mpt_Call().dataCall = grant.gtcData;
    if (mpt_GetCallPhase() == MPT_PHASE_INACTIVE && !mayBeOver) announce(grant);
    mpt_CloseOutgoing();
    mpt_CloseIncoming();
    mpt_ForgetGtc();
    mptPai_SetCallEndMark(false);
    for (auto& call : self.calls.latest) {
        call.grant.mayBeAnothers |= call.grant.gtcChan != grant.gtcChan;
    }
    mpt_EnterPayload(grant.gtcChan, grant.gtcData, grant.gtcMatch, mayBeOver);
    if (isTooLate) mpt_ClearDown();
    return true;
}

// The second half of a grant names the caller in his own prefix.
void completeGrant(const MptReceived& message) {
    const MptFields& gtc = message.fields;
    const bool isInOwnName = message.addrMatch & MPT_MATCH_CALLER;
    if (!mpt_IsInvitationValid({gtc.pfix, gtc.ident1}, isInOwnName)) return;
    if (gtc.ident1 == MPT_IDENT_OTHER_PREFIX && gtc.chan == self.grant.gtcChan) {
        self.grant.callPfix = gtc.pfix;
        self.grant.gtcIdent2 = gtc.ident2;
    }
    self.grant.gtcMatch = MPT_MATCH_GROUP;
    if (mpt_GetCallPhase() == MPT_PHASE_INACTIVE) follow(self.grant);
}

bool takesGrant(const MptReceived& message) {
    const MptFields& gtc = message.fields;
    const MptGrant grant{gtc.pfix, gtc.pfix,  gtc.ident1,        gtc.ident2,
                         gtc.chan, gtc.dFlag, message.addrMatch, hunt_GetCurrentSystemNumber()};
    const bool isSecondHalf = gtc.ident1 == MPT_IDENT_OTHER_PREFIX;
    if (hunt_IsOnControlChannel() && !isSecondHalf) {
        if (message.addrMatch != 0) self.isJoined = joinsRunningCall(grant);
        noteCall(grant);
    }
    if (message.addrMatch == 0) {
        if (isSecondHalf) return false;
        // Who was on the channel before is there no longer.
        const bool isOfLeft = calledOf(self.left) == MptParty{gtc.pfix, gtc.ident1};
        if (gtc.chan == self.grant.gtcChan) mpt_ForgetLateGrant();
        if (gtc.chan == self.left.gtcChan && !isOfLeft) mpt_ForgetGtc();
        return false;
    }
    if (mpt_GetCallPhase() == MPT_PHASE_PAYLOAD) {
        if (!radioSvc_IsStunnedOrKilled()) mpt_EnterPayload(gtc.chan, gtc.dFlag, message.addrMatch);
        return true;
    }
    if (!hunt_IsOnControlChannel()) return true;  // the radio is just leaving that call
    self.grant = grant;
    if (isOwnRequest() || (message.addrMatch & AS_UNIT)) mpt_MakeAreaCurrent();
    const bool isTurnedAway = mpt_HasTurnedAway({gtc.pfix, gtc.ident1, gtc.ident2});
    if (isTurnedAway) mpt_WithdrawAnswer();
    const bool isWanted = !isTurnedAway && !mpt_IsRegistering() && wants(self.grant);
    mpt_ForgetLateGrant();
    if (!isWanted && mayComeLateTo(self.grant)) comeLater();
    if (!isWanted) return false;
    const bool hasSecondHalf =
        gtc.ident2 == MPT_IDENT_OTHER_PREFIX && (message.addrMatch & MPT_MATCH_GROUP);
    if (!hasSecondHalf || mpt_GrantSlots() == 0) return follow(self.grant);
    mpt_ArmSubstitute(mpt_GrantSlots());
    return true;
}

void mpt_OnGtcReceived(const MptReceived& message) {
    const MptFields& gtc = message.fields;
    if (mpt_TakeSubstitute()) return completeGrant(message);
    if (!hunt_IsChannelInBandPlan(gtc.chan) || takesGrant(message)) return;
    const bool takesControlChannel =
        hunt_IsOnControlChannel() && gtc.chan == hunt_GetLastControlChannel12();
    if (takesControlChannel && mpt_Call().serviceStatus == 0) {
        mpt_ReportHuntResult(HUNT_KIND_PREFERRED);
    }
}

// --- Ahoys

// Calls are for the phase to answer.
void mpt_OnAhyReceived(const MptReceived& message) {
    const MptFields& ahy = message.fields;
    if (!hunt_IsOnControlChannel()) return;
    if (ahy.ahyPoint) {
        const bool isCaller = message.addrMatch & MPT_MATCH_CALLER;
        if (isCaller && mpt_GetCallPhase() != MPT_PHASE_OUTGOING) mpt_SendAck(MPT_ACKX);
        return;
    }
    if (!(message.addrMatch & MPT_MATCH_OWN)) return;
    const bool isShortData = ahy.ident2 == MPT_IDENT_SHORT_DATA;
    const bool isServed = servesData(ahy.dFlag) || (isShortData && hunt_WantsPositions());
    if (!mpt_IsSpecialIdent(ahy.ident2) || (radioSvc_IsStunnedOrKilled() && !isServed)) {
        mpt_SendAck(MPT_ACKX);
    } else if (isShortData && hunt_GetStatusBit0() && !isServed) {
        mpt_SendAck(MPT_ACKV, true);
    } else if (isShortData) {
        mpt_ExpectShortData();
        mpt_SendAck(MPT_ACK);
    } else if (ahy.ident2 == 0) {  // only asks whether the radio is there
        mpt_SendAck(ahy.dFlag ? MPT_ACKX : MPT_ACK);
    }
}

// The site would ask four times for a message that the radio has given up.
bool asksForOldMessage(const MptReceived& ahyc) {
    return (ahyc.addrMatch & MPT_MATCH_CALLER) && hunt_IsOnControlChannel() &&
           mpt_GetCallPhase() != MPT_PHASE_OUTGOING && !mpt_IsRegistering();
}

void mpt_OnAhycReceived(const MptReceived& message) {
    if (asksForOldMessage(message)) return mpt_SendAck(MPT_ACKX);
    if (!(message.addrMatch & MPT_MATCH_OWN)) return;
    if (radioSvc_IsStunnedOrKilled() || !mpt_AsksSerialNumber(message.fields)) {
        return mpt_SendAck(MPT_ACKX);
    }
    mpt_SendSerialNumber(mpt_AnswerFlags());
    mpt_AfterAnswer();
}

// A radio that waits for more of a message follows no group call.
void onAhyxReceived(const MptReceived& message) {
    const bool isOfMessage = message.fields.ident2 == MPT_IDENT_SHORT_DATA;
    if (!(message.addrMatch & MPT_MATCH_OWN) || !isOfMessage || !mpt_DataTimerRunning()) return;
    mpt_EndDataReception();
    mpt_SendAck(MPT_ACK, true);
}

// The call for help to come may look like the one that the user has left.
void onAckReceived(const MptReceived& message) {
    if (message.fields.func == MPT_ACKE) mpt_ForgetGtc();
}

template <StunWord Word>
void onStunOrRevive(const MptReceived& message) {
    if (!(message.addrMatch & MPT_MATCH_OWN)) return;
    const bool isFromSite = message.fields.ident2 == MPT_IDENT_SITE;
    mpt_SendAckAsUnit(isFromSite ? MPT_ACK : MPT_ACKX);
    if (isFromSite) hunt_SendCallMgrWordA(Word);
}

void mpt_OnMoveReceived(const MptReceived& message) {
    const uint16_t channel = message.fields.cont;
    if (message.addrMatch == 0) return;
    if (channel == 0) {
        mpt_ReportHuntResult(HUNT_KIND_PREFERRED);
    } else if (hunt_IsChannelInBandPlan(channel)) {
        mpt_ReportHuntResult(HUNT_KIND_SINGLE, channel);
    }
    radioSvc_BroadcastEvent(RADIO_EVENT_SITE_MOVES);
}

struct Procedure {
    MptMessageKind kind;
    void (*run)(const MptReceived& message);
};
constexpr Procedure procedures[] = {
    {MPT_KIND_GTC, mpt_OnGtcReceived},
    {MPT_KIND_ALH, [](const MptReceived&) { mpt_OnRegistrationAloha(); }},
    {MPT_KIND_ACK, onAckReceived},
    {MPT_KIND_AHY, mpt_OnAhyReceived},
    {MPT_KIND_AHYK, onStunOrRevive<STUN_WORD_STUN>},
    {MPT_KIND_AHYL, onStunOrRevive<STUN_WORD_REVIVE>},
    {MPT_KIND_AHYQ, mpt_OnAhyqReceived},
    {MPT_KIND_AHYC, mpt_OnAhycReceived},
    {MPT_KIND_AHYX, onAhyxReceived},
    {MPT_KIND_MOVE, mpt_OnMoveReceived},
    {MPT_KIND_HEAD, mpt_OnHeadComplete},
};

}  // namespace

const MptGrant& mpt_Grant() { return self.grant; }
void mpt_AnnounceGrant() { announce(self.grant); }

void mpt_InitControl() { self = {}; }

void mpt_OnControlMessage() {
    const MptReceived& message = mpt_Received();
    const auto procedure = std::ranges::find(procedures, message.rxKind, &Procedure::kind);
    if (procedure != std::end(procedures)) procedure->run(message);
}

void mpt_OnRegistrationAloha() {
    const MptReceived& aloha = mpt_Received();
    if (aloha.fields.func != ALHR || !(aloha.addrMatch & MPT_MATCH_DEMAND)) return;
    mpt_Reregister(REGISTRATION_ON_DEMAND);
    radioSvc_BroadcastEvent(RADIO_EVENT_REGISTRATION_DEMANDED);
    radioSvc_BroadcastEvent(RADIO_EVENT_NEW_CHANNEL);
}

// The radio joins its group's call behind that.
void mpt_OnGtcAmidRegistration() {
    const MptReceived& message = mpt_Received();
    if (message.addrMatch == MPT_MATCH_GROUP) mpt_OnGtcReceived(message);
}

bool mpt_AsksSerialNumber(const MptFields& ahyc) {
    return ahyc.ident2 == MPT_IDENT_SITE && ahyc.slots == 0 && ahyc.ahycDesc == 1;
}

bool mpt_FollowLateGrant() {
    returnBehindRestart();
    if (!mpt_IsTimerRunning(MPT_TIMER_LATE_GRANT) || mpt_Received().answered) return false;
    // The site may just have lost its network: then a hunt begins.
    if (mpt_Received().rxKind == MPT_KIND_BCAST_REG_PARS) return false;
    if (osClock_Milliseconds() < self.lateMs) return false;
    const bool isHere = mpt_IsSameSite(self.grant.site, hunt_GetCurrentSystemNumber());
    const bool isFollowed = mpt_MatchAddresses(self.grant.gtcPfix, self.grant.gtcIdent1) != 0;
    if (!isHere || !isFollowed || mpt_IsOutgoingEmergencyPending()) mpt_ForgetLateGrant();
    if (!mpt_IsTimerRunning(MPT_TIMER_LATE_GRANT) || !wantsLate(self.grant)) return false;
    mpt_ForgetLateGrant();
    if (!follow(self.grant, true)) return false;
    mpt_ExpectSpeech();
    return true;
}
void mpt_ReturnToLateGrant() {
    const bool mayGoOn = osClock_Milliseconds() < self.lateMs + SILENT_CALL_MS;
    if (!isOwnRequest() && mayGoOn) awaitEndOfBusiness();
}
void mpt_LookElsewhere() {
    constexpr uint32_t LOOKS_MS = 3200;       // sites repeat every 2 s who needs help
    constexpr uint32_t LONGEST_SECONDS = 30;  // in a dead spot
    self.grant.isReturn = true;
    self.grant.gtcMatch = MPT_MATCH_GROUP;  // also where he has begun it
    self.lateMs = osClock_Milliseconds() + LOOKS_MS;
    mpt_StartTimerSeconds(MPT_TIMER_LATE_GRANT, LONGEST_SECONDS);
}
void mpt_LookForPartner() {
    MptGrant& grant = self.grant;
    if (grant.gtcMatch & MPT_MATCH_CALLER) {  // from now on it is the partner who calls
        grant.callPfix = grant.gtcPfix;
        grant.gtcIdent2 = std::exchange(grant.gtcIdent1, mpt_OwnParty().ident);
    }
    mpt_LookElsewhere();
    grant.gtcMatch = MPT_MATCH_OWN;
    grant.mayBeAnothers = true;
    self.lateMs = osClock_Milliseconds();
}
bool mpt_HasLateGrant() { return mpt_IsTimerRunning(MPT_TIMER_LATE_GRANT) && !isOwnRequest(); }
void mpt_ForgetLateGrant() { mpt_StopTimer(MPT_TIMER_LATE_GRANT); }

void mpt_ForgetCall() {
    forgetCallOn(hunt_GetTrafficChannel());
    mpt_ForgetKeptCall();
}
void mpt_ForgetKeptCall() { joinedCall() = {}; }
void mpt_NoteSilentCall() {
    if (self.grant.gtcMatch & MPT_MATCH_GROUP) noteCall(self.grant);
}

void mpt_RememberGtc(bool goesOn) {
    const bool isOwnCall = self.grant.gtcMatch & MPT_MATCH_CALLER;
    const bool isOfGroup = self.grant.gtcMatch & MPT_MATCH_GROUP;
    if (isOwnCall && !goesOn && !self.isJoined) return mpt_ForgetCall();
    if (!isOfGroup) return;
    self.grant.mayBeAnothers = false;
    noteCall(self.grant);
    if (hunt_LeftGroupSeconds() == 0) return;
    self.left = self.grant;
    mpt_StartGtcMemory();
}

// Choosing has ended the call, but not because he didn't want to hear it.
void mpt_OnGroupChosen(TrunkAddress group) {
    const MptParty chosen = mpt_PartyOf(group);
    const bool isElsewhere = mpt_MayBeOver() && chosen != calledOf(self.grant);
    if (isElsewhere || hearsPassedGroup()) mpt_LeaveCall(TERM_CLEAR_BY_RADIO);
    const bool isReturn = chosen == calledOf(self.left);
    if (isReturn) mpt_ForgetGtc();
    if (mpt_GetCallPhase() == MPT_PHASE_INACTIVE) comeToCallOf(chosen, isReturn);
}

void mpt_ForgetGtc() {
    mpt_StopTimer(MPT_TIMER_LEFT_GROUP);
    self.left = {};
}
