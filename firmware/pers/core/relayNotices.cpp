#include "pers/core/relayNotices.h"

#include <cstring>

#include "cp/audio/alertTones.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/task/stunKill.h"
#include "dmr/conventional/dmrMessages.h"
#include "gps/reports/remoteUnits.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/posDial.h"
#include "pers/core/modes.h"
#include "pers/core/pausableTimer.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/directory/dirLookup.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/channelMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/scanMessages.h"
#include "pers/interface/trunkNotices.h"
#include "pers/lines/inputFunctions.h"
#include "pers/lines/lineService.h"
#include "pers/lists/list.h"
#include "pers/lists/listSel.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/records/inbox.h"
#include "pers/records/radioStatus.h"
#include "platform/osTimer.h"
#include "rf/receiver/rxLevel.h"
#include "rf/transmitter/txSupervision.h"
#include "settings/channels.h"
#include "settings/controls.h"
#include "settings/profiles.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t NO_RECORD = 0xFFFF;
constexpr uint32_t SUPPLY_GUARD_MS = 3000;
constexpr uint32_t ACTIVITY_PERIOD_MS = 750;
constexpr uint32_t RSSI_PERIOD_MS = 500;
constexpr uint32_t RSSI_SOON_MS = 50;
constexpr int16_t RSSI_NONE = -1300;  // 0.1 dBm

enum SignalFlags : uint8_t { SIGNAL_BUSY = 1, SIGNAL_HEARD = 2 };

constinit struct {
    bool indicatesLowPower;
    SoftTimer* supplyGuard;

    SoftTimer* activityGuard;
    uint32_t activityWaits;  // 0: none

    struct {
        int16_t value = RSSI_NONE;
        bool valid;
        uint8_t flags;
        SoftTimer* period;
        SoftTimer* soon;
    } rssi;
} self{};

// --- Names for the screen

void setShortName(NameRecord& record, ParamField field, uint16_t index) {
    const auto item = static_cast<uint16_t>(paramDb_ReadField(field, index));
    record.shortName.length = static_cast<uint8_t>(
        item == 0 ? 0 : paramDb_ReadText(listItem_name, item, record.shortName.text));
}

NameRecord nameOfEntry(uint16_t entry) {
    NameRecord record{};
    if (entry == NO_RECORD) return record;
    record.number = paramDb_ReadField(channelEntry_number, entry);
    setShortName(record, channelEntry_name, entry);
    return record;
}

NameRecord nameOfList(uint16_t list) {
    NameRecord record{};
    record.number = paramDb_ReadField(scanList_number, list);
    setShortName(record, scanList_name, list);
    return record;
}

// --- Notices into notifications

void onTalkKeyNotice(const TalkKeyNotice& notice) {
    if (notice.source == TALK_KEY_NONE) return;  // a controller's PTT, of which only that one hears
    pers_PostRequest1c70(pers_RequesterOf(notice),
                         TransmitKeyState{.source = notice.source,
                                          .value = notice.value,
                                          .flag = paramDb_ReadField(transmitKey_showsBlocked) != 0,
                                          .state = KEY_NOT_GRANTED});
}

void onCallRequestProgress(const CallRequestProgress& notice) {
    uint16_t profile;
    const bool hasExternalAudio = dbGet_FindProfile(notice.channel, &profile) &&
                                  paramDb_ReadField(profile_hearsOwnSignalling, profile) != 0;
    const Requester requester = pers_RequesterOf(notice);
    if (notice.progress != 0)
        pers_PostRequest1c0f(requester, JobNotice{.result = {JOB_CLEARED, JOB_NOT_SENT}});
    pers_PostRequest1c0f(requester, JobNotice{.result = {JOB_CHANNEL_STATE, 0, hasExternalAudio}});
}

