#include "pers/channel/channelNotices.h"

#include <cstring>

#include "cp/channel/presentChannel.h"
#include "pers/calls/callFlag.h"
#include "pers/calls/callSessions.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/posDial.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/userChannel.h"
#include "pers/core/everyMode.h"
#include "pers/emergency/emergency.h"
#include "pers/emergency/emergencyTurn.h"
#include "pers/lists/listSel.h"
#include "pers/messages/sendOptions.h"
#include "platform/osClock.h"
#include "platform/osTimer.h"
#include "settings/channels.h"
#include "settings/radio.h"
#include "settings/scanning.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t POLL_MS = 1000, LONGEST_PAUSE_MS = 30'000;
constexpr uint16_t NONE = PARAM_NO_RECORD;

// Who asks for the channel: neither ends the automatic choice of the zone, as a user would.
constexpr Requester AUTOMATIC_ZONE = {4, 1};
constexpr Requester AUTOMATIC_ENTRY = {6, 1};

enum ChanActionState : uint32_t {
    ACTION_NONE,
    ACTION_DIALS,
    ACTION_RESTARTS_TRUNKED,
    ACTION_SELECTS_ENTRY,
};

constinit struct {
    ChanActionState state;
    uint16_t zone = NONE;
    uint16_t formerZone = NONE;  // where the user was before the radio took him elsewhere
    uint16_t number = NONE;      // in the zone
    uint16_t trunkZone = NONE;
    ChannelEntry entry = NONE;
    uint64_t lastInUseMs;
    SoftTimer* timer;
} self{};

// --- Names

ChannelName nameOfChannel(ChannelEntry entry) {
    ChannelName channel{.entry = entry,
                        .position = paramDb_ReadField(channelEntry_number, entry),
                        .inScanList = dbGet_IsOnScanListOfZone(entry)};
    channel.name.length = dbGet_EntryName(entry, channel.name.text, sizeof channel.name.text);
    return channel;
}

NameRecord nameOfZone(ChannelEntry entry) {
    NameRecord zone{};
    zone.name.length =
        dbGet_ZoneNameOfEntry(entry, zone.name.text, sizeof zone.name.text, &zone.number);
    return zone;
}

void markAsChanged(CountedText<99>& name) {
    constexpr uint8_t LONGEST_MARKED = 31;
    if (name.length > LONGEST_MARKED) return;
    strcpy(name.text + name.length, "*");
    name.length++;
}

// --- Where the radio is to go. False: nowhere.

bool aimAt(uint16_t zone, uint16_t number) {
    if (const uint16_t present = listSel_SelectedEntry(); zone != present)
        self.formerZone = present;
    self.zone = zone;
    self.number = number;
    return zone != NONE;
}

bool chanAction_TargetFromEntry(ChannelEntry entry) {
    return entry < paramDb_RecordCount(table_channelEntry) &&
           aimAt(dbGet_ZoneOfEntry(entry), paramDb_ReadField(channelEntry_number, entry));
}

bool chanAction_TargetFromList(uint16_t list) {
    return list < paramDb_RecordCount(table_scanList) &&
           aimAt(dbGet_ZoneOfScanList(list), paramDb_ReadField(scanList_number, list));
}

bool aimAtListOfZone() {
    const uint16_t zone = listSel_SelectedEntry();
    for (uint16_t list = 0; list < paramDb_RecordCount(table_scanList); list++) {
        if (dbGet_ZoneOfScanList(list) == zone) return chanAction_TargetFromList(list);
    }
    return false;
}

bool aimAtDefault() {
    const uint16_t value = paramDb_ReadField(options_startZoneValue);
    switch (static_cast<ParamOptionsStartZoneKind>(paramDb_ReadField(options_startZoneKind))) {
        case OPTIONS_START_ZONE_KIND_CHANNEL:
            return chanAction_TargetFromEntry(ChannelEntry{value});
        case OPTIONS_START_ZONE_KIND_SCAN_LIST:
            return chanAction_TargetFromList(value);
        case OPTIONS_START_ZONE_KIND_LIST_OF_ZONE:
            return aimAtListOfZone();
    }
    return false;
}

