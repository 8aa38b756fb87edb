#include "api/calls/apiSessions.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <utility>

#include "api/calls/apiTalk.h"
#include "api/calls/sessionParties.h"
#include "cp/speaker/audioArb.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/trunkNotices.h"
#include "platform/osHeap.h"
#include "settings/profiles.h"

namespace {

constexpr std::string_view ACTIVE = "voice/v0/sessions/active", SESSION = "voice/v0/sessions/*",
                           TALKER = "voice/v0/sessions/*/talker";
constexpr size_t ARCHIVED = 4;

struct Session {
    char id[3];
    CallRecord call;
    SessionProgress progress;
    bool joined;
    bool isActivity;  // one transmission, without a call
};

constinit struct {
    Session* sessions[1 + ARCHIVED];  // the current one first
    std::optional<uint8_t> key;       // by which PERS names the current call, until it ends
    uint8_t count;
    VoiceTalkerRecord own;
    VoiceTalkerRecord remote;
    ChannelEntry channel = PARAM_NO_RECORD;
    bool inEmergency;
    bool transmitting;
    uint32_t keyInUse;
    bool talking;
    bool receiving;
    bool hears;  // also between two calls
} self{};

Session& current() { return *self.sessions[0]; }
void tellOfSession() { coap_ResourceChanged(SESSION, current().id); }
void tellOfTalker() { coap_ResourceChanged(TALKER, current().id); }

// --- Beginning and end

void api_VoiceSessionSetCurrent(bool isActivity, uint8_t key, const CallRecord& told) {
    Session& session = current();
    CallRecord& call = session.call = told;
    self.key = key;
    call.channel = self.channel;
    api_VoiceCompleteParties(&call);
    session.isActivity = isActivity;
    session.joined = isActivity || (call.incoming && api_VoiceIsToMany(call));
    session.progress = call.incoming ? SESSION_RINGING : SESSION_TRYING;
    if (session.joined) session.progress = SESSION_CONNECTED;
    self.remote = {api_VoiceRemoteParty(call), (call.flags & CALL_FLAG_URGENT) != 0};
    self.own = {api_VoiceOwnParty(&call), self.inEmergency};
    if (session.joined && !isActivity) api_VoiceTalkCallConnected();
}

void api_VoiceSessionEnd(uint8_t key) {
    if (self.key != key) return;
    Session& session = current();
    self.key.reset();
    self.talking = self.receiving = false;
    if (!session.isActivity) api_VoiceTalkCallReleased();
    session.isActivity = false;
    if (session.progress <= SESSION_CONNECTED) {
        session.progress = SESSION_TERMINATED;
        tellOfSession();
    }
    tellOfTalker();
    coap_ResourceChanged(ACTIVE);
}

void api_VoiceDropOldestSession() {
    Session* oldest = std::exchange(self.sessions[ARCHIVED], nullptr);
    if (!oldest) return;
    coap_ResourceChanged(SESSION, oldest->id);
    coap_ResourceChanged(TALKER, oldest->id);
    osHeap_Free(oldest);
}

void api_VoiceSessionStart(bool isActivity, uint8_t key, const CallRecord& call) {
    if (self.key == key) return;
    if (self.key && current().progress <= SESSION_CONNECTED) {  // another call has displaced it
        current().progress = SESSION_TERMINATED;
        tellOfSession();
    }
    api_VoiceDropOldestSession();
    std::ranges::rotate(self.sessions, self.sessions + ARCHIVED);
    self.sessions[0] = osHeap_New<Session>();
    snprintf(current().id, sizeof current().id, "%02x", self.count++);
    api_VoiceSessionSetCurrent(isActivity, key, call);
    self.receiving |= self.hears;  // its caller talked before the last call had ended
    coap_ResourceChanged(ACTIVE);
}

// Speech, that is: signalling has call notices too.
bool isCall(const CallRecord& call) {
    constexpr uint32_t types[] = {
        CALL_TYPE_ORDINARY,       CALL_TYPE_EMERGENCY, CALL_TYPE_GROUP,
        CALL_TYPE_PRIORITY,       CALL_TYPE_BROADCAST, CALL_TYPE_INDIVIDUAL,
        CALL_TYPE_SECOND_ADDRESS, CALL_TYPE_ALL,       CALL_TYPE_GROUP_EMERGENCY};
    const uint32_t category = call.entryKind;
    return std::ranges::count(types, call.callType) &&
           (call.incoming || category == TRUNK_CATEGORY_NONE || category == TRUNK_CATEGORY_CALL ||
            category > TRUNK_CATEGORY_TEXT);
}

void api_VoiceSessionOnCallInfo(const CallNotice& notice) {
    if (self.key && current().isActivity) {
        api_VoiceSessionSetCurrent(false, notice.call.holdsRequestLock, notice.call);
        tellOfSession();
        tellOfTalker();
    } else if (isCall(notice.call)) {
        api_VoiceSessionStart(false, notice.call.holdsRequestLock, notice.call);
    }
}

void api_VoiceSessionOnCallEnded(const RequestLockFree& notice) {
    if (self.key && !current().isActivity) api_VoiceSessionEnd(notice.value);
}

// --- Progress

constexpr struct {
    uint32_t reason;  // JobCode or TrunkJobCode
    SessionProgress progress;
} reasons[] = {
    {TRUNK_JOB_WILL_CALL_BACK, SESSION_QUEUED},
    {TRUNK_JOB_QUEUED, SESSION_QUEUED},
    {JOB_WAITS_FOR_CHANNEL, SESSION_QUEUED},
    {TRUNK_JOB_DIVERTED, SESSION_FORWARDED},
    {JOB_CALL_ABORTED, SESSION_TERMINATED},
    {JOB_CALL_OVER, SESSION_TERMINATED},
    {JOB_CANCELLED, SESSION_TERMINATED},
    {JOB_CALL_TAKEN, SESSION_CONNECTED},
    {TRUNK_JOB_UNOBTAINABLE, SESSION_NOT_FOUND},
    {JOB_NO_REPEATER, SESSION_NO_SERVICE},  // or TRUNK_JOB_FAILED
    {TRUNK_JOB_NO_SERVICE, SESSION_NO_SERVICE},
    {TRUNK_JOB_SYSTEM_BUSY, SESSION_BUSY_EVERYWHERE},
    {TRUNK_JOB_PARTY_BUSY, SESSION_BUSY},
    {JOB_NOT_ALLOWED, SESSION_NOT_ALLOWED},  // or TRUNK_JOB_NOT_SUPPORTED
    {JOB_CALL_NOT_REACHED, SESSION_UNAVAILABLE},
    // Nobody sends these.
    {11, SESSION_QUEUED},
    {18, SESSION_CONNECTED},
    {32, SESSION_NOT_ALLOWED},
};

SessionProgress progressOf(const JobResult& result) {
    constexpr SessionProgress ofClass[] = {SESSION_TRYING, SESSION_NO_NEWS,     SESSION_CONNECTED,
                                           SESSION_TRYING, SESSION_IN_PROGRESS, SESSION_RINGING,
                                           SESSION_BUSY};
    if (result.jobClass < std::size(ofClass) && ofClass[result.jobClass]) {
        return ofClass[result.jobClass];
    }
    for (const auto& row : reasons) {
        if (row.reason == result.code) return row.progress;
    }
    return result.jobClass == JOB_FAILED ? SESSION_FAILED : SESSION_NO_NEWS;
}

void api_VoiceSessionOnProgress(const JobNotice& notice) {
    if (self.key != notice.flag || current().isActivity) return;
    Session& session = current();
    SessionProgress progress = progressOf(notice.result);
    if (session.call.incoming && (progress == SESSION_TRYING || progress == SESSION_IN_PROGRESS)) {
        progress = SESSION_RINGING;
    }
    if (progress == SESSION_NO_NEWS || progress == session.progress) return;
    if (session.progress == SESSION_CONNECTED && progress < SESSION_CONNECTED) return;
    session.progress = progress;
    tellOfSession();
    if (progress == SESSION_CONNECTED) api_VoiceTalkCallConnected();
}

// --- Who talks

void api_VoiceSessionStartActivity(bool isReceived) {
    if (self.channel == CHANNEL_OF_SYSTEM) return;
    const uint16_t kind = dbGet_KindOfChannel(self.channel);
    if (kind == PROFILE_KIND_P25 || kind == PROFILE_KIND_DMR_PROFILE) return;  // all are calls
    CallRecord call{.flags = CALL_FLAG_ALL, .incoming = isReceived};
    if (isReceived) call.flags |= CALL_FLAG_JUST_HEARD;
    if (!isReceived && self.inEmergency) call.flags |= CALL_FLAG_URGENT;
    call.called.name.set("all");
    call.called.address.set("all");
    api_VoiceSessionStart(true, 0, call);
}

void setActivity(bool& activity, bool isActive) {
    if (std::exchange(activity, isActive) == isActive) return;
    if (!self.key) {
        if (isActive) api_VoiceSessionStartActivity(&activity == &self.receiving);
    } else if (current().isActivity && !self.talking && !self.receiving) {
        api_VoiceSessionEnd(0);
    } else {
        tellOfTalker();
    }
}

// Both must agree: the transmitter also sends signalling, and a key may wait for it.
void api_VoiceSessionOnTransmit() {
    if (self.transmitting == (self.keyInUse != TALK_KEY_NONE)) {
        setActivity(self.talking, self.transmitting);
    }
}

void onTransmit(const TransmitNotice& notice) {
    if (notice.on > TRANSMIT_ABORTED && notice.on != TRANSMIT_OVER) return;
    self.transmitting = notice.on == TRANSMIT_ON;
    api_VoiceSessionOnTransmit();
}

void onKeyInUse(const TalkRouteNotice& notice) {
    self.keyInUse = notice.source;
    api_VoiceSessionOnTransmit();
}

void onAudio(bool isHeard, uint16_t requests, uint16_t inhibits) {
    constexpr uint32_t SOURCE_RECEIVER = 0, SOURCE_BEARER = 1, SOURCE_TRANSMITTER = 7;
    const bool onBearer = self.sessions[0] && current().call.bearer != 0;
    self.hears = isHeard && requests >> (onBearer ? SOURCE_BEARER : SOURCE_RECEIVER) & 1;
    if (isHeard || !(inhibits >> SOURCE_TRANSMITTER & 1)) setActivity(self.receiving, self.hears);
}
void api_VoiceSessionPostReceive(bool isHeard, uint16_t requests, uint16_t inhibits) {  // in CP
    osMsg_Call<onAudio>(TASK_ID_PERS, isHeard, requests, inhibits);
}

void api_VoiceSessionOnTalker(const CallPresentation& notice) {
    if (!self.key) return;
    CallRecord& call = current().call;
    const NameRecord talker = api_VoiceTalkerOf(call, notice.caller);
    if (current().isActivity && call.calling.address.length == 0) {
        call.calling.name = talker.name;
        call.calling.number = talker.number;
        call.calling.address.set(talker.shortName.text);
        tellOfSession();
    }
    const bool isPartner =
        !api_VoiceIsToMany(call) && (call.lineType == CALL_LINE_PHONE || !notice.shown);
    if (!isPartner) self.remote.party = talker;
    tellOfTalker();
}

void onSelection(const SelectionNotice& notice) { self.channel = notice.channel; }

void onEmergency(const EmergencyNotice& notice) {
    if (notice.code > EMERGENCY_NOTICE_OVER) return;
    self.own.emergency = self.inEmergency = notice.code != EMERGENCY_NOTICE_OVER;
}

// --- Resources

Session* api_VoiceSessionFind(std::string_view id) {
    for (Session* session : self.sessions) {
        if (session && session->id == id) return session;
    }
    return nullptr;
}
bool isSession(std::string_view id) { return api_VoiceSessionFind(id); }

ApiResult getActive(const ApiQuery&, ApiAnswer& answer) {
    if (self.key) {
        snprintf(answer.location, sizeof answer.location, "voice/v0/sessions/%s", current().id);
    }
    return API_DONE;
}

ApiResult api_VoiceSessionGetInfo(const ApiQuery& query, api_SessionInfo& out) {
    const Session* session = api_VoiceSessionFind(query.member);
    if (!session) return api_Refuse(COAP_NOT_FOUND, "Session info not found");
    const CallRecord& call = session->call;
    out = {.has_progress = true,
           .progress = session->progress,
           .has_incoming = true,
           .incoming = call.incoming != 0,
           .has_priority = true,
           .priority = (call.flags & CALL_FLAG_PRIORITY) / 2u,
           .has_emergency = !(call.incoming && call.flags & CALL_FLAG_JUST_HEARD),
           .emergency = (call.flags & CALL_FLAG_URGENT) != 0,
           .has_open_microphone = true,
           .open_microphone = call.emergency != 0,
           .has_automatic_answer = true,
           .automatic_answer = call.emergency != 0};
    api_VoiceDescribeParties(call, &out);
    return API_DONE;
}

ApiResult api_VoiceTalkerGet(const ApiQuery& query, api_TalkerStatus& out) {
    if (query.member != current().id || !self.key) return API_DONE;
    const CallRecord& call = current().call;
    if (!self.receiving && !self.talking && !call.emergency) return API_DONE;
    out.has_remote = out.remote = self.receiving;
    out.has_own = out.own = !self.receiving;
    if (self.receiving && call.incoming && call.flags & CALL_FLAG_JUST_HEARD) return API_DONE;
    const VoiceTalkerRecord& talker = self.receiving ? self.remote : self.own;
    out.has_emergency = true;
    out.emergency = talker.emergency;
    out.has_talker = talker.party.name.length != 0 || talker.party.shortName.length != 0;
    api_VoiceDescribeTalker(call, talker.party, self.receiving ? TALKER_REMOTE : TALKER_OWN,
                            current().progress != SESSION_TERMINATED, &out.talker);
    return API_DONE;
}

void control(CallControlOperation operation) {
    pers_PostFor(api_Requester(API_HOST_CALLS),
                 CallControl{.operation = operation, .option = *self.key});
}

// Null: an application may answer it, or leave it.
const char* whyNotOpen(std::string_view id) {
    if (id != current().id || !self.key || current().progress == SESSION_TERMINATED) {
        return "Session is terminated";
    }
    return current().isActivity ? "Session is Tx based" : nullptr;
}

ApiResult join(const ApiQuery& query, ApiAnswer& answer) {
    if (const char* why = whyNotOpen(query.member)) return api_Refuse(COAP_UNAVAILABLE, "%s", why);
    Session& session = current();
    if (session.progress == SESSION_CONNECTED) return API_DONE;
    if (!session.call.incoming) return api_Refuse(COAP_UNAVAILABLE, "Can't answer own call");
    if (session.progress != SESSION_RINGING) {
        return api_Refuse(COAP_UNAVAILABLE, "Can't answer unless ringing");
    }
    if (!std::exchange(session.joined, true)) answer.code = COAP_CREATED;
    control(CALL_CONTROL_ANSWER);
    return API_DONE;
}

ApiResult leave(const ApiQuery& query) {
    if (const char* why = whyNotOpen(query.member)) return api_Refuse(COAP_UNAVAILABLE, "%s", why);
    current().joined = false;
    control(CALL_CONTROL_CANCEL);
    control(CALL_CONTROL_END);
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = ACTIVE, .observable = true, .get = acts<getActive>},
    {.path = SESSION,
     .observable = true,
     .get = answers<api_VoiceSessionGetInfo>,
     .has = isSession},
    {.path = "voice/v0/sessions/*/membership",
     .put = acts<join>,
     .del = acts<leave>,
     .has = isSession,
     .calls = true},
    {.path = TALKER, .observable = true, .get = answers<api_VoiceTalkerGet>, .has = isSession},
};

constexpr MsgRow notices[] = {
    on<JobNotice::ID, api_VoiceSessionOnProgress>,
    on<CallNotice::ID, api_VoiceSessionOnCallInfo>,
    on<RequestLockFree::ID, api_VoiceSessionOnCallEnded>,
    on<CallPresentation::ID, api_VoiceSessionOnTalker>,
    on<TransmitNotice::ID, onTransmit>,
    on<TalkRouteNotice::ID, onKeyInUse>,
    on<SelectionNotice::ID, onSelection>,
    on<EmergencyNotice::ID, onEmergency>,
};

void start() { audioArb_AddListener(api_VoiceSessionPostReceive); }

}  // namespace

constexpr ApiFamily api_Sessions = {resources, notices, start};