enum ScanScreenKind : uint32_t {  // says whose zone is shown: with the others, the list's
    SCAN_SCREEN_1 = 1,
    SCAN_SCREEN_OF_CHANNEL = 2,
    SCAN_SCREEN_OF_SECOND_CHANNEL = 3,
};

ScanScreenKind screenKindOf(uint16_t list, bool votes) {
    switch (paramDb_ReadField(votes ? scanList_voteScreenKind : scanList_screenKind, list)) {
        case 2:
            return SCAN_SCREEN_OF_CHANNEL;
        case 3:
            return SCAN_SCREEN_1;
        case 4:
            return SCAN_SCREEN_OF_SECOND_CHANNEL;
    }
    return {};
}

NameRecord nameOfZone(const ScanBegins& scan, ScanScreenKind screenKind) {
    uint16_t channel = NO_RECORD;
    if (screenKind == SCAN_SCREEN_OF_CHANNEL) channel = scan.entry;
    if (screenKind == SCAN_SCREEN_OF_SECOND_CHANNEL) channel = scan.scanEntry;
    NameRecord zone{};
    char(&text)[sizeof zone.name.text] = zone.name.text;
    if (channel != NO_RECORD) {
        dbGet_ZoneNameOfEntry(channel, text, sizeof text, &zone.number);
    } else {
        dbGet_ZoneNameOfScanList(scan.list, text, sizeof text, &zone.number);
    }
    zone.name.length = static_cast<uint8_t>(strlen(text));
    return zone;
}

void onScanBegins(const ScanBegins& notice) {
    const uint16_t list = notice.list;
    const uint32_t listKind = paramDb_ReadField(scanList_kind, list);
    const uint32_t mode = paramDb_ReadField(scanList_mode, list);
    const ScanScreenKind screenKind = screenKindOf(list, listKind != 0);
    pers_PostFor(pers_RequesterOf(notice),
                 ScanDetails{
                     .list = list,
                     .listKind = screenKind,
                     .voting = listKind == 1,
                     .priorities = mode <= 3 ? mode : 0,
                     .option = static_cast<uint8_t>(paramDb_ReadField(scanList_talkOn, list)),
                     .listName = nameOfList(list),
                     .channel = nameOfEntry(notice.entry),
                     .secondChannel = nameOfEntry(notice.scanEntry),
                     .inList = listKind != 1 && mode != 0 && dbGet_IsMember(list, notice.scanEntry),
                     .zone = nameOfZone(notice, screenKind),
                     .flag = paramDb_ReadField(scanList_editable, list) != 0,
                     .byUser = notice.senderHost != 1,
                     .entry = notice.entry,
                 });
}

void onScanChannelChosen(const ScanChannelChosen& notice) {
    pers_PostFor(pers_RequesterOf(notice),
                 ScanListMark{.inList = dbGet_IsMember(notice.list, notice.entry)});
}

void tellScanChannel(const PersMessage& notice, ScanStateKind stateKind, uint16_t entry,
                     uint32_t first, uint32_t second, uint16_t value) {
    if (entry == NO_RECORD) return;
    ScanState state{.stateKind = stateKind,
                    .channel = nameOfEntry(entry),
                    .words = {first, second},
                    .value = value};
    char(&zone)[sizeof state.zone.shortName.text] = state.zone.shortName.text;
    dbGet_ZoneNameOfEntry(entry, zone, sizeof zone, &state.zone.number);
    state.zone.shortName.length = static_cast<uint8_t>(strlen(zone));
    pers_PostFor(pers_RequesterOf(notice), state);
}

void onScanOnChannel(const ScanOnChannel& notice) {
    tellScanChannel(notice, SCAN_STATE_STANDS, notice.entry, notice.words[0], notice.words[1],
                    notice.flag);
}
void onScanPriorityChannel(const ScanPriorityChannel& notice) {
    tellScanChannel(notice, SCAN_STATE_VOTED, notice.entry, 4, 2, 0);
}
void onScanCurrentChannel(const ScanCurrentChannel& notice) {
    tellScanChannel(notice, SCAN_STATE_TALKS_ON, notice.entry, 4, 2, notice.entry);
}