ChanActionState dialsIf(bool hasTarget) { return hasTarget ? ACTION_DIALS : ACTION_NONE; }

ChanActionState prepare(ChannelActionKind action, uint16_t value) {
    switch (action) {
        case CHANNEL_ACTION_NUMBER:
            self.number = value;
            self.zone = self.formerZone != NONE ? self.formerZone : listSel_SelectedEntry();
            return dialsIf(self.zone != NONE);
        case CHANNEL_ACTION_ENTRY:
            return dialsIf(chanAction_TargetFromEntry(ChannelEntry{value}));
        case CHANNEL_ACTION_SCAN_LIST:
            return dialsIf(chanAction_TargetFromList(value));
        case CHANNEL_ACTION_DEFAULT:
            return dialsIf(aimAtDefault());
        case CHANNEL_ACTION_TRUNK_ZONE:
            self.trunkZone = value;
            return ACTION_RESTARTS_TRUNKED;
        case CHANNEL_ACTION_TRUNK_NUMBER:
        case CHANNEL_ACTION_TRUNKED:
            self.trunkZone = NONE;
            return ACTION_RESTARTS_TRUNKED;
        case CHANNEL_ACTION_NONE:
        case CHANNEL_ACTION_CONVENTIONAL:
            break;
    }
    return ACTION_NONE;
}

// --- Going there. False: not yet.

bool isChannelInUse() {
    CurrentActivityInfo info;
    if (!pers_FillCurrentEntry(&info)) return true;
    const bool scanStands = info.isScan && info.channelState == CHANNEL_STATE_KNOWN;
    const bool isHeard = dataMode_IsOn() && callSess_IsCpReady();
    return scanStands || isHeard || pers_IsChannelBusy();
}

bool dial() {
    if (pers_AreBothFlagsSet() && !emergency_IsPriorityHold()) return false;
    if (!posDial_Dial(self.zone, self.number, AUTOMATIC_ZONE)) return false;
    if (self.formerZone == self.zone) self.formerZone = NONE;
    self.zone = NONE;
    return true;
}

bool restartTrunked() {
    if (pers_AreBothFlagsSet()) return false;
    if (paramDb_RecordCount(table_system) == 0) return true;
    const bool namesSystem = self.trunkZone < paramDb_RecordCount(table_trunkZone);
    const uint32_t system =
        namesSystem ? paramDb_ReadField(trunkZone_system, self.trunkZone) : SELECTION_CURRENT;
    pers_PostRequest1d38(START_MODE_TRUNKED_OTHER, system, false);
    return true;
}

// A call rings, or its partners pause. One that nobody ends doesn't hold the radio for ever.
bool doesCallStand() {
    return pers_IsInAnyCall() && osClock_Milliseconds() - self.lastInUseMs < LONGEST_PAUSE_MS;
}

bool act() {
    // Others who call for help there pause in between. A terminal names its entry as a user would.
    if (self.state != ACTION_SELECTS_ENTRY && (emergencyTurn_AreOthersInNeed() || doesCallStand()))
        return false;
    switch (self.state) {
        case ACTION_DIALS:
            return dial();
        case ACTION_RESTARTS_TRUNKED:
            return restartTrunked();
        case ACTION_SELECTS_ENTRY:
            self.formerZone = listSel_SelectedEntry();
            pers_PostFor(AUTOMATIC_ENTRY, ChannelRequest{.entry = self.entry});
            break;
        case ACTION_NONE:
            sysErr_Record(291);
            break;
    }
    return true;
}

void chanAction_Poll();
void chanAction_OnTimer() {
    if (self.state != ACTION_NONE) chanAction_Poll();
}
void postTimer() { osMsg_Call<chanAction_OnTimer>(TASK_ID_PERS); }

