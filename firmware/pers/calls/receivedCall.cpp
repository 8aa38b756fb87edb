#include "pers/calls/receivedCall.h"

#include <algorithm>
#include <utility>

#include "cp/scan/convScan.h"
#include "dmr/conventional/dmrMessages.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callHistory.h"
#include "pers/calls/callers.h"
#include "pers/calls/persDmr.h"
#include "pers/calls/txTurns.h"
#include "pers/channel/activityRequests.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/scanControl.h"
#include "pers/records/inbox.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/publicAddress.h"
#include "pers/talk/talkKeys.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "settings/calls.h"
#include "settings/profiles.h"

namespace {

constexpr uint32_t USUAL_RING_SECONDS = 60;

enum RxCallState : uint8_t {
    RX_CALL_IDLE,
    RX_CALL_PRESENTED,
    RX_CALL_ACCEPTED,
    RX_CALL_OVER,  // but for its reply
};

struct CallService {
    CallSession* session;  // until it starts
    uint32_t caller;
    uint32_t called;
    bool sessionOver;
    bool callOver;
};

void onRungOut(TimeoutHolder*);

constinit struct {
    RxCallState state;
    uint32_t ringMs;
    uint64_t rungSinceMs;
    uint32_t callerWaitsMs;  // in silence, for an answer; 0: for as long as it rings
    TimeoutHolder ringing{.callback = onRungOut};
    CallService* service;
    bool userHasAsked;
    bool noAutoClose;
    bool othersTalk;  // in a DMR call, pauses included
} self{};

CallSession& session() { return *callSess_Current(SESSION_RECEIVED); }
ReceivedCallRecord& call() { return session().received; }
CallService& serviceOf(void* data) { return *static_cast<CallService*>(data); }

// --- What the channel's settings say of it

CallType callTypeOf(const ReceivedCallRecord& received) {
    switch (received.subKind) {
        case CALL_TO_UNIT:
            if (received.ownAddress == 2) return CALL_TYPE_SECOND_ADDRESS;
            if (received.ownAddress != 1) sysErr_Record(2191, received.ownAddress);
            break;
        case CALL_TO_GROUP:
            return CALL_TYPE_GROUP;
        case CALL_TO_ALL:
            return CALL_TYPE_ALL;
        case CALL_WITH_PRIORITY:
            return CALL_TYPE_PRIORITY;
        case CALL_IN_EMERGENCY:
            return CALL_TYPE_EMERGENCY;
        case CALL_IN_EMERGENCY_TO_GROUP:
            return CALL_TYPE_GROUP_EMERGENCY;
        case CALL_AS_ALERT:
            break;
        case CALL_AS_STATUS:
            sysErr_Record(2216, received.subKind);
    }
    return CALL_TYPE_INDIVIDUAL;
}

// On a quiet channel its caller hears an answer only for as long as his own radio waits for one.
// 0: he hears it at any time.
uint32_t callerWaitsSeconds() {
    const uint16_t profile = call().profile;
    const bool isFromRadio = call().phase == SIGNALLING_SELCALL && !call().isEmergency();
    const bool isQuiet = isFromRadio && paramDb_ReadField(profile_quietUntilCalled, profile);
    return isQuiet ? paramDb_ReadField(profile_monitorSeconds, profile) : 0;
}

void readSettings(CallType callType) {
    const uint16_t settings = dbGet_CallSettings(call().profile, callType);
    const uint32_t seconds = paramDb_ReadField(callSettings_shownFor, settings);
    const uint32_t waits = seconds != 0 ? 0 : callerWaitsSeconds();
    const uint32_t usual = waits != 0 ? std::min(waits, USUAL_RING_SECONDS) : USUAL_RING_SECONDS;
    self.ringMs = (seconds != 0 ? seconds : usual) * 1000;
    self.callerWaitsMs = waits * 1000;
    call().answered = call().handled = paramDb_ReadField(callSettings_answered, settings);
    if (call().phase != SIGNALLING_DMR) return;
    const bool always =
        callType == CALL_TYPE_EMERGENCY && paramDb_ReadField(profile_alwaysAnswer, call().profile);
    if (always || paramDb_ReadField(callSettings_answer, settings) ==
                      CALL_SETTINGS_ANSWER_BEEPS_UNTIL_ANSWERED) {
        call().answered = true;
    }
}

// Its speech is heard without the user's doing.
bool opensByItself() {
    if (paramDb_ReadField(profile_opensAtOnce, call().profile) != 0) return true;
    if (call().addressing == ADDRESSED_TO_GROUP) return true;
    return call().phase == SIGNALLING_DMR && call().subKind != CALL_AS_ALERT;
}
// A DMR call may have ended while it waited for its turn.
void beginConversation() {
    callFlag_Set(call().phase != SIGNALLING_DMR);
    if (call().phase == SIGNALLING_DMR) dmrConv_PostConfirmCall();
}

// --- Its steps

void enter(RxCallState state) {
    self.state = state;
    const bool rings =
        state == RX_CALL_PRESENTED && call().phase != SIGNALLING_DMR && !opensByItself();
    osMsg_Call<convScan_OnRing>(TASK_ID_CP, rings);
}

// While the user hasn't seen to an alert, DMR treats further ones differently.
void tellDmr() {
    if (call().phase != SIGNALLING_DMR || call().callKind != RECEIVED_NOTICE) return;
    if (call().isEmergency()) {
        dmrConv_SetCallAlertMode(call().caller.number, DMR_ALERTS_EMERGENCY_SHOWN);
    } else if (call().subKind == CALL_AS_ALERT && !callSess_IsHistoryEnabled()) {
        dmrConv_SetCallAlertMode(call().caller.number, DMR_ALERTS_IGNORED);
    }
}
void takeAlertsAgain() { dmrConv_SetCallAlertMode(0, DMR_ALERTS_TAKEN); }

void rxCall_Present(CallType callType) {
    enter(RX_CALL_PRESENTED);
    self.userHasAsked = self.noAutoClose = self.othersTalk = false;
    baseLib_TimeoutArm(&self.ringing, self.ringMs);
    self.rungSinceMs = osClock_Milliseconds();
    callPres_BuildCallRecord(call(), callType, opensByItself());
    osMsg_Send(
        TASK_ID_PERS,
        RxCallNotice{.callType = callType, .channel = call().channel, .profile = call().profile});
    linkSlot_EndExclusiveIfIdle();
    if (call().callKind == RECEIVED_CALL && opensByItself()) beginConversation();
    const SignallingPhase phase = call().phase;
    if (call().isEmergency() && (phase == SIGNALLING_SELCALL || phase == SIGNALLING_DMR))
        chanLevel_OpenForHelp(call().profile);  // though nobody answers
    tellDmr();
}

void finish() {
    self.state = RX_CALL_IDLE;
    callSess_End(SESSION_RECEIVED);
}

void rxCall_Over() {
    enter(RX_CALL_OVER);
    baseLib_TimeoutCancel(&self.ringing);
    // While it rang nobody took notice of a DMR call's end.
    if (self.noAutoClose && callFlag_IsActive()) dmrConv_PostConfirmCall();
    if (!txArb_IsBusyFor(SESSION_RECEIVED)) {
        callSess_KeepMissedCandidate(session());
        finish();
    }
    takeAlertsAgain();
}

void tellOver() {
    self.service->callOver = true;
    callPres_NotifyOver(true);
}

void rxCall_Lost(bool byUser) {
    callPres_NotifyLost();
    callSess_LogHistory(session(), byUser);
    rxCall_Over();
}

// What is said while it rings, by himself or others, has the caller's radio wait anew.
uint32_t callerStillWaitsMs() {
    constexpr uint32_t MARGIN_MS = 500;
    const uint64_t rungMs = osClock_Milliseconds() - self.rungSinceMs;
    const uint64_t silentMs = MARGIN_MS + (dataMode_IsOn() ? 0 : dataMode_SinceMs());
    if (silentMs >= self.callerWaitsMs || rungMs >= USUAL_RING_SECONDS * 1000) return 0;
    return static_cast<uint32_t>(
        std::min(self.callerWaitsMs - silentMs, USUAL_RING_SECONDS * 1000 - rungMs));
}

// Whoever has called may still be heard, unless that takes an answer.
void onRungOut(TimeoutHolder*) {
    if (self.state != RX_CALL_PRESENTED) return;
    if (const uint32_t ms = callerStillWaitsMs()) return baseLib_TimeoutArm(&self.ringing, ms);
    const bool isHeard = !call().handled || call().isEmergency();
    if (opensByItself() && isHeard && callFlag_IsActive() && !self.noAutoClose) {
        return baseLib_TimeoutArm(&self.ringing, self.ringMs);
    }
    rxCall_RequestEnd(RX_END_MISSED);
}

// --- The service

// The last tones of a call are judged a moment after they have ended. Whoever has pressed PTT
// meanwhile answers it: a ring would keep his own words off the air.
void answerIfTalking() {
    if (linkSlot_TakesCall() || pers_IsSerialTalkOn()) rxCall_OnLinkSlot();
}

bool isOnItsChannel() {
    const ChannelEntry present =
        persScan_IsActive() ? persScan_CurrentChannel() : pers_GetLastUserTarget();
    return present != ENTRY_NONE &&
           dbGet_ChannelOfEntry(present) == dbGet_ChannelOfEntry(call().channel);
}

// An alert has waited for the end of a call, whose talker may go on, or whose user may have gone to
// another channel. With the monitor on the speaker is open in any case.
bool wouldCoverOthers() {
    return !isOnItsChannel() || (dmrCall_DoOthersTalk() && callSess_IsCpReady());
}

void rxCall_Start(void* data) {
    self.service = &serviceOf(data);
    callSess_Begin(SESSION_RECEIVED, std::exchange(self.service->session, nullptr));
    const CallType callType = callTypeOf(call());
    readSettings(callType);
    persScan_Hold(HELD_BY_RING);
    if (callSess_WantsReply(call())) txArb_StartReply(SESSION_RECEIVED);
    rxCall_Present(callType);
    if (call().phase != SIGNALLING_DMR) osMsg_Call<answerIfTalking>(TASK_ID_PERS);
    if (call().subKind == CALL_AS_ALERT && wouldCoverOthers()) rxCall_EndRing();
}

IndicationAnswer filter(Indication indication, void* data) {
    CallService& service = serviceOf(data);
    service.callOver |= indication == INDICATION_CALL_ENDED || indication == INDICATION_MAKE_WAY;
    const bool isOver = service.sessionOver && (service.callOver || !callFlag_IsActive());
    return isOver ? INDICATION_ACCEPTED_BY_ALL : INDICATION_IGNORED;
}

bool hasSameDmrParties(const CallService& service, ServiceKind newcomer) {
    if (newcomer < SERVICE_RECEIVED_FIRST || newcomer > SERVICE_RECEIVED_EMERGENCY) return false;
    if (!pers_IsNextServiceSame()) return false;
    const CallService& next = serviceOf(pers_NextServiceData());
    return pers_CurrentServiceProfileType() == PROFILE_KIND_DMR_PROFILE &&
           next.caller == service.caller && next.called == service.called;
}

ArbitrateAnswer arbitrate(bool forNewcomer, ServiceKind newcomer, void* data) {
    CallService& service = serviceOf(data);
    // Each over of a DMR call arrives as a call. What comes behind that call's end rings anew, also
    // where the service hasn't heard of that end yet.
    const bool hasEnded = service.sessionOver && !callFlag_IsActive();
    const bool callsAgain = forNewcomer && !hasEnded && hasSameDmrParties(service, newcomer);
    if (callsAgain && !rxCall_RingsOn()) return ARBITRATE_REJECT;
    if (newcomer == SERVICE_TONES) return ARBITRATE_NEST;
    // Else PTT would no longer answer the call, nor would the alarm be seen.
    const bool isAlert = forNewcomer && newcomer == SERVICE_RECEIVED_LAST;
    if (isAlert && pers_CurrentServiceKind() != SERVICE_RECEIVED_LAST) return ARBITRATE_WAIT;
    if (!service.sessionOver) rxCall_RequestEnd(callsAgain ? RX_END_SEEN : RX_END_MISSED);
    if (forNewcomer && newcomer == SERVICE_DMR_CALL) {  // its talker may go on, and is heard
        service.callOver = true;
        const ArbitrateAnswer answer = service.sessionOver ? ARBITRATE_YIELD : ARBITRATE_WAIT;
        dmrConv_PostLeaveCall();
        callFlag_EndWithValue(true);  // the service may be gone then
        return answer;
    }
    // Where its speech is over, DMR's call is the newcomer already.
    const bool isOver = service.callOver || !callFlag_IsActive();
    if (forNewcomer && !isOver && pers_QueryType6RequestLock()) return ARBITRATE_WAIT;
    service.callOver |= forNewcomer;
    return service.sessionOver ? ARBITRATE_YIELD : ARBITRATE_WAIT;
}

bool releaseData(void* data) {
    if (CallSession* unstarted = serviceOf(data).session) {
        osHeap_Free(unstarted);
        return true;
    }
    self.service = nullptr;
    callSess_FlushMissedCandidate();
    persScan_LetGo(HELD_BY_RING);
    return true;
}

constexpr ServiceHandlers serviceHandlers = {
    .start = rxCall_Start, .filter = filter, .arbitrate = arbitrate, .releaseData = releaseData};

ServiceKind serviceKindOf(const ReceivedCallRecord& received) {
    if (received.subKind <= CALL_WITH_PRIORITY) {
        return static_cast<ServiceKind>(SERVICE_RECEIVED_FIRST + uint8_t{received.subKind});
    }
    if (received.subKind == CALL_AS_ALERT) return SERVICE_RECEIVED_LAST;
    if (received.subKind == CALL_AS_STATUS) return SERVICE_RECEIVED_OTHER;
    return received.callKind == RECEIVED_NOTICE ? SERVICE_RECEIVED_ALARM
                                                : SERVICE_RECEIVED_EMERGENCY;
}

}  // namespace

