#include "trunking/bearers/extSession.h"

#include <algorithm>

#include "api/bearer/bearerState.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/osClock.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/bearers/extCall.h"
#include "trunking/bearers/extCfg.h"
#include "trunking/bearers/extOffer.h"
#include "trunking/bearers/extQueue.h"
#include "trunking/calls/callIndications.h"
#include "trunking/reports/trunkedEmergency.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint32_t REPEAT_MS = 2000;

enum Rank : uint32_t {  // a priority level adds to the first two
    RANK_NONE = 0,
    RANK_GROUP = 1,
    RANK_UNIT = 257,
    RANK_MARKED_GROUP_OVER_UNIT = 513,
    RANK_GROUP_EMERGENCY = 514,
    RANK_UNIT_EMERGENCY = 515,
};

enum EntryState : uint8_t {
    ENTRY_NEW,
    ENTRY_ASKED,
    ENTRY_ANSWERED,
    ENTRY_TAKEN_UP,
    ENTRY_REFUSED,  // by the bearer: the radio asks again if a later list still has it
};
struct ExtSessionEntry {
    uint32_t bearer;
    CallControlRecord record;
    bool wasOwnHelp;  // which is over, though the bearer may still call it one for help
    EntryState state;
    Membership lastAnswer = MEMBERSHIP_NONE;
    uint32_t requestCode;  // the record's, at that answer
    uint64_t requestMs;
    uint8_t refusals;
    uint8_t listsToWait;  // after a refusal
};

constinit struct {
    bool isActive;
    BoundedList<ExtSessionEntry, (BEARER_PLACES - 1) * BEARER_MOST_SESSIONS> entries;
    uint32_t returnsOn, returnsTo;  // bearer and number of the call that the radio comes back to
} self{};

ExtSessionEntry* extSession_Find(uint32_t bearer, uint32_t sessionId) {
    for (ExtSessionEntry& entry : self.entries) {
        if (entry.bearer == bearer && entry.record.sessionId == sessionId) return &entry;
    }
    return nullptr;
}

bool returnsTo(uint32_t bearer, uint32_t sessionId) {
    return bearer == self.returnsOn && sessionId == self.returnsTo;
}

// It counts as somebody else's call, though he may have begun it.
void comeBackTo(uint32_t bearer, uint32_t sessionId) {
    self.returnsOn = bearer;
    self.returnsTo = sessionId;
}

void extSession_OnList(uint32_t bearer, std::span<const CallControlRecord> sessions) {
    if (!self.isActive) return;
    const auto isGone = [&](const ExtSessionEntry& entry) {
        return entry.bearer == bearer && std::ranges::count(sessions, entry.record.sessionId,
                                                            &CallControlRecord::sessionId) == 0;
    };
    self.entries.count -= std::ranges::remove_if(self.entries, isGone).size();
    // Later its number may be that of somebody else's call for help, or again of his own one.
    const bool goesOn =
        std::ranges::count(sessions, self.returnsTo, &CallControlRecord::sessionId) != 0;
    if (bearer == self.returnsOn && !goesOn) self.returnsTo = 0;
    for (CallControlRecord record : sessions) {
        if (record.event == EXT_EVENT_NONE) continue;  // nothing new is known of it
        ExtSessionEntry* entry = extSession_Find(bearer, record.sessionId);
        const bool wasOwnHelp = entry && entry->wasOwnHelp && record.emergency;
        record.emergency &= !wasOwnHelp;
        // Whoever has left the call before is to hear who needs help in it.
        const bool isNowForHelp = entry && record.emergency && !entry->record.emergency;
        if (isNowForHelp && record.originatedHere) comeBackTo(bearer, record.sessionId);
        if (returnsTo(bearer, record.sessionId)) record.originatedHere = false;
        // A new code offers others' calls once more, but none that he has begun himself.
        if (!entry) {
            self.entries.add({bearer, record});
        } else if ((entry->requestCode != record.code && !record.originatedHere) || isNowForHelp) {
            *entry = {bearer, record, wasOwnHelp};
        } else {
            entry->record = record;
            entry->wasOwnHelp = wasOwnHelp;
            if (entry->state == ENTRY_REFUSED && --entry->listsToWait == 0)
                entry->state = ENTRY_NEW;
        }
    }
    if (!sessions.empty() && !extCount_IsAvailable(bearer))
        bearerStatus_PostNetworkObservation(bearer, true);  // it may be back
    extQueue_Post<extSession_SelectPending>(EXT_JOB_SELECT);
}

void extSession_OnAnswered(uint32_t bearer, const CallControlRecord& record) {
    ExtSessionEntry* entry = extSession_Find(bearer, record.sessionId);
    if (entry && entry->state == ENTRY_ASKED && entry->requestCode == record.code) {
        entry->state = ENTRY_ANSWERED;
    }
    // It may have put the call off only after it had let the radio in.
    const CallControlRecord* current = extCall_GetCurrent();
    const bool hasJoined = current && current->sessionId == record.sessionId &&
                           !extQueue_IsAwaiting(EXT_JOB_MEMBERSHIP);
    if (hasJoined) extCall_TellMembership(bearer);
}

