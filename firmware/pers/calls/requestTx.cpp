#include "pers/calls/requestTx.h"

#include <algorithm>
#include <utility>

#include "pers/calls/localCall.h"
#include "pers/calls/signallingTx.h"
#include "pers/calls/txSequence.h"
#include "pers/channel/activityRequests.h"
#include "pers/core/serialReports.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "settings/channels.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"

namespace {

constexpr TxSequenceEvents events{PERS_REQUEST_ACTIVE, PERS_REQUEST_REFUSED, PERS_REQUEST_FINISHED,
                                  PERS_REQUEST_RELEASED};

constexpr uint32_t LONGEST_SPREAD_MS = 600;
constexpr uint32_t LONGEST_ANSWER_MS = 20'000;
constexpr uint32_t BRIEF_ANSWER_MS = 5000;     // with the pause behind it; others talk so, too
constexpr uint32_t TAIL_BEGINS_MS = 400;       // of a repeater, behind the user's words
constexpr uint32_t SHORTEST_SPEECH_MS = 3200;  // what is shorter may be such a tail

constinit struct {
    SignallingItem item;
    const SigTxOps* ops;
    uint32_t repeats;  // so far

    bool wantsAnswer;
    uint32_t answerMs;
    uint32_t mostRepeats;
    uint64_t offAirMs;    // the end of the call, or of what the user has said since
    uint64_t tonesMs;     // what is heard since then is a call of others
    bool isConversation;  // he has answered somebody who has talked behind that

    bool hasDoubted;  // an answer: the next one counts
} self{};

bool goesOutAnyway(SignallingItemKind itemKind) {
    return itemKind == SIGNALLING_ITEM_REPLY || itemKind == SIGNALLING_ITEM_EMERGENCY ||
           itemKind == SIGNALLING_ITEM_LIVE_TONES || itemKind == SIGNALLING_ITEM_OWN_ADDRESS;
}

void transmit();

bool wasSpeechHeard() {
    const uint64_t endedMs = osClock_Milliseconds() - chanLevel_QuietForMs();
    return endedMs - chanLevel_HeardMs() > SHORTEST_SPEECH_MS;
}

ChannelEntry channel() { return callSess_Current(SESSION_LOCAL)->request.channel; }
bool isSimplex() { return dbGet_IsSimplex(channel()); }

// Of two calls that overlap the called radio hears one, and both callers hear its answer. Behind a
// repeater its tail would count as such a call; on a channel that must be free there is none.
bool mayHaveMetCall() {
    return sigTx_WasOverCall() && isSimplex() &&
           paramDb_ReadField(channel_busyLockout, dbGet_ChannelOfEntry(channel())) !=
               CHANNEL_BUSY_LOCKOUT_BUSY;
}

bool wasAnybodyHeard() {
    const uint64_t beganMs = chanLevel_HeardMs();
    if (beganMs <= self.offAirMs) return false;
    if (wasSpeechHeard()) return true;
    return beganMs != self.tonesMs && (isSimplex() || beganMs - self.offAirMs > TAIL_BEGINS_MS);
}
bool isSpokenTo() { return !chanLevel_IsHeld() && wasAnybodyHeard(); }

// Others may talk all day, and with the monitor on something is always heard.
uint64_t silentMs() {
    if (pers_IsChannelBusy()) return 0;
    const uint64_t ownMs = osClock_Milliseconds() - self.offAirMs;
    if (chanLevel_IsHeld() || ownMs > LONGEST_ANSWER_MS) return ownMs;
    if (chanLevel_IsBlocked()) return 0;
    const bool mayBeAnswer = ownMs < self.answerMs + BRIEF_ANSWER_MS && wasAnybodyHeard();
    return wasSpeechHeard() || mayBeAnswer ? std::min(ownMs, chanLevel_QuietForMs()) : ownMs;
}

// The called radio's own answer may be lost, or drowned by whoever talks at once: its user answers
// all the same. While they converse the call is neither over nor repeated.
void onNoAnswer() {
    const uint64_t ms = silentMs();
    if (ms < self.answerMs) return txSeq_Wait(self.answerMs - ms, onNoAnswer);
    if (self.isConversation && reqCall_LeadsToConversation()) return txSeq_Succeed();
    if (self.repeats >= self.mostRepeats) return txSeq_Fail(CALL_NO_ANSWER);
    self.repeats++;
    callSess_Current(SESSION_LOCAL)->calledByOthers = {};  // the next answer is for this call
    txSeq_ReleaseChannel([] { txSeq_TakeChannel(ACT_NO_TARGET, transmit); });
    sysman_SerialReports().postProgress(PROGRESS_CALL_REPEATED, PROGRESS_NO_VALUE,
                                        PROGRESS_NO_VALUE);
}

// The channel comes back only when the carrier has gone, so the time for the answer begins then.
void onOffAir() {
    if (!self.wantsAnswer) return txSeq_Succeed();
    txSeq_TakeChannel(ACT_NO_TARGET, [] { txSeq_Wait(self.answerMs, onNoAnswer); });
}

void onSent() {
    txSeq_ReleaseChannel(onOffAir);
    reqCall_Resume(self.wantsAnswer);
}

void transmit() {
    self.wantsAnswer = false;
    if (goesOutAnyway(self.item.itemKind)) return txSeq_Transmit(self.item, true, self.ops, onSent);
    uint16_t profile;
    if (!pers_GetSelectedItem(&profile)) {
        sysErr_Record(2457);
        return txSeq_Fail(CALL_BAD_SETTINGS);
    }
    self.wantsAnswer = paramDb_ReadField(profile_waitForAnswer, profile) != 0;
    // Else two who have missed their answers for each other's calls would repeat them together.
    const uint32_t spreadMs = baseLib_Random(LONGEST_SPREAD_MS);
    self.answerMs = paramDb_ReadField(profile_answerSeconds, profile) * 1000 + spreadMs;
    self.mostRepeats = paramDb_ReadField(profile_retries, profile);
    const bool immediate = paramDb_ReadField(profile_waitsForFreeChannel, profile) == 0;
    txSeq_Transmit(self.item, immediate, self.ops, onSent);
}

}  // namespace

void reqTx_Start(const SignallingItem& item, const SigTxOps* ops) {
    self = {.item = item, .ops = ops};
    txSeq_Begin(SESSION_LOCAL, events);
    txSeq_TakeChannel(ACT_NO_TARGET, transmit);
}
bool reqTx_Abort() { return txSeq_Session() == SESSION_LOCAL && txSeq_Abort(); }

bool reqTx_IsWaitingAnswer() { return txSeq_WaitsFor(onNoAnswer); }
void reqTx_OnAnswer(const CallAnswer& answer) {
    if (!reqTx_IsWaitingAnswer()) return;
    const bool isDoubtful = mayHaveMetCall() && self.repeats < self.mostRepeats;
    if (isDoubtful && !std::exchange(self.hasDoubted, true)) return;
    txSeq_Succeed(&answer);
}
void reqTx_OnCallOfOthers() { self.tonesMs = chanLevel_HeardMs(); }
void reqTx_OnTalkKey() { self.isConversation |= reqTx_IsWaitingAnswer() && isSpokenTo(); }
// What is heard now may be the answer's tones, unless it lasts too long for them.
bool reqTx_IsAnsweredAloud() {
    if (!reqTx_IsWaitingAnswer()) return false;
    return self.isConversation || (isSpokenTo() && (!chanLevel_IsBlocked() || wasSpeechHeard()));
}
void reqTx_OnOffAir() { self.offAirMs = osClock_Milliseconds(); }
void reqTx_ClearAnswerWait() { self.wantsAnswer = false; }
