#include "trunking/mpt1327/mptOutgoing.h"

#include <algorithm>
#include <utility>

#include "cp/task/radioEvents.h"
#include "platform/BaseLibrary/bits.h"
#include "platform/osClock.h"
#include "trunking/codewords/mptParams.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/mpt1327/mptBroadcasts.h"
#include "trunking/mpt1327/mptControl.h"
#include "trunking/mpt1327/mptIncoming.h"
#include "trunking/mpt1327/mptMessaging.h"
#include "trunking/mpt1327/mptOutgoingRequest.h"
#include "trunking/mpt1327/mptRegistration.h"
#include "trunking/mpt1327/mptTimers.h"
#include "trunking/mpt1327/mptTraffic.h"
#include "trunking/mpt1327/mptWithdrawal.h"
#include "trunking/mptLink/mptAppended.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t ANSWER_MS = 1000;  // before it nothing is cancelled that has been sent
constexpr uint32_t CANCEL_WAIT_MS = 3000;
constexpr int ERROR_NO_SUCH_REPEAT_KIND = 1;

enum RepeatKind : uint8_t { REPEAT_WAITS_HERE, REPEAT_HUNTS };  // after the last try
enum Cancel : uint8_t { CANCEL_NONE, CANCEL_NOTED, CANCEL_REQUESTED, CANCEL_SENT };

// What an AHYC asks for.
constexpr uint8_t ASKS_ADDRESS = 0, ASKS_PSTN_DIGITS = 1, ASKS_PABX = 2, ASKS_SEGMENT = 4;

constinit struct {
    MptOutgoingRequest what;
    MptRequestRecord request;
    bool transmitted;
    bool appendedSent;
    bool acknowledged;
    bool awaitsGroup;
    bool looksFirst;  // a message that follows another one, whether the group's call goes on
    Cancel cancel;
    bool hasTakenTooLong;  // so the radio takes it back by itself
    size_t segment;        // the latest one that was asked for
    uint64_t heardMs;      // the site
    uint64_t asksFromMs;   // whether it has granted the call, as he may have missed that
    uint32_t questions;    // of that kind, so far
    bool mayHaveMissedGrant;
} self{};

bool isOutgoing() { return mpt_GetCallPhase() == MPT_PHASE_OUTGOING; }
bool isClass(uint8_t classes) { return self.what.callClass & classes; }
bool isCall() { return isClass(MPT_CLASS_CALL | MPT_CLASS_EMERGENCY); }
// Then only the site's word on the message is missing, and withdrawing it would come too late.
bool isAllSent() {
    const size_t segments = mpt_SegmentCount(self.what.data);
    return isClass(MPT_CLASS_DATA) && self.appendedSent && self.segment + 1 >= segments;
}
bool isExtensionComplete() { return !self.what.hasAppended || self.appendedSent; }
// An emergency request goes on until the site has shown that it knows it for one.
bool isWaiting() { return self.acknowledged || !isClass(MPT_CLASS_EMERGENCY); }

// --- The end

void leavePhase() {
    mpt_CloseOutgoing();
    mpt_Call().callControl = 0;
    mpt_SetCallPhase(MPT_PHASE_INACTIVE);
    hunt_PostCallEnd(0);
}

void mpt_EndOutgoing(TrunkEvent event) {
    hunt_SendCallMgrEvent(event);
    leavePhase();
}

void endByItself(TrunkEvent event) {
    hunt_SendCallMgrIndicationA(hunt_GetOwnTrunkAddress(), TERM_CLEAR_BY_RADIO);
    mpt_EndOutgoing(event);
}

void endBySite(TrunkEvent event) {
    mpt_MakeAreaCurrent();
    mpt_EndOutgoing(event);
}

TrunkEvent endOfCancelled() {
    return self.hasTakenTooLong ? TRUNK_EVENT_FAILED : TRUNK_EVENT_CANCELLED;
}

void stopAsking() {
    mpt_CloseRequest(&self.request);
    mpt_StopTimer(MPT_TIMER_REQUEST);
}

// Whoever calls for help may soon be heard again by the site that he has.
bool asksAgain() {
    const bool waits =
        self.transmitted && self.cancel == CANCEL_NONE && hunt_AfterLastTry() == REPEAT_WAITS_HERE;
    if (!waits || !isClass(MPT_CLASS_EMERGENCY)) return false;
    self.request.state = MPT_REQUEST_AWAITS_SLOT;
    self.request.tries = 0;
    return true;
}