uint32_t rankOf(const CallControlRecord& session, const CallControlRecord* current) {
    const PartyClass party = extAddr_PartyClass(session.party);
    if (party == PARTY_UNIT) {
        if (session.party.number != dbGet_OwnSystemAddress()) return RANK_NONE;
        return session.emergency ? RANK_UNIT_EMERGENCY : RANK_UNIT + session.priorityLevel;
    }
    if (party != PARTY_GROUP && party != PARTY_MARKED_GROUP) return RANK_NONE;
    const uint32_t plain = RANK_GROUP + session.priorityLevel;
    if (!current) return session.emergency ? RANK_GROUP_EMERGENCY : plain;
    if (current->emergency) return RANK_NONE;
    if (session.emergency && hunt_EmergencyInterrupts()) return RANK_GROUP_EMERGENCY;
    const PartyClass held = extAddr_PartyClass(current->party);
    if (party != PARTY_MARKED_GROUP || held == PARTY_MARKED_GROUP) return RANK_NONE;
    if (held != PARTY_UNIT) return plain;
    return hunt_SessionOption() ? RANK_MARKED_GROUP_OVER_UNIT : RANK_NONE;
}

// The radio has dialled it, and never learned that the bearer has taken it.
bool isForgotten(const ExtSessionEntry& entry) {
    const CallControlRecord* current = extCall_GetCurrent();
    if (returnsTo(entry.bearer, entry.record.sessionId)) return false;
    if (!current) return !extCall_IsActive();
    return current->sessionId != entry.record.sessionId || extCall_Bearer() != entry.bearer;
}

// Gives its rank, and answers the session if it is out of the question.
uint32_t weigh(ExtSessionEntry& entry, const CallControlRecord* current) {
    const CallControlRecord& record = entry.record;
    const bool isOpen = record.event == EXT_EVENT_QUEUED || record.event == EXT_EVENT_RINGING ||
                        record.event == EXT_EVENT_CONNECTED;
    if (record.originatedHere && isOpen && entry.state < ENTRY_TAKEN_UP && isForgotten(entry)) {
        const bool mayGoOn = extAddr_IsGroupLike(record.party.scheme) && !record.receiveOnly;
        const bool wasLeft = entry.lastAnswer != MEMBERSHIP_NONE;  // by its user
        if (mayGoOn && !wasLeft) {
            comeBackTo(entry.bearer, record.sessionId);
            entry.wasOwnHelp = record.emergency;
        }
        api_VoiceBearerPostLeave(entry.bearer, record.sessionId);
    }
    if (record.originatedHere || !isOpen || entry.state >= ENTRY_TAKEN_UP) return RANK_NONE;
    if (!extCount_IsAvailable(entry.bearer)) return RANK_NONE;  // it would be left again
    if (current && current->sessionId == record.sessionId && entry.bearer == extCall_Bearer()) {
        extSession_SetTakenUp(entry.bearer, record);
    } else if (entry.lastAnswer == MEMBERSHIP_DECLINE || entry.lastAnswer == MEMBERSHIP_BUSY ||
               entry.lastAnswer == MEMBERSHIP_NOTED) {
        extSession_Answer(entry.bearer, record, entry.lastAnswer);
    } else if (!bearerSel_IsActive(entry.bearer)) {
        extSession_Answer(entry.bearer, record, MEMBERSHIP_NOT_NOW);
    } else if (const uint32_t rank = rankOf(record, current)) {
        return rank;
    } else if (record.event != EXT_EVENT_QUEUED) {
        extSession_Answer(entry.bearer, record, MEMBERSHIP_NOT_NOW);
    }
    return RANK_NONE;
}

}  // namespace

void extSession_Start() {
    self.isActive = true;
    self.entries.count = 0;
    api_VoiceBearerPostSetListListener(extSession_OnList);
}

void extSession_Stop() {
    self.isActive = false;
    self.entries.count = 0;
    self.returnsTo = 0;
    api_VoiceBearerPostSetListListener(nullptr);
}

bool extSession_WaitsForHelp() { return emerg_IsActive() && !emerg_WasOnlyStatus(); }

void extSession_SelectPending() {
    // Until then a call that is dialled has no number, and an offer would take its place. One that
    // is being left would count as taken up.
    if (extQueue_IsAwaiting(EXT_JOB_DIAL_ANSWER) || extQueue_IsAwaiting(EXT_JOB_LEFT))
        return extQueue_Post<extSession_SelectPending>(EXT_JOB_SELECT);
    if (extCall_IsSuspended() || extOffer_IsHeld() || hunt_GetStatusBit1()) return;
    if (extSession_WaitsForHelp()) return;
    const CallControlRecord* current = extCall_GetCurrent();
    const ExtSessionEntry* best = nullptr;
    uint32_t bestRank = RANK_NONE;
    for (ExtSessionEntry& entry : self.entries) {
        const uint32_t rank = weigh(entry, current);
        if (rank <= bestRank) continue;
        best = &entry;
        bestRank = rank;
    }
    if (best) extOffer_Consider(current != nullptr, best->bearer, best->record);
}

