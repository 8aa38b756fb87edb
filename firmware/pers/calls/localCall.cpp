#include "pers/calls/localCall.h"

#include <utility>

#include "cp/scan/convScan.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/callers.h"
#include "pers/calls/txTurns.h"
#include "pers/emergency/emergencyChannel.h"
#include "pers/interface/callMessages.h"
#include "pers/messages/keptRequest.h"
#include "pers/talk/talkKeys.h"
#include "platform/osHeap.h"
#include "settings/profiles.h"

namespace {

constexpr JobResult IN_CONVERSATION{JOB_CONNECTED};
constexpr JobResult CALL_IS_OVER{JOB_CLEARED, JOB_CALL_OVER};
constexpr JobResult CALL_IS_ABORTED{JOB_CLEARED, JOB_CALL_ABORTED};
constexpr JobResult CALL_HAS_FAILED{JOB_FAILED, JOB_CALL_OVER};

enum ReqCallState : uint8_t {
    REQ_CALL_IDLE,
    REQ_CALL_TRANSMITS,
    REQ_CALL_SENT,  // and may wait for its answer
    REQ_CALL_ENDS,  // for a newcomer
};

struct CallService {
    CallSession* session;  // until it starts
    bool sessionOver;
    bool callOver;
};

constinit struct {
    ReqCallState state;
    CallService* service;  // of the session; null: it has lost its channel
    CallSession* waiting;  // the newest one that hasn't started
} self{};

CallSession& session() { return *callSess_Current(SESSION_LOCAL); }
CallService& serviceOf(void* data) { return *static_cast<CallService*>(data); }

bool beginsWithAnswer() {
    const CallRequestRecord& request = session().request;
    return request.callClass == CALL_CLASS_CONVERSATION &&
           dbGet_ProfileOf(request.channel, profile_opensWhenAnswered, 1) != 0;
}
// A conversation tells its end later. What hasn't become one must be over for the user at once.
bool talksUnanswered() { return reqCall_LeadsToConversation() && !beginsWithAnswer(); }

void tell(JobResult result) {
    pers_PostResultNoticeFrom(session().request.client.requester, {.result = result});
}
void tellOver(JobResult result) {
    if (self.service) self.service->callOver = true;
    tell(result);
}

void end(CallOutcome outcome, CallFailure result) {
    // Nobody answers it any more.
    if (outcome != CALL_DONE && !callFlag_IsActive())
        osMsg_Call<convScan_OnRing>(TASK_ID_CP, false);
    session().outcome = outcome;
    session().result = result;
    self.state = REQ_CALL_IDLE;
    callSess_End(SESSION_LOCAL);
}

bool isState(ReqCallState first, ReqCallState last) {
    if (self.state >= first && self.state <= last) return true;
    sysErr_Record(803, self.state);
    return false;
}

// Whatever the report says, a session that has made way is cancelled.
bool takesReport() {
    if (self.state != REQ_CALL_ENDS) return isState(REQ_CALL_TRANSMITS, REQ_CALL_SENT);
    end(CALL_CANCELLED, CALL_NO_REASON);
    return false;
}

// Its report ends the session, also one that is on its way already. A call that has waited for the
// channel when others call hasn't gone out, and its user must know.
void abort(bool byOthers = false) {
    if (self.state != REQ_CALL_TRANSMITS && self.state != REQ_CALL_SENT) return;
    const bool wasSent = std::exchange(self.state, REQ_CALL_ENDS) == REQ_CALL_SENT;
    txArb_Abort(SESSION_LOCAL);
    if (!wasSent && byOthers) return tellOver(CALL_HAS_FAILED);
    if (!wasSent || !talksUnanswered()) return tellOver(CALL_IS_ABORTED);
    const bool isOver =
        session().request.callClass == CALL_CLASS_CONVERSATION && !callFlag_IsActive();
    if (!isOver) tell(IN_CONVERSATION);  // else its end has been told
}

// --- The service

void dropUnstarted(CallService& service, CallOutcome outcome, CallFailure result) {
    CallSession* unstarted = std::exchange(service.session, nullptr);
    if (self.waiting == unstarted) self.waiting = nullptr;
    callReq_OnFinished(unstarted->request, outcome, result);
    osHeap_Free(unstarted);
}

void reqCall_Start(void* data) {
    CallService& service = serviceOf(data);
    if (callSess_Current(SESSION_LOCAL)) {  // one that has lost its channel is still ending
        dropUnstarted(service, CALL_FAILED, CALL_REFUSED);
        service.sessionOver = service.callOver = true;
        pers_RaiseIndication(INDICATION_SESSION_DONE);
        return;
    }
    if (self.waiting == service.session) self.waiting = nullptr;
    callSess_Begin(SESSION_LOCAL, std::exchange(service.session, nullptr));
    self.service = &service;
    self.state = REQ_CALL_TRANSMITS;
    txArb_StartRequest(session().request.item, session().request.ops);
}

void onServiceEnded(Requester, void* data, uint32_t) {
    CallService& service = serviceOf(data);
    if (service.session) return dropUnstarted(service, CALL_FAILED, CALL_NO_CHANNEL);
    if (&service == self.service) abort();
}

IndicationAnswer filter(Indication indication, void* data) {
    CallService& service = serviceOf(data);
    if (service.session) return INDICATION_IGNORED;
    service.callOver |= indication == INDICATION_CALL_ENDED || indication == INDICATION_MAKE_WAY;
    if (!service.sessionOver || (!service.callOver && callFlag_IsActive())) {
        return INDICATION_IGNORED;
    }
    // The carrier would lose its channel.
    if (indication == INDICATION_SESSION_DONE && linkSlot_TalksBehindCall()) {
        return INDICATION_IGNORED;
    }
    const bool isEmergency = pers_CurrentServiceKind() == SERVICE_CALL_EMERGENCY;
    return isEmergency ? INDICATION_ACCEPTED : INDICATION_ACCEPTED_BY_ALL;
}

ArbitrateAnswer arbitrate(bool forNewcomer, ServiceKind newcomer, void* data) {
    CallService& service = serviceOf(data);
    if (newcomer == SERVICE_TONES) return ARBITRATE_NEST;
    if (emergencyChannel_Refuses(newcomer)) return ARBITRATE_REJECT;
    const ArbitrateAnswer answer = service.sessionOver ? ARBITRATE_YIELD : ARBITRATE_WAIT;
    const bool moreKeys = newcomer == SERVICE_CALL_LIVE && pers_CurrentServiceKind() == newcomer;
    if (!moreKeys && &service == self.service) abort(forNewcomer && pers_IsReceivedCall(newcomer));
    if (!forNewcomer) return answer;
    if (!moreKeys && !service.callOver && pers_QueryType6RequestLock()) return ARBITRATE_WAIT;
    service.callOver = true;
    return answer;
}

// One that has been sent and awaits no answer is through, whoever talks behind it.
void keep(const void* data) {
    const auto& service = *static_cast<const CallService*>(data);
    if (service.session) return keptReq_KeepCall(service.session->request);
    if (&service == self.service && !service.sessionOver) keptReq_KeepCall(session().request);
}

constexpr ServiceHandlers serviceHandlers = {
    .start = reqCall_Start,
    .end = onServiceEnded,
    .filter = filter,
    .arbitrate = arbitrate,
    .rejected = [](Requester,
                   void* data) { dropUnstarted(serviceOf(data), CALL_CANCELLED, CALL_REFUSED); },
    .releaseData =
        [](void* data) {
            if (data == self.service) self.service = nullptr;
            return true;
        },
    .keep = keep,
};

}  // namespace

