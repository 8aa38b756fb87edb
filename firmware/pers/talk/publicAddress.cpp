#include "pers/talk/publicAddress.h"

#include <utility>

#include "bluetooth/devices/btMenu.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/task/stunKill.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/lines/functionSwitch.h"
#include "pers/talk/talkKeys.h"
#include "platform/osTimer.h"
#include "settings/controls.h"
#include "settings/radio.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t SWITCH_MS = 40;  // of the audio path to the loudspeaker, and back

constinit struct {
    bool on;
    bool endsSoon;
    uint32_t speaker = TALK_KEY_NONE;
    bool pressed[TALK_KEYS];
    SoftTimer* period;
    SoftTimer* pathSwitch;
} self{};

// --- The audio path

void onPathSwitched() {
    if (osTimer_IsRunning(self.pathSwitch)) return;
    if (self.speaker != TALK_KEY_NONE) {
        osMsg_SendEvent(TASK_ID_PERS, NOTICE_PUBLIC_ADDRESS_ON);
    } else {
        accRoute_PostOff();
    }
}
void postPathSwitched() { osMsg_Call<onPathSwitched>(TASK_ID_PERS); }

void switchPath() {
    if (!self.pathSwitch) self.pathSwitch = osTimer_CreateFunction(postPathSwitched);
    osTimer_Start(self.pathSwitch, SWITCH_MS);
}

// --- Who speaks

uint32_t priorityOf(uint32_t key) {
    return paramDb_ReadField(transmitKey_priority, static_cast<uint16_t>(key));
}

uint32_t bestKey() {
    uint32_t best = TALK_KEY_NONE;
    for (uint32_t key = 0; key < TALK_KEYS; key++) {
        if (!self.pressed[key]) continue;
        if (best == TALK_KEY_NONE || priorityOf(key) > priorityOf(best)) best = key;
    }
    return best;
}

void let(uint32_t key) {
    self.speaker = key;
    const TalkAudio route = linkSlot_Mode(key);
    btReq_FilterModeForBluetooth(route);
    accRoute_PostOn(route);
    pers_PostRequest1ccb(TalkRouteNotice{.source = key, .route = route});
}

void endSpeech() {
    if (std::exchange(self.speaker, TALK_KEY_NONE) == TALK_KEY_NONE) return;
    switchPath();
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_PUBLIC_ADDRESS_OFF);
    pers_PostRequest1ccb(TalkRouteNotice{.source = TALK_KEY_NONE});
}

void startPeriod() {
    const uint32_t seconds = paramDb_ReadField(radio_publicAddressSeconds);
    if (seconds == 0) return;
    if (!self.period) self.period = osTimer_CreateEvent(PERS_KEY_PERIOD_OVER);
    osTimer_Start(self.period, seconds * 1000);
}
void stopPeriod() {
    if (self.period) osTimer_Stop(self.period);
}

void tell(FunctionSetting state) { pers_PostIndicationEvent(FUNCTION_PUBLIC_ADDRESS, state, 0, 1); }

}  // namespace

bool linkSlot_StartExclusive() {
    if (linkSlot_AnyBusy() || radioSvc_IsKilled() || pers_AreBothFlagsSet() || dbGet_FlagB()) {
        return false;
    }
    self.on = true;
    tell(FUNCTION_IS_ON);
    startPeriod();
    return true;
}

void linkSlot_EndExclusive(bool notify) {
    if (!std::exchange(self.on, false)) return;
    endSpeech();
    stopPeriod();
    self.endsSoon = false;
    for (bool& pressed : self.pressed) pressed = false;
    if (notify) tell(FUNCTION_IS_OFF);
}

void linkSlot_ToggleExclusive() {
    self.endsSoon = false;
    if (!self.on) {
        linkSlot_StartExclusive();
    } else {
        linkSlot_EndExclusive(false);
    }
}

void linkSlot_EndExclusiveIfIdle() {
    if (!self.on) return;
    self.endsSoon = self.speaker != TALK_KEY_NONE;
    if (!self.endsSoon) linkSlot_EndExclusive(true);
}

bool linkSlot_IsExclusive() { return self.on; }
void linkSlot_OnExclusiveTimer() {
    if (self.speaker == TALK_KEY_NONE) linkSlot_EndExclusive(true);
}

bool linkSlot_PressPublic(uint32_t key) {
    if (!self.on || key >= TALK_KEY_NONE) return false;
    const TalkAudio mode = linkSlot_Mode(key);
    if (mode != AUDIO_OF_RADIO && mode != AUDIO_OF_ACCESSORY) return false;
    self.pressed[key] = true;
    if (self.speaker != TALK_KEY_NONE && priorityOf(key) < priorityOf(self.speaker)) return true;
    stopPeriod();
    let(key);
    switchPath();
    return true;
}

bool linkSlot_ReleasePublic(uint32_t key) {
    if (key >= TALK_KEY_NONE || !std::exchange(self.pressed[key], false)) return false;
    if (self.endsSoon) {
        linkSlot_EndExclusive(true);
    } else if (const uint32_t next = bestKey(); next == TALK_KEY_NONE) {
        endSpeech();
        startPeriod();
    } else if (key == self.speaker) {
        let(next);
    }
    return true;
}
