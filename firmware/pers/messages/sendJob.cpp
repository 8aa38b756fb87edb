#include "pers/messages/sendJob.h"

#include <algorithm>
#include <utility>

#include "hal/dsp/toneGen.h"
#include "pers/calls/callRequests.h"
#include "pers/calls/signallingTx.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/scanControl.h"
#include "pers/messages/openLines.h"
#include "pers/messages/toneSend.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"

enum SendJobState : uint8_t {
    JOB_IDLE,
    JOB_WAITING,   // for the digits that disconnect to go out
    JOB_STARTING,  // for those that connect
    JOB_ON_AIR,    // connected: for the word to dial
    JOB_SENDING,
};

struct SendJob {
    SendJobState state;
    bool isQueued;  // its service hasn't started yet
    bool stopsEarly;
    bool hangsUp;  // as soon as its tones have gone out
    bool mayBeConnected;
    bool takesLine;  // which was still to be hung up
    CallClient client;
    ChannelEntry channel;
    uint16_t key;
    SendJobMode mode;
    ToneSendMode kind;
    char text[TONE_GEN_MOST_ELEMENTS + 1];
    const SigTxOps* liveOps;
    CallOutcome outcome;
    CallFailure result;
    SoftTimer* timer;
};

namespace {

constexpr size_t JOBS = 4;
constexpr uint16_t KEY_OF_TEXTS = 221;  // and of live tones; other keys are stored targets
constexpr uint32_t DIAL_WITHIN_MS = 30'000;

struct JobService {
    SendJob* job;
    bool hasStarted;
    bool hasSent;
    bool isAwaited;  // by a newcomer
};

struct Connection {
    uint16_t key;
    ChannelEntry channel;
    bool isDialled;  // perhaps by an earlier call
    bool isCall;     // else only a status has been sent

