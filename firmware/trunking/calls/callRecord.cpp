#include "trunking/calls/callRecord.h"

#include <string_view>

#include "trunking/dialling/dialPlan.h"

namespace {

constinit struct { TrunkCallRecord parsed; } self{};

struct FlagPair {
    uint16_t call;  // all of these
    uint16_t shown;
    bool canBeAsked;
};
constexpr FlagPair flagPairs[] = {
    {TRUNK_FLAG_GROUP, TRUNK_CALL_GROUP, true},
    {TRUNK_FLAG_GROUP | TRUNK_FLAG_BROADCAST, TRUNK_CALL_GROUP | TRUNK_CALL_BROADCAST, true},
    {TRUNK_FLAG_ALL, TRUNK_CALL_ALL, true},
    {TRUNK_FLAG_INCLUDE, TRUNK_CALL_INCLUDE, true},
    {TRUNK_FLAG_EMERGENCY, TRUNK_CALL_EMERGENCY, false},
    {TRUNK_FLAG_LATE_ENTRY, TRUNK_CALL_LATE_ENTRY, false},
    {TRUNK_FLAG_GUARDED, TRUNK_CALL_GUARDED, false},
    {TRUNK_FLAG_STEALTH, TRUNK_CALL_STEALTH, false},
};

// Anything but a number behind the codes of priority, emergency, broadcast and group.
bool hasOtherCodes(std::string_view text) {
    for (const std::string_view code : {"*8*1*", "*8*", "*9*1*", "*9*", "*11*", "*1*"}) {
        if (text.starts_with(code)) text.remove_prefix(code.size());
    }
    if (text.ends_with('#')) text.remove_suffix(1);
    return text.find_first_of("*#") != std::string_view::npos;
}

DialledKind kindOf(DialResult result) {
    if (result.status < DIAL_CALL || result.status > DIAL_LIST_ENTRY) return DIALLED_NOTHING;
    if (result.status != DIAL_CALL) return DIALLED_OTHER;
    if (result.code >= DIAL_CODE_REQUEST && result.code <= DIAL_CODE_GROUP) return DIALLED_ADDRESS;
    const bool isPhone = result.code == DIAL_CODE_PABX || result.code == DIAL_CODE_PSTN;
    return isPhone ? DIALLED_DIGITS : DIALLED_OTHER;
}

}  // namespace

TrunkCallRecord callMgr_NewRecord(TrunkRequestKind kind, TrunkAddress address, uint16_t callFlags,
                                  TrunkChoice choice, Requester requester) {
    return {.kind = kind,
            .calledAddress = trunkAddr_Block(address),
            .callFlags = callFlags,
            .selectionA = choice.zone,
            .selectionB = choice.group,
            .selectionC = choice.positionWord,
            .replyUnit = requester.unit,
            .replyHost = requester.host};
}

TrunkCallRecord callMgr_NewCall(TrunkAddressParts address, uint16_t requestFlags,
                                TrunkChoice choice, Requester requester) {
    TrunkCallRecord record =
        callMgr_NewRecord(TRUNK_REQUEST_CALL, trunkAddr_Join(address),
                          callMgr_CallFlagsOf(requestFlags), choice, requester);
    if (requestFlags & TRUNK_CALL_EXTENDED) record.displayFlagsA = TRUNK_EXTENSION_ON;
    if ((requestFlags & TRUNK_CALL_PURPOSE) == TRUNK_CALL_FOR_POSITION) {
        record.optionFlags = TRUNK_OPTION_CALL;
        record.displayFlagsB = TRUNK_OPTION_REPORTS;
    }
    return record;
}

// Of an accepted request the events will tell.
void callMgr_AnswerUnlessAccepted(Requester requester, TrunkOutcome outcome) {
    if (outcome != TRUNK_ACCEPTED) pers_PostAnswer(requester, outcome);
}

void callMgr_TellMessageResult(const TrunkCallRecord& record, TrunkOutcome result) {
    pers_PostRequest1c3d(
        callMgr_RequesterOf(record),
        DialAnswer{.tag = DialAnswer::HOW_IT_ENDED, .isOfMessage = true, .result = result});
}

uint16_t callMgr_CallFlagsOf(uint16_t requestFlags) {
    uint16_t flags = 0;
    const TrunkCallKind kind = trunkCall_KindOf(requestFlags);
    if (kind == TRUNK_KIND_EMERGENCY) flags = TRUNK_FLAG_EMERGENCY;
    if (kind == TRUNK_KIND_PRIORITY) flags = (requestFlags & TRUNK_CALL_KIND) / TRUNK_CALL_PRIORITY;
    for (const FlagPair& pair : flagPairs) {
        if (pair.canBeAsked && (requestFlags & pair.shown) == pair.shown) flags |= pair.call;
    }
    return flags;
}

uint16_t callMgr_DisplayFlagsOf(uint16_t callFlags) {
    uint16_t flags = (callFlags & TRUNK_FLAG_PRIORITY) * TRUNK_CALL_PRIORITY;
    for (const FlagPair& pair : flagPairs) {
        if ((callFlags & pair.call) == pair.call) flags |= pair.shown;
    }
    return flags;
}

TrunkCallRecord* callMgr_GetCallRecord() { return &self.parsed; }

DialledKind callMgr_ParseDialledAddress(const char* text, DialledAddress* out) {
    *out = {};
    if (hasOtherCodes(text)) return DIALLED_OTHER;
    TrunkCallRecord record;
    const DialledKind kind = kindOf(dialPlan_ParseIntoRecord(text, false, &record));
    self.parsed = {};
    if (kind != DIALLED_ADDRESS) return kind;
    const TrunkAddressParts parts = trunkAddr_Split(record.calledAddress.address);
    *out = {parts.prefix, parts.ident, callMgr_DisplayFlagsOf(record.callFlags), record.identBase,
            record.identBaseFlag};
    return kind;
}
