// Calls at a bearer, whose voice resources mirror the radio's own: the radio dials, joins and
// leaves sessions, asks to talk, and follows what the bearer offers. The operations that say so
// post to PERS; the others, and the hooks, run there.
#pragma once
#include "api/bearer/apiBearer.h"

enum ExtCallEvent : uint32_t {
    EXT_EVENT_NONE,
    EXT_EVENT_UNEXPECTED,
    EXT_EVENT_QUEUED,
    EXT_EVENT_TRYING,
    EXT_EVENT_RINGING,
    EXT_EVENT_CONNECTED,
    EXT_EVENT_BUSY,
    EXT_EVENT_DECLINED,
    EXT_EVENT_UNOBTAINABLE,
    EXT_EVENT_DIVERTED,
    EXT_EVENT_JOINED,  // these three answer a membership request
    EXT_EVENT_REFUSAL_TAKEN,
    EXT_EVENT_NOT_JOINED,
    EXT_EVENT_NOT_FOUND,
    EXT_EVENT_FORBIDDEN,
    EXT_EVENT_NOT_ACCEPTABLE,
    EXT_EVENT_NO_SERVICE,
    EXT_EVENT_TALK_GRANTED,
    EXT_EVENT_TALK_DENIED,
    EXT_EVENT_TALK_RELEASED,
    EXT_EVENT_TALKER,
    EXT_EVENT_TALKER_ENDED,
    EXT_EVENT_ENDED,
    EXT_EVENT_LEFT,
    EXT_EVENT_GRANT_UNUSED,  // these two are call control's own
    EXT_EVENT_GRANT_USED,
};

struct CallControlRecord {
    uint32_t sessionId;  // the bearer's; 0: none
    AddressRecord party;
    AddressRecord unit;  // who calls, or talks
    bool originatedHere;
    bool emergency;
    bool receiveOnly;  // only the caller talks
    uint8_t priorityLevel;
    ExtCallEvent event;
    uint32_t code;  // the bearer changes it when it wants a new answer
    bool connected;
    bool autoAnswer;
    bool talkRequested;  // the PTT key was down at the set-up
    bool isBarred;       // the bearer would refuse the radio again
    ApiAddress forwardedTo;
};

enum Membership : uint32_t {
    MEMBERSHIP_RINGING,
    MEMBERSHIP_ACCEPT,
    MEMBERSHIP_DECLINE,
    MEMBERSHIP_BUSY,
    MEMBERSHIP_NOT_NOW,
    MEMBERSHIP_NO_ANSWER,
    MEMBERSHIP_NOTED,  // as a missed call
    MEMBERSHIP_NONE = 8,
};
constexpr size_t BEARER_MOST_SESSIONS = 5;  // of a list

using VoiceReport = void (*)(uint32_t bearer, const CallControlRecord& record);
void apiBearer_SetVoiceHook(VoiceReport hook);

void api_VoiceBearerPostDial(uint32_t bearer, const CallControlRecord& record);
// A call that the bearer has begun for the radio's dial, though its answer is lost.
void api_VoiceBearerPostFollow(uint32_t bearer, uint32_t sessionId);
// Ringing and accepting make the session one that is followed. A null `report`: the voice hook.
void api_VoiceBearerPostSetMembership(uint32_t bearer, uint32_t sessionId, uint32_t code,
                                      Membership membership, VoiceReport report = nullptr);
void api_VoiceBearerPostLeave(uint32_t bearer, uint32_t sessionId);
// The call is over for the radio: nothing more is reported of it, and a session that the bearer
// still makes for its dial is left.
void api_VoiceBearerForget(uint32_t bearer, uint32_t sessionId);

void api_VoiceBearerPostTalk(uint32_t bearer, uint32_t sessionId, bool releases);
void api_VoiceBearerPostWatchTalk(uint32_t bearer, bool on);

using SessionListListener = void (*)(uint32_t bearer, std::span<const CallControlRecord> sessions);
void api_VoiceBearerPostSetListListener(SessionListListener listener);
void api_VoiceBearerPostWatchSessions(uint32_t bearer, bool on);

void api_VoiceBearerPostDtmf(char tone, uint32_t bearer);
void api_VoiceBearerPostStopDtmf(uint32_t bearer);
