#include "pers/talk/volumeLevel.h"

#include <utility>

#include "pers/interface/functionMessages.h"
#include "pers/lines/functionSwitch.h"
#include "platform/osTimer.h"

namespace {

constexpr uint8_t MARK_OWN = 255;
constexpr uint8_t MARK_OTHER_UNIT = 223;
constexpr uint8_t LOUDEST = 255;
constexpr uint8_t USER = 0;  // among the hosts
constexpr uint32_t PROBE_MS = 100;

enum VolumeCode : uint32_t { VOLUME_TAKEN, VOLUME_FROM_REMOTE, VOLUME_REFUSED = 3 };

constinit struct {
    uint8_t level;
    uint8_t usersLevel;   // also while it doesn't count
    uint8_t controlHost;  // whose volume counts

    bool probing;
    bool endsWithTurn;
    SoftTimer* probe;
    void (*probed)();
} self{};

void pers_SendUnitRequest(uint8_t level, uint8_t unitMark, SpeakerLevelKind levelKind) {
    osMsg_Send(TASK_ID_CP,
               SpeakerLevel{.level = level, .unitMark = unitMark, .levelKind = levelKind});
}

void pers_PostUnitState(const PersMessage& request, uint8_t level, VolumeCode code) {
    pers_PostFor(pers_RequesterOf(request), VolumeState{.level = level, .code = code});
}

// --- The loudest

void endProbe() {
    if (!self.probed || osTimer_IsRunning(self.probe)) return;
    self.probing = false;
    pers_RestoreSelectedUnit();
    std::exchange(self.probed, nullptr)();
}
void postEndProbe() { osMsg_Call<endProbe>(TASK_ID_PERS); }

void startProbe(void (*done)()) {
    self.probing = true;
    self.probed = done;
    pers_SelectUnitAll(LOUDEST, LEVEL_HELD);
    if (!self.probe) self.probe = osTimer_CreateFunction(postEndProbe);
    osTimer_Start(self.probe, PROBE_MS);
}

}  // namespace

void pers_SelectUnitAll(uint8_t level, SpeakerLevelKind levelKind) {
    pers_SendUnitRequest(level, MARK_OWN, levelKind);
    if (levelKind != LEVEL_HELD) self.level = level;
}
void pers_RestoreSelectedUnit() { pers_SendUnitRequest(self.level, MARK_OWN, LEVEL_RESTORED); }
uint8_t pers_GetSelectedUnit() { return self.level; }

void pers_OnUnitNotice(const RemoteVolume& notice) {
    self.controlHost = notice.senderHost;
    pers_PostUnitState(notice, 0, VOLUME_FROM_REMOTE);
}
void pers_ClearPendingUnit() {
    if (std::exchange(self.controlHost, USER) == USER) return;
    pers_SelectUnitAll(self.usersLevel, LEVEL_OF_USER);
}

void pers_OnUnitSelect(const VolumeRequest& request) {
    if (request.subject != 0) return;
    if (request.senderHost == USER) self.usersLevel = request.level;
    if (request.senderHost != self.controlHost) {
        return pers_PostUnitState(request, request.level, VOLUME_REFUSED);
    }
    if (self.endsWithTurn) pers_SetProbeMode(false);
    const bool isOwn = request.unit == baseLib_OwnUnitAddress();
    pers_SendUnitRequest(request.level, isOwn ? MARK_OWN : MARK_OTHER_UNIT, LEVEL_OF_USER);
    pers_PostUnitState(request, request.level, VOLUME_TAKEN);
    self.level = request.level;
}

void pers_StartProbe(void (*done)()) { osMsg_Call<startProbe>(TASK_ID_PERS, done); }
bool pers_IsProbing() { return self.probing; }
void pers_BeLoudestUntilTurned() {
    pers_SetProbeMode(true);
    self.endsWithTurn = true;
}
void pers_SetProbeMode(bool on) {
    self.probing = on;
    self.endsWithTurn = false;
    if (on) {
        pers_SelectUnitAll(LOUDEST, LEVEL_HELD);
    } else {
        pers_RestoreSelectedUnit();
    }
    pers_PostIndicationEvent(FUNCTION_LOUDEST, on ? FUNCTION_IS_ON : FUNCTION_IS_OFF, 0, 0);
}
