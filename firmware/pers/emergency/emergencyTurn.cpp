#include "pers/emergency/emergencyTurn.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "pers/calls/callSessions.h"
#include "pers/calls/persDmr.h"
#include "pers/channel/channelHolds.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergencyRecord.h"
#include "pers/emergency/emergencyRepeat.h"
#include "pers/talk/monitorLevel.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/profiles.h"
#include "settings/signalling.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t SPREAD_MS = 4000;
constexpr uint32_t IN_NEED_MS = 60'000;

// On analog channels nobody knows of all others in need. Who waits for the end of an over begins a
// moment of his own behind it, which others notice within 40 ms: by his number where he has one,
// else by chance. Before his first words he looks whether others talk.
// A repeater's carrier has given others that time already.
constexpr uint32_t YIELD_MS = 200, SLOT_MS = 50, CHANCE_MS = 2000;
constexpr uint32_t REPEATED_SLOT_MS = 100;  // the repeater has to notice him first
// Colleagues who converse answer each other within half a second. So there are few moments until
// somebody else is known to be in need. Each radio has them in turn, one behind each over. Two with
// neighbouring numbers never share one.
constexpr uint32_t FEW_SLOTS = 4, SLOTS = 16;
// Where a radio has no number, its microphone is the whole call for help, and soon opens unless the
// over was long enough for somebody else's.
constexpr uint32_t FIRST_WORDS_MS = 100, FIRST_SLOTS = 8;
constexpr uint32_t LOOK_MS = 100, LOOK_SPREAD_MS = 300;
constexpr uint32_t TURN_MARGIN_MS = 2000;  // a carrier that stays for longer may never end
constexpr uint32_t MOST_TURNS = 3;

// On DMR channels all in need know each other's numbers. Behind somebody's speech, alarm or answer
// others have a moment to call or answer, too. Then the lowest number begins, which the next one
// notices before its own turn, even if an alarm has covered the first words.
constexpr uint32_t ANSWER_MS = 1200, TURN_MS = 700, APART_MS = 200, STEP_MS = 100;
// A repeater that hears two at once repeats neither. Whoever answers amid an over soon ends, and
// then the rest of it is heard.
constexpr uint32_t COVERED_MS = 5000;

// Whoever is talked to on an analog channel answers within that time, and tones would cover him.
// Amid a conversation of others the calls and the open microphone are all that he has.
// But strangers who talk on mustn't hold up his microphone, which opens behind the calls.
constexpr uint32_t REPLY_MS = 5000, LONGEST_REPLIES_MS = 30'000;

constexpr uint32_t LONGEST_TALK_MS = 60'000;  // of others, to somebody who doesn't answer

struct Other {
    uint32_t caller;
    std::optional<uint64_t> callMs;
};

constinit struct {
    std::optional<uint64_t> waitsFromMs;  // behind his pause
    uint64_t latestMs;  // speech, alarm or answer, of others or one's own; perhaps still to come
    uint64_t speechMs;  // the end of the latest over, of others or one's own
    std::optional<uint64_t> othersMs;  // the end of theirs
    bool converses;                    // he has talked since his last call
    uint32_t overs;                    // of others since then
    uint32_t yieldMs;                  // behind others, on an analog channel
    bool hasSpoken;                    // others and their answers come first then
    Other others[3];                   // the latest one first
} self{};

bool isInNeed(const Other& other) {
    return other.callMs && osClock_Milliseconds() - *other.callMs < IN_NEED_MS;
}

bool isOnDmr() { return dbGet_IsDmrChannel(emergency_Record().channel); }

uint32_t ownAnalogNumber() {
    const ChannelEntry channel = emergency_Record().channel;
    if (dbGet_KindOfChannel(channel) != PROFILE_KIND_SELECTIVE_CALL)
        return dbGet_Mdc1200Unit(channel);
    char codes[13];
    dbGet_FieldCodesText(selectiveCall_ownAddress, dbGet_SignallingOfChannel(channel), codes, 0,
                         sizeof codes);
    return static_cast<uint32_t>(strtoul(codes, nullptr, 16));
}

uint32_t yieldMs(uint32_t slots, uint32_t slotsOn) {
    const uint32_t number = ownAnalogNumber();
    const bool isRepeated = emergencyTurn_IsBehindRepeater();
    const uint32_t atLeastMs = isRepeated ? 0 : YIELD_MS;
    const uint32_t slotMs = isRepeated ? REPEATED_SLOT_MS : SLOT_MS;
    if (number == 0) return atLeastMs + slotMs * baseLib_Random(slots);
    return atLeastMs + slotMs * ((number + number / SLOTS + slotsOn) % slots);
}
// An open microphone covers more than a call does, so two who wait for its end begin further apart.
uint32_t speechYieldMs(bool isBehindTurn) {
    if (ownAnalogNumber() != 0) return 2 * yieldMs(SLOTS, 0) + (self.hasSpoken ? CHANCE_MS : 0);
    if (self.hasSpoken) return YIELD_MS + CHANCE_MS + baseLib_Random(CHANCE_MS);
    if (isBehindTurn) return YIELD_MS + baseLib_Random(CHANCE_MS);
    if (emergencyTurn_IsBehindRepeater()) return SLOT_MS * baseLib_Random(FEW_SLOTS);
    return FIRST_WORDS_MS + SLOT_MS * baseLib_Random(FIRST_SLOTS);
}

