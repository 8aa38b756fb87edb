#include "api/bearer/voiceBearer.h"

#include <algorithm>
#include <utility>

#include "api/bearer/apiClient.h"
#include "platform/osHeap.h"

namespace {

constexpr char SESSION[] = "/sessions/%u", MEMBERSHIP[] = "/sessions/%u/membership";
constexpr char INTENT[] = "/talk/intent", TONE[] = "/dtmf-tone";

struct VoiceBearerSession {  // one that the radio takes part in
    uint32_t bearer;
    CallControlRecord record;  // as the bearer tells it; without a session id the place is free
    BearerObservation info;
    BearerObservation talker;
    uintptr_t laterAnswer;  // the SessionRequest that has replaced the first one
};

struct ListWalk {  // makes a record of each entry in a bearer's list of sessions
    BoundedList<api_SessionRef, BEARER_MOST_SESSIONS> entries;
    size_t position;
    BearerTicket fetch;  // 0: none is under way
    bool isOutdated;
    BoundedList<CallControlRecord, BEARER_MOST_SESSIONS> records;
};

struct Bearer {
    uint32_t talkSession;
    BearerTicket talkRequest;
    BearerObservation talk;
    BearerObservation list;
    ListWalk walk;
};

struct SessionRequest {  // from osHeap_, until its answer comes
    uint32_t bearer;
    uint32_t sessionId;
    uint32_t code;
    Membership membership;
    VoiceReport report;
};

constinit struct {
    VoiceReport hook;
    SessionListListener listener;
    Bearer bearers[BEARER_PLACES];
    VoiceBearerSession sessions[10];
    BearerTicket dial;
} self{};

Bearer& bearerAt(uint32_t bearer) {
    if (bearer >= BEARER_PLACES) sysErr_FatalStop(bearer, BEARER_PLACES);
    return self.bearers[bearer];
}

BearerPath pathOf(uint32_t bearer, const char* pattern, uint32_t sessionId = 0) {
    return apiClient_Path(bearer, ENDPOINT_VOICE, pattern, sessionId);
}

void apiBearer_CallVoiceHook(uint32_t bearer, const CallControlRecord& record) {
    if (self.hook) self.hook(bearer, record);
}

void report(uint32_t bearer, uint32_t sessionId, ExtCallEvent event) {
    apiBearer_CallVoiceHook(bearer, {.sessionId = sessionId, .event = event});
}

// --- What a bearer says of a session

ExtCallEvent api_VoiceBearerProgressToReport(uint32_t progress) {
    constexpr struct {
        uint32_t progress;
        ExtCallEvent event;
    } rows[] = {
        {100, EXT_EVENT_TRYING},         {180, EXT_EVENT_RINGING},
        {182, EXT_EVENT_QUEUED},         {302, EXT_EVENT_DIVERTED},
        {400, EXT_EVENT_NOT_FOUND},      {401, EXT_EVENT_FORBIDDEN},
        {403, EXT_EVENT_FORBIDDEN},      {404, EXT_EVENT_UNOBTAINABLE},
        {408, EXT_EVENT_UNOBTAINABLE},   {481, EXT_EVENT_ENDED},
        {486, EXT_EVENT_BUSY},           {487, EXT_EVENT_ENDED},
        {488, EXT_EVENT_NOT_ACCEPTABLE}, {503, EXT_EVENT_NO_SERVICE},
    };
    for (const auto& row : rows) {
        if (row.progress == progress) return row.event;
    }
    if (progress / 100 == 2) return EXT_EVENT_CONNECTED;
    return progress / 100 == 1 || progress / 100 == 3 ? EXT_EVENT_NONE : EXT_EVENT_UNEXPECTED;
}

bool api_VoiceBearerDecodeSessionInfo(const ClientResponse& response, CallControlRecord* record) {
    api_SessionInfo info{};
    const bool isWhole = apiClient_Read(response, &info) && info.called.has_text;
    if (!isWhole || info.called.uri_count == 0) return false;
    *record = {.sessionId = record->sessionId,
               .originatedHere = info.incoming,  // as the bearer sees it
               .emergency = info.emergency,
               .receiveOnly = info.caller_talks_only,
               .priorityLevel = static_cast<uint8_t>(std::min<uint32_t>(info.priority, 3)),
               .event = api_VoiceBearerProgressToReport(info.progress),
               .code = info.state_code,
               .autoAnswer = info.automatic_answer};
    AddressRecord divertedTo;
    if (pbw_GetAddress(info.diverted_to, &divertedTo)) record->forwardedTo = divertedTo;
    record->unit = pbw_GetCaller(info.calling);
    return pbw_GetAddress(info.called, &record->party);
}

// --- Sessions that the radio takes part in

VoiceBearerSession* findSession(uint32_t bearer, uint32_t sessionId) {
    for (VoiceBearerSession& session : self.sessions) {
        if (session.bearer == bearer && session.record.sessionId == sessionId) return &session;
    }
    return nullptr;
}

void api_VoiceBearerEndSession(uint32_t bearer, uint32_t sessionId) {
    VoiceBearerSession* session = findSession(bearer, sessionId);
    if (!session) return;
    apiClient_EndObservation(&session->info);
    apiClient_EndObservation(&session->talker);
    *session = {};
    Bearer& state = bearerAt(bearer);
    if (state.talkSession != sessionId) return;
    state.talkSession = 0;
    // A wish to talk that is still on its way would count in the bearer's next call.
    if (std::exchange(state.talkRequest, 0) != 0)
        apiClient_Send({COAP_DELETE, pathOf(bearer, INTENT)});
}

void api_VoiceBearerOnSessionInfo(const ClientResponse& response, uintptr_t place) {
    VoiceBearerSession& session = self.sessions[place];
    const uint32_t bearer = session.bearer;
    CallControlRecord record = {.sessionId = session.record.sessionId};
    if (response.code == COAP_FORBIDDEN)
        return report(bearer, record.sessionId, EXT_EVENT_FORBIDDEN);
    if (response.code == COAP_NOT_FOUND)
        return report(bearer, record.sessionId, EXT_EVENT_NOT_FOUND);
    if (!api_VoiceBearerDecodeSessionInfo(response, &record)) return;
    session.record = record;
    if (record.event == EXT_EVENT_ENDED) api_VoiceBearerEndSession(bearer, record.sessionId);
    if (record.event != EXT_EVENT_NONE) apiBearer_CallVoiceHook(bearer, record);
}

void api_VoiceBearerOnTalkerStatus(const ClientResponse& response, uintptr_t place) {
    const VoiceBearerSession& session = self.sessions[place];
    api_TalkerStatus status{};
    if (!apiClient_Read(response, &status)) return;
    apiBearer_CallVoiceHook(session.bearer,
                            {.sessionId = session.record.sessionId,
                             .unit = pbw_GetCaller(status.talker),
                             .emergency = status.emergency,
                             .event = status.remote ? EXT_EVENT_TALKER : EXT_EVENT_TALKER_ENDED});
}

void api_VoiceBearerAddSession(uint32_t bearer, uint32_t sessionId) {
    if (findSession(bearer, sessionId)) return;
    VoiceBearerSession* session = findSession(BEARER_OWN, 0);
    if (!session) {
        sysErr_Record(COAP_UNAVAILABLE, bearer, sessionId);
        return;
    }
    *session = {bearer, {.sessionId = sessionId}};
    const auto place = static_cast<uintptr_t>(session - self.sessions);
    apiClient_Observe(&session->info, {pathOf(bearer, SESSION, sessionId),
                                       api_VoiceBearerOnSessionInfo, place, PACE_EVERY_CHANGE});
    apiClient_Observe(&session->talker,
                      {pathOf(bearer, "/sessions/%u/talker", sessionId),
                       api_VoiceBearerOnTalkerStatus, place, PACE_EVERY_CHANGE, true});
    bearerAt(bearer).talkSession = sessionId;
    apiClient_Renew(&bearerAt(bearer).talk);  // a wish of the last call may have come late
}

// --- Dialling

ExtCallEvent eventOfDialRefusal(CoapCode code) {
    if (code == COAP_BAD_REQUEST) return EXT_EVENT_NOT_ACCEPTABLE;
    if (code == COAP_FORBIDDEN) return EXT_EVENT_FORBIDDEN;
    const bool isLost =
        code == COAP_CREATED || code == COAP_UNAVAILABLE || code == COAP_NO_RESPONSE;
    return isLost ? EXT_EVENT_NO_SERVICE : EXT_EVENT_UNEXPECTED;
}

void api_VoiceBearerOnDialResponse(const ClientResponse& response, BearerTicket ticket) {
    const uint32_t bearer = apiClient_BearerOf(ticket);
    uint32_t sessionId = 0;
    const bool isMade = response.code == COAP_CREATED &&
                        api_LastPathNumber(response.locationPath, &sessionId) && sessionId != 0;
    if (ticket != self.dial) {  // the caller has given up
        if (isMade && !findSession(bearer, sessionId)) {
            apiClient_Send({COAP_DELETE, pathOf(bearer, MEMBERSHIP, sessionId)});
        }
        return;
    }
    self.dial = 0;
    if (!isMade) return report(bearer, 0, eventOfDialRefusal(response.code));
    api_VoiceBearerAddSession(bearer, sessionId);
    report(bearer, sessionId, EXT_EVENT_TRYING);
}

void api_VoiceBearerDial(uint32_t bearer, const CallControlRecord& record) {
    api_Dial dial = {.has_target = true,
                     .has_priority = true,
                     .priority = record.priorityLevel,
                     .has_emergency = true,
                     .emergency = record.emergency,
                     .has_caller_talks_only = true,
                     .caller_talks_only = record.receiveOnly,
                     .has_talk = true,
                     .talk = record.talkRequested};
    const BearerRequest request = {COAP_POST, pathOf(bearer, "/dialler"),
                                   api_VoiceBearerOnDialResponse, apiClient_NewTicket(bearer),
                                   true};
    if (!addr_ToUri(dial.target, sizeof dial.target, record.party) ||
        !apiClient_SendPayload(request, dial)) {
        return report(bearer, 0, EXT_EVENT_NO_SERVICE);
    }
    self.dial = request.argument;
}

// --- Membership

uintptr_t keep(const SessionRequest& request) {
    SessionRequest* kept = osHeap_New<SessionRequest>();
    *kept = request;
    return reinterpret_cast<uintptr_t>(kept);
}

SessionRequest takeBack(uintptr_t argument) {
    auto* kept = reinterpret_cast<SessionRequest*>(argument);
    const SessionRequest request = *kept;
    osHeap_Free(kept);
    return request;
}

ExtCallEvent eventOfMembership(Membership membership, CoapCode code) {
    const bool joins = membership == MEMBERSHIP_ACCEPT;
    if (code == COAP_DELETED) return EXT_EVENT_REFUSAL_TAKEN;
    if (code != COAP_CREATED && code != COAP_CHANGED) {
        return joins ? EXT_EVENT_NOT_JOINED : EXT_EVENT_NO_SERVICE;
    }
    if (membership == MEMBERSHIP_RINGING) return EXT_EVENT_NONE;
    if (membership == MEMBERSHIP_NOT_NOW) return EXT_EVENT_QUEUED;
    return joins ? EXT_EVENT_JOINED : EXT_EVENT_REFUSAL_TAKEN;
}

void reportMembership(const SessionRequest& request, ExtCallEvent event, bool isBarred = false) {
    if (event == EXT_EVENT_NONE) return;
    const VoiceReport to = request.report ? request.report : apiBearer_CallVoiceHook;
    to(request.bearer, {.sessionId = request.sessionId,
                        .event = event,
                        .code = request.code,
                        .isBarred = isBarred});
}

void api_VoiceBearerOnMembershipResponse(const ClientResponse& response, uintptr_t argument) {
    const SessionRequest request = takeBack(argument);
    const VoiceBearerSession* session = findSession(request.bearer, request.sessionId);
    const bool isReplaced = session && session->laterAnswer && session->laterAnswer != argument;
    if (isReplaced && response.code == COAP_NO_RESPONSE) return;  // it wasn't repeated either
    const ExtCallEvent event = eventOfMembership(request.membership, response.code);
    reportMembership(request, event,
                     event == EXT_EVENT_NOT_JOINED && !apiClient_MayAskAgain(response));
}

void api_VoiceBearerSetMembership(const SessionRequest& wanted) {
    constexpr uint32_t codes[] = {180, 200, 603, 486, 182, 408, 380};
    if (wanted.membership >= std::size(codes)) {
        sysErr_Record(COAP_BAD_REQUEST, wanted.membership);
        return reportMembership(wanted, EXT_EVENT_NO_SERVICE);
    }
    const BearerRequest request = {COAP_PUT, pathOf(wanted.bearer, MEMBERSHIP, wanted.sessionId),
                                   api_VoiceBearerOnMembershipResponse, keep(wanted)};
    if (VoiceBearerSession* session = findSession(wanted.bearer, wanted.sessionId))
        session->laterAnswer = request.argument;
    if (!apiClient_SendPayload(request, api_MembershipAnswer{true, codes[wanted.membership]})) {
        return api_VoiceBearerOnMembershipResponse({.code = COAP_NO_RESPONSE}, request.argument);
    }
    if (wanted.membership == MEMBERSHIP_RINGING || wanted.membership == MEMBERSHIP_ACCEPT) {
        api_VoiceBearerAddSession(wanted.bearer, wanted.sessionId);
    }
}

void api_VoiceBearerOnLeaveResponse(const ClientResponse& response, uintptr_t argument) {
    const SessionRequest request = takeBack(argument);
    ExtCallEvent event = EXT_EVENT_UNEXPECTED;
    if (response.code == COAP_DELETED) event = EXT_EVENT_LEFT;
    if (response.code == COAP_FORBIDDEN) event = EXT_EVENT_FORBIDDEN;
    if (response.code == COAP_NOT_FOUND) event = EXT_EVENT_NOT_FOUND;
    if (response.code == COAP_NO_RESPONSE) event = EXT_EVENT_NO_SERVICE;
    // The radio may have joined the session again since it gave up waiting for this.
    if (!findSession(request.bearer, request.sessionId)) {
        report(request.bearer, request.sessionId, event);
    }
}

void api_VoiceBearerLeave(uint32_t bearer, uint32_t sessionId) {
    api_VoiceBearerEndSession(bearer, sessionId);
    const BearerRequest request = {COAP_DELETE, pathOf(bearer, MEMBERSHIP, sessionId),
                                   api_VoiceBearerOnLeaveResponse, keep({bearer, sessionId})};
    if (!apiClient_Send(request)) {
        api_VoiceBearerOnLeaveResponse({.code = COAP_NO_RESPONSE}, request.argument);
    }
}

// --- Talking

void onTalkRequested(const ClientResponse& response, BearerTicket ticket) {
    const uint32_t bearer = apiClient_BearerOf(ticket);
    const uint32_t sessionId = bearerAt(bearer).talkSession;
    if (ticket != bearerAt(bearer).talkRequest) return;
    if (response.code == COAP_FORBIDDEN || response.code == COAP_NO_RESPONSE) {
        apiBearer_CallVoiceHook(bearer, {.sessionId = sessionId,
                                         .event = EXT_EVENT_TALK_DENIED,
                                         .isBarred = response.code == COAP_FORBIDDEN});
        // The notice that the call is over may have been lost.
        VoiceBearerSession* session = findSession(bearer, sessionId);
        if (session) apiClient_Renew(&session->info);
    } else {
        apiClient_Renew(&bearerAt(bearer).talk);  // so may the one that he may talk
    }
}

void api_VoiceBearerPressTalk(uint32_t bearer, uint32_t sessionId) {
    Bearer& state = bearerAt(bearer);
    state.talkRequest = apiClient_NewTicket(bearer);
    if (sessionId != state.talkSession ||
        !apiClient_Send({COAP_PUT, pathOf(bearer, INTENT), onTalkRequested, state.talkRequest})) {
        report(bearer, sessionId, EXT_EVENT_TALK_DENIED);
    }
}

// A bearer that hasn't heard of it or has refused it keeps the microphone open. If it says so, it
// is told anew.
void onTalkReleased(const ClientResponse& response, uintptr_t bearer) {
    BearerObservation* talk = &bearerAt(static_cast<uint32_t>(bearer)).talk;
    if (response.code == COAP_NO_RESPONSE) return apiClient_Renew(talk);
    if (response.code != COAP_DELETED) apiClient_RenewSoon(talk);
}

void api_VoiceBearerReleaseTalk(uint32_t bearer, uint32_t sessionId) {
    Bearer& state = bearerAt(bearer);
    state.talkRequest = 0;
    if (sessionId != state.talkSession ||
        !apiClient_Send({COAP_DELETE, pathOf(bearer, INTENT), onTalkReleased, bearer})) {
        report(bearer, sessionId, EXT_EVENT_TALK_RELEASED);
    }
}

void api_VoiceBearerOnTalkStatus(const ClientResponse& response, uintptr_t argument) {
    constexpr uint32_t SILENT = 1, TALKING = 3, ENDED = 4;
    const auto bearer = static_cast<uint32_t>(argument);
    const uint32_t sessionId = bearerAt(bearer).talkSession;
    api_TalkStatus status{};
    if (sessionId == 0 || !apiClient_Read(response, &status)) return;
    if (status.state == SILENT) report(bearer, sessionId, EXT_EVENT_TALK_RELEASED);
    if (status.state == TALKING) report(bearer, sessionId, EXT_EVENT_TALK_GRANTED);
    if (status.state == ENDED) report(bearer, sessionId, EXT_EVENT_TALK_DENIED);
}

void watchTalk(uint32_t bearer, bool on) {
    BearerObservation& talk = bearerAt(bearer).talk;
    if (!on) return apiClient_EndObservation(&talk);  // a session lasts as long as its call
    apiClient_Observe(
        &talk, {pathOf(bearer, "/talk"), api_VoiceBearerOnTalkStatus, bearer, PACE_EVERY_CHANGE});
}

// --- The list of sessions

void api_VoiceBearerOnListedSession(const ClientResponse& response, BearerTicket ticket);

void api_VoiceBearerDeliverList(uint32_t bearer) {
    ListWalk& walk = bearerAt(bearer).walk;
    if (self.listener) self.listener(bearer, {walk.records.begin(), walk.records.size()});
    walk = {};
}

void walkOn(uint32_t bearer) {
    ListWalk& walk = bearerAt(bearer).walk;
    for (; walk.position < walk.entries.size(); walk.position++) {
        const api_SessionRef& entry = walk.entries[walk.position];
        if (entry.id == 0) break;
        const VoiceBearerSession* known = findSession(bearer, entry.id);
        if (known && known->record.event != EXT_EVENT_NONE) {  // else it has yet to be read
            walk.records.add(known->record);
            walk.records.back().event = api_VoiceBearerProgressToReport(entry.progress);
            walk.records.back().code = entry.state_code;
            continue;
        }
        walk.fetch = apiClient_NewTicket(bearer);
        const BearerPath path = pathOf(bearer, SESSION, entry.id);
        if (apiClient_Send({COAP_GET, path, api_VoiceBearerOnListedSession, walk.fetch})) return;
    }
    api_VoiceBearerDeliverList(bearer);
}

void api_VoiceBearerOnListedSession(const ClientResponse& response, BearerTicket ticket) {
    const uint32_t bearer = apiClient_BearerOf(ticket);
    ListWalk& walk = bearerAt(bearer).walk;
    if (ticket != walk.fetch) return;
    if (std::exchange(walk.isOutdated, false)) {
        walk.position = 0;
        walk.records.count = 0;
    } else {
        CallControlRecord record = {.sessionId = walk.entries[walk.position++].id};
        const bool isRead = api_VoiceBearerDecodeSessionInfo(response, &record);
        // Else it goes on all the same.
        if (isRead || apiClient_MayAskAgain(response)) walk.records.add(record);
    }
    walkOn(bearer);
}

void api_VoiceBearerOnSessions(const ClientResponse& response, uintptr_t argument) {
    const auto bearer = static_cast<uint32_t>(argument);
    decltype(ListWalk::entries) entries{};
    auto take = [&entries](const api_SessionRef& entry) {
        const bool isOver = api_VoiceBearerProgressToReport(entry.progress) == EXT_EVENT_ENDED;
        if (!isOver) entries.add(entry);
        return true;
    };
    api_SessionList list = {.item = apiClient_EachItem<api_SessionRef>(&take)};
    if (!self.listener || !apiClient_Read(response, &list)) return;
    for (VoiceBearerSession& session : self.sessions) {  // the notice of its end may be lost
        const uint32_t id = session.record.sessionId;
        const bool isMissing = std::ranges::count(entries, id, &api_SessionRef::id) == 0;
        if (session.bearer == bearer && isMissing) apiClient_Renew(&session.info);
    }
    const auto isSame = [](const api_SessionRef& one, const api_SessionRef& other) {
        return one.id == other.id && one.progress == other.progress &&
               one.state_code == other.state_code;
    };
    ListWalk& walk = bearerAt(bearer).walk;
    // A slow bearer repeats its list sooner than it has told of each session.
    if (walk.fetch != 0 && std::ranges::equal(entries, walk.entries, isSame)) return;
    walk.entries = entries;
    walk.isOutdated = walk.fetch != 0;
    if (!walk.isOutdated) walkOn(bearer);
}

void watchSessions(uint32_t bearer, bool on) {
    Bearer& state = bearerAt(bearer);
    apiClient_EndObservation(&state.list);
    state.walk = {};
    api_VoiceBearerDeliverList(bearer);  // what it had offered is gone
    const ObservationSpec spec = {pathOf(bearer, "/sessions"), api_VoiceBearerOnSessions, bearer,
                                  PACE_EVERY_CHANGE, true};
    if (on && !apiClient_Observe(&state.list, spec)) {
        sysErr_Record(COAP_NOT_FOUND, bearer, ENDPOINT_VOICE);
    }
}

// A new listener hears of the calls that are under way already.
void setListListener(SessionListListener listener) {
    self.listener = listener;
    if (!listener) return;
    for (Bearer& state : self.bearers) apiClient_Renew(&state.list);
}

// --- DTMF

void api_VoiceBearerSendDtmf(char tone, uint32_t bearer) {
    apiClient_SendPayload({COAP_PUT, pathOf(bearer, TONE)}, api_DtmfTone{true, {tone}});
}
void api_VoiceBearerStopDtmf(uint32_t bearer) {
    apiClient_Send({COAP_DELETE, pathOf(bearer, TONE)});
}

}  // namespace