void onScanReset(const ScanReset& notice) {
    pers_PostFor(pers_RequesterOf(notice), ScanMemberNotice{.subject = 1, .list = notice.entry});
}

// --- Signal strength

void reportRssi() {
    const auto& rssi = self.rssi;
    const bool given = rssi.valid && rssi.value != RSSI_NONE;
    const int16_t level = given ? rssi.value : rx_GetLastLevel();
    RadioStatus status{.mode = 1,
                       .rssiValid = 1,
                       .rssi = static_cast<int16_t>(level / 10),
                       .quality = txSup_GetPowerValue(),
                       .flags = rssi.flags};
    status.label.set("RSSI");
    pers_PostRequest1c83(status);
}
void postReportRssi() { osMsg_Call<reportRssi>(TASK_ID_PERS); }

void reportRssiSoon() {
    auto& rssi = self.rssi;
    if (!rssi.soon || osTimer_IsRunning(rssi.soon)) return;
    osTimer_Start(rssi.soon, RSSI_SOON_MS);
    osTimer_StartPeriodic(rssi.period, RSSI_PERIOD_MS);
}

void setSignalFlag(SignalFlags flag, bool on) {
    self.rssi.flags = on ? self.rssi.flags | flag : self.rssi.flags & ~flag;
    reportRssiSoon();
}

void setRssi(int16_t value, bool valid) {
    self.rssi.value = value;
    self.rssi.valid = valid;
}
void postRssi(int16_t value, bool valid) { osMsg_Call<setRssi>(TASK_ID_PERS, value, valid); }

void setHeard(bool heard) { setSignalFlag(SIGNAL_HEARD, heard); }
void postHeard(bool heard) { osMsg_Call<setHeard>(TASK_ID_PERS, heard); }

constexpr MsgRow notices[] = {
    on<ChannelChosen::ID, pers_PublishEntryTexts>,
    on<ChannelLost::ID, pers_PublishEntryTextsPlain>,
    on<TalkKeyNotice::ID, onTalkKeyNotice>,
    on<CallRequestProgress::ID, onCallRequestProgress>,
    on<ScanBegins::ID, onScanBegins>,
    on<ScanChannelChosen::ID, onScanChannelChosen>,
    on<ScanOnChannel::ID, onScanOnChannel>,
    on<ScanPriorityChannel::ID, onScanPriorityChannel>,
    on<ScanCurrentChannel::ID, onScanCurrentChannel>,
    on<ScanReset::ID, onScanReset>,
    on<NOTICE_CHANNEL_BUSY, [] { setSignalFlag(SIGNAL_BUSY, true); }>,
    on<NOTICE_CHANNEL_FREE, [] { setSignalFlag(SIGNAL_BUSY, false); }>,
};

// --- The supply fails

void switchOff() { pers_Post(PowerDownRequest{.reason = POWER_DOWN_SUPPLY}); }
void postSwitchOff() { osMsg_Call<switchOff>(TASK_ID_PERS); }

void onSupplyLow() {
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_TX_ABORT_ALL);
    if (osTimer_IsRunning(self.supplyGuard)) return;
    pers_Post(RadioStateNotice{.state = RADIO_SUPPLY_LOW});
    osTimer_Start(self.supplyGuard, SUPPLY_GUARD_MS);
}

// --- The mode

void onModeStatus(const ModeStatusNotice& notice) {
    pers_PostRequest1c6a({notice.senderUnit, 8},
                         ModeNotice{.mode = static_cast<ModeStatus>(notice.mode),
                                    .heldLine = notice.heldLine,
                                    .stunKill = notice.stunKill,
                                    .reportPending = notice.reportPending,
                                    .startInfo = notice.startInfo,
                                    .final = notice.final,
                                    .startFlag = notice.startFlag});
}