// Whoever has spoken, or has missed his turn, waits until all others have had theirs.
bool isOwnTurn() {
    const uint32_t ownNumber = dbGet_OwnNumber(emergency_Record().channel);
    const auto isEarlier = [&](const Other& other) {
        return isInNeed(other) && other.caller < ownNumber;
    };
    // Two who have missed each other's alarms would else begin together again and again.
    const uint64_t apartMs = APART_MS * (ownNumber % 3);
    const uint64_t turnMs = TURN_MS * std::ranges::count_if(self.others, isEarlier) + apartMs;
    const uint64_t nowMs = osClock_Milliseconds();
    if (nowMs < self.latestMs) return false;
    const uint64_t silentMs = nowMs - self.latestMs;
    const uint64_t allHadTheirsMs = ANSWER_MS + (std::size(self.others) + 1) * TURN_MS;
    return silentMs >= allHadTheirsMs + turnMs ||
           (!self.hasSpoken && silentMs >= ANSWER_MS + turnMs &&
            silentMs < ANSWER_MS + turnMs + 2 * STEP_MS);
}

void noteOthers() { self.latestMs = std::max(self.latestMs, osClock_Milliseconds()); }

uint64_t waitedMs() {
    const uint64_t nowMs = osClock_Milliseconds();
    return nowMs - self.waitsFromMs.value_or(nowMs);
}

bool waitOnce(SoftTimer* timer, uint32_t stepMs, uint32_t mostMs) {
    if (!self.waitsFromMs) self.waitsFromMs = osClock_Milliseconds();
    if (waitedMs() >= mostMs) return false;
    osTimer_Start(timer, std::min(stepMs, mostMs - static_cast<uint32_t>(waitedMs())));
    return true;
}

// With the monitor on, something is always heard, and only the carrier tells when others end.
bool waitForSilence(SoftTimer* timer, uint32_t listenMs, uint32_t mostMs) {
    if (emergencyTurn_DoOthersTalk()) return waitOnce(timer, STEP_MS, mostMs);
    uint64_t silentMs = osClock_Milliseconds() - self.speechMs;
    if (chanLevel_IsHeld()) silentMs = std::min(silentMs, dataMode_SinceMs());
    return silentMs < listenMs &&
           waitOnce(timer, listenMs - static_cast<uint32_t>(silentMs), mostMs);
}

}  // namespace

uint32_t emergencyTurn_BeginPause(uint32_t pauseMs, bool hasSpoken) {
    self.waitsFromMs = {};
    self.hasSpoken = hasSpoken;
    self.converses = false;
    self.overs = 0;
    self.yieldMs = speechYieldMs(false);
    self.latestMs = osClock_Milliseconds();
    return pauseMs + baseLib_Random(std::min(pauseMs, SPREAD_MS));
}

bool emergencyTurn_IsBehindRepeater() {
    const ChannelEntry channel = emergency_Record().channel;
    return !isOnDmr() && !dbGet_IsSimplex(channel) && !persRxOverride_IsOnFor(channel);
}

bool emergencyTurn_DoOthersTalk() {
    return dataMode_IsOn() && (!isOnDmr() || dmrCall_DoOthersTalk());
}

bool emergencyTurn_HaveOthersTalked() {
    constexpr uint32_t CONVERSE_MS = 5000;
    return emergencyTurn_DoOthersTalk() ||
           (self.othersMs && osClock_Milliseconds() - *self.othersMs < CONVERSE_MS);
}

void emergencyTurn_OnOthersCall(uint32_t caller) {
    auto place = std::ranges::find(self.others, caller, &Other::caller);
    if (place == std::end(self.others)) place--;
    std::rotate(std::begin(self.others), place, place + 1);
    self.others[0] = {caller, osClock_Milliseconds()};
    noteOthers();
}
void emergencyTurn_OnOthersTalk(bool talk) {
    const bool isLost = self.latestMs > osClock_Milliseconds();
    if (!talk) emergRepeat_OnSpeechEnded(!isLost);
}
void emergencyTurn_OnOthersHeard() { self.latestMs = osClock_Milliseconds(); }
void emergencyTurn_OnSpeechEnded(bool isOwn) {
    self.converses |= isOwn;
    self.speechMs = osClock_Milliseconds();
    if (!isOwn) {
        self.othersMs = self.speechMs;
        self.overs++;
    }
    self.latestMs = std::max(self.latestMs, self.speechMs);
}
void emergencyTurn_OnSpeechLost() { self.latestMs = osClock_Milliseconds() + COVERED_MS; }
void emergencyTurn_OnAlarmAnswered(uint32_t caller) {
    const bool isOwn = caller == dbGet_OwnNumber(emergency_Record().channel);
    if (!isOwn) return emergencyTurn_OnOthersCall(caller);
    noteOthers();
}
uint32_t emergencyTurn_OthersInNeed() { return std::ranges::count_if(self.others, isInNeed); }
bool emergencyTurn_AreOthersInNeed() { return emergencyTurn_OthersInNeed() != 0; }
bool emergencyTurn_IsLater(SoftTimer* timer) {
    self.waitsFromMs = {};
    self.hasSpoken = false;
    self.yieldMs = speechYieldMs(false);
    const bool isAlone = !emergencyTurn_AreOthersInNeed() && !emergencyTurn_DoOthersTalk();
    if (isOnDmr() && isAlone) return false;
    osTimer_Start(timer, isOnDmr() ? 1 : LOOK_MS + baseLib_Random(LOOK_SPREAD_MS));
    return true;
}