void extSession_Answer(uint32_t bearer, const CallControlRecord& record, Membership membership) {
    const uint64_t nowMs = osClock_Milliseconds();
    if (ExtSessionEntry* entry = extSession_Find(bearer, record.sessionId)) {
        const bool isSame = entry->requestCode == record.code && entry->lastAnswer == membership;
        const bool isUnanswered =
            entry->state == ENTRY_ASKED && nowMs - entry->requestMs > REPEAT_MS;
        if (isSame && !isUnanswered) return;
        *entry = {bearer,      entry->record, entry->wasOwnHelp, ENTRY_ASKED, membership,
                  record.code, nowMs};
    }
    api_VoiceBearerPostSetMembership(bearer, record.sessionId, record.code, membership,
                                     extSession_OnAnswered);
}

void extSession_Reopen(uint32_t bearer, uint32_t sessionId, bool later) {
    constexpr uint8_t LISTS_TO_WAIT[] = {1, 2, 4, 8};  // its user sees each attempt
    ExtSessionEntry* entry = extSession_Find(bearer, sessionId);
    if (!entry) return;
    entry->record.originatedHere = false;  // though a call of the radio may have led into it
    entry->state = later ? ENTRY_REFUSED : ENTRY_NEW;
    if (!later) return;
    entry->listsToWait = LISTS_TO_WAIT[entry->refusals];
    if (entry->refusals + 1u < std::size(LISTS_TO_WAIT)) entry->refusals++;
}

void extSession_LeaveOwn(uint32_t bearer, const CallControlRecord& call, bool comesBack) {
    // Behind his own call for help, he goes first into the one that he has left only for it.
    const ExtSessionEntry* former = extSession_Find(self.returnsOn, self.returnsTo);
    const bool hasFormer = call.emergency && !returnsTo(bearer, call.sessionId) && former &&
                           former->state != ENTRY_TAKEN_UP;
    if (comesBack && !hasFormer) {
        comeBackTo(bearer, call.sessionId);
    } else if (returnsTo(bearer, call.sessionId)) {
        self.returnsTo = 0;
    }
    if (!extSession_Find(bearer, call.sessionId))
        self.entries.add({bearer, call});  // not listed yet
    ExtSessionEntry* entry = extSession_Find(bearer, call.sessionId);
    if (!entry) return;
    entry->wasOwnHelp |= comesBack && call.emergency;
    entry->state = ENTRY_NEW;
    entry->lastAnswer = MEMBERSHIP_NOT_NOW;
    entry->record.originatedHere = true;
}

// He may be back in the group whose call he has left. And since a choice counts a moment after its
// last step, the call of a group that he has only passed may have drawn him in meanwhile.
void extSession_OnGroupChosen(TrunkAddress group) {
    const CallControlRecord* current = extCall_GetCurrent();
    const bool listens = current && !current->originatedHere && !callMgr_HoldFlag();
    if (listens && !current->emergency &&
        extAddr_PartyClass(current->party) == PARTY_FOREIGN_GROUP) {
        extCall_PostEnd(EXT_END_BY_RADIO);
    }
    for (ExtSessionEntry& entry : self.entries) {
        const ApiAddress& party = entry.record.party;
        const bool isOfGroup =
            extAddr_IsGroupLike(party.scheme) && extAddr_Number(party).value == group.value;
        if (!isOfGroup || entry.state != ENTRY_TAKEN_UP) continue;
        if (entry.record.originatedHere) comeBackTo(entry.bearer, entry.record.sessionId);
        entry.record.originatedHere = false;
        entry.state = ENTRY_NEW;
    }
    extQueue_Post<extSession_SelectPending>(EXT_JOB_SELECT);
}

uint32_t extSession_NumberOfDialled(uint32_t bearer, const CallControlRecord& call) {
    for (const ExtSessionEntry& entry : self.entries) {
        const CallControlRecord& listed = entry.record;
        const bool isSame = listed.party.scheme == call.party.scheme &&
                            listed.party.number == call.party.number &&
                            listed.emergency == call.emergency;
        if (entry.bearer == bearer && listed.originatedHere && isSame && entry.state == ENTRY_NEW)
            return listed.sessionId;
    }
    return 0;
}

void extSession_SetLeft(uint32_t bearer, uint32_t sessionId) {
    ExtSessionEntry* entry = extSession_Find(bearer, sessionId);
    const bool isOwn = entry && entry->record.originatedHere;
    if (isOwn && !returnsTo(bearer, sessionId)) entry->state = ENTRY_TAKEN_UP;
}

void extSession_SetTakenUp(uint32_t bearer, const CallControlRecord& record) {
    if (ExtSessionEntry* entry = extSession_Find(bearer, record.sessionId)) {
        entry->state = ENTRY_TAKEN_UP;
        entry->lastAnswer = MEMBERSHIP_ACCEPT;
        entry->requestCode = record.code;
    }
}