    bool operator==(const Connection& other) const {
        return key == other.key && channel == other.channel;
    }
};

constinit struct {
    SendJob jobs[JOBS];
    SendJob* newest;
    JobService* sending;  // null: its service has ended meanwhile
    BoundedList<Connection, JOBS> connections;
    bool showsConnection;
} self{};

// --- Connections

// Keys dial freely on some channels, and that is no connection to wait in.
bool dialsFreely() {
    uint16_t profile;
    const SendJob* job = self.newest;
    return job && job->kind == TONE_SEND_LIVE && dbGet_FindProfile(job->channel, &profile) &&
           !dbGet_DtmfCallsListed(profile) && dbGet_DtmfCallsOthers(profile);
}
bool sendJob_ActiveOnHead() {
    return !self.newest || (!dbGet_IsDmrChannel(self.newest->channel) && !dialsFreely());
}

void sendJob_UpdateOnAir() {
    const bool connected = sendJob_AnyOnAir();
    sendJob_ShowConnection();
    if (std::exchange(self.showsConnection, connected) == connected) return;
    pers_PostRequest1c4b(ToneSendState{.state = connected});
    if (connected) {
        if (sendJob_ActiveOnHead()) chanLevel_Open(MONITOR_FOR_TONES);
        return;
    }
    persScan_LetGo(HELD_BY_TELEPHONE);
    if (chanLevel_IsOpenFor(MONITOR_FOR_TONES)) chanLevel_Close(MONITOR_FOR_TONES);
    if (chanLevel_IsOpenFor(MONITOR_FOR_CALL)) return;
    pers_PostResultNotice({.result = {JOB_CLEARED, JOB_CALL_OVER}});
}

// One that has never been connected is only known to be under way.
void tellGivenUp() {
    if (!self.showsConnection) pers_PostResultNotice({.result = {JOB_CLEARED, JOB_CALL_OVER}});
}

void forget(const Connection& connection) {
    auto& connections = self.connections;
    connections.count = std::ranges::remove(connections, connection).begin() - connections.begin();
}
bool isDialled(const SendJob& job) {
    const Connection wanted{job.key, job.channel};
    return std::ranges::any_of(self.connections, [&](const Connection& connection) {
        return connection == wanted && connection.isDialled;
    });
}
void sendJob_AddKey(const SendJob& job) {
    const bool dials = job.state == JOB_SENDING || job.takesLine || isDialled(job);
    const bool hasLine = dbGet_StatusDigitCount(job.channel, job.key, TONE_PART_DISCONNECT) != 0;
    forget({job.key, job.channel});
    if (self.connections.full()) self.connections.dropFirst();
    self.connections.add({job.key, job.channel, dials, hasLine || job.kind != TONE_SEND_STORED});
    sendJob_UpdateOnAir();
    // A scan that goes on would hang up.
    if (hasLine && sendJob_ActiveOnHead()) persScan_Hold(HELD_BY_TELEPHONE);
}
void sendJob_RemoveKey(const Connection& connection) {
    forget(connection);
    sendJob_UpdateOnAir();
}

// --- The end of a job

// Its service keeps the channel for the connection, unless there is none or a newcomer waits.
void tellService(Indication indication) {
    JobService* service = std::exchange(self.sending, nullptr);
    if (!service) return;
    service->hasSent = true;
    if (pers_CurrentServiceData() == service) pers_RaiseIndication(indication);
}

void sendJob_Finish(SendJob& job) {
    job.state = JOB_IDLE;
    if (job.timer) osTimer_Stop(job.timer);
    callReq_Complete(job.client, job.outcome, job.result);
}

void setResult(SendJob& job, CallOutcome outcome, CallFailure result) {
    job.outcome = outcome;
    job.result = result;
}

// What becomes of the line of a connected job.
enum LineEnd : uint8_t { LINE_IS_HUNG_UP, LINE_IS_LEFT, LINE_GOES_ON };

void stop(SendJob& job, LineEnd end) {
    if (job.state == JOB_IDLE || job.isQueued || job.kind == TONE_SEND_LIVE) return;
    setResult(job, CALL_CANCELLED, CALL_STOPPED);
    job.stopsEarly = true;
    if (job.state != JOB_ON_AIR) return;
    if (end == LINE_GOES_ON) setResult(job, CALL_DONE, CALL_NO_REASON);
    if (end == LINE_IS_HUNG_UP) openLine_HangUp(job.channel, job.key);
    sendJob_Finish(job);
    if (end != LINE_GOES_ON) sendJob_RemoveKey({job.key, job.channel});
}
void sendJob_Stop(SendJob& job) { stop(job, LINE_IS_HUNG_UP); }

// Digits that the user types go to the line that stands, and so does a second call to the same one.
void sendJob_StopOthers(const SendJob& job) {
    const auto endOf = [&](const SendJob& other) {
        if (other.channel != job.channel) return LINE_IS_HUNG_UP;
        const bool isAnother = job.kind == TONE_SEND_STORED && job.key != other.key;
        return isAnother ? LINE_IS_LEFT : LINE_GOES_ON;
    };
    for (SendJob& other : self.jobs) {
        if (&other != &job) stop(other, endOf(other));
    }
}

// --- Its tones

void publish(const SendJob& job, bool asksUser) {
    pers_PostRequest1c4c(
        job.client.requester,
        ToneSendNotice{
            .channel = job.channel, .state = job.mode, .word = job.key, .flag = asksUser});
}

void awaitWordToDial(SendJob& job) {
    job.state = JOB_ON_AIR;
    if (job.stopsEarly) return sendJob_Stop(job);
    const auto post = [](const uintptr_t* late) {
        osMsg_Send(TASK_ID_PERS, SendJobLate{.job = reinterpret_cast<SendJob*>(*late)});
    };
    if (!job.timer) job.timer = osTimer_CreateCallbackArg(post, reinterpret_cast<uintptr_t>(&job));
    osTimer_Start(job.timer, DIAL_WITHIN_MS);
}

void onSent(SendJob& job) {
    if (job.hangsUp) {
        openLine_HangUp(job.channel, job.key);
        tellGivenUp();
    }
    if (job.state == JOB_WAITING) setResult(job, CALL_DONE, CALL_NO_REASON);
    if (job.state == JOB_WAITING || job.hangsUp) {
        sendJob_RemoveKey({job.key, job.channel});
    } else if (job.kind != TONE_SEND_LIVE) {
        sendJob_AddKey(job);
        sendJob_StopOthers(job);
    }
    const bool connects = job.state == JOB_STARTING && !job.hangsUp;
    if (job.kind != TONE_SEND_LIVE) {
        publish(job, connects && dbGet_DtmfCallsListed(dbGet_ProfileOfEntry(job.channel)));
    }
    if (connects) return awaitWordToDial(job);
    sendJob_Finish(job);
}

void send(SendJob& job, SendJobState state);

void sendJob_OnSendResult(SendJob* job, ToneSendResult result) {
    if (result == TONES_NOTHING_TO_SEND && job->state == JOB_STARTING) {
        job->mode = JOB_DIALS;
        return send(*job, JOB_SENDING);
    }
    if (job->liveOps && job->liveOps->finished) job->liveOps->finished();
    if (result != TONES_NOT_SENT) {
        onSent(*job);
        return tellService(INDICATION_TONE_JOB_MOVED_ON);
    }
    setResult(*job, CALL_FAILED, CALL_REFUSED);
    if (job->mayBeConnected) {
        openLine_HangUp(job->channel, job->key);
        tellGivenUp();
    }
    sendJob_RemoveKey({job->key, job->channel});
    sendJob_Finish(*job);
    tellService(INDICATION_TONES_FAILED);
}

void sendJob_OnStarted(SendJob* job) {
    if (job->kind == TONE_SEND_LIVE) {
        sendJob_AddKey(*job);
        if (job->liveOps->started) job->liveOps->started();
    } else if (job->mode != JOB_DISCONNECTS) {
        job->mayBeConnected = true;
        if (job->kind == TONE_SEND_STORED) job->takesLine = openLine_Reuse(job->channel);
        callReq_PostProgress(job->client.requester, job->channel);
    }
}

void send(SendJob& job, SendJobState state) {
    static constexpr ToneSendOps ops{sendJob_OnStarted, sendJob_OnSendResult};
    job.state = state;
    ToneSendBlock block{.mode = TONE_SEND_STORED, .part = TONE_PART_CONNECT, .target = job.key};
    if (state == JOB_WAITING) block.part = TONE_PART_DISCONNECT;
    if (state == JOB_SENDING) block = {job.kind, TONE_PART_NUMBER, job.key, job.text};
    toneSend_Start(block, job.channel, ops, &job);
}

// --- Its service

JobService& serviceOf(void* data) { return *static_cast<JobService*>(data); }

// One that is connected stays so, and hears of its end later. Who wanted to hang up tries again.
void giveUp(SendJob& job, CallOutcome outcome, CallFailure result) {
    job.isQueued = false;
    setResult(job, outcome, result);
    if (job.state == JOB_IDLE || job.mode == JOB_DISCONNECTS) return sendJob_Finish(job);
    // Its time may have run out while the service waited.
    if (job.state == JOB_ON_AIR && !osTimer_IsRunning(job.timer)) sendJob_Stop(job);
}

void sendJob_OnServiceStart(void* data) {
    JobService& service = serviceOf(data);
    SendJob& job = *service.job;
    service.hasStarted = true;
    if (toneSend_IsBusy()) {
        giveUp(job, CALL_FAILED, CALL_SENDER_BUSY);
        service.hasSent = true;
        pers_RaiseIndication(INDICATION_TONES_FAILED);
        return;
    }
    job.isQueued = false;
    self.sending = &service;
    if (job.mode == JOB_DISCONNECTS) return send(job, JOB_WAITING);
    if (job.state == JOB_ON_AIR) job.mode = JOB_DIALS;
    send(job, job.mode == JOB_CONNECTS ? JOB_STARTING : JOB_SENDING);
}

// What is meant for the service below ends this one too, and goes on to that.
IndicationAnswer sendJob_OnServiceFilter(Indication indication, void* data) {
    const JobService& service = serviceOf(data);
    if (!service.hasStarted) return INDICATION_IGNORED;
    if (indication == INDICATION_TONE_JOB_MOVED_ON) {
        const bool keeps = sendJob_AnyOnAir() && sendJob_ActiveOnHead() && !service.isAwaited;
        return keeps ? INDICATION_IGNORED : INDICATION_ACCEPTED;
    }
    const bool isOwn = indication == INDICATION_TONES_FAILED ||
                       indication == INDICATION_LIVE_TONE_OVER || indication == INDICATION_MAKE_WAY;
    return isOwn ? INDICATION_ACCEPTED : INDICATION_ACCEPTED_BY_ALL;
}

ArbitrateAnswer sendJob_OnServiceArbitrate(bool forNewcomer, ServiceKind newcomer, void* data) {
    JobService& service = serviceOf(data);
    if (!forNewcomer || newcomer != SERVICE_TONES) {
        return pers_QueryType6RequestLock() ? ARBITRATE_WAIT : ARBITRATE_YIELD;
    }
    if (service.hasSent) return ARBITRATE_YIELD;
    service.isAwaited = true;
    return ARBITRATE_WAIT;
}

constexpr ServiceHandlers serviceHandlers = {
    .start = sendJob_OnServiceStart,
    .end =
        [](Requester, void* data, uint32_t) {
            const JobService& service = serviceOf(data);
            if (!service.hasStarted) giveUp(*service.job, CALL_FAILED, CALL_NO_CHANNEL);
        },
    .filter = sendJob_OnServiceFilter,
    .arbitrate = sendJob_OnServiceArbitrate,
    .rejected = [](Requester,
                   void* data) { giveUp(*serviceOf(data).job, CALL_CANCELLED, CALL_STOPPED); },
    .releaseData =
        [](void* data) {
            if (data == self.sending) self.sending = nullptr;
            return true;
        },
};

// The one that has connected for this requester goes on; else any that is free.
SendJob* findJob(Requester requester, const Connection& wanted) {
    SendJob* found = nullptr;
    for (SendJob& job : self.jobs) {
        if (job.isQueued) continue;
        const Requester own = job.client.requester;
        const bool isHis = own.unit == requester.unit && own.host == requester.host;
        const bool isSame = wanted == Connection{job.key, job.channel};
        if (job.state == JOB_ON_AIR && isSame && isHis) return &job;
        if (job.state == JOB_IDLE) found = &job;
    }
    return found;
}

void sendJob_Submit(const SendJob& wanted) {
    const Connection connection{wanted.key, wanted.channel};
    SendJob* job = findJob(wanted.client.requester, connection);
    if (!job) return callReq_Complete(wanted.client, CALL_FAILED, CALL_REFUSED);
    const SendJob former = std::exchange(*job, wanted);
    // Whoever has had the line connected would else wait for its end for good.
    if (former.state == JOB_ON_AIR && former.client.done) {
        former.client.done(CALL_DONE, CALL_NO_REASON);
    }
    job->state = former.state;
    job->timer = former.timer;
    job->mayBeConnected =
        wanted.mode != JOB_DISCONNECTS && std::ranges::count(self.connections, connection) != 0;
    job->isQueued = true;
    self.newest = job;
    auto* service = osHeap_New<JobService>();
    service->job = job;
    pers_StartService(job->channel, SERVICE_TONES, job->client.requester, service, serviceHandlers);
}

bool isSent(const SendJob& job) { return job.state == JOB_STARTING || job.state == JOB_SENDING; }

// The connection stands until its digits have gone out, if there are such.
void disconnect(const Connection& connection) {
    if (openLine_HangUp(connection.channel, connection.key)) return;
    sendJob_RemoveKey(connection);
    if (pers_CurrentServiceKind() == SERVICE_TONES) pers_RaiseIndication(INDICATION_LIVE_TONE_OVER);
}

}  // namespace