void chanAction_Poll() {
    if (isChannelInUse()) {
        self.lastInUseMs = osClock_Milliseconds();
    } else if (act()) {
        return chanAction_Cancel();
    }
    if (!self.timer) self.timer = osTimer_CreateFunction(postTimer);
    osTimer_Start(self.timer, POLL_MS);
}

}  // namespace

void pers_NoticeScanState(Requester requester, uint16_t list, uint32_t result, uint32_t operation) {
    pers_PostFor(requester,
                 ScanMembersChanged{.list = list, .result = result, .operation = operation});
}
void pers_NoticeScanList(Requester requester, ScanStateKind stateKind, uint16_t value) {
    pers_PostFor(requester, ScanState{.stateKind = stateKind, .value = value});
}
void pers_NoticeListLookup(Requester requester, uint16_t list) {
    pers_PostFor(requester, ListLookupAnswer{.list = list});
}

void pers_OnScanRequest(const ScanRequest& request) {
    const Requester requester = pers_RequesterOf(request);
    switch (request.operation) {
        case SCAN_REQUEST_END:
            return persScan_RequestChannelReturn(requester);
        case SCAN_REQUEST_START:
            return persScan_RequestStart(requester, request.list, nullptr, false);
        case SCAN_REQUEST_TOGGLE:
            return persScan_RequestStartLinked(requester, request.list, true);
    }
}

void pers_OnListLookup(const ListLookup& lookup) {
    pers_NoticeListLookup(pers_RequesterOf(lookup),
                          dbGet_FindScanList(lookup.zone, lookup.position));
}

void pers_OnStatusQuery(const ChannelStatusQuery& query) {
    const Requester requester = pers_RequesterOf(query);
    const ChannelEntry channel = radioSvc_QueryProviderValue16();
    pers_PostRequest1c12(requester, ChannelInUse{.channel = channel});
    pers_PublishChannelStatus(channel, true);
    persMsgOpt_PublishForChannel(channel, query.option);
    pers_PostRequest1c11(requester, ChannelStatusAnswer{.tag = query.tag, .channel = channel});
}

void pers_PublishEntryTexts(const ChannelChosen& notice) {
    const ChannelEntry entry = notice.entry;
    if (entry == NONE) return;
    ChannelName channel = nameOfChannel(entry);
    if (notice.overridden) markAsChanged(channel.name);
    channel.listOption = dbGet_TakesTonePreset(entry);
    channel.announced = notice.announced;
    const Requester requester = pers_RequesterOf(notice);
    pers_PostRequest1c7f(requester, channel);
    pers_PostRequest1c81(requester, ZoneName{.comesBack = notice.flag, .zone = nameOfZone(entry)});
}

void pers_PublishEntryTextsPlain(const ChannelLost& notice) {
    if (notice.channel == NONE) return;
    ChannelName channel = nameOfChannel(notice.channel);
    channel.holdSlot = static_cast<uint8_t>(notice.reason);
    channel.held = channel.announced = true;
    const Requester requester = pers_RequesterOf(notice);
    pers_PostRequest1c7f(requester, channel);
    pers_PostRequest1c81(requester, ZoneName{.held = true, .zone = nameOfZone(notice.channel)});
}

void chanAction_OnRequest(const ChannelActionRequest& request) {
    if (!request.enabled) return;
    self.state = prepare(request.action, request.value());
    if (!request.run || self.state == ACTION_NONE) return chanAction_Cancel();
    self.lastInUseMs = osClock_Milliseconds();
    chanAction_Poll();
}

void chanAction_OnEntryRequest(const ChannelActionEntry& request) {
    self.entry = request.entry;
    self.state = ACTION_SELECTS_ENTRY;
    chanAction_Poll();
}

void chanAction_Cancel() {
    self.state = ACTION_NONE;
    if (self.timer) osTimer_Delete(&self.timer);
}
bool chanAction_IsPending() { return self.state != ACTION_NONE; }
