#include "pers/calls/callSessions.h"

#include <algorithm>
#include <utility>

#include "cp/speaker/rxUnmute.h"
#include "cp/task/stunKill.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callHistory.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/callers.h"
#include "pers/calls/localCall.h"
#include "pers/calls/otherCalls.h"
#include "pers/calls/persDmr.h"
#include "pers/calls/receivedCall.h"
#include "pers/calls/serviceWords.h"
#include "pers/calls/txTurns.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/emergency/emergencyTurn.h"
#include "pers/interface/callMessages.h"
#include "pers/messages/alertSend.h"
#include "pers/records/inbox.h"
#include "pers/talk/keyToAir.h"
#include "pers/talk/scrambler.h"
#include "pers/talk/shortTx.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/channels.h"
#include "settings/links.h"
#include "settings/profiles.h"

namespace {

// Up to this group a call gets through to a radio that has an emergency, or is killed or muted.
constexpr uint8_t GROUP_OF_CHECKS = 2;
constexpr uint8_t GROUP_ORDINARY = 3;

constinit struct {
    CallSession* sessions[SESSION_KINDS];
    CallSession* pending[SESSION_KINDS];  // of services and resets
    bool cpReady;
} self{};

struct SessionHandler {
    void (*start)(CallSession* session);
    bool (*requestEnd)();
    void (*onReply)(CallOutcome outcome);
};
constexpr SessionHandler handlers[SESSION_KINDS] = {
    {.start = [](CallSession* session) { osHeap_Free(session); }},
    {.start = reqCall_StartService},
    {.start = rxCall_StartService, .onReply = rxCall_OnReply},
    {svcCall_Start, svcCall_RequestEnd, svcCall_OnEvent},
    {emergCall_Start, emergCall_RequestEnd, emergCall_OnEvent},
    {missedCall_Submit, missedCall_RequestEnd, missedCall_OnResult},
};

void drop(CallSession*& session) {
    if (session) osHeap_Free(std::exchange(session, nullptr));
}

// --- How important a call is

struct Rank {
    uint8_t precedence;
    uint8_t group;
    SessionKind sessionKind;
};

Rank rankOf(CallClass callClass) {
    switch (callClass) {
        case CALL_CLASS_EMERGENCY:
            return {1, 0, SESSION_LOCAL};
        case CALL_CLASS_CONVERSATION:
        case CALL_CLASS_CLOSING:
        case CALL_CLASS_SERVICE:
        case CALL_CLASS_MESSAGE:
            return {9, GROUP_ORDINARY, SESSION_LOCAL};
        case CALL_CLASS_NONE:
            break;
    }
    return {0, 4, SESSION_LOCAL};
}

Rank rankOf(const ReceivedCallRecord& call) {
    switch (call.callKind) {
        case RECEIVED_NOTHING:
            break;
        case RECEIVED_CALL:
            if (call.isEmergency()) return {4, GROUP_ORDINARY, SESSION_RECEIVED};
            if (call.subKind == CALL_WITH_PRIORITY) return {5, GROUP_ORDINARY, SESSION_RECEIVED};
            if (call.subKind == CALL_AS_ALERT) return {7, GROUP_ORDINARY, SESSION_RECEIVED};
            return {6, GROUP_ORDINARY, SESSION_RECEIVED};
        case RECEIVED_RESET:
            return {6, GROUP_ORDINARY, SESSION_RESET};
        case RECEIVED_EMERGENCY_RESET:
            return {1, 0, SESSION_RESET};
        case RECEIVED_SERVICE:
            if (call.serviceWord >= SERVICE_WORD_KILL && call.serviceWord <= SERVICE_WORD_REVIVE) {
                return {2, 1, SESSION_SERVICE};
            }
            return {4, GROUP_ORDINARY, SESSION_SERVICE};
        case RECEIVED_CHECK:
            return {3, GROUP_OF_CHECKS, SESSION_SERVICE};
        case RECEIVED_NOTICE:
            if (call.isEmergency()) return {5, GROUP_ORDINARY, SESSION_RECEIVED};
            return {7, GROUP_ORDINARY, SESSION_RECEIVED};
    }
    return {10, GROUP_ORDINARY, SESSION_OF_NOBODY};
}

bool loses(const CallSession& session) {
    if (pers_AreBothFlagsSet() && session.group > GROUP_OF_CHECKS) return true;
    if (session.sessionKind == SESSION_LOCAL) {
        const CallSession* former = reqCall_Newest();
        return former && former->precedence <= session.precedence;
    }
    if (session.group == GROUP_ORDINARY && (radioSvc_IsKilled() || dbGet_FlagB())) return true;
    // An order, even to disable the radio, never waits for the reply to the one before.
    const CallSession* running = self.sessions[session.sessionKind];
    if (session.sessionKind != SESSION_RECEIVED || !running) return false;
    // The speech of one who calls for help doesn't hide another one's alarm.
    if (session.received.isEmergency() && running->received.isEmergency()) return false;
    return rxCall_IsInCall() && !rxCall_IsAccepted() && running->precedence < session.precedence;
}

// --- A new session

CallSession* newSession(Rank rank) {
    auto* session = osHeap_New<CallSession>();
    session->sessionKind = rank.sessionKind;
    session->precedence = rank.precedence;
    session->group = rank.group;
    session->outcome = CALL_FAILED;
    return session;
}

void takeOver(CallSession* session) {
    const SessionKind sessionKind = session->sessionKind;
    const SessionHandler& handler = handlers[sessionKind];
    if (!handler.requestEnd || !self.sessions[sessionKind]) return handler.start(session);
    handler.requestEnd();
    drop(self.pending[sessionKind]);
    self.pending[sessionKind] = session;
}

// An alarm goes to a whole group, but whoever comes back to his radio must still learn of it.
bool isWorthKeeping(const ReceivedCallRecord& call) {
    const bool isAlarm = call.callKind == RECEIVED_NOTICE || call.callKind == RECEIVED_CALL;
    if (isAlarm && call.isEmergency()) return true;
    if (call.addressing != ADDRESSED_TO_UNIT) return false;
    if (call.phase == SIGNALLING_SELCALL) return !dbGet_IsVariantOne();
    return call.phase == SIGNALLING_DMR && !callPres_IsSpecialId(call.caller.number);
}

// The display keeps the alarm that still rings, but its tone must not cover him.
void tellOfSpeech(const ReceivedCallRecord& call) {
    if (!rxCall_IsNotice() || call.addressing != ADDRESSED_TO_UNIT) return;
    const uint32_t number = call.caller.number;
    pers_PostRequest1c20(
        REQUESTER_UI,
        CallPresentation{.caller = {callPres_NameOfUnit(number, call.profile), number},
                         .mode = SHOWN_AS_CALL,
                         .callClass = CALL_BY_DMR,
                         .channel = call.channel});
}

void callSess_Submit(const ReceivedCallRecord& call) {
    CallSession* session = newSession(rankOf(call));
    session->received = call;
    session->isKept = session->sessionKind == SESSION_RECEIVED && isWorthKeeping(call);
    if (!loses(*session)) return takeOver(session);
    if (call.phase == SIGNALLING_DMR && call.callKind == RECEIVED_CALL) tellOfSpeech(call);
    if (callSess_ShouldLog(*session)) callSess_LogHistory(*session, true);
    if (self.sessions[SESSION_MISSED]) return osHeap_Free(session);
    missedCall_Submit(session);
}

// --- A received call

bool isTaken(const ReceivedCallRecord& call) {
    const bool isSelcall = call.phase == SIGNALLING_SELCALL;
    if (isSelcall) {
        const auto entry = dbGet_CallLevel(dbGet_Signalling(call.profile), call.level);
        if (entry.service != SERVICE_WORD_PLAIN && !entry.enabled) return false;
        if (call.isEmergency()) return true;
    }
    if (call.callKind != RECEIVED_CALL && call.callKind != RECEIVED_NOTICE) return true;
    const RadioChannel channel = dbGet_ChannelOfEntry(call.channel);
    const auto allows = [&](ParamField selcallSetting) {
        if (isSelcall) return paramDb_ReadField(selcallSetting, channel) != 0;
        return call.phase == SIGNALLING_TONES || call.phase == SIGNALLING_DMR;
    };
    if (call.addressing == ADDRESSED_TO_GROUP) return allows(channel_takesGroupCalls);
    if (call.addressing != ADDRESSED_TO_UNIT) return true;
    if (call.ownAddress == 2) return paramDb_ReadField(channel_takesSecondCalls, channel);
    return call.ownAddress != 1 || allows(channel_takesCalls);
}

CallReportSource sourceOf(SignallingPhase phase) {
    switch (phase) {
        case SIGNALLING_SELCALL:
            return CALL_REPORT_OF_SELCALL;
        case SIGNALLING_TONES:
            return CALL_REPORT_OF_TONE_SEQUENCE;
        case SIGNALLING_DMR:
            return CALL_REPORT_OF_DMR;
        case SIGNALLING_MDC1200:
            break;
    }
    return CALL_REPORT_OF_DATA;
}

CountedText<13> textOf(const CallAddress& address) {
    CountedText<13> text{.length = address.length};
    std::ranges::copy(address.digits, text.text);
    return text;
}

// A controller hears of every selective call, also of those for somebody else.
void report(const ReceivedCallRecord& call) {
    CallReport notice{.source = sourceOf(call.phase),
                      .addressing = call.ownAddress,
                      .statusDigits = call.statusDigits,
                      .status = {call.status[0], call.status[1]},
                      .caller = textOf(call.caller),
                      .called = textOf(call.called)};
    const bool isReset =
        call.callKind == RECEIVED_RESET || call.callKind == RECEIVED_EMERGENCY_RESET;
    const bool isCall = call.callKind == RECEIVED_CALL ||
                        (call.callKind == RECEIVED_NOTICE && call.ownAddress != 0);
    if (isCall || call.callKind == RECEIVED_SERVICE) {
        if (call.statusDigits != 0) notice.reportType = CALL_REPORT_STATUS;
        if (call.subKind == CALL_WITH_PRIORITY) notice.emergency = 1;
        if (call.isEmergency()) notice.emergency = 2;
        if (call.addressing == ADDRESSED_TO_GROUP) {
            notice.addressee =
                call.subKind == CALL_TO_ALL ? CALL_REPORT_TO_ALL : CALL_REPORT_TO_GROUP;
        }
    } else if (isReset && call.subKind != RESET_BY_OTHER_CALL) {
        notice.reportType = CALL_REPORT_REMOTE_CONTROL;
    } else if (call.callKind == RECEIVED_CHECK) {
        notice.reportType = CALL_REPORT_POLL;
    } else if (call.phase == SIGNALLING_SELCALL) {
        notice.addressee = CALL_REPORT_TO_OTHERS;
    } else {
        return;
    }
    osMsg_Send(TASK_ID_PERS, notice);
}

// --- The end of a session

// A call that has made way for a received one must not end that one.
void callSess_FinishRequest(const CallSession& session) {
    callReq_OnFinished(session.request, session.outcome, session.result);
    reqCall_OnSessionFreed();
    if (pers_IsDisplaceableServiceQueued() || session.outcome == CALL_CANCELLED) return;
    osMsg_Send(TASK_ID_PERS, SessionRequestFinished{});
}

void callSess_OnSessionEnded(const SessionEnded& message) {
    if (message.session >= SESSION_KINDS || !self.sessions[message.session]) {
        sysErr_Record(1522, message.session);
        return;
    }
    CallSession* session = std::exchange(self.sessions[message.session], nullptr);
    if (message.session == SESSION_LOCAL) callSess_FinishRequest(*session);
    if (message.session == SESSION_RECEIVED) rxCall_OnSessionFreed();
    if (message.session == SESSION_RESET) emergency_OnSessionEnded();
    osHeap_Free(session);
    if (CallSession* next = std::exchange(self.pending[message.session], nullptr)) takeOver(next);
}

void callSess_OnRequestFinished() { callSess_PostEndAll(); }

void onReply(uint32_t sessionKind, CallOutcome outcome) {
    if (sessionKind >= SESSION_KINDS || !handlers[sessionKind].onReply) return;
    handlers[sessionKind].onReply(outcome);
}

void callSess_OnEventA(const SessionTxDone& done) {
    if (done.session != SESSION_LOCAL) return onReply(done.session, CALL_DONE);
    reqCall_OnDone(done.answered ? &done.answer : nullptr);
}
void callSess_OnEventB(const SessionTxCancelled& cancelled) {
    if (cancelled.session != SESSION_LOCAL) return onReply(cancelled.session, CALL_CANCELLED);
    reqCall_OnCancelled();
}
void callSess_OnEventC(const SessionTxFailed& failed) {
    if (failed.session != SESSION_LOCAL) return onReply(failed.session, CALL_FAILED);
    reqCall_OnFailed(static_cast<CallFailure>(failed.reason));
}

// Of a group nobody answers.
void callSess_OnEvent0c38() {
    if (CallSession* session = self.sessions[SESSION_LOCAL]) session->callsGroup = true;
    txArb_ClearAnswerWait();
}

bool endOthers() {
    pers_EndQueuedGroupB();
    bool found = false;
    for (const SessionKind sessionKind : {SESSION_SERVICE, SESSION_RESET, SESSION_MISSED}) {
        found |= self.pending[sessionKind] != nullptr;
        drop(self.pending[sessionKind]);
        found |= handlers[sessionKind].requestEnd();
    }
    return found;
}

void onCpReady(bool heard) {
    self.cpReady = heard;
    if (heard) {
        emergencyTurn_OnOthersHeard();
        return sigTx_Retry(true);
    }
    emergencyTurn_OnSpeechEnded(false);
}
void callSess_PostCpReady(bool heard) { osMsg_Call<onCpReady>(TASK_ID_PERS, heard); }

constexpr MsgRow messages[] = {
    on<CP_SELCALL_SENT, callSess_OnEvent0c38>,
    on<SessionEnded::ID, callSess_OnSessionEnded>,
    on<SessionRequestFinished::ID, callSess_OnRequestFinished>,
    on<SessionTxDone::ID, callSess_OnEventA>,
    on<SessionTxCancelled::ID, callSess_OnEventB>,
    on<SessionTxFailed::ID, callSess_OnEventC>,
};

}  // namespace

