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
    std::optional<uint64_t> othersCallMs;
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

void emergencyTurn_OnOthersCall() { self.othersCallMs = osClock_Milliseconds(); }
bool emergencyTurn_AreOthersInNeed() {
    return self.othersCallMs && osClock_Milliseconds() - *self.othersCallMs < IN_NEED_MS;
}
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