void mpt_OnRequestFailed(bool final) {
    if (!final && asksAgain()) return;
    stopAsking();
    radioSvc_BroadcastEvent(RADIO_EVENT_REQUEST_GIVEN_UP);
    if (final) return endByItself(TRUNK_EVENT_NO_SERVICE);
    if (!self.transmitted || self.cancel >= CANCEL_REQUESTED)
        return endByItself(TRUNK_EVENT_FAILED);
    const uint8_t repeatKind = hunt_AfterLastTry();
    if (repeatKind > REPEAT_HUNTS) sysErr_Record(ERROR_NO_SUCH_REPEAT_KIND, repeatKind);
    if (repeatKind != REPEAT_HUNTS) return;
    endByItself(TRUNK_EVENT_FAILED);
    if (!hunt_GetHuntingFlag()) mpt_ReportHuntResult(HUNT_KIND_PREFERRED);
}

// --- On the way

void requestCancel() {
    const MptParty own = mpt_OwnParty();
    self.cancel = CANCEL_REQUESTED;
    self.request = mpt_InitRequest(
        MPT_CLASS_CANCEL, mpt_GetRequestRepeats(), MPT_KIND_RQX,
        {.txPfix = own.prefix, .txIdent1 = self.what.calledIdent, .txIdent2 = own.ident});
    mpt_StartTimerSeconds(MPT_TIMER_REQUEST, mpt_SystemParams().answerSeconds);
}

void mpt_OnRequestAccepted() {
    self.acknowledged = true;
    const bool isLeftAlone = self.cancel == CANCEL_NOTED && !isCall();
    if (!isLeftAlone) mpt_StopTimer(MPT_TIMER_PROGRESS);
    if (self.cancel == CANCEL_NONE || isLeftAlone) return stopAsking();
    if (self.cancel == CANCEL_NOTED) requestCancel();
}

void mpt_StartSetupWait() {
    mpt_StartTimerSeconds(MPT_TIMER_SETUP,
                          isCall() ? mpt_SystemParams().callAnswerSeconds : mpt_GetStatusTimeout());
    mpt_Call().serviceStatus |= MPT_WAITS_OUTGOING;
}

// --- Acknowledgements

void block() {
    if (isClass(MPT_CLASS_CALL)) mpt_BlockCalledParty(self.request.parties);
}

void ignore(const MptFields&) {}

void onCancelled(const MptFields& ack) {
    if (self.cancel == CANCEL_SENT && ack.qual) endBySite(endOfCancelled());
}

void onCallAck(const MptFields& ack) {
    if (self.cancel == CANCEL_SENT && !ack.qual) block();
    onCancelled(ack);
}

void onDone(const MptFields& ack) {
    if (ack.qual) return onCancelled(ack);
    if (isExtensionComplete() || isClass(MPT_CLASS_DATA)) endBySite(self.what.success);
}

void onProceeding(const MptFields& ack) {
    if ((isExtensionComplete() || ack.qual) && isWaiting()) mpt_OnRequestAccepted();
}

void onStatusProceeding(const MptFields& ack) {
    if (isExtensionComplete() && ack.qual) mpt_OnRequestAccepted();
}

void onDiversionProceeding(const MptFields& ack) {
    if (ack.qual) mpt_OnRequestAccepted();
}

void onQueued(const MptFields&) {
    if (isExtensionComplete() && isWaiting()) mpt_OnRequestAccepted();
}

void onEmergencyAccepted(const MptFields& ack) {
    if (ack.qual) return;
    mpt_OnRequestAccepted();
    mpt_MakeAreaCurrent();
}

void onRefused(const MptFields& ack) {
    if (!isWaiting()) return;
    block();
    mpt_EndOutgoing(ack.qual ? TRUNK_EVENT_UNAVAILABLE : TRUNK_EVENT_UNOBTAINABLE);
}

