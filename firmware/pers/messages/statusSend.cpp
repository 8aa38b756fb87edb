#include "pers/messages/statusSend.h"

#include <optional>
#include <utility>

#include "dmr/conventional/dmrMessages.h"
#include "pers/calls/callers.h"
#include "pers/calls/persDmr.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelSettings.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/cpSend.h"
#include "pers/core/serialReports.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/textMessages.h"
#include "pers/interface/trunkNotices.h"
#include "pers/messages/keptRequest.h"
#include "pers/messages/statusReceive.h"
#include "pers/messages/textSend.h"
#include "pers/records/statusEntry.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "settings/profiles.h"

namespace {

// An own request, from its beginning until its outcome has been told. Others may run on top of it:
// then the display is theirs, and the outcome waits until it is free.
struct Request {
    Requester requester;
    ServiceKind serviceKind;
    uint8_t user;
    std::optional<CallRecord> shown;
    bool isHidden;  // others have been shown since
    bool isUnseen;  // it began beneath them, and the user hasn't asked for it
    bool isSecret;
    std::optional<JobResult> outcome;
    bool isTold;  // since its user has cancelled it
};
struct StatusRequest : Request {
    OutgoingStatus status;
    bool isAnswered;  // and may be tried again when it fails
};
struct TypedRequest : Request {
    TypedCall call;
};

constinit struct {
    uint32_t type;
    uint32_t value;
    uint8_t flag;
    uint16_t status;
    CountedText<33> statusText;

    Request* running;
    TypedCall last;
    std::optional<OutgoingStatus> retry;
    std::optional<uint32_t> marked;
} self{};

// --- A request and its outcome

Request& requestOf(void* data) { return *static_cast<Request*>(data); }

// What he chooses from a menu comes from the radio's own host.
bool isUsers(const Request& request) {
    const uint8_t host = request.requester.host;
    return host == pers_OwnRequester().host || host == REQUESTER_UI.host;
}

void begin(Request& request) {
    request.user = CHANNEL_USER_NONE;
    self.running = &request;
    request.isHidden = pers_CurrentServiceData() != &request;
    request.isUnseen = request.isHidden && !isUsers(request);
}

// A transmission may end after its request.
bool isRunning(uint8_t user) { return self.running && self.running->user == user; }

void show(Request& request, const CallRecord& record) {
    if (!request.isUnseen) request.shown = record;
    if (!request.isHidden) pers_PostRequest1c13(request.requester, record);
}

void tellAnswer(const Request& request, const JobResult& outcome) {
    if (outcome.code == JOB_ACKNOWLEDGED || outcome.code == JOB_NOT_ANSWERED) {
        pers_PostRequest1c1d(request.requester, CallFlag{.on = outcome.code == JOB_ACKNOWLEDGED});
    }
}

void tellApplication(Requester application, const JobResult& outcome) {
    const bool isSent = outcome.jobClass == JOB_CLEARED && outcome.code != JOB_CANCELLED;
    pers_PostRequest1c3d(application,
                         DialAnswer{.tag = DialAnswer::HOW_IT_ENDED,
                                    .isOfMessage = true,
                                    .result = isSent ? TRUNK_STATUS_SENT : TRUNK_REFUSED});
}

// The first one counts. The user isn't told how it went with what he hasn't seen begin, but others
// who have asked for it needn't wait for the display.
void setOutcome(Request& request, JobClass jobClass, JobCode code) {
    if (request.outcome) return;
    const bool isSecret = request.isSecret || request.isUnseen;
    request.outcome = {jobClass, code, isSecret ? JobResult::SECRET : 0};
    if (request.isUnseen) tellAnswer(request, *request.outcome);
    const bool isApplications = request.requester.host == DialAnswer::HOST_OF_MESSAGES;
    if (isApplications && (isSecret || request.isHidden) && !request.isTold) {
        tellApplication(request.requester, *request.outcome);
        request.requester = pers_OwnRequester();  // what follows is for the display
    }
}
void end(uint8_t user, Indication indication) {
    if (isRunning(user)) pers_TellService(self.running->serviceKind, indication);
}
void endWith(uint8_t user, Indication indication, JobClass jobClass, JobCode code) {
    if (isRunning(user)) setOutcome(*self.running, jobClass, code);
    end(user, indication);
}

void tell(const Request& request, const JobResult& outcome) {
    // An outcome alone would tell nobody what it is about. Whoever calls for help has other cares.
    const bool isWanted = outcome.code != JOB_CANCELLED && !pers_AreBothFlagsSet();
    if (request.isHidden && request.shown && isWanted) {
        pers_PostRequest1c13(request.requester, *request.shown);
    }
    if (!request.isUnseen) tellAnswer(request, outcome);
    pers_PostResultNoticeFrom(request.requester, {.result = outcome});
}
void refuse(Requester requester, JobCode code) {
    pers_PostResultNoticeFrom(requester, {.result = {JOB_FAILED, code}});
}

ArbitrateAnswer arbitrate(bool, ServiceKind newcomer, void* data) {
    const ArbitrateAnswer answer = pers_ArbitrateForMessage(newcomer);
    requestOf(data).isHidden |= answer == ARBITRATE_NEST;
    // It may have begun only as the emergency ended its user's speech.
    if (newcomer == SERVICE_EMERGENCY_CHANNEL) pers_ChanUserSendRequest(requestOf(data).user);
    return answer;
}

// The end of others that have run on top of it, or while it waited, isn't its own.
IndicationAnswer filter(Indication indication, void* data) {
    const bool isOutcome =
        indication >= INDICATION_STATUS_OVER && indication <= INDICATION_CALL_TYPE_DONE;
    const bool isMeant = data == self.running && (isOutcome || indication == INDICATION_MAKE_WAY);
    return isMeant ? INDICATION_ACCEPTED : INDICATION_IGNORED;
}

// The display is free again.
bool release(void* data) {
    Request& request = requestOf(data);
    if (self.running == &request) self.running = nullptr;
    setOutcome(request, JOB_FAILED, JOB_NOT_SENT);
    if (!request.isTold) tell(request, *request.outcome);
    return true;
}

CallRecord outgoingRecord(ChannelEntry channel, uint32_t callType, uint32_t number, bool toGroup) {
    CallRecord record{.entryKind = TRUNK_CATEGORY_STATUS,
                      .callType = CALL_TYPE_SHORT_SERVICE,
                      .source = callType,
                      .called = {.number = number},
                      .channel = channel,
                      .callClass = CALL_BY_DMR};
    if (toGroup) {
        record.flags = CALL_FLAG_GROUP;
        profSet_GroupName(dbGet_ProfileOfEntry(channel), number, &record.called.name);
    } else {
        record.called.name = callPres_NameOfUnit(number, dbGet_ProfileOfEntry(channel));
    }
    if (number != 0) {                         // else it is for the channel's group
        auto& digits = record.called.address;  // for whoever has no name
        digits.length = static_cast<uint8_t>(
            baseLib_U32ToDecimalString(number, digits.text, sizeof digits.text));
    }
    return record;
}

void forgetPrepared() { self.type = self.value = 0; }

// One that has come in, or goes on on the channel, and isn't this module's.
bool isCallOfOthersShown() {
    const ServiceKind current = pers_CurrentServiceKind();
    return pers_IsRequestLockTaken() && (current == SERVICE_NONE || pers_IsReceivedCall(current));
}

// The user has cancelled it, or has left the question whether to try again. That may end, by a key
// or by its time, just as somebody calls for help: his call stays. The question is the user's: an
// application knows how its status went, and may wait for the next one.
void sigCall_FinishStatus(Requester requester) {
    Request* request = self.running;
    self.retry.reset();
    forgetPrepared();
    if (isCallOfOthersShown() || (request && (request->isHidden || request->isTold))) return;
    if (request) {
        request->isTold = true;
        if (request->serviceKind == SERVICE_STATUS) dmrConv_PostAbortData();
        pers_ChanUserSendRequest(request->user);
        requester = request->requester;
    }
    pers_PostResultNoticeFrom(requester, {.result = {JOB_CLEARED, JOB_CANCELLED}});
}

// --- A status

const StatusRequest& runningStatus() { return *static_cast<const StatusRequest*>(self.running); }

void sigCall_OnStatusStarted(uint8_t user, uintptr_t) {
    if (!isRunning(user)) return;
    const StatusRequest& request = runningStatus();
    const OutgoingStatus& status = request.status;
    CallRecord record =
        outgoingRecord(status.channel, REQUESTED_STATUS, status.number, status.toGroup);
    if (!pers_TryTakeRequestLock(0, &record.holdsRequestLock)) sysErr_Record(395);
    if (request.isSecret) record.style = CALL_STYLE_SECRET;
    record.slot.name.set(status.text.text);
    record.slot.number = status.value;
    show(*self.running, record);
}

void sigCall_OnStatusRejectedByCp(uint8_t user, uintptr_t, uint32_t reasons) {
    const bool isOffered = !(reasons & TX_REFUSED_NO_SIGNALLING);
    endWith(user, INDICATION_STATUS_OVER, JOB_FAILED, isOffered ? JOB_NOT_SENT : JOB_NOT_ALLOWED);
}

void sigCall_OnStatusCompleted(uint8_t user, uintptr_t) {
    // Its user's "Cancel" ends it like this, too.
    const bool isAnswered = isRunning(user) && !self.running->isTold && runningStatus().isAnswered;
    if (isAnswered) sysman_SerialReports().progress(PROGRESS_CALL_FLAG, 1, PROGRESS_NO_VALUE);
    endWith(user, INDICATION_STATUS_SENT, JOB_CLEARED,
            isAnswered ? JOB_STATUS_DELIVERED : JOB_STATUS_SENT);
}

void sigCall_OnStatusFailed(uint8_t user, uintptr_t, uint32_t reasons) {
    JobCode code = JOB_NOT_SENT;
    if (reasons & TX_REFUSED_BY_RECEIVER) {
        code = JOB_RECEIVER_FULL;
    } else if (reasons & TX_FAILED_NO_REPEATER) {
        code = JOB_NO_REPEATER;
    } else if (isRunning(user) && runningStatus().isAnswered && !(reasons & TX_REFUSED_BUSY)) {
        code = JOB_NOT_ANSWERED;
        self.retry = runningStatus().status;
    }
    endWith(user, INDICATION_STATUS_OVER, JOB_FAILED, code);
}

void sigCall_OnStatusReleased(uint8_t user, uintptr_t) {
    endWith(user, INDICATION_STATUS_OVER, JOB_FAILED, JOB_STATUS_SENT);
}

constexpr ChannelUserOps statusOps = {sigCall_OnStatusStarted, sigCall_OnStatusRejectedByCp,
                                      sigCall_OnStatusCompleted, sigCall_OnStatusFailed,
                                      sigCall_OnStatusReleased};

void sigCall_OnStatusStart(void* data) {
    Request& request = requestOf(data);
    begin(request);
    const OutgoingStatus& status = runningStatus().status;
    // It waits for the end of others' speech. A computer's doesn't keep the display so long.
    const bool waits = dataMode_IsOn() || dataMode_IsCarrierOn(status.channel);
    if (waits && !isUsers(request)) {
        request.isHidden = request.isUnseen = true;
    }
    const DataSendBlock block{.dataKind = DATA_STATUS,
                              .status = status.value,
                              .destination = status.number,
                              .group = status.toGroup};
    self.running->user = cpReq_SendBlock40(0, statusOps, false, block, status.txKind, false);
}

ArbitrateAnswer sigCall_StatusArbitrate(bool forNewcomer, ServiceKind newcomer, void* data) {
    const ArbitrateAnswer answer = arbitrate(forNewcomer, newcomer, data);
    if (newcomer != SERVICE_EMERGENCY_CHANNEL) return answer;
    setOutcome(requestOf(data), JOB_CLEARED, JOB_CANCELLED);
    self.retry.reset();
    forgetPrepared();
    return ARBITRATE_YIELD;
}

void keep(const void* data) {
    const auto& request = *static_cast<const StatusRequest*>(data);
    if (!request.outcome && !request.isTold) keptReq_KeepStatus(request.status);
}

constexpr ServiceHandlers statusService = {
    .start = sigCall_OnStatusStart,
    .filter = filter,
    .arbitrate = sigCall_StatusArbitrate,
    .releaseData = release,
    .keep = keep,
};

void sendSelectedStatus(const PersMessage& request, ChannelEntry channel, uint32_t number,
                        bool toGroup) {
    sigCall_StartStatus({pers_RequesterOf(request), channel, self.status, self.statusText, number,
                         toGroup, TX_KIND_AUTOMATIC});
}

// --- A call by its type

ServiceKind serviceOf(uint32_t callType) {
    constexpr struct {
        RequestedCallType callType;
        ServiceKind serviceKind;
    } services[] = {{REQUESTED_CHECK, SERVICE_DMR_CHECK},
                    {REQUESTED_MONITOR, SERVICE_DMR_MONITOR},
                    {REQUESTED_ALERT, SERVICE_DMR_ALERT},
                    {REQUESTED_INHIBIT, SERVICE_DMR_INHIBIT},
                    {REQUESTED_UNINHIBIT, SERVICE_DMR_UNINHIBIT},
                    {REQUESTED_SPEECH, SERVICE_DMR_CALL},
                    {REQUESTED_OTHER_SPEECH, SERVICE_DMR_OTHER_CALL}};
    for (const auto& row : services) {
        if (row.callType == callType) return row.serviceKind;
    }
    return SERVICE_NONE;
}

void failTyped(uint8_t user) { end(user, INDICATION_CALL_TYPE_FAILED); }

constexpr ChannelUserOps typeOps = {
    .refused = [](uint8_t user, uintptr_t, uint32_t) { failTyped(user); },
    .ended = [](uint8_t user, uintptr_t) { end(user, INDICATION_CALL_TYPE_DONE); },
    .aborted = [](uint8_t user, uintptr_t, uint32_t) { failTyped(user); },
    .released = [](uint8_t user, uintptr_t) { failTyped(user); },
};

void sigCall_OnTypeStart(void* data) {
    begin(requestOf(data));
    const TypedCall& call = static_cast<const TypedRequest*>(self.running)->call;
    CallRecord record = outgoingRecord(call.channel, call.callType, call.number, false);
    if (sigTx_IsBusy() || !pers_TryTakeRequestLock(0, &record.holdsRequestLock)) {
        setOutcome(*self.running, JOB_FAILED, JOB_NOT_STARTED);
        end(CHANNEL_USER_NONE, INDICATION_CALL_TYPE_REFUSED);
        return;
    }
    SignallingItem item{.itemKind = SIGNALLING_ITEM_CALL_TYPE,
                        .record = call.flag,
                        .word = call.number,
                        .options = SIGNALLING_WITHOUT_LEAD,
                        .lastWord = call.callType};
    if (persRxOverride_IsOnFor(call.channel)) item.options |= SIGNALLING_WITHOUT_PREAMBLE;
    self.running->user =
        cpReq_SendBlock24(0, typeOps, false, item, TX_KIND_AUTOMATIC, pers_AreBothFlagsSet());
    show(*self.running, record);
}

void sigCall_OnTypeRejected(Requester, void* data) {
    setOutcome(requestOf(data), JOB_FAILED, JOB_NOT_ANSWERED);
}

constexpr ServiceHandlers typeService = {
    .start = sigCall_OnTypeStart,
    .end = [](Requester requester, void* data,
              uint32_t) { sigCall_OnTypeRejected(requester, data); },
    .filter = filter,
    .arbitrate = arbitrate,
    .rejected = sigCall_OnTypeRejected,
    .releaseData = release,
};

// It comes before the end of the transmission.
void sigCall_OnDmrResult(DmrResult result) {
    const auto tellLater = [](JobClass jobClass, JobCode code) {
        if (self.running) setOutcome(*self.running, jobClass, code);
    };
    const bool wasMonitor = self.last.callType == REQUESTED_MONITOR;
    switch (result.outcome) {
        case DMR_ANSWERED:
            if (wasMonitor) self.marked = result.target;
            self.last = {};
            return tellLater(JOB_CLEARED, JOB_ACKNOWLEDGED);
        case DMR_REFUSED:
            return tellLater(JOB_CLEARED, JOB_NOT_ALLOWED);
        case DMR_NOT_ANSWERED:
            if (wasMonitor) self.marked.reset();
            return tellLater(JOB_FAILED, JOB_NOT_ANSWERED);
        case DMR_CANCELLED:
            self.last = {};
            return tellLater(JOB_CLEARED, JOB_CANCELLED);
        case DMR_NO_REPEATER:
            self.last = {};
            return tellLater(JOB_FAILED, JOB_NO_REPEATER);
    }
}

// --- Requests

// Null for what is no short service.
const ParamField* permissionOf(uint32_t callType) {
    static constexpr struct {
        RequestedCallType callType;
        ParamField allowed;
    } permissions[] = {
        {REQUESTED_CHECK, profile_checkAllowed},     {REQUESTED_MONITOR, profile_monitorAllowed},
        {REQUESTED_ALERT, profile_alertAllowed},     {REQUESTED_STATUS, profile_statusAllowed},
        {REQUESTED_INHIBIT, profile_inhibitAllowed}, {REQUESTED_UNINHIBIT, profile_inhibitAllowed}};
    for (const auto& row : permissions) {
        if (row.callType == callType) return &row.allowed;
    }
    return nullptr;
}

// False: the prepared type is none of the short services.
bool startPrepared(const PersMessage& request, ChannelEntry channel, uint32_t number) {
    if (!permissionOf(self.type)) return false;
    if (self.type == REQUESTED_STATUS) {
        sendSelectedStatus(request, channel, number, false);
    } else {
        sigCall_StartByType({pers_RequesterOf(request), channel, self.type, number, self.flag});
    }
    return true;
}

void sigCall_OnStartRequest(const CallTypeStart& request) {
    if (request.callType != 0) self.type = request.callType;
    if (self.type == REQUESTED_SPEECH) {
        dmrCall_StartService({.requester = pers_RequesterOf(request),
                              .channel = request.channel,
                              .unit = request.value,
                              .started = request.done});
    } else {
        startPrepared(request, request.channel, request.value);
        if (request.done) request.done(CALL_DONE, CALL_NO_REASON);
    }
    forgetPrepared();
    self.flag = 0;
}

void sigCall_OnStatusRequest(const StatusChoice& choice) {
    enum { TO_OWN_GROUP = 1, TO_FIXED_UNIT, TO_CHOSEN_UNIT, TO_DIALLED_UNIT = 6, AS_CHANNEL };
    if (self.type != REQUESTED_STATUS) return;
    self.status = entrySel_Select(choice.entry);
    auto& [length, text] = self.statusText;
    length = static_cast<uint8_t>(entrySel_Name(choice.entry, text, sizeof text));
    if (length == 0) {
        length = static_cast<uint8_t>(entrySel_CurrentName(choice.channel, text, sizeof text));
    }
    uint32_t mode = entrySel_Kind(choice.entry);
    if (mode == AS_CHANNEL) mode = profSet_StatusMode(choice.channel);
    uint32_t number = self.value;
    if (number == 0 && mode == TO_FIXED_UNIT) {
        const uint32_t unit = dbGet_ProfileOf(choice.channel, profile_statusNumber);
        if (unit == dbGet_OwnNumber(choice.channel)) {
            mode = TO_OWN_GROUP;  // a desk shares its fleet's settings
        } else {
            number = unit;
        }
    }
    if (number != 0 || mode == TO_OWN_GROUP) {
        sendSelectedStatus(choice, choice.channel, number, number == 0);
    }
}

void sigCall_OnStatusReply(const StatusAnswer& answer) {
    if (self.type != REQUESTED_STATUS || answer.words[0] != 0 || answer.words[1] != 1) {
        sysErr_Record(342, answer.words[0], answer.words[1]);
        return;
    }
    sendSelectedStatus(answer, answer.channel, 0, true);
}

void sigCall_RetryPendingStatus(Requester requester) {
    OutgoingStatus status = *std::exchange(self.retry, std::nullopt);
    status.requester = requester;
    status.txKind = TX_KIND_AUTOMATIC;
    sigCall_StartStatus(status);
}

void tryAgain(Requester requester) {
    if (self.last.callType != 0 && self.last.number != 0) {
        sigCall_StartByType(TypedCall{self.last});
    } else if (self.retry) {
        sigCall_RetryPendingStatus(requester);
    } else {
        refuse(requester, JOB_NOT_STARTED);
    }
}

void sigCall_TakeTypeEvent(const CallTypeEvent& event) {
    constexpr uint32_t PHASE_WITHOUT_VALUE = 1, PHASE_START = 3;
    self.type = event.callType;
    if (event.value != 0 || event.phase == PHASE_WITHOUT_VALUE) self.value = event.value;
    if (event.phase != PHASE_START) return;
    if (!startPrepared(event, event.channel, self.value)) {
        self.flag = static_cast<uint8_t>(event.flag);
        dmrCall_StartService({.requester = pers_RequesterOf(event),
                              .serviceKind = serviceOf(self.type),
                              .channel = event.channel,
                              .unit = self.value,
                              .quiet = self.flag != 0});
    }
    forgetPrepared();
}

void sigCall_OnTypeEvent(const CallTypeEvent& event) {
    const uint32_t type = event.callType;
    if (type == REQUESTED_AGAIN) {
        tryAgain(pers_RequesterOf(event));
    } else if (permissionOf(type) || type == REQUESTED_SPEECH || type == REQUESTED_OTHER_SPEECH) {
        sigCall_TakeTypeEvent(event);
    } else if (type == REQUESTED_CANCEL || type == REQUESTED_CANCEL_TOO) {
        sigCall_FinishStatus(pers_RequesterOf(event));
    } else {
        forgetPrepared();
    }
}

void sigCall_OnTypeRequest(const CallTypeRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    if (request.callType == 0) {
        if (request.status != 1) return;
        pers_DropWaitingDmrCall();
        return profSet_ChooseNumber(request.channel, request.number);
    }
    const ParamField* permission = permissionOf(request.callType);
    if (!permission) sysErr_Record(862, request.callType);
    if (!permission || !dbGet_ProfileOf(request.channel, *permission)) {
        return refuse(requester, JOB_NOT_ALLOWED);
    }
    if (request.callType == REQUESTED_STATUS) {
        constexpr uint8_t HOST_CONTROLLER = 1;
        const TransmitKind txKind =
            requester.host == HOST_CONTROLLER ? TX_KIND_DATA : TX_KIND_AUTOMATIC;
        return sigCall_StartStatus({requester,
                                    request.channel,
                                    request.status,
                                    {},
                                    request.number,
                                    request.group != 0,
                                    txKind});
    }
    self.type = request.callType;
    const auto flag = static_cast<uint8_t>(self.type == REQUESTED_MONITOR ? request.status : 0);
    sigCall_StartByType({requester, request.channel, request.callType, request.number, flag});
}

constexpr MsgRow messages[] = {
    on<CallTypeRequest::ID, sigCall_OnTypeRequest>, on<StatusAnswer::ID, sigCall_OnStatusReply>,
    on<CallTypeEvent::ID, sigCall_OnTypeEvent>,     on<CallTypeStart::ID, sigCall_OnStartRequest>,
    on<StatusChoice::ID, sigCall_OnStatusRequest>,
};

}  // namespace

