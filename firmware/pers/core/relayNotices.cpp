#include "pers/core/relayNotices.h"

#include "cp/audio/alertTones.h"
#include "cp/task/cpEvents.h"
#include "cp/task/stunKill.h"
#include "gps/reports/remoteUnits.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/posDial.h"
#include "pers/channel/scanControl.h"
#include "pers/channel/scanNotices.h"
#include "pers/core/activityReport.h"
#include "pers/core/modes.h"
#include "pers/core/pausableTimer.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/core/rssiReport.h"
#include "pers/core/supplyFault.h"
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
#include "pers/lines/alertOut.h"
#include "pers/lines/inputFunctions.h"
#include "pers/lines/lineService.h"
#include "pers/lists/list.h"
#include "pers/lists/listSel.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/records/inbox.h"
#include "pers/records/radioStatus.h"
#include "settings/controls.h"
#include "settings/profiles.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t NO_RECORD = 0xFFFF;

constinit struct { bool indicatesLowPower; } self{};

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

constexpr MsgRow notices[] = {
    on<ChannelChosen::ID, pers_PublishEntryTexts>,
    on<ChannelLost::ID, pers_PublishEntryTextsPlain>,
    on<TalkKeyNotice::ID, onTalkKeyNotice>,
    on<CallRequestProgress::ID, onCallRequestProgress>,
    on<ScanBegins::ID, scanNotices_OnBegins>,
    on<ScanChannelChosen::ID, scanNotices_OnChannelChosen>,
    on<ScanOnChannel::ID, scanNotices_OnChannel>,
    on<ScanPriorityChannel::ID, scanNotices_OnPriorityChannel>,
    on<ScanCurrentChannel::ID, scanNotices_OnCurrentChannel>,
    on<ScanReset::ID, scanNotices_OnReset>,
    on<NOTICE_CHANNEL_BUSY, [] { rssiRep_SetBusy(true); }>,
    on<NOTICE_CHANNEL_FREE, [] { rssiRep_SetBusy(false); }>,
};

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
    if (inFn_RestartSelection()) {
        persScan_StoreActiveFlag(false);  // else an engine start would go back to yesterday's scan
    } else {
        osMsg_SendEvent(TASK_ID_PERS, PERS_STARTUP_CHANNEL);
    }
    dataLinkFe_RefreshLocation();
}

// A disabled radio stays disabled; an emergency line that was held at switch-on calls for help.
void restoreStartState() {
    StunKillState disabled;
    if (radioSvc_ReadStunKillState(&disabled)) {
        return pers_PostFor(REQUESTER_UI, StunKillRestored{.state = disabled});
    }
    if (!inFn_HoldIsActive()) return;
    if (inFn_HoldState() == EMERGENCY_SILENT) alarmMon_GoOnSilently();
    pers_PostFor({3, 0}, EmergencyRequest{.code = inFn_HoldState()});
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
    actRep_Start();
    posMemory_Start(trunked, true);
    dirLookup_BuildIndex();
}

// --- Alarms and lines

// Whoever listens to a silent lone worker doesn't put off his alarm by that.
void onTalkRequest(const TalkRequest& request) {
    if (request.senderHost != TALK_HOST_REMOTE_MONITOR) alarmMon_OnSignOfLife();
}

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
}

void onActivity() {
    inFn_ReminderArm();
    alertOut_OnActivity();
}

constexpr MsgRow commonActions[] = {
    on<CP_SUPPLY_FAILS, supplyFault_SwitchOff>,
    on<CP_SUPPLY_LOW, supplyFault_OnLow>,
    on<CP_SUPPLY_TOO_HIGH, supplyFault_SwitchOff>,
    on<ActivityNotice::ID, onActivity>,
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
    on<TalkRequest::ID, onTalkRequest>,
    on<PausableTimerRequest::ID, ptmr_OnRequest>,
    on<AlarmRequest::ID, alarmMon_OnRequest>,
    on<PERS_ALERT_NEXT, alertQ_StartNext>,
    on<PERS_ALARM_TIMER, alarmMon_OnInactivityTimer>,
    on<PERS_MOTION_TICK, alarmMon_OnMotionTick>,
    on<PERS_INPUT_REMINDER, inFn_ReminderExpired>,
    on<PERS_ACTIVITY_REPORT, actRep_OnPeriodOver>,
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

void avail_InitCommon() { supplyFault_Start(); }
void avail_OnStatusNotice(const TaskMessageBody& body) { osMsg_Dispatch<notices>(body); }
void avail_CommonActions(const TaskMessageBody& body) { osMsg_Dispatch<commonActions>(body); }
void avail_PostStartDecision() { osMsg_Call<sysman_DecideStartMode>(TASK_ID_PERS); }