void rxCall_StartService(CallSession* started) {
    const ReceivedCallRecord& received = started->received;
    auto* service = osHeap_New<CallService>();
    *service = {.session = started,
                .caller = received.caller.number,
                .called = callPres_NumberOf(received.called),
                .callOver = received.callKind == RECEIVED_NOTICE};
    pers_StartService(received.channel, serviceKindOf(received), pers_OwnRequester(), service,
                      serviceHandlers);
}

void rxCall_OnReply(CallOutcome outcome) {
    if (self.state == RX_CALL_OVER) return finish();
    if (self.state != RX_CALL_IDLE && outcome != CALL_DONE)
        sysErr_Record(1028, self.state, outcome);
}

void rxCall_OnSessionFreed() {
    self.service->sessionOver = true;
    pers_RaiseIndication(INDICATION_SESSION_RELEASED);
}

bool rxCall_RequestEnd(RxCallEnd reason) {
    if (self.state == RX_CALL_IDLE) return false;
    const bool rings = self.state == RX_CALL_PRESENTED;
    if (rings) {
        tellOver();
    } else {
        callPres_PostOver(true);
    }
    txArb_Abort(SESSION_RECEIVED);
    if (rings && reason == RX_END_MISSED && callSess_ShouldLog(session())) {
        rxCall_Lost(false);
    } else {
        rxCall_Over();
    }
    return true;
}