void sigCall_StartStatus(const OutgoingStatus& status) {
    self.last = {};
    self.retry.reset();
    auto* request = osHeap_New<StatusRequest>();
    request->requester = status.requester;
    request->serviceKind = SERVICE_STATUS;
    request->status = status;
    const ChannelEntry channel = textMsg_ResolveChannel(status.number, nullptr, status.channel);
    request->status.channel = channel;
    request->isSecret =
        profSet_AStatusAsksWhoSent(channel) && (status.value == profSet_SpecialStatusB(channel) ||
                                                status.value == profSet_SpecialStatusA(channel));
    request->isAnswered =
        !request->isSecret && !status.toGroup && dbGet_ProfileOf(channel, profile_statusAnswer);
    pers_StartService(channel, SERVICE_STATUS, status.requester, static_cast<Request*>(request),
                      statusService);
}

void sigCall_StartByType(const TypedCall& call) {
    const ServiceKind serviceKind = serviceOf(call.callType);
    if (serviceKind == SERVICE_NONE) {
        sysErr_Record(484, call.callType);
        return tell(Request{.requester = call.requester}, {JOB_FAILED, JOB_NOT_ANSWERED});
    }
    self.last = call;
    auto* request = osHeap_New<TypedRequest>();
    request->requester = call.requester;
    request->serviceKind = serviceKind;
    request->call = call;
    pers_StartService(call.channel, serviceKind, call.requester, static_cast<Request*>(request),
                      typeService);
}

void sigCall_SetCurrentType(uint32_t callType) { self.type = callType; }

bool sigCall_IsMarkedId(uint32_t unit) { return self.marked == unit; }
void sigCall_SetMarkedId(bool marked, uint32_t unit) {
    self.marked = marked ? std::optional(unit) : std::nullopt;
}

void sigCall_PostDmrEvent(const DmrEvent& event) {
    osMsg_Call<sigCall_OnDmrEvent>(TASK_ID_PERS, event);
}
void sigCall_PostDmrResultEvent(const DmrResult& result) {
    osMsg_Call<sigCall_OnDmrResult>(TASK_ID_PERS, result);
}

bool sigCall_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