void onUnavailable(const MptFields& ack) {
    if (!isWaiting() || (ack.qual && !isExtensionComplete())) return;
    if (self.what.isGroupCall && ack.qual && mpt_SystemParams().keepsWaiting) {
        mpt_MakeAreaCurrent();
        mpt_OnRequestAccepted();
        self.awaitsGroup = true;
        return;
    }
    block();
    endBySite(ack.qual ? TRUNK_EVENT_BUSY : TRUNK_EVENT_FAILED);
}

void onDiversionFailed(const MptFields& ack) {
    if (!ack.qual) endBySite(TRUNK_EVENT_FAILED);
}

void onCallBack(const MptFields& ack) {
    if (!isExtensionComplete() || ack.qual || !isWaiting()) return;
    block();
    endBySite(TRUNK_EVENT_WILL_CALL_BACK);
}

TrunkAddressBlock diversionTarget(const MptReceived& ackt) {
    const MptFields& fields = ackt.fields;
    if (fields.ident1 == MPT_IDENT_OTHER_PREFIX) {
        return trunkAddr_Block(mpt_Address(fields.appPfix, fields.appIdent));
    }
    if (fields.ident1 != MPT_IDENT_PSTN && fields.ident1 != MPT_IDENT_PABX) {
        return trunkAddr_Block(mpt_Address(fields.pfix, fields.ident1));
    }
    if (fields.appNoDigits) {
        return {.form = TRUNK_FORM_EXTENSION,
                .extension = fields.samisIdent,
                .exchange = fields.samisExt};
    }
    TrunkAddressBlock number{
        .form = fields.ident1 == MPT_IDENT_PSTN ? TRUNK_FORM_PSTN : TRUNK_FORM_PABX,
        .digitCount = static_cast<uint8_t>(ackt.digits.size())};
    for (uint16_t i = 0; i < number.digitCount; i++) {
        baseLib_BitFieldWrite({static_cast<uint16_t>(4 * i), 4}, ackt.digits[i], number.digits);
    }
    return number;
}

TermRequestClass classForTerminal();

void onDiverted(const MptFields& ack) {
    const MptReceived& message = mpt_Received();
    if (message.appendedErrors != 0 || !isExtensionComplete() || ack.qual || !isWaiting()) return;
    if (isClass(MPT_CLASS_CALL)) mpt_BlockAllRequests();
    const bool isToItself = message.appendedIndex == 0 && (message.addrMatch & MPT_MATCH_OWN);
    if (isToItself || mpt_IsSendingGroupList() || self.cancel != CANCEL_NONE) {
        hunt_SendCallMgrIndicationA(hunt_GetOwnTrunkAddress(), TERM_CLEAR_BY_RADIO);
        return endBySite(TRUNK_EVENT_UNOBTAINABLE);
    }
    endBySite(TRUNK_EVENT_DIVERTED);
    hunt_SendCallMgrListEntry(classForTerminal(), diversionTarget(message), ack.appFlag);
}

struct AckRow {
    MptRequestClass callClass;
    TermRequestClass forTerminal;
    void (*handlers[MPT_ACK_FUNCTIONS])(const MptFields& ack);
};
// clang-format off
constexpr AckRow acknowledgements[] = {
    //   ACK          ACKI                   ACKQ      ACKX       ACKV
    //   ACKE                 ACKT        ACKB
    {MPT_CLASS_CALL, TERM_CLASS_CALL,
        {onCallAck,   onProceeding,          onQueued, onRefused, onUnavailable,
         ignore,              onDiverted, onCallBack}},
    {MPT_CLASS_EMERGENCY, TERM_CLASS_EMERGENCY,
        {onCancelled, onProceeding,          onQueued, onRefused, onUnavailable,
         onEmergencyAccepted, onDiverted, onCallBack}},
    {MPT_CLASS_STATUS, TERM_CLASS_STATUS,
        {onDone,      onStatusProceeding,    onQueued, onRefused, onUnavailable,
         ignore,              onDiverted, ignore}},
    {MPT_CLASS_DIVERSION, TERM_CLASS_DIVERSION,
        {onDone,      onDiversionProceeding, onQueued, onRefused, onDiversionFailed,
         ignore,              ignore,     ignore}},
    {MPT_CLASS_DATA, TERM_CLASS_SHORT_DATA,
        {onDone,      onProceeding,          onQueued, onRefused, onUnavailable,
         ignore,              onDiverted, ignore}},
};
// clang-format on
const AckRow& ackRow() {
    return *std::ranges::find(acknowledgements, self.what.callClass, &AckRow::callClass);
}
TermRequestClass classForTerminal() { return ackRow().forTerminal; }