void rxCall_EndRing() {
    if (self.state != RX_CALL_PRESENTED || call().isEmergency()) return;
    const bool rings = call().subKind == CALL_AS_ALERT || !opensByItself();
    if (rings && callSess_ShouldLog(session())) rxCall_RequestEnd(RX_END_MISSED);
}

void rxCall_ForceOver() {
    if (!rxCall_IsInCall()) return;
    tellOver();
    rxCall_Over();
}

void rxCall_OnUserRequest() {
    self.userHasAsked = true;
    if (self.state != RX_CALL_PRESENTED) return;
    if (!self.noAutoClose && !call().answered && opensByItself() && callFlag_IsActive()) {
        return rxCall_Close();
    }
    enter(RX_CALL_ACCEPTED);
    self.service->callOver = true;
    takeAlertsAgain();
    if (callSess_ShouldLog(session())) {
        rxCall_Lost(true);
    } else if (call().handled) {
        callPres_NotifyUserRequest();
    } else {
        rxCall_RequestEnd(RX_END_SEEN);
    }
}

void rxCall_Close() {
    if (self.state != RX_CALL_PRESENTED) return;
    callPres_NotifyClosed();
    if (!self.userHasAsked) {  // whoever calls again and is answered needn't be called back
        session().isKept = false;
        const CountedText<35> caller = callPres_AddressText(call());
        recQueue_RemoveCallsOf(call().caller.number, {caller.text, caller.length});
    } else if (call().phase == SIGNALLING_SELCALL && call().isEmergency() &&
               callSess_ShouldLog(session())) {
        callSess_LogHistory(session(), true);  // it has opened by itself, perhaps to nobody
    }
    if (call().callKind != RECEIVED_CALL) {
        callPres_PostOver(true);
    } else if (!paramDb_ReadField(profile_opensAtOnce, call().profile) && !callFlag_IsActive()) {
        beginConversation();
    }
    rxCall_Over();
}