void onModeChange(const ModeChange& change) {
    pers_PostRequest1c6b(change.modeIndex, change.status, change.detail);
    const bool works = change.modeIndex == PERS_MODE_NORMAL ||
                       change.modeIndex == PERS_MODE_TRUNKED ||
                       change.modeIndex == PERS_MODE_RESTRICTED;
    if (works) osMsg_SendEvent(TASK_ID_PERS, PERS_MODE_SERVICES);
    if (!inFn_RestartSelection()) osMsg_SendEvent(TASK_ID_PERS, PERS_STARTUP_CHANNEL);
    dataLinkFe_RefreshLocation();
}

// A disabled radio stays disabled; an emergency line that was held at switch-on calls for help.
void restoreStartState() {
    StunKillState disabled;
    if (radioSvc_ReadStunKillState(&disabled)) {
        return pers_PostFor(REQUESTER_UI, StunKillRestored{.state = disabled});
    }
    if (inFn_HoldIsActive()) pers_PostFor({3, 0}, EmergencyRequest{.code = inFn_HoldState()});
}

void onModeHandlerReady(const ModeHandlerReady& notice) {
    const bool trunked = notice.modeIndex == PERS_MODE_TRUNKED;
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_STARTED);
    restoreStartState();
    inFn_Start();
    ptmr_Reset();
    alarmMon_Configure(trunked, trunked);
    pers_PostRequest1c6c({baseLib_OwnUnitAddress(), 4}, ModeReady{});
    if (self.indicatesLowPower)
        pers_Post(FunctionIndication{.function = FUNCTION_LOW_POWER, .flag = 1});
    inFn_ReminderLoad();
    if (!self.activityGuard) self.activityGuard = osTimer_CreateEvent(PERS_ACTIVITY_REPORT);
    posMemory_Start(trunked, true);
    dirLookup_BuildIndex();
}

// --- Alarms and lines

void onTransmitter(const TransmitNotice& notice) {
    if (notice.on <= 1) alarmMon_SetHold(notice.on == 1);
}

template <class Notice>
void onCallEnded(const Notice& notice) {
    alarmMon_OnActivityMessage(notice.value != 0);
}

// A test transmission waits for its call.
void onDialAnswer(const DialAnswer& answer) {
    if (answer.result == TRUNK_NO_SERVICE) sysAux_EndDspFlag();
}

void onLineOn(const LineOn& notice) { outPair_Sync(true, notice.senderUnit != 0); }
void onLineOff(const LineOff& notice) { outPair_Sync(false, notice.senderUnit != 0); }

void flushActivity() {
    if (self.activityWaits != 0) actRep_Report(self.activityWaits);
}

// --- What the lists follow

void forgetUsersChoice() {
    listSel_SetPendingChannel(NO_RECORD);
    listSel_SetPendingGroup(NO_RECORD);
    listSel_SetGroupChosen(false);
}

void onChannelProgress(const CallProgress& notice) {
    if (notice.progress == CHANNEL_REQUEST_REFUSED) forgetUsersChoice();
}
void onScanResult(const ScanResult& result) {
    if (result.outcome == SCAN_OUTCOME_REFUSED) forgetUsersChoice();
}

void onScanMembersChanged(const ScanMembersChanged& notice) {
    constexpr uint32_t LAST_RESULT_FOR_LISTS = 5;
    if (notice.result <= LAST_RESULT_FOR_LISTS) list_NotifyAll(notice);
}

void onEmergencyNotice(const EmergencyNotice& notice) {
    listSel_SetNetworkMode(notice);
    alarmMon_OnEmergencyNotice(notice);
    inFn_ReminderArm();  // it hasn't run during the emergency
}