void callSess_Init() {
    auxTx_Init();
    linkMachine_Init();
    persona_Reset();
    rxUnmute_AddListener(callSess_PostCpReady);
}

void callSess_SubmitRequest(const CallRequestRecord& request) {
    persona_StoreLevelIfEnabled(request.channel, request.item.number, request.item.itemKind);
    CallSession* session = newSession(rankOf(request.callClass));
    session->request = request;
    if (request.item.text) {
        baseLib_Strlcpy(session->text, request.item.text, sizeof session->text);
        session->request.item.text = session->text;
    }
    if (!loses(*session)) return takeOver(session);
    osHeap_Free(session);
    callReq_Complete(request.client, CALL_FAILED, CALL_REFUSED);
}

void callSess_OnCallEvent(const ReceivedCallRecord& call) {
    if (isTaken(call)) callSess_Submit(call);
    report(call);
}

bool callSess_EndAll(bool keepsMissed) {
    const bool others = endOthers();
    return rxCall_RequestEnd(keepsMissed ? RX_END_MISSED : RX_END_SEEN) || others;
}

bool callSess_StopAll() {
    callFlag_EndWithValue(true);
    const bool services = pers_EndDisplaceableServices();
    const bool sessions = callSess_EndAll(false);
    dmrCall_EndNotice();
    return sessions || services;
}