void apiBearer_SetVoiceHook(VoiceReport hook) { self.hook = hook; }

void api_VoiceBearerPostDial(uint32_t bearer, const CallControlRecord& record) {
    osMsg_Call<api_VoiceBearerDial>(TASK_ID_PERS, bearer, record);
}
void api_VoiceBearerPostFollow(uint32_t bearer, uint32_t sessionId) {
    osMsg_Call<api_VoiceBearerAddSession>(TASK_ID_PERS, bearer, sessionId);
}
void api_VoiceBearerPostSetMembership(uint32_t bearer, uint32_t sessionId, uint32_t code,
                                      Membership membership, VoiceReport to) {
    osMsg_Call<api_VoiceBearerSetMembership>(
        TASK_ID_PERS, SessionRequest{bearer, sessionId, code, membership, to});
}
void api_VoiceBearerPostLeave(uint32_t bearer, uint32_t sessionId) {
    osMsg_Call<api_VoiceBearerLeave>(TASK_ID_PERS, bearer, sessionId);
}
void api_VoiceBearerForget(uint32_t bearer, uint32_t sessionId) {
    self.dial = 0;
    // Behind what was posted for it.
    if (sessionId != 0) osMsg_Call<api_VoiceBearerEndSession>(TASK_ID_PERS, bearer, sessionId);
}

void api_VoiceBearerPostTalk(uint32_t bearer, uint32_t sessionId, bool releases) {
    if (releases) return osMsg_Call<api_VoiceBearerReleaseTalk>(TASK_ID_PERS, bearer, sessionId);
    osMsg_Call<api_VoiceBearerPressTalk>(TASK_ID_PERS, bearer, sessionId);
}
void api_VoiceBearerPostWatchTalk(uint32_t bearer, bool on) {
    osMsg_Call<watchTalk>(TASK_ID_PERS, bearer, on);
}

void api_VoiceBearerPostSetListListener(SessionListListener listener) {
    osMsg_Call<setListListener>(TASK_ID_PERS, listener);
}
void api_VoiceBearerPostWatchSessions(uint32_t bearer, bool on) {
    osMsg_Call<watchSessions>(TASK_ID_PERS, bearer, on);
}

void api_VoiceBearerPostDtmf(char tone, uint32_t bearer) {
    osMsg_Call<api_VoiceBearerSendDtmf>(TASK_ID_PERS, tone, bearer);
}
void api_VoiceBearerPostStopDtmf(uint32_t bearer) {
    osMsg_Call<api_VoiceBearerStopDtmf>(TASK_ID_PERS, bearer);
}
