// Who is in a voice session: the parties of a call as applications see them, with names and URIs.
#pragma once
#include "api/core/apiPayload.h"
#include "pers/interface/callMessages.h"

struct VoiceTalkerRecord {
    NameRecord party;
    bool emergency;
};

// Gives each party a number and a name, as far as the record tells any.
void api_VoiceCompleteParties(CallRecord* call);

// The radio's own party; where the call lacks it, it gets it too.
NameRecord api_VoiceOwnParty(CallRecord* call);
NameRecord api_VoiceRemoteParty(const CallRecord& call);  // empty: whoever talks will say
NameRecord api_VoiceTalkerOf(const CallRecord& call, const NameRecord& told);

void api_VoiceDescribeParties(const CallRecord& call, api_SessionInfo* out);

enum TalkerSide : uint8_t { TALKER_OWN, TALKER_REMOTE };
void api_VoiceDescribeTalker(const CallRecord& call, const NameRecord& talker, TalkerSide side,
                             bool withUri, api_AddressInfo* out);

constexpr bool api_VoiceIsToMany(const CallRecord& call) {
    return call.flags & (CALL_FLAG_GROUP | CALL_FLAG_ALL);
}
