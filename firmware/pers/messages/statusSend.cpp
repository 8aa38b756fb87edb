#include "pers/messages/statusSend.h"

#include <optional>
#include <utility>

#include "pers/calls/callFlag.h"
#include "pers/calls/callers.h"
#include "pers/calls/persDmr.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelSettings.h"
#include "pers/channel/cpSend.h"
#include "pers/core/serialReports.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/textMessages.h"
#include "pers/interface/trunkNotices.h"
#include "pers/messages/statusReceive.h"
#include "pers/messages/textSend.h"
#include "pers/records/statusEntry.h"
#include "platform/osHeap.h"
#include "settings/profiles.h"

namespace {

struct StatusContext : OutgoingStatus {
    bool hasBegun;
    bool isAnswered;  // and may be tried again when it fails
    bool isSpecial;
    bool isFinished;
};
struct CallTypeContext : TypedCall {
    bool hasBegun;
    uint8_t lock;
};

constinit struct {
    uint32_t type;
    uint32_t value;
    uint8_t flag;
    uint16_t status;
    CountedText<33> statusText;

    // What has begun. While others run on top of it the display is theirs, and its outcome waits.
    const void* running;
    std::optional<Requester> requester;
    CallRecord shown;
    bool isHidden;  // others have been shown since
    std::optional<JobNotice> lateOutcome;
    std::optional<DmrResult> lateResult;

    TypedCall last;
    std::optional<OutgoingStatus> retry;
    std::optional<uint32_t> marked;

    // By channel user: a request may outlive its service.
    StatusContext sending[CHANNEL_USERS];
} self{};

// --- Notices

void tell(Requester requester, JobClass jobClass, JobCode code, bool isSpecial = false) {
    pers_PostResultNoticeFrom(requester, {.result = {jobClass, code, isSpecial}});
}
// An outcome raises an indication, which a service that is just being ended can't take.
void tellLater(Requester requester, JobClass jobClass, JobCode code, bool isSpecial = false) {
    osMsg_Call<tell>(TASK_ID_PERS, requester, jobClass, code, isSpecial);
}

Requester currentRequester() { return self.requester.value_or(pers_OwnRequester()); }

void begin(const void* data, Requester requester) {
    self.running = data;
    self.requester = requester;
    self.isHidden = false;
}
bool isBelowOthers() {
    const bool isInCall = self.isHidden && callFlag_IsActive();
    return self.running && (isInCall || pers_CurrentServiceData() != self.running);
}

ArbitrateAnswer arbitrate(bool, ServiceKind newcomer, void*) {
    const ArbitrateAnswer answer = pers_ArbitrateForMessage(newcomer);
    self.isHidden |= answer == ARBITRATE_NEST;
    return answer;
}

void show(const CallRecord& record) {
    self.shown = record;
    if (!isBelowOthers()) pers_PostRequest1c13(currentRequester(), record);
}
// An outcome alone would tell nobody what it is about. Whoever calls for help has other cares.
void showAgain() {
    const bool isWanted = !pers_AreBothFlagsSet();
    if (std::exchange(self.isHidden, false) && isWanted) {
        pers_PostRequest1c13(currentRequester(), self.shown);
    }
}

void tellOutcome(const JobNotice& outcome) {
    if (isBelowOthers()) {
        self.lateOutcome = outcome;
        return;
    }
    showAgain();
    pers_PostResultNoticeFrom(currentRequester(), outcome);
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
    return record;
}

void forgetPrepared() { self.type = self.value = 0; }

// One that has come in, or goes on on the channel, and isn't this module's.
bool isCallOfOthersShown() {
    const ServiceKind current = pers_CurrentServiceKind();
    return pers_IsRequestLockTaken() && (current == SERVICE_NONE || pers_IsReceivedCall(current));
}

void sigCall_OnDmrResult(DmrResult result);

// The display is free again.
bool release(void* data) {
    if (data != self.running) return true;
    self.running = nullptr;
    if (self.lateOutcome) tellOutcome(*std::exchange(self.lateOutcome, {}));
    if (self.lateResult) sigCall_OnDmrResult(*std::exchange(self.lateResult, {}));
    return true;
}

// --- A status

void tellOf(const StatusContext& status, JobClass jobClass, JobCode code) {
    tellOutcome({.result = {jobClass, code, status.isSpecial}});
}
void endStatus(Indication indication) { pers_TellService(SERVICE_STATUS, indication); }

void sigCall_OnStatusStarted(uint8_t user, uintptr_t) {
    const StatusContext& status = self.sending[user];
    CallRecord record =
        outgoingRecord(status.channel, REQUESTED_STATUS, status.number, status.toGroup);
    if (!pers_TryTakeRequestLock(0, &record.holdsRequestLock)) sysErr_Record(395);
    if (status.isSpecial) record.style = CALL_STYLE_SECRET;
    record.slot.name.set(status.text.text);
    record.slot.number = status.value;
    show(record);
}

void sigCall_OnStatusRejectedByCp(uint8_t user, uintptr_t, uint32_t reasons) {
    const bool isOffered = !(reasons & TX_REFUSED_NO_SIGNALLING);
    tellOf(self.sending[user], JOB_FAILED, isOffered ? JOB_NOT_SENT : JOB_NOT_ALLOWED);
    endStatus(INDICATION_STATUS_OVER);
}

void sigCall_OnStatusCompleted(uint8_t user, uintptr_t) {
    const StatusContext& status = self.sending[user];
    tellOf(status, JOB_CLEARED, status.isAnswered ? JOB_STATUS_DELIVERED : JOB_STATUS_SENT);
    if (status.isAnswered)
        sysman_SerialReports().progress(PROGRESS_CALL_FLAG, 1, PROGRESS_NO_VALUE);
    endStatus(INDICATION_STATUS_SENT);
}

// Where an answer was due, DMR's result follows and tells the user.
void sigCall_OnStatusFailed(uint8_t user, uintptr_t, uint32_t reasons) {
    const StatusContext& status = self.sending[user];
    if (reasons & TX_REFUSED_BY_RECEIVER) {
        tellOf(status, JOB_FAILED, JOB_RECEIVER_FULL);
    } else if (status.isAnswered && !(reasons & TX_REFUSED_BUSY)) {
        self.retry = status;
    } else {
        const bool noRepeater = reasons & TX_FAILED_NO_REPEATER;
        tellOf(status, JOB_FAILED, noRepeater ? JOB_NO_REPEATER : JOB_NOT_SENT);
    }
    endStatus(INDICATION_STATUS_OVER);
}

void sigCall_OnStatusReleased(uint8_t user, uintptr_t) {
    tellOf(self.sending[user], JOB_FAILED, JOB_STATUS_SENT);
    endStatus(INDICATION_STATUS_OVER);
}

constexpr ChannelUserOps statusOps = {sigCall_OnStatusStarted, sigCall_OnStatusRejectedByCp,
                                      sigCall_OnStatusCompleted, sigCall_OnStatusFailed,
                                      sigCall_OnStatusReleased};

void sigCall_OnStatusStart(void* data) {
    auto& status = *static_cast<StatusContext*>(data);
    status.hasBegun = true;
    begin(data, status.requester);
    const DataSendBlock block{.dataKind = DATA_STATUS,
                              .status = status.value,
                              .destination = status.number,
                              .group = status.toGroup};
    const uint8_t user = cpReq_SendBlock40(0, statusOps, false, block, status.txKind, false);
    if (user < CHANNEL_USERS) self.sending[user] = status;
}

void sigCall_OnStatusRefused(Requester requester, void* data) {
    const auto& status = *static_cast<const StatusContext*>(data);
    if (!status.isFinished) tellLater(requester, JOB_FAILED, JOB_NOT_SENT, status.isSpecial);
}

// The question whether to try again may end, by a key or by its time, just as somebody calls for
// help. That call stays.
void sigCall_FinishStatus() {
    if (isCallOfOthersShown() || isBelowOthers()) {
        self.retry.reset();
        return forgetPrepared();
    }
    tellLater(currentRequester(), JOB_CLEARED, JOB_CANCELLED);
    self.retry.reset();
    forgetPrepared();
}

// The end of others that have run on top of it, or while it waited, isn't its own.
template <class Context>
IndicationAnswer sigCall_StatusFilter(Indication indication, void* data) {
    const bool isOutcome =
        indication >= INDICATION_STATUS_OVER && indication <= INDICATION_CALL_TYPE_DONE;
    const bool isMeant = static_cast<const Context*>(data)->hasBegun &&
                         (isOutcome || indication == INDICATION_MAKE_WAY);
    return isMeant ? INDICATION_ACCEPTED : INDICATION_IGNORED;
}

ArbitrateAnswer sigCall_StatusArbitrate(bool forNewcomer, ServiceKind newcomer, void* data) {
    const ArbitrateAnswer answer = arbitrate(forNewcomer, newcomer, data);
    if (newcomer != SERVICE_EMERGENCY_CHANNEL) return answer;
    static_cast<StatusContext*>(data)->isFinished = true;
    sigCall_FinishStatus();
    return ARBITRATE_YIELD;
}

constexpr ServiceHandlers statusService = {
    .start = sigCall_OnStatusStart,
    .end = [](Requester requester, void* data,
              uint32_t) { sigCall_OnStatusRefused(requester, data); },
    .filter = sigCall_StatusFilter<StatusContext>,
    .arbitrate = sigCall_StatusArbitrate,
    .rejected = sigCall_OnStatusRefused,
    .releaseData = release,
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

void endTyped(uintptr_t serviceKind, Indication indication) {
    pers_TellService(static_cast<ServiceKind>(serviceKind), indication);
}

constexpr ChannelUserOps typeOps = {
    .refused =
        [](uint8_t, uintptr_t serviceKind, uint32_t) {
            tellOutcome({.result = {JOB_FAILED, JOB_NOT_SENT}});
            endTyped(serviceKind, INDICATION_CALL_TYPE_FAILED);
        },
    .ended = [](uint8_t,
                uintptr_t serviceKind) { endTyped(serviceKind, INDICATION_CALL_TYPE_DONE); },
    .aborted = [](uint8_t, uintptr_t serviceKind,
                  uint32_t) { endTyped(serviceKind, INDICATION_CALL_TYPE_FAILED); },
    .released = [](uint8_t,
                   uintptr_t serviceKind) { endTyped(serviceKind, INDICATION_CALL_TYPE_FAILED); },
};

void sigCall_OnTypeStart(void* data) {
    auto& call = *static_cast<CallTypeContext*>(data);
    call.hasBegun = true;
    begin(data, call.requester);
    if (sigTx_IsBusy() || !pers_TryTakeRequestLock(0, &call.lock)) {
        tell(call.requester, JOB_FAILED, JOB_NOT_STARTED);
        pers_RaiseIndication(INDICATION_CALL_TYPE_REFUSED);
        return;
    }
    SignallingItem item{.itemKind = SIGNALLING_ITEM_CALL_TYPE,
                        .record = call.flag,
                        .word = call.number,
                        .options = SIGNALLING_WITHOUT_LEAD,
                        .lastWord = call.callType};
    if (persRxOverride_IsOnFor(call.channel)) item.options |= SIGNALLING_WITHOUT_PREAMBLE;
    cpReq_SendBlock24(serviceOf(call.callType), typeOps, false, item, TX_KIND_AUTOMATIC,
                      pers_AreBothFlagsSet());
    CallRecord record = outgoingRecord(call.channel, call.callType, call.number, false);
    record.holdsRequestLock = call.lock;
    show(record);
}

// The outcome of the call before may free the lock when this one has begun.
IndicationAnswer sigCall_TypeFilter(Indication indication, void* data) {
    const auto& call = *static_cast<const CallTypeContext*>(data);
    if (indication == INDICATION_CALL_TYPE_FAILED) {
        pers_PostRequest1c14(call.requester, RequestLockFree{.value = call.lock});
    }
    return sigCall_StatusFilter<CallTypeContext>(indication, data);
}

void sigCall_OnTypeRejected(Requester requester, void*) {
    tellLater(requester, JOB_FAILED, JOB_NOT_ANSWERED);
    pers_PostRequest1c1d(requester, CallFlag{.on = false});
}

constexpr ServiceHandlers typeService = {
    .start = sigCall_OnTypeStart,
    .end = [](Requester requester, void* data,
              uint32_t) { sigCall_OnTypeRejected(requester, data); },
    .filter = sigCall_TypeFilter,
    .arbitrate = arbitrate,
    .rejected = sigCall_OnTypeRejected,
    .releaseData = release,
};

void sigCall_OnDmrResult(DmrResult result) {
    if (isBelowOthers()) {
        self.lateResult = result;
        return;
    }
    if (result.outcome != DMR_CANCELLED) showAgain();
    const Requester requester = currentRequester();
    const bool wasMonitor = self.last.callType == REQUESTED_MONITOR;
    switch (result.outcome) {
        case DMR_ANSWERED:
            if (wasMonitor) self.marked = result.target;
            pers_PostRequest1c1d(requester, CallFlag{.on = true});
            self.last = {};
            return tellLater(requester, JOB_CLEARED, JOB_ACKNOWLEDGED);
        case DMR_REFUSED:
            return tellLater(requester, JOB_CLEARED, JOB_NOT_ALLOWED);
        case DMR_NOT_ANSWERED:
            if (wasMonitor) self.marked.reset();
            pers_PostRequest1c1d(requester, CallFlag{.on = false});
            return tellLater(requester, JOB_FAILED, JOB_NOT_ANSWERED);
        case DMR_CANCELLED:
            self.last = {};
            return tellLater(requester, JOB_CLEARED, JOB_CANCELLED);
        case DMR_NO_REPEATER:
            self.last = {};
            return tellLater(requester, JOB_FAILED, JOB_NO_REPEATER);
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
        number = dbGet_ProfileOf(choice.channel, profile_statusNumber);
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

void sigCall_RetryPendingStatus() {
    OutgoingStatus status = *std::exchange(self.retry, std::nullopt);
    status.txKind = TX_KIND_AUTOMATIC;
    sigCall_StartStatus(status);
}

void tryAgain(Requester requester) {
    if (self.last.callType != 0 && self.last.number != 0) {
        sigCall_StartByType(TypedCall{self.last});
    } else if (self.retry) {
        sigCall_RetryPendingStatus();
    } else {
        tell(requester, JOB_FAILED, JOB_NOT_STARTED);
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
        sigCall_FinishStatus();
    } else {
        forgetPrepared();
    }
}

void sigCall_OnTypeRequest(const CallTypeRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    if (request.callType == 0) {
        if (request.status == 1) profSet_ChooseNumber(request.channel, request.number);
        return;
    }
    const ParamField* permission = permissionOf(request.callType);
    if (!permission) sysErr_Record(862, request.callType);
    if (!permission || !dbGet_ProfileOf(request.channel, *permission)) {
        return tell(requester, JOB_FAILED, JOB_NOT_ALLOWED);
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
    auto* context = osHeap_New<StatusContext>();
    static_cast<OutgoingStatus&>(*context) = status;
    const ChannelEntry channel = textMsg_ResolveChannel(status.number, nullptr, status.channel);
    context->channel = channel;
    context->isSpecial =
        profSet_AStatusAsksWhoSent(channel) && (status.value == profSet_SpecialStatusB(channel) ||
                                                status.value == profSet_SpecialStatusA(channel));
    context->isAnswered =
        !context->isSpecial && !status.toGroup && dbGet_ProfileOf(channel, profile_statusAnswer);
    pers_StartService(channel, SERVICE_STATUS, status.requester, context, statusService);
}

void sigCall_StartByType(const TypedCall& call) {
    const ServiceKind serviceKind = serviceOf(call.callType);
    if (serviceKind == SERVICE_NONE) {
        sysErr_Record(484, call.callType);
        return sigCall_OnTypeRejected(call.requester, nullptr);
    }
    self.last = call;
    auto* context = osHeap_New<CallTypeContext>();
    static_cast<TypedCall&>(*context) = call;
    pers_StartService(call.channel, serviceKind, call.requester, context, typeService);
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
