#include "pers/channel/autoZone.h"

#include "pers/channel/zoneList.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/core/serialReports.h"
#include "pers/interface/functionMessages.h"
#include "pers/lines/functionSwitch.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"

namespace {

void checkEnable();

constinit struct {
    bool initialised;
    bool running;
    bool enabled;
    uint32_t enableAgainMs;  // 0: never

    bool on;
    bool hold;
    bool offByRequest;
    bool offByTerminal;
    AutoZoneScope scope;
    TimeoutHolder timer{.callback = [](TimeoutHolder*) { checkEnable(); }};
    bool timerRuns;
} self{};

void store() {
    const uint8_t stored = self.on;
    persStore_SaveItem(PERS_ITEM_AUTO_ZONE, &stored, sizeof stored);
}

void announce(bool isToBeShown) {
    pers_PostIndicationEvent(FUNCTION_AUTO_ZONE, self.on ? FUNCTION_IS_ON : FUNCTION_IS_OFF, 0,
                             isToBeShown);
    if (sysman_IsNormalOperation())
        sysman_SerialReports().progress(PROGRESS_AUTO_ZONE, self.on, PROGRESS_NO_VALUE);
}

void fn20_SetState(bool on, bool isToBeShown) {
    self.on = on;
    store();
    announce(isToBeShown);
    zoneList_Announce(ZONE_LIST_CHANGED);
}

// Or stops it, where it has nothing to do.
void startTimer() {
    self.timerRuns = self.enableAgainMs != 0 && !self.on && !self.offByRequest;
    baseLib_TimeoutArm(&self.timer, self.timerRuns ? self.enableAgainMs : 0);
}

void checkEnable() {
    self.timerRuns = false;
    if (!self.on && !self.offByRequest && !self.offByTerminal && zoneList_GetState())
        fn20_SetState(true, true);
}

void fn20_OnCallManagerValue(bool on, ChannelEntry channel) {
    self.offByTerminal = !on;
    if (!self.running || !self.enabled) return;
    if (self.on != on) fn20_SetState(on, true);
    if (!on && channel != AUTO_ZONE_NO_CHANNEL)
        osMsg_Send(TASK_ID_PERS, ChannelActionEntry{.entry = channel});
}

}  // namespace

void fn20_Start() {
    self.running = false;
    self.enabled = paramDb_ReadField(options_autoZone);
    if (self.enabled) {
        self.scope = AUTO_ZONE_OF_PLACE;
        self.enableAgainMs = paramDb_ReadField(options_enableAgainSeconds) * 1000;
        uint8_t stored;
        self.on = !persStore_ReadItem(PERS_ITEM_AUTO_ZONE, &stored, sizeof stored) || stored != 0;
    }
    zoneList_Start(self.enabled);
    self.initialised = true;
}

void fn20_SetHold(bool on) { self.hold = on; }

void fn20_OnNormalOperation() {
    if (!self.initialised) return;
    if (self.enabled) {
        if (!self.hold) {
            self.on =
                !self.offByTerminal && !self.offByRequest && (self.on || self.enableAgainMs != 0);
            store();
        }
        startTimer();
        announce(false);
    }
    zoneList_Run();
    self.running = true;
}

void fn20_RequestOff(AutoZoneOff reason) {
    const bool forGood = reason == AUTO_ZONE_OFF_FOR_GOOD;
    const bool overrules = reason != AUTO_ZONE_OFF_BY_CHOICE || self.scope == AUTO_ZONE_OF_PLACE;
    if (!self.enabled || !(self.on ? overrules : forGood)) return;
    fn20_SetState(false, false);
    self.offByRequest |= forGood;
    startTimer();
}

void fn20_RequestOn(bool evenIfOffForGood) {
    if (!self.enabled || (self.offByRequest && !evenIfOffForGood)) return;
    self.offByRequest = false;
    fn20_SetState(true, !evenIfOffForGood);
}

void fn20_OnActivity() {
    if (self.timerRuns) startTimer();
}

void fn20_PostCallManagerValue(bool on, ChannelEntry channel) {
    osMsg_Call<fn20_OnCallManagerValue>(TASK_ID_PERS, on, channel);
}

bool fn20_IsEnabled() { return self.enabled; }
bool fn20_GetState() { return self.on; }
bool fn20_IsOffByRequest() { return self.offByRequest; }

void fn20_SetKindClass(AutoZoneScope scope) { self.scope = scope; }

void fn20_PostEnableCheck() {
    if (self.enableAgainMs != 0 && !self.timerRuns) osMsg_Call<checkEnable>(TASK_ID_PERS);
}