void sendJob_SubmitText(const CallClient& client, ChannelEntry channel, SendJobMode mode,
                        const char* text) {
    SendJob job{.client = client, .channel = channel, .key = KEY_OF_TEXTS, .mode = mode};
    job.kind = TONE_SEND_TEXT;
    const size_t length = baseLib_Strlcpy(job.text, text, sizeof job.text);
    if (length == 0 || length >= sizeof job.text) {
        return callReq_Complete(client, CALL_FAILED, CALL_NONE_TO_MAKE);
    }
    sendJob_Submit(job);
}

void sendJob_SubmitStored(const CallClient& client, ChannelEntry channel, uint16_t target,
                          SendJobMode mode) {
    if (!dbGet_HasStatusDigits(channel, target)) {
        return callReq_Complete(client, CALL_FAILED, CALL_NONE_TO_MAKE);
    }
    sendJob_Submit({.client = client,
                    .channel = channel,
                    .key = target,
                    .mode = mode,
                    .kind = TONE_SEND_STORED});
}

void sendJob_SubmitLive(const CallClient& client, ChannelEntry channel, const SigTxOps& ops) {
    sendJob_Submit({.client = client,
                    .channel = channel,
                    .key = KEY_OF_TEXTS,
                    .mode = JOB_DIALS,
                    .kind = TONE_SEND_LIVE,
                    .liveOps = &ops});
}

