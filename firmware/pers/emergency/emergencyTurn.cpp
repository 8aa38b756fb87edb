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

constinit struct {
    uint32_t waitedMs;
    struct {
        uint32_t caller;
        std::optional<uint64_t> callMs;
    } others[2];   // the latest one first
    bool isLater;  // than another one in need
} self{};

}  // namespace

uint32_t emergencyTurn_BeginPause(uint32_t pauseMs) {
    self.waitedMs = 0;
    return pauseMs + baseLib_Random(std::min(pauseMs, SPREAD_MS));
}

bool emergencyTurn_DoOthersTalk() {
    const bool isDmr = dbGet_IsDmrChannel(emergency_Record().channel);
    return dataMode_IsOn() && (!isDmr || callSess_IsCpReady());
}

void emergencyTurn_OnOthersCall(uint32_t caller) {
    auto& [latest, former] = self.others;
    if (latest.callMs && latest.caller != caller) former = latest;
    latest = {caller, osClock_Milliseconds()};
}
uint32_t emergencyTurn_OthersInNeed() {
    return std::ranges::count_if(self.others, [](const auto& other) {
        return other.callMs && osClock_Milliseconds() - *other.callMs < IN_NEED_MS;
    });
}
bool emergencyTurn_AreOthersInNeed() { return emergencyTurn_OthersInNeed() != 0; }
void emergencyTurn_OnOwnCall() { self.isLater = emergencyTurn_AreOthersInNeed(); }
bool emergencyTurn_IsLater(SoftTimer* timer) {
    self.waitedMs = 0;
    if (!std::exchange(self.isLater, false)) return false;
    osTimer_Start(timer, FIRST_TURN_MS + baseLib_Random(FIRST_SPREAD_MS));
    return true;
}

bool emergencyTurn_GivesWay(SoftTimer* timer, uint32_t mostMs) {
    if (!emergencyTurn_DoOthersTalk() || self.waitedMs >= mostMs) return false;
    const uint32_t waitMs = std::min(1 + baseLib_Random(SPREAD_MS), mostMs - self.waitedMs);
    self.waitedMs += waitMs;
    osTimer_Start(timer, waitMs);
    return true;
}