// By FUNC, without and with QUAL.
constexpr TermResult results[MPT_ACK_FUNCTIONS][2] = {
    {TERM_RESULT_DONE, TERM_RESULT_ABORTED},
    {TERM_RESULT_ALERTING, TERM_RESULT_NOT_TOLD},
    {TERM_RESULT_SYSTEM_BUSY, TERM_RESULT_CALLED_BUSY},
    {TERM_RESULT_INVALID, TERM_RESULT_OVERLOAD},
    {TERM_RESULT_UNREACHABLE, TERM_RESULT_REJECTED},
    {TERM_RESULT_EMERGENCY_PROCEEDS, TERM_RESULT_EMERGENCY_PROCEEDS},
    {TERM_RESULT_NOT_TOLD, TERM_RESULT_NOT_TOLD},
    {TERM_RESULT_WILL_CALL_BACK, TERM_RESULT_NOT_TOLD},
};

void onAck(const MptFields& ack) {
    if (ack.func != MPT_ACKT && ack.ident1 != self.what.calledIdent) return;
    ackRow().handlers[ack.func](ack);
    if (ack.func == MPT_ACKT) return;
    hunt_SendCallMgrIndicationC(classForTerminal(), results[ack.func][ack.qual],
                                mpt_Address(ack.pfix, ack.ident1),
                                mpt_Address(self.what.called.prefix, self.what.called.ident));
    if (ack.func == MPT_ACKI && !ack.qual) hunt_SendCallMgrEvent(TRUNK_EVENT_RINGING);
    if (ack.func == MPT_ACKQ || ack.func == MPT_ACKE) hunt_SendCallMgrEvent(TRUNK_EVENT_QUEUED);
}

// --- Ahoys that name the radio as the caller

void onAhy(const MptFields& ahy) {
    const bool fitsClass = ahy.ahyE || !isClass(MPT_CLASS_EMERGENCY);
    if (!ahy.ahyPoint) {
        const bool asksCalled = !self.what.hasAppended && ahy.ident1 == self.what.called.ident;
        if (asksCalled && fitsClass) mpt_OnRequestAccepted();
        return;
    }
    if (ahy.ident1 != self.what.calledIdent || !fitsClass) return mpt_SendAck(MPT_ACKX);
    mpt_OnRequestAccepted();
    mpt_StartSetupWait();
    mpt_SendAck(MPT_ACK);
}

// False: the site's question doesn't fit the message.
bool sendSegment(const MptFields& ahyc) {
    const MptBitString& data = self.what.data;
    const size_t segments = mpt_SegmentCount(data);
    const size_t segment = segments > 1 ? ahyc.slots - ASKS_SEGMENT : 0;
    if (segments > 1 && ahyc.slots < ASKS_SEGMENT) {
        callMgr_TermPostRefusal(mpt_Address(mpt_OwnParty().prefix, ahyc.ident1));
        return false;
    }
    if (segment >= segments || (segment != self.segment && segment != self.segment + 1))
        return false;
    if (ahyc.ahycDesc != self.what.fields.rqcMode &&
        ahyc.ahycDesc != mpt_SegmentSlots(data, segment)) {
        return false;
    }
    self.segment = segment;
    mpt_SendDataTransfer(data, segment,
                         {TRUNK_SCHEME_MPT, self.what.called.prefix, self.what.called.ident});
    return true;
}

bool sendNumber(const MptFields& ahyc) {
    const TrunkAddressBlock& number = self.what.target;
    const bool isPstn = number.form == TRUNK_FORM_PSTN;
    const uint8_t slots = isPstn && number.digitCount > MPT_DIGITS_IN_SAMIS ? 2 : 1;
    if (ahyc.slots != (isPstn ? ASKS_PSTN_DIGITS : ASKS_PABX) || ahyc.ahycDesc != slots)
        return false;
    if (number.form == TRUNK_FORM_EXTENSION) {
        mpt_SendSamisExtension(number);
    } else {
        mpt_SendSamisDigits(number);
    }
    return true;
}