void sendJob_ShowConnection() {
    if (sendJob_AnyOnAir()) pers_PostResultNotice({.result = {JOB_CONNECTED}});
}

void sendJob_StopAll() { std::ranges::for_each(self.jobs, sendJob_Stop); }
bool sendJob_AnyOnAir() { return !self.connections.empty(); }
bool sendJob_IsInCall() { return std::ranges::any_of(self.connections, &Connection::isCall); }
bool sendJob_IsCalling(ChannelEntry channel) {
    return std::ranges::any_of(self.jobs, [&](const SendJob& job) {
        const bool isUnderWay = job.isQueued || isSent(job);
        return isUnderWay && job.channel == channel && job.kind == TONE_SEND_STORED &&
               job.mode != JOB_DISCONNECTS;
    });
}

void sendJob_LeaveUndialled() {
    for (SendJob& job : self.jobs) {
        if (job.state == JOB_ON_AIR) stop(job, isDialled(job) ? LINE_IS_HUNG_UP : LINE_IS_LEFT);
    }
}

void sendJob_Refresh() {
    sendJob_LeaveUndialled();
    for (const Connection& connection : std::exchange(self.connections, {})) {
        openLine_HangUp(connection.channel, connection.key);
    }
    sendJob_UpdateOnAir();
}
void sendJob_OnNormalTimer() {
    for (SendJob& job : self.jobs) {
        if (job.state == JOB_ON_AIR) sendJob_Stop(job);
    }
    sendJob_Refresh();
}