bool callSess_StopAllQuiet() {
    callFlag_EndWithValue(false);
    // What waits for the call's end has it now. A call for help doesn't.
    const bool isInNeed = pers_CurrentServiceKind() == SERVICE_CALL_EMERGENCY;
    const bool services = !isInNeed && pers_AskDisplaceableService();
    const bool sessions = endOthers();
    dmrCall_EndNotice();
    callSess_FlushMissedCandidate();
    return sessions || services;
}

void callSess_PostEndAll() {
    osMsg_PostCall(TASK_ID_PERS, [] { callSess_EndAll(false); });
}

void callSess_OnKind2Release(bool keepsMissed) {
    const CallSession* session = self.sessions[SESSION_RECEIVED];
    if (!session) return;
    const ReceivedCallRecord& call = session->received;
    const bool isAlert =
        call.callKind == RECEIVED_NOTICE && (call.isEmergency() || call.subKind == CALL_AS_ALERT);
    if (!isAlert && !rxCall_RingsOn()) return;
    rxCall_RequestEnd(keepsMissed ? RX_END_MISSED : RX_END_SEEN);
}

void callSess_ResetAlerts() {
    callFlag_EndIfSet();
    alertReq_StopHold();
}

void callSess_OnChannelChanged(uint16_t profile) {
    auxTx_LoadChannel(profile);
    if (!dbGet_IsDmrProfile(profile)) pers_RegisterRequestCallbacks(nullptr);
    if (pers_GetSwitch()) pers_ApplySwitchAtStart();
}