bool sendAppended(const MptFields& ahyc) {
    const MptOutgoingRequest& what = self.what;
    if (isClass(MPT_CLASS_DATA) && ahyc.ident1 == MPT_IDENT_SHORT_DATA) return sendSegment(ahyc);
    if (!what.hasAppended || !isWaiting()) return false;
    if (ahyc.ident1 == MPT_IDENT_DIVERSION && what.thirdParty.value != 0) {
        if (ahyc.slots != ASKS_ADDRESS || ahyc.ahycDesc != 1) return false;
        mpt_SendSamisAddress(what.thirdParty);
        return true;
    }
    if (ahyc.ident1 != what.calledIdent) return false;
    if (what.target.form != TRUNK_FORM_ADDRESS) return sendNumber(ahyc);
    if (ahyc.ahycDesc != 1) return false;
    mpt_SendSamisAddress(mpt_Address(what.called.prefix, what.called.ident));
    return true;
}

void onAhyc(const MptFields& ahyc) {
    if (!sendAppended(ahyc)) return mpt_SendAck(MPT_ACKX);
    mpt_AfterAnswer();
    self.appendedSent = true;
    mpt_OnRequestAccepted();
    mpt_StartSetupWait();
}

void onMessage(const MptReceived& message) {
    const MptFields& fields = message.fields;
    if (mpt_IsIncomingAhy(message)) return mpt_OnIncomingAhy();
    if (!(message.addrMatch & MPT_MATCH_CALLER) || message.answered) return;
    const bool namesCalled = fields.ident1 == self.what.calledIdent;
    if (message.rxKind == MPT_KIND_ACK) {
        onAck(fields);
    } else if (message.rxKind == MPT_KIND_AHY) {
        onAhy(fields);
    } else if (message.rxKind == MPT_KIND_AHYC) {
        onAhyc(fields);
    } else if (message.rxKind == MPT_KIND_AHYX && namesCalled && self.cancel == CANCEL_SENT) {
        if (isCall()) endByItself(endOfCancelled());
    } else if (message.rxKind == MPT_KIND_AHYQ && namesCalled && !self.what.hasAppended) {
        if (isClass(MPT_CLASS_STATUS)) mpt_OnRequestAccepted();
    }
}

// --- The beginning

void ask(const MptOutgoingRequest& what, uint32_t timeLeftMs) {
    const bool isEmergency = what.callClass == MPT_CLASS_EMERGENCY;
    self = {.what = what,
            .request = mpt_InitRequest(
                what.callClass, isEmergency ? mpt_GetCallRequestRepeats() : mpt_GetRequestRepeats(),
                what.message, what.fields),
            .heardMs = osClock_Milliseconds()};
    mpt_StartTimer(MPT_TIMER_REQUEST, timeLeftMs);
    mpt_StartTimer(MPT_TIMER_PROGRESS, ANSWER_MS);
}

void start(const std::optional<MptOutgoingRequest>& what) {
    // The site knows whether that call is over.
    const bool mayMissCall = mpt_MayBeOver();
    if (mayMissCall) mpt_LeaveCall(TERM_CLEAR_BY_RADIO);
    const TrunkAddress own = hunt_GetOwnTrunkAddress();
    if (!what) {
        hunt_SendCallMgrEvent(TRUNK_EVENT_FAILED);
        return hunt_SendCallMgrIndicationA(own, TERM_CLEAR_CODING);
    }
    const uint32_t timeLeftMs = hunt_TimeLeft();
    if (timeLeftMs == 0) {
        hunt_SendCallMgrEvent(TRUNK_EVENT_NO_SERVICE);
        return hunt_SendCallMgrIndicationA(own, TERM_CLEAR_NO_SERVICE);
    }

    if (what->callClass == MPT_CLASS_EMERGENCY && mpt_IsReceivingData()) mpt_EndDataReception();
    ask(*what, timeLeftMs);
    if (isCall()) mpt_ForgetHelp(what->called);
    MptCall& call = mpt_Call();
    call.incomingWord = what->callFlags;
    call.callControl = what->callControl;
    call.dataCall = what->isDataCall;
    call.alertPending = false;
    mpt_SetCallPhase(MPT_PHASE_OUTGOING);
    if (mayMissCall && !isCall()) mpt_ReturnToLateGrant();
    self.looksFirst = !isCall() && mpt_HasLateGrant();
    hunt_PostCall();
    hunt_SendCallMgrEvent(TRUNK_EVENT_SETUP);
}