void sendJob_HangUp() {
    for (SendJob& job : self.jobs) {
        if (isSent(job)) job.hangsUp = true;
    }
    for (const Connection& connection : self.connections) {
        openLine_HangUp(connection.channel, connection.key);
    }
}

// What has been typed amid a telephone call is a connection, too.
void sendJob_OnKeyRequest() {
    const auto connections = self.connections;
    for (const Connection& connection : connections) disconnect(connection);
}

// The answer whether to dial. It comes too late when the connection has ended meanwhile.
void sendJob_OnStoredRequest(const ToneSendRequest& request) {
    if (request.subject != JOB_DIALS && request.subject != JOB_DISCONNECTS) return;
    const auto isAsked = [&](const Connection& connection) {
        return connection.key == request.value && connection.channel == request.target;
    };
    if (std::ranges::none_of(self.connections, isAsked)) return;
    const ChannelEntry channel{request.target};
    const auto target = static_cast<uint16_t>(request.value);
    if (request.subject == JOB_DISCONNECTS) return disconnect({target, channel});
    sendJob_SubmitStored({{baseLib_OwnUnitAddress(), 0}, nullptr, SEND_ROUTE_TONES}, channel,
                         target, JOB_DIALS);
}

void sendJob_OnTimeoutMessage(const SendJobLate& message) {
    SendJob& job = *message.job;
    if (job.state == JOB_ON_AIR && !osTimer_IsRunning(job.timer)) sendJob_Stop(job);
}