void callSess_SendPortModeNotice() {
    constexpr uint32_t NO_MODE = UINT32_MAX, OTHERWISE = 3;
    constexpr uint32_t modes[] = {3, 0, 1, NO_MODE, 4};
    const uint32_t setting = paramDb_ReadField(callPort_mode);
    uint32_t mode = setting < std::size(modes) ? modes[setting] : NO_MODE;
    if (mode == NO_MODE) {
        sysErr_Record(2060, setting);
        mode = OTHERWISE;
    }
    pers_PostFor({REQUESTER_UI.unit, 0},
                 CallModeNotice{.changed = dbGet_IsVariantOne(),
                                .flag = 1,
                                .mode = mode,
                                .option = paramDb_ReadField(callPort_portOption) != 0,
                                .value = paramDb_ReadField(callPort_portValue),
                                .lastFlag = dbGet_IsVariantOne()});
}

bool callSess_IsCpReady() { return self.cpReady; }

CallSession* callSess_Current(SessionKind sessionKind) { return self.sessions[sessionKind]; }
void callSess_Begin(SessionKind sessionKind, CallSession* session) {
    if (self.sessions[sessionKind]) sysErr_FatalStop(sessionKind);
    self.sessions[sessionKind] = session;
}
void callSess_End(SessionKind sessionKind) {
    osMsg_Send(TASK_ID_PERS, SessionEnded{.session = sessionKind});
}

bool callSess_WantsReply(const ReceivedCallRecord& call) {
    const auto setting = [&](ParamField field) { return paramDb_ReadField(field, call.profile); };
    if (!setting(profile_repliesOn) || call.addressing != ADDRESSED_TO_UNIT) return false;
    if (call.subKind == CALL_WITH_PRIORITY) return setting(profile_repliesToPriority);
    if (call.subKind != CALL_TO_UNIT) return call.subKind == CALL_IN_EMERGENCY;
    if (call.ownAddress == 1) return setting(profile_repliesToIndividual);
    return call.ownAddress == 2 && setting(profile_repliesToSecondAddress);
}

void callSess_OnRequestProgress() {
    const CallSession* session = self.sessions[SESSION_LOCAL];
    if (!session) return;
    const CallRequestRecord& request = session->request;
    callReq_PostProgress(request.client.requester, request.channel, request.item.number,
                         request.levelCheck);
}

bool callSess_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
