#include "pers/emergency/emergencyTurn.h"

#include <algorithm>

#include "pers/calls/callSessions.h"
#include "pers/channel/cpSend.h"
#include "pers/emergency/emergencyRecord.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/osTimer.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t SPREAD_MS = 4000;

constinit struct { uint32_t waitedMs; } self{};

}  // namespace

uint32_t emergencyTurn_BeginPause(uint32_t pauseMs) {
    self.waitedMs = 0;
    return pauseMs + baseLib_Random(std::min(pauseMs, SPREAD_MS));
}

bool emergencyTurn_DoOthersTalk() {
    const bool isDmr = dbGet_IsDmrChannel(emergency_Record().channel);
    return dataMode_IsOn() && (!isDmr || callSess_IsCpReady());
}

bool emergencyTurn_GivesWay(SoftTimer* timer, uint32_t mostMs) {
    if (!emergencyTurn_DoOthersTalk() || self.waitedMs >= mostMs) return false;
    const uint32_t waitMs = std::min(1 + baseLib_Random(SPREAD_MS), mostMs - self.waitedMs);
    self.waitedMs += waitMs;
    osTimer_Start(timer, waitMs);
    return true;
}