template <class Message>
void startFrom(const Message& message) {
    start(mpt_FillRequestFields(message.request));
}

constexpr MsgRow requests[] = {
    on<MptCallRequest::ID, startFrom<MptCallRequest>>,
    on<MptDataRequest::ID, startFrom<MptDataRequest>>,
    on<MptStatusRequest::ID, startFrom<MptStatusRequest>>,
    on<MptDiversionRequest::ID, startFrom<MptDiversionRequest>>,
    on<MPT_MSG_REQUEST_D, [](const TaskEvent& kinds) { start(mpt_EndOfDiversions(kinds.value)); }>,
    on<MptCallBackRequest::ID, startFrom<MptCallBackRequest>>,
};

// --- A grant that was missed

bool awaitsGrant() { return self.acknowledged && self.cancel == CANCEL_NONE && isCall(); }

// A slot has 107 ms. A site grants a call in two of them, and whoever misses both would ring on.
bool hasJustFaded() {
    constexpr uint64_t TWO_ARE_LOST_MS = 300;
    return osClock_Milliseconds() > self.heardMs + TWO_ARE_LOST_MS;
}

// The site still knows the call, also its telephone number, and says again how it stands. Where
// many slots are lost, that must neither fill the channel nor keep the call ringing.
void askHowItStands() {
    constexpr uint64_t PAUSE_MS = 1000;     // behind the first one; each is a second longer
    constexpr uint32_t GIVEN_UP_MS = 6000;  // the site has, and would take it for a new call
    const uint64_t nowMs = osClock_Milliseconds();
    const bool isTooLate = mpt_TimerRemainingMs(MPT_TIMER_SETUP) < GIVEN_UP_MS;
    if (nowMs < self.asksFromMs || isTooLate) return;
    self.asksFromMs = nowMs + PAUSE_MS * ++self.questions;
    self.mayHaveMissedGrant = false;
    self.request.state = MPT_REQUEST_NEW;
    self.request.tries = 0;
}

// Else the called one might still answer, and talk to somebody who has been told that it failed.
void onSetupTooLong() {
    mpt_MakeAreaCurrent();
    if (!awaitsGrant() || !isClass(MPT_CLASS_CALL)) return endByItself(TRUNK_EVENT_FAILED);
    self.hasTakenTooLong = true;
    mpt_StartTimer(MPT_TIMER_CANCEL, CANCEL_WAIT_MS);
    requestCancel();
}

}  // namespace

void mpt_InitOutgoing() { self = {}; }

void mpt_StartOutgoingRequest(const TaskMessageBody& body) { osMsg_Dispatch<requests>(body); }

void mpt_OnOutgoingSlot() {
    const MptReceived& message = mpt_Received();
    if (awaitsGrant() && hasJustFaded()) self.mayHaveMissedGrant = true;
    if (message.isComplete() && self.transmitted) onMessage(message);
    if (!isOutgoing()) return;
    self.heardMs = osClock_Milliseconds();  // an answer may have taken some slots
    if (self.mayHaveMissedGrant && awaitsGrant()) askHowItStands();
    if (self.request.state == MPT_REQUEST_GIVEN_UP) {
        return awaitsGrant() ? stopAsking() : mpt_OnRequestFailed(false);
    }
    // The rest of that message would be lost.
    if (mpt_IsReceivingData() && !isClass(MPT_CLASS_EMERGENCY)) return;
    if (!mpt_RequestSlotStep(&self.request)) return;
    if (self.cancel >= CANCEL_REQUESTED) {
        self.cancel = CANCEL_SENT;
    } else if (!awaitsGrant()) {
        self.transmitted = true;
        mpt_StartSetupWait();
    }
}

void mpt_OnOutgoingTimer(MptTimer timer) {
    if (timer == MPT_TIMER_SETUP) onSetupTooLong();
    if (timer == MPT_TIMER_CANCEL) endByItself(endOfCancelled());
    if (timer == MPT_TIMER_REQUEST) mpt_OnRequestFailed(true);
    if (timer == MPT_TIMER_PROGRESS && self.cancel == CANCEL_NOTED && !isAllSent()) requestCancel();
}