// Nobody talks behind a DMR alert: its answer is a call to whoever has sent it.
void rxCall_OnCallControl() {
    if (rxCall_IsInCall() && call().phase == SIGNALLING_DMR && call().isEmergency() &&
        call().addressing == ADDRESSED_TO_GROUP) {
        dmrConv_PostAnswerHelp(dbGet_ChannelOfEntry(call().channel),
                               callPres_NumberOf(call().called));
    }
    if (self.state != RX_CALL_PRESENTED) return rxCall_ForceOver();
    const DmrCallRequest back{
        .requester = pers_OwnRequester(), .channel = call().channel, .unit = call().caller.number};
    const bool isAlert = call().phase == SIGNALLING_DMR && call().subKind == CALL_AS_ALERT;
    rxCall_Close();
    if (isAlert) dmrCall_StartService(back);
}

bool rxCall_OnLinkSlot() {
    if (!rxCall_IsInCall() || call().subKind == CALL_AS_ALERT) return false;
    rxCall_OnCallControl();
    return true;
}
void rxCall_OnSpeech() {
    if (self.state != RX_CALL_OVER) return;
    // The radio's own reply would cover what his caller says next. Only who waits for it needs it.
    const bool isAwaited =
        call().isEmergency() || paramDb_ReadField(profile_waitForAnswer, call().profile);
    if (!isAwaited) txArb_Abort(SESSION_RECEIVED);
}

bool rxCall_IsInCall() { return self.state == RX_CALL_PRESENTED || rxCall_IsAccepted(); }
bool rxCall_IsNotice() { return rxCall_IsInCall() && call().callKind == RECEIVED_NOTICE; }
bool rxCall_IsAccepted() { return self.state == RX_CALL_ACCEPTED; }
bool rxCall_RingsOn() { return self.state == RX_CALL_PRESENTED && self.noAutoClose; }
void rxCall_OnOthersTalk() { self.othersTalk = true; }
bool rxCall_DoOthersTalk() { return self.othersTalk; }
bool rxCall_NoAutoClose() {
    self.noAutoClose = true;
    self.othersTalk = false;
    if (self.state == RX_CALL_PRESENTED) svc_OnShownCallSilent();
    return self.state == RX_CALL_PRESENTED;
}
