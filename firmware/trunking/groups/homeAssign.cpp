#include "trunking/groups/homeAssign.h"

#include <utility>

#include "pers/core/everyMode.h"
#include "platform/BaseLibrary/timeout.h"
#include "storage/config/paramLinks.h"
#include "trunking/calls/callRetry.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/groups/groupLists.h"

namespace {

constexpr uint32_t LATER_MS = 2000;

enum AssignStep : uint32_t {
    STEP_NONE,
    STEP_TO_CONVENTIONAL,
    STEP_ZONE_BY_PLACE,
    STEP_ZONES,
    STEP_TO_SYSTEM,
    STEP_TO_CHANNEL,
    STEP_TO_SCAN_LIST,
};

void onLater(TimeoutHolder*);

constinit struct {
    ActivityClient* slot;
    bool started;
    bool active;
    bool isConventional;
    AssignStep assigned;  // the last one
    bool isDue;
    uint16_t number;  // of the system, the channel or the scan list
    ZoneNumbers zones;
    TimeoutHolder later{.callback = onLater};  // it waits for the end of an emergency
} self{};

HomeAssignment homeAssign_ReadHomeConfig() {
    const HomeMode mode{tcfg_GetHomeMode()};
    return {.mode = mode,
            .group = mode == HOME_MODE_FIXED_GROUP ? tcfg_GetHomeNumber() : uint16_t{0}};
}

void tellLists() {
    if (!trkDir_IsUsable()) return;
    const HomeAssignment home = homeAssign_ReadHomeConfig();
    osMsg_Send(TASK_ID_PERS, HomeAssignmentNotice{.mode = home.mode,
                                                  .group = home.group,
                                                  .arePlaces = self.assigned == STEP_ZONE_BY_PLACE,
                                                  .zones = self.zones});
}

bool leavesSystem() {
    return self.assigned == STEP_TO_CONVENTIONAL || self.assigned >= STEP_TO_SYSTEM;
}

bool homeAssign_RunStep() {
    if (self.isDue && leavesSystem() && sysman_IsInEmergency()) {
        baseLib_TimeoutArm(&self.later, LATER_MS);
        return true;
    }
    if (!std::exchange(self.isDue, false)) return true;
    switch (self.assigned) {
        case STEP_NONE:
            break;
        case STEP_ZONE_BY_PLACE:
        case STEP_ZONES:
            tellLists();
            break;
        case STEP_TO_CONVENTIONAL:
            pers_PostRequest1d38(START_MODE_CONVENTIONAL, 0, false);
            break;
        case STEP_TO_SYSTEM:
            pers_PostRequest1d38(START_MODE_TRUNKED_OTHER, self.number, false);
            break;
        case STEP_TO_CHANNEL:
            pers_PostRequest1d38(START_MODE_CHANNEL, self.number, false);
            break;
        case STEP_TO_SCAN_LIST:
            pers_PostRequest1d38(START_MODE_CHANNEL_HELD, self.number, false);
            break;
    }
    return true;
}

// While a request still waits for its turn, that one runs the newer step.
void requestStep() {
    self.isDue = true;
    (void)callMgr_RequestActivity(TRUNK_PRIORITY_HOME_ASSIGNMENT, self.slot, homeAssign_RunStep, 0,
                                  0, true);
}
void onLater(TimeoutHolder*) {
    if (self.isDue) requestStep();
}

AssignStep stepForZones(const ChannelActionRequest& notice) {
    uint8_t system;
    uint16_t place;
    if (!dbGet_FindGroupZone(notice.value(), &system, &place)) return STEP_NONE;
    self.number = system;
    return system == dbGet_CurrentSelection() ? STEP_ZONES : STEP_TO_SYSTEM;
}

AssignStep stepFor(const ChannelActionRequest& notice) {
    switch (notice.action) {
        case CHANNEL_ACTION_NUMBER:
        case CHANNEL_ACTION_CONVENTIONAL:
            return STEP_TO_CONVENTIONAL;
        case CHANNEL_ACTION_ENTRY:
            return STEP_TO_CHANNEL;
        case CHANNEL_ACTION_SCAN_LIST:
            return STEP_TO_SCAN_LIST;
        case CHANNEL_ACTION_TRUNK_NUMBER:
            return STEP_ZONE_BY_PLACE;
        case CHANNEL_ACTION_TRUNK_ZONE:
            return stepForZones(notice);
        case CHANNEL_ACTION_NONE:
        case CHANNEL_ACTION_TRUNKED:
        case CHANNEL_ACTION_DEFAULT:
            break;
    }
    return STEP_NONE;
}

uint16_t firstZone() { return self.zones.empty() ? 0 : self.zones[0]; }

}  // namespace

void homeAssign_Open() {
    self.slot = callMgr_RegisterClient([](TrunkActivityResult) {}, ACTIVITY_OF_RADIO);
}
void homeAssign_MarkStarted() { self.started = true; }

void homeAssign_Close() {
    baseLib_TimeoutCancel(&self.later);
    callMgr_UnregisterClient(&self.slot);
    self.started = false;
}

bool homeAssign_OnNotice(const ChannelActionRequest& notice) {
    if (notice.action == CHANNEL_ACTION_DEFAULT) return false;
    self.number = notice.value();
    self.zones = notice.values;
    self.assigned = stepFor(notice);
    self.isConventional =
        notice.action >= CHANNEL_ACTION_NUMBER && notice.action <= CHANNEL_ACTION_SCAN_LIST;
    self.active = notice.run;
    self.isDue = false;
    if (self.active && self.started) requestStep();
    return true;
}

void homeAssign_OnNumber(const ChannelActionEntry& notice) {
    self.number = notice.entry;
    self.assigned = STEP_TO_CHANNEL;
    requestStep();
}

bool homeAssign_GetPending(uint8_t system, HomeAssignment* assignment) {
    *assignment = homeAssign_ReadHomeConfig();
    if (!self.active || system != dbGet_CurrentSelection()) return false;
    if (self.assigned == STEP_ZONES) assignment->zone = firstZone();
    if (self.assigned == STEP_ZONE_BY_PLACE) assignment->zone = firstZone() + trkDir_FirstA() - 1;
    return trkDir_InRangeA(assignment->zone);
}

bool homeAssign_IsActive() { return self.active; }
bool homeAssign_Waits() { return self.isDue; }

bool homeAssign_GetReport(bool* isTrunked, uint16_t* zone, uint16_t* group) {
    const HomeAssignment home = homeAssign_ReadHomeConfig();
    *group = home.mode < HOME_MODE_FIXED_GROUP ? trkScan_SecondLevel(home.mode, true) : home.group;
    if (*group != 0) *group -= trkDir_FirstB() - 1;
    *isTrunked = !self.isConventional;
    *zone = 0;
    if (self.assigned != STEP_ZONE_BY_PLACE && self.assigned != STEP_ZONES) return true;
    *zone = self.assigned == STEP_ZONES ? dbGet_IndexFromBase(firstZone()) : firstZone();
    return *zone != 0;
}