void mpt_OnOutgoingHook() {
    if (hunt_GetModeFlag1() || self.cancel != CANCEL_NONE) return;
    if (!self.transmitted || mpt_IsReportWaiting()) return endByItself(TRUNK_EVENT_CANCELLED);
    mpt_StartTimer(MPT_TIMER_CANCEL, CANCEL_WAIT_MS);
    self.cancel = CANCEL_NOTED;
    // A message would arrive all the same, and its sender hear that it hasn't.
    if (!isCall()) return mpt_StartTimer(MPT_TIMER_PROGRESS, ANSWER_MS);
    if (!mpt_IsTimerRunning(MPT_TIMER_PROGRESS)) requestCancel();
}

void mpt_CloseOutgoing() {
    stopAsking();
    for (const MptTimer timer : {MPT_TIMER_SETUP, MPT_TIMER_PROGRESS, MPT_TIMER_CANCEL}) {
        mpt_StopTimer(timer);
    }
    self.awaitsGroup = false;
    mpt_Call().serviceStatus &= ~MPT_WAITS_OUTGOING;
}

void mpt_AskAnew() {
    if (!isOutgoing() || !self.transmitted || self.cancel != CANCEL_NONE) return;
    const MptOutgoingRequest what = self.what;
    const bool knowsNumber = isCall() && self.appendedSent;  // unless it is another site
    mpt_CloseOutgoing();
    ask(what, hunt_TimeLeft());
    self.appendedSent = knowsNumber;
}

void mpt_ResumeOutgoing() {
    const MptOutgoingRequest what = self.what;
    ask(what, hunt_TimeLeft());
    mpt_SetCallPhase(MPT_PHASE_OUTGOING);
    if (!isCall()) mpt_ReturnToLateGrant();
    hunt_PostCall();
}

void mpt_GiveWay() { endByItself(TRUNK_EVENT_CANCELLED); }

void mpt_StopOutgoing(bool isMadeAgain) {
    if (!isMadeAgain || self.cancel != CANCEL_NONE) return mpt_GiveWay();
    leavePhase();
}

bool mpt_IsOutgoingRequest(uint8_t addrMatch, MptParty called) {
    const bool isCalledGroup = (addrMatch & MPT_MATCH_GROUP) && called == self.what.called;
    return isOutgoing() &&
           (isCalledGroup || (addrMatch & (MPT_MATCH_OWN | MPT_MATCH_ALL | MPT_MATCH_CALLER)));
}
bool mpt_AwaitsGrant(uint8_t addrMatch) {
    const bool isSystemsCall = (addrMatch & MPT_MATCH_ALL) && !(addrMatch & MPT_MATCH_CALLER);
    // Else the site would end the call as soon as the others there need no more help.
    const bool mayJoin = self.transmitted || !isClass(MPT_CLASS_EMERGENCY);
    return isCall() && mayJoin && !isSystemsCall;
}
bool mpt_IsOutgoingEmergencyPending() { return isOutgoing() && isClass(MPT_CLASS_EMERGENCY); }
bool mpt_IsReporting() { return isOutgoing() && self.what.isReport; }
bool mpt_IsReportWaiting() {
    const bool isUnknown =
        self.request.state == MPT_REQUEST_NEW || self.request.state == MPT_REQUEST_AWAITS_SLOT;
    return mpt_IsReporting() && !self.looksFirst && isUnknown;
}
bool mpt_LooksFirst() { return isOutgoing() && self.looksFirst && !self.transmitted; }
bool mpt_GiveUpMessage() {
    if (!std::exchange(self.looksFirst, false)) return false;
    hunt_SendCallMgrIndicationA(hunt_GetOwnTrunkAddress(), TERM_CLEAR_BY_RADIO);
    hunt_SendCallMgrEvent(TRUNK_EVENT_CANCELLED);
    return true;
}
bool mpt_IsOutgoingCancelled() { return isOutgoing() && self.cancel != CANCEL_NONE; }
bool mpt_IsSendingGroupList() {
    return isOutgoing() && isClass(MPT_CLASS_DATA) &&
           self.what.data.format == MPT_FORMAT_GROUP_LIST;
}
bool mpt_TakeAwaitedGroup(MptParty party) {
    return party == self.what.called && std::exchange(self.awaitsGroup, false);
}
MptParty mpt_CalledParty() { return self.what.called; }