bool emergencyTurn_GivesWay(SoftTimer* timer, uint32_t mostMs) {
    if (!emergencyTurn_DoOthersTalk()) return false;
    return waitOnce(timer, 1 + baseLib_Random(SPREAD_MS), mostMs);
}

bool emergencyTurn_LeavesTimeToAnswer(SoftTimer* timer) {
    // Other signalling is short. Behind a repeater nobody knows whether they converse with him.
    const ChannelEntry channel = emergency_Record().channel;
    const bool hasTones = dbGet_KindOfChannel(channel) == PROFILE_KIND_SELECTIVE_CALL;
    const bool isSpokenTo = self.converses || self.overs == 1;  // the first one mostly answers him
    if (!isSpokenTo || !hasTones || emergencyTurn_IsBehindRepeater()) return false;
    return !emergencyTurn_AreOthersInNeed() && waitForSilence(timer, REPLY_MS, LONGEST_REPLIES_MS);
}

uint32_t emergencyTurn_YieldMs(uint32_t overs, bool hasCalledOften) {
    if (emergencyTurn_AreOthersInNeed())
        return yieldMs(SLOTS, 0) + (hasCalledOften ? SLOTS * SLOT_MS : 0);
    const uint32_t number = ownAnalogNumber();
    return yieldMs(FEW_SLOTS, overs * (1 + 2 * (number / FEW_SLOTS + number / SLOTS)));
}

bool emergencyTurn_Converses(SoftTimer* timer, uint32_t listenMs) {
    return waitForSilence(timer, listenMs, LONGEST_TALK_MS);
}

// Whoever has missed another one's alarm and its answer talks over him, and neither notices. The
// words of neighbours end at different moments, and then one is heard.
uint32_t emergencyTurn_FirstWordsMs() {
    constexpr uint32_t LEAST_MS = 1500, LONGER_MS = 500, LENGTHS = 7;
    if (!isOnDmr() || !emergencyTurn_AreOthersInNeed()) return 0;
    return LEAST_MS + LONGER_MS * (dbGet_OwnNumber(emergency_Record().channel) % LENGTHS);
}

bool emergencyTurn_GivesWayWithSpeech(SoftTimer* timer, uint32_t turnMs) {
    const uint32_t others = emergencyTurn_OthersInNeed();
    if (isOnDmr()) {
        // Whoever has answered his alarm at once is heard first, and then he is. Strangers don't
        // know of him, but a pause of theirs is enough to begin.
        const bool doOthersTalk = emergencyTurn_DoOthersTalk();
        if (others == 0) return doOthersTalk && waitOnce(timer, STEP_MS, turnMs);
        if (doOthersTalk && callSess_IsCpReady()) self.latestMs = osClock_Milliseconds();
        const bool waits = doOthersTalk || !isOwnTurn();
        return waits && waitOnce(timer, STEP_MS, (others + 2) * turnMs);  // with answers
    }
    const uint32_t mostMs = MOST_TURNS * turnMs;
    const uint64_t sinceMs = dataMode_SinceMs();
    if (!dataMode_IsOn()) {
        return sinceMs < self.yieldMs &&
               waitOnce(timer, self.yieldMs - static_cast<uint32_t>(sinceMs), mostMs);
    }
    // A repeater's carrier hides the pauses of colleagues, who fall silent once they hear him.
    const bool isRepeated = emergencyTurn_IsBehindRepeater();
    if (others == 0 && !self.hasSpoken && isRepeated) return false;
    if (!isRepeated) self.hasSpoken &= waitedMs() < turnMs;  // others have, too, by then
    self.yieldMs = speechYieldMs(sinceMs + TURN_MARGIN_MS >= turnMs);
    // Where pauses show, several who wait for the end of the same over would begin together once it
    // is too long. So each counts from when he began to wait, unless it was too long by then.
    // A repeater's carrier may stay for longer, and then each has his own moment, too.
    const uint32_t longestMs = turnMs + TURN_MARGIN_MS + (isRepeated ? self.yieldMs : 0);
    const bool waitsForEnd = !isRepeated && sinceMs < waitedMs() + longestMs;
    const uint64_t heldUpMs = waitsForEnd ? std::min(sinceMs, waitedMs()) : sinceMs;
    return heldUpMs < longestMs && waitOnce(timer, STEP_MS, mostMs);
}