void reqCall_StartService(CallSession* started) {
    const CallRequestRecord& request = started->request;
    const ServiceKind serviceKind = request.serviceKind;
    auto* service = osHeap_New<CallService>();
    service->session = self.waiting = started;
    service->callOver = serviceKind == SERVICE_CALL_CLOSING || serviceKind == SERVICE_CALL_BURST ||
                        serviceKind == SERVICE_CALL_DISABLED ||
                        serviceKind == SERVICE_CALL_EMERGENCY;
    pers_StartService(request.channel, serviceKind, request.client.requester, service,
                      serviceHandlers);
}

bool reqCall_LeadsToConversation() {
    const CallClass callClass = session().request.callClass;
    return callClass != CALL_CLASS_SERVICE && callClass != CALL_CLASS_MESSAGE;
}

const CallSession* reqCall_Newest() {
    return self.waiting ? self.waiting : callSess_Current(SESSION_LOCAL);
}

void reqCall_OnSessionFreed() {
    if (!self.service) return;
    self.service->sessionOver = true;
    pers_RaiseIndication(INDICATION_SESSION_DONE);
    svc_OnShownCallSilent();
}

void reqCall_Resume(bool awaitsAnswer) {
    if (self.state != REQ_CALL_TRANSMITS) return;
    self.state = REQ_CALL_SENT;
    CallRequestRecord& request = session().request;
    const bool converses = request.callClass == CALL_CLASS_CONVERSATION;
    const bool isSelcall = dbGet_KindOfChannel(request.channel) == PROFILE_KIND_SELECTIVE_CALL;
    // Now: a scan may leave for a priority channel right behind the answer.
    if (isSelcall && converses && !session().callsGroup) {
        osMsg_Call<convScan_OnRing>(TASK_ID_CP, true);
    }
    const bool opensNow = converses && !beginsWithAnswer();
    if (!opensNow && !session().callsGroup) return;
    callFlag_Set(!dbGet_IsDmrChannel(request.channel));
    if (!session().callsGroup && (awaitsAnswer || !isSelcall)) return;
    tell(IN_CONVERSATION);  // now: a user who talks at once keeps the channel from its release
    if (isSelcall) request.callClass = CALL_CLASS_CONVERSATION;
}

void reqCall_OnDone(const CallAnswer* answer) {
    if (!takesReport()) return;
    const CallRequestRecord& request = session().request;
    if (answer) callPres_PostSlotNotice(request.client.requester, *answer);
    if (beginsWithAnswer()) callFlag_Set(true);
    if (!reqCall_LeadsToConversation() || request.callClass == CALL_CLASS_CLOSING) {
        tellOver(CALL_IS_OVER);
    } else if (!dbGet_IsDmrChannel(request.channel)) {
        tell(IN_CONVERSATION);
    }
    end(CALL_DONE, CALL_NO_REASON);
}

void reqCall_OnCancelled() {
    if (!takesReport()) return;
    if (self.state == REQ_CALL_TRANSMITS) tellOver(CALL_IS_ABORTED);
    end(CALL_CANCELLED, CALL_STOPPED);
}

void reqCall_OnFailed(CallFailure reason) {
    if (!takesReport()) return;
    if (reason != CALL_NO_ANSWER) {
        tellOver(CALL_HAS_FAILED);
    } else {
        pers_PostRequest1c1d(session().request.client.requester, CallFlag{.on = false});
        if (callFlag_IsActive()) {
            callFlag_EndNow(true);
        } else {
            tellOver(CALL_IS_OVER);
        }
    }
    end(CALL_FAILED, reason);
}
