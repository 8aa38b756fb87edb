#include "pers/emergency/emergencyTurn.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "pers/calls/callSessions.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergencyRecord.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t SPREAD_MS = 4000;
constexpr uint32_t IN_NEED_MS = 60'000;
constexpr uint32_t FIRST_TURN_MS = 500, FIRST_SPREAD_MS = 2000;  // until it is known to have begun

// On DMR channels all in need know each other's numbers. Behind somebody's speech, alarm or answer
// others have a moment to call or answer, too. Then the lowest number begins, which the next one
// notices before its own turn.
constexpr uint32_t ANSWER_MS = 1200, TURN_MS = 500, STEP_MS = 100;

struct Other {
    uint32_t caller;
    std::optional<uint64_t> callMs;
};

constinit struct {
    uint32_t waitedMs;
    uint64_t latestMs;  // speech, alarm or answer, of others or one's own
    Other others[3];    // the latest one first
} self{};

bool isInNeed(const Other& other) {
    return other.callMs && osClock_Milliseconds() - *other.callMs < IN_NEED_MS;
}

bool isOnDmr() { return dbGet_IsDmrChannel(emergency_Record().channel); }

// Whoever has missed his turn waits until all others have had theirs.
bool isOwnTurn() {
    const uint32_t ownNumber = dbGet_OwnNumber(emergency_Record().channel);
    const auto isEarlier = [&](const Other& other) {
        return isInNeed(other) && other.caller < ownNumber;
    };
    const uint64_t turnMs = TURN_MS * std::ranges::count_if(self.others, isEarlier);
    const uint64_t silentMs = osClock_Milliseconds() - self.latestMs;
    const uint64_t allHadTheirsMs = ANSWER_MS + (std::size(self.others) + 1) * TURN_MS;
    return silentMs >= allHadTheirsMs + turnMs ||
           (silentMs >= ANSWER_MS + turnMs && silentMs < ANSWER_MS + turnMs + 2 * STEP_MS);
}

bool waitOnce(SoftTimer* timer, uint32_t stepMs, uint32_t mostMs) {
    if (self.waitedMs >= mostMs) return false;
    const uint32_t waitMs = std::min(stepMs, mostMs - self.waitedMs);
    self.waitedMs += waitMs;
    osTimer_Start(timer, waitMs);
    return true;
}

}  // namespace

uint32_t emergencyTurn_BeginPause(uint32_t pauseMs) {
    self.waitedMs = 0;
    self.latestMs = osClock_Milliseconds();
    return pauseMs + baseLib_Random(std::min(pauseMs, SPREAD_MS));
}

bool emergencyTurn_DoOthersTalk() {
    return dataMode_IsOn() && (!isOnDmr() || callSess_IsCpReady());
}

void emergencyTurn_OnOthersCall(uint32_t caller) {
    auto place = std::ranges::find(self.others, caller, &Other::caller);
    if (place == std::end(self.others)) place--;
    std::rotate(std::begin(self.others), place, place + 1);
    self.others[0] = {caller, osClock_Milliseconds()};
    self.latestMs = osClock_Milliseconds();
}
void emergencyTurn_OnOthersSilent() { self.latestMs = osClock_Milliseconds(); }
void emergencyTurn_OnAlarmAnswered(uint32_t caller) {
    const bool isOwn = caller == dbGet_OwnNumber(emergency_Record().channel);
    if (!isOwn) return emergencyTurn_OnOthersCall(caller);
    self.latestMs = osClock_Milliseconds();
}
uint32_t emergencyTurn_OthersInNeed() { return std::ranges::count_if(self.others, isInNeed); }
bool emergencyTurn_AreOthersInNeed() { return emergencyTurn_OthersInNeed() != 0; }
bool emergencyTurn_IsLater(SoftTimer* timer) {
    self.waitedMs = 0;
    if (!emergencyTurn_AreOthersInNeed()) return false;
    osTimer_Start(timer, isOnDmr() ? 1 : FIRST_TURN_MS + baseLib_Random(FIRST_SPREAD_MS));
    return true;
}

bool emergencyTurn_GivesWay(SoftTimer* timer, uint32_t mostMs) {
    if (!emergencyTurn_DoOthersTalk()) return false;
    return waitOnce(timer, 1 + baseLib_Random(SPREAD_MS), mostMs);
}

bool emergencyTurn_GivesWayWithSpeech(SoftTimer* timer, uint32_t mostMs) {
    if (!isOnDmr() || !emergencyTurn_AreOthersInNeed())
        return emergencyTurn_GivesWay(timer, mostMs);
    if (emergencyTurn_DoOthersTalk()) self.latestMs = osClock_Milliseconds();
    if (isOwnTurn()) return false;
    return waitOnce(timer, STEP_MS, mostMs);
}