constexpr MsgRow commonActions[] = {
    on<CP_SUPPLY_FAILS, switchOff>,
    on<CP_SUPPLY_LOW, onSupplyLow>,
    on<CP_SUPPLY_TOO_HIGH, switchOff>,
    on<ActivityNotice::ID, inFn_ReminderArm>,
    on<DialAnswer::ID, onDialAnswer>,
    on<AlarmState::ID, alarmMon_OnActivityState>,
    on<AlarmEnable::ID, alarmMon_OnEnableMessage>,
    on<TransmitNotice::ID, onTransmitter>,
    on<CallProgress::ID, onChannelProgress>,
    on<EmergencyChannelNotice::ID, alarmMon_OnEmergencyChannel>,
    on<EmergencyNotice::ID, onEmergencyNotice>,
    on<AlertDone::ID, alertQ_Completed>,
    on<ScanResult::ID, onScanResult>,
    on<ScanMembersChanged::ID, onScanMembersChanged>,
    on<KeyPress::ID, alarmMon_OnSignOfLife>,
    on<TalkRequest::ID, alarmMon_OnSignOfLife>,
    on<PausableTimerRequest::ID, ptmr_OnRequest>,
    on<AlarmRequest::ID, alarmMon_OnRequest>,
    on<PERS_ALERT_NEXT, alertQ_StartNext>,
    on<PERS_ALARM_TIMER, alarmMon_OnInactivityTimer>,
    on<PERS_MOTION_TICK, alarmMon_OnMotionTick>,
    on<PERS_INPUT_REMINDER, inFn_ReminderExpired>,
    on<PERS_ACTIVITY_REPORT, flushActivity>,
    on<PERS_SERVICE_MODE_1, recQueue_SetAlarmArmed>,
    on<PERS_SERVICE_MODE_OTHER, recQueue_ClearAlarmArmed>,
    on<CallNoticeA::ID, onCallEnded<CallNoticeA>>,
    on<ServiceFlagsNotice::ID, onCallEnded<ServiceFlagsNotice>>,
    on<CallNoticeB::ID, onCallEnded<CallNoticeB>>,
    on<ModeHandlerReady::ID, onModeHandlerReady>,
    on<ModeStatusNotice::ID, onModeStatus>,
    on<ModeChange::ID, onModeChange>,
    on<NOTICE_POWER_LIMITED, [] { self.indicatesLowPower = true; }>,
    on<LineOn::ID, onLineOn>,
    on<LineOff::ID, onLineOff>,
    on<UnitSentences::ID, gps_OnUnitPositionMessage>,
    on<NOTICE_MOTION_TIMER, alarmMon_OnSensorTimer>,
};

}  // namespace

void avail_InitCommon() { self.supplyGuard = osTimer_CreateFunction(postSwitchOff); }
void avail_OnStatusNotice(const TaskMessageBody& body) { osMsg_Dispatch<notices>(body); }
void avail_CommonActions(const TaskMessageBody& body) { osMsg_Dispatch<commonActions>(body); }
void avail_PostStartDecision() { osMsg_Call<sysman_DecideStartMode>(TASK_ID_PERS); }

void actRep_Report(uint32_t value) {
    if (self.activityGuard && osTimer_IsRunning(self.activityGuard)) {
        self.activityWaits = value;
        return;
    }
    self.activityWaits = 0;
    pers_Post(ActivityNotice{.value = value});
    if (self.activityGuard) osTimer_Start(self.activityGuard, ACTIVITY_PERIOD_MS);
}
void actRep_ReportActivity() { actRep_Report(1); }

void rssiRep_Start() {
    auto& rssi = self.rssi;
    if (!rssi.period) {
        rssi.period = osTimer_CreateFunction(postReportRssi);
        rssi.soon = osTimer_CreateFunction(postReportRssi);
    }
    rxUnmute_AddListener(postHeard);
    dmrConv_SetSignalListener(postRssi);
    osTimer_StartPeriodic(rssi.period, RSSI_PERIOD_MS);
}
