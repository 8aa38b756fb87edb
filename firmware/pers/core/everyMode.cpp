#include "pers/core/everyMode.h"

#include <iterator>

#include "api/core/functionActions.h"
#include "bluetooth/devices/btMenu.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/task/powerDown.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/voiceKey.h"
#include "data/dataLink.h"
#include "dmr/conventional/dmrMessages.h"
#include "gps/reports/geoZone.h"
#include "gps/reports/posReport.h"
#include "hal/controls/halMessages.h"
#include "hal/controls/ioLoHp.h"
#include "hal/power/standby.h"
#include "otap/transfer/otapEntity.h"
#include "pers/channel/autoZone.h"
#include "pers/channel/channelUsers.h"
#include "pers/channel/userChannel.h"
#include "pers/core/batteryNotice.h"
#include "pers/core/modes.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/emergency/alarmMonitor.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/audioMessages.h"
#include "pers/interface/bluetoothMessages.h"
#include "pers/interface/clockMessages.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/emergencyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/networkMessages.h"
#include "pers/interface/positionMessages.h"
#include "pers/interface/serviceMessages.h"
#include "pers/lines/functionSwitch.h"
#include "pers/messages/dataPortReg.h"
#include "pers/messages/dmrInbox.h"
#include "pers/records/clockRequests.h"
#include "pers/records/radioStatus.h"
#include "pers/talk/volumeLevel.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/stackCheck.h"
#include "settings/systems.h"
#include "settings/trunkGroups.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"
#include "storage/config/persStore.h"
#include "storage/files/smlogRecords.h"
#include "trunking/bearers/bearerSel.h"
#include "trunking/calls/svcMode.h"
#include "trunking/reports/trunkedEmergency.h"

namespace {

constinit struct {
    bool reportPending;
    bool modeEntered;
} self{};

// --- The transmitter's state

void tellState(RadioState state) { pers_Post(RadioStateNotice{.state = state}); }

void onTemperature(const TxTemperature& report) {
    constexpr RadioState states[] = {RADIO_HEAT_NORMAL, RADIO_HEAT_1, RADIO_HEAT_2, RADIO_HEAT_3};
    if (report.level < std::size(states)) tellState(states[report.level]);
}

// --- Power and restart

void onPowerDownRequest(const PowerDownRequest& request) {
    switch (request.reason) {
        case POWER_DOWN_USER:
            powerDown_SendRequest(RESTART_NOT);
            return powerDown_Start(POWER_DOWN_TO_STANDBY);
        case POWER_DOWN_IGNITION_OFF:
            return powerDown_Start(POWER_DOWN_BY_IGNITION);
        case POWER_DOWN_SUPPLY:
            powerDown_SendRequest(RESTART_NOT);
            return powerDown_Start(POWER_DOWN_AT_ONCE);
        case POWER_DOWN_INACTIVE:
            powerDown_SendRequest(RESTART_NOT_UNATTENDED);
            return powerDown_Start(POWER_DOWN_UNATTENDED);
        case POWER_DOWN_RESTART:
            powerDown_SendRequest(RESTART_BY_USER);
            return powerDown_Start(POWER_DOWN_TO_RESTART);
    }
}

void onRestartRequest(const RestartRequest& request) {
    switch (request.reason) {
        case RESTART_NOT:
            return powerDown_Start(POWER_DOWN_TO_STANDBY);
        case RESTART_NOT_UNATTENDED:
            return powerDown_Start(POWER_DOWN_UNATTENDED);
        case RESTART_ASKED_FOR:
        case RESTART_BY_USER:
        case RESTART_INTO_MODE:
            return powerDown_Start(POWER_DOWN_TO_RESTART);
    }
}

void onUnitReady(const TaskMessageBody& message) {
    if (powerDown_IsUnderway()) powerDown_OnShutdownMessage(message);
}

void onSystemChoice(const SystemChoice& choice) {
    if (choice.trunked > 1) return;
    if (choice.trunked && paramDb_RecordCount(table_system) != 0) {
        const StartMode mode = choice.otherSystem ? START_MODE_TRUNKED_OTHER : START_MODE_TRUNKED;
        return pers_PostRequest1d38(mode, dbGet_CurrentSelection(), true);
    }
    pers_PostRequest1d38(START_MODE_CONVENTIONAL, 0, true);
}

void restartIntoMode() {
    osTask_RequestBootModeM();
    powerDown_SendRequest(RESTART_INTO_MODE);
}

void storeSelection(StartMode mode, uint32_t selection) {
    switch (mode) {
        case START_MODE_TRUNKED:
        case START_MODE_TRUNKED_OTHER: {
            const bool current = selection == SELECTION_CURRENT;
            const auto system = static_cast<uint8_t>(selection);
            dbGet_SetCurrentSelection(current ? dbGet_CurrentSelection() : system);
            break;
        }
        case START_MODE_CHANNEL:
        case START_MODE_CHANNEL_HELD: {
            const Be16 stored = static_cast<uint16_t>(selection);
            persStore_WriteItem(PERS_ITEM_START_CHANNEL, &stored, sizeof stored);
            break;
        }
        case START_MODE_NONE:
        case START_MODE_CONVENTIONAL:
            break;
    }
}

// --- Settings and reports

void onFirstReport() {
    if (self.modeEntered && !self.reportPending && sysman_IsNormalOperation()) {
        pers_RestoreUserChannel();
    }
    self.reportPending = true;
}

// The user hears every channel, and sends on none, until he switches it off.
void onMonitorRequest(const MonitorRequest& request) {
    if (request.subject != UNIT_MONITORS) return;
    const bool on = request.on == 1 && (!pers_AreBothFlagsSet() || emergency_IsInState15());
    dbGet_SetFlagB(on);
    if (on || !radioSvc_IsKilled()) sysman_SendCpSetting(AUDIO_DISABLED, on);
    if (sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED) svcFlag_Set2(on, false);
    const UnitChange change = on ? UNIT_BEGINS : UNIT_ENDS;
    sysman_SendUnitNotice(pers_RequesterOf(request),
                          {.subject = UNIT_MONITORS, .value = change, .secondValue = change});
}

void onAudioSetting(const AudioSetting& setting) {
    sysman_SendCpSetting(AudioSource{setting.source}, setting.on != 0);
}

void onRefresh() {
    const bool trunked = !sysman_IsNormalOperation() && paramDb_RecordCount(table_system) != 0;
    otap_PostEntityStart();
    fn20_OnNormalOperation();
    geoZone_Start(!sysman_IsNormalOperation(), trunked ? dbGet_CurrentSelection() : 0,
                  sysman_GoesOn());
    fnReq_Refresh();
    dataLink_SendDownNotice();
}

void onRadioStatus(const RadioStatus& status) {
    if (status.rssiValid) pers_SetSignalName(status.rssi);
}

void onTransmitKey(const TransmitKey& key) {
    if (key.keyKind == TRANSMIT_KEY_PRESS) fn20_OnActivity();
}

// An application that holds the radio keeps it where it is.
void onControlBlock(const CallControlBlock& block) {
    if (block.blocked) return fn20_RequestOff(AUTO_ZONE_OFF_FOR_GOOD);
    if (fn20_IsOffByRequest()) fn20_RequestOn(true);
}

void onInventoryAnswer(const InventoryAnswer& answer) {
    UnitReport report{.address = answer.senderUnit,
                      .kind = static_cast<UnitReportKind>(answer.item)};
    baseLib_StrlcpyUtf8(report.text, answer.first.text.text, sizeof report.text);
    baseLib_UnitReport(report);
}

// --- Motion

void onMotionConfig(const MotionConfig& config) {
    MotionMode mode = config.detector;
    if (mode > MOTION_MODE_TILT) {
        sysErr_Record(1937, mode);
        mode = MOTION_MODE_STILLNESS;
    }
    osMsg_Send(TASK_ID_IO_HI, IoHiMotionConfig{
                                  .mode = mode,
                                  .reportId = MotionReport::ID,
                                  .angleA = config.firstAngle,
                                  .angleB = config.secondAngle,
                              });
}

void onMotionReport(const MotionReport& report) {
    const bool known = report.state == MOTION_ALIVE || report.state == MOTION_MAN_DOWN;
    osMsg_SendEvent(TASK_ID_PERS, NOTICE_MOTION, known ? report.state : MOTION_UNKNOWN);
}

void onDmrRequest(const DmrRequest& request) {
    if (request.operation == DMR_REQUEST_ERASE_KEY) dmrConv_PostEraseCurrentKey();
    if (request.operation == DMR_REQUEST_ERASE_ALL_KEYS) dmrConv_PostEraseAllKeys();
}

void onKeyPress(const KeyPressRecord& press) { smlog_WriteKeyPress(press.key, press.pressKind); }

constexpr MsgRow messages[] = {
    on<TxTemperature::ID, onTemperature>,
    on<VoiceLevelRange::ID, dspDet_OnLevelRange>,
    on<VoiceDetectorReport::ID, dspDet_OnStatus>,
    on<CP_TX_SENSE_ALARM, [] { tellState(RADIO_TX_SENSE_ALARM); }>,
    on<CP_TX_SENSE_ALARM_OVER, [] { tellState(RADIO_TX_SENSE_ALARM_OVER); }>,
    on<LinkPortReport::ID, dataPortReg_OnReply>,
    on<LinkPortData::ID, dataPortReg_ForwardData>,
    on<MotionReport::ID, onMotionReport>,

    on<QueuedTxRefused::ID, pers_OnQueuedTxRefused>,
    on<PositionResult::ID, posReport_OnResult>,
    on<PERS_STACK_CHECK, osTask_StackCheckStep>,
    on<UnitCommand::ID, posReport_OnNmeaRequest>,
    on<TextsForwarded::ID, posReport_OnPortRequest>,
    on<EmbeddedText::ID, posReport_ForwardText>,
    on<BearerRegistration::ID, extBearer_OnRegistration>,
    on<ZoneBearers::ID, bearerSel_SetPreferences>,
    on<PERS_BEARER_AUTOMATIC,
       [](const TaskEvent& event) { bearerSel_SetAutoEnabled(event.value != 0); }>,

    on<PERS_REQUEST_STANDBY_RESTART, standby_EnterMode2>,
    on<PERS_REQUEST_BOOT_LOADER, osTask_RestartToBootLoader>,
    on<PERS_REQUEST_FIRST_REPORT, onFirstReport>,
    on<FunctionState::ID, api_HandleRequest1C08>,
    on<MonitorRequest::ID, onMonitorRequest>,
    on<FunctionQuery::ID, fnReq_Query>,
    on<FunctionRequest::ID, fnReq_OnRequest>,
    on<SystemChoice::ID, onSystemChoice>,
    on<PowerDownRequest::ID, onPowerDownRequest>,
    on<RestartRequest::ID, onRestartRequest>,
    on<PowerDownReady::ID, onUnitReady>,
    on<UserInterfaceStarted::ID, pers_EnableSignalReport>,
    on<TransmitKey::ID, onTransmitKey>,
    on<PositionUpdates::ID, posReport_OnContinuousRequest>,
    on<FunctionListRequest::ID, api_HandleRequest1C76>,
    on<FunctionUseRequest::ID, api_HandleRequest1C78>,
    on<InventoryAnswer::ID, onInventoryAnswer>,
    on<RadioStatus::ID, onRadioStatus>,
    on<DmrRequest::ID, onDmrRequest>,
    on<VolumeRequest::ID, pers_OnUnitSelect>,
    on<AudioSetting::ID, onAudioSetting>,
    on<TalkRouteNotice::ID, api_HandleRequest1CCB>,
    on<KeyPressRecord::ID, onKeyPress>,
    on<DetectorRequest::ID, dspDet_OnRequest>,
    on<StatusQuery::ID, pers_OnRadioStatusQuery>,
    on<MeasureControl::ID, pers_OnMeasureControl>,
    on<PositionRequest::ID, posReport_OnUiRequest>,
    on<ClockQuery::ID, pers_OnClockQuery>,
    on<ClockSet::ID, pers_OnClockSet>,
    on<PERS_REQUEST_ZONE_QUERY, pers_OnZoneQuery>,
    on<PERS_REQUEST_AVAILABILITY, [] { ioLoHp_ReportAvailability(1); }>,
    on<FunctionKeyRequest::ID, api_HandleRequest1D21>,
    on<BluetoothRequest::ID,
       [](const BluetoothRequest& request) {
           // The user is the same behind his change of mode, and behind an engine start.
           btReq_Handle(request, sysman_GetStartFlag() || sysman_GoesOn());
       }>,
    on<PERS_REQUEST_REFRESH, onRefresh>,
    on<RecordControl::ID, pers_OnRecordControl>,
    on<FixedFunctionRequest::ID, api_HandleRequest1D52>,
    on<CallControlBlock::ID, onControlBlock>,
    on<FunctionTextRequest::ID, api_HandleRequest1D88>,

    on<InputFunctionRequest::ID, api_HandleNotice280F>,
    on<InboxState::ID, dmrRx_OnInboxState>,
    on<PERS_SERIAL_COUNTERS, [] { osMsg_SendEvent(TASK_ID_PERS, NOTICE_SERIAL_COUNTERS); }>,
    on<PositionFrameRequest::ID, posReport_OnFrameRequest>,
    on<RemoteVolume::ID, pers_OnUnitNotice>,
    on<PERS_REMOTE_VOLUME_OFF, pers_ClearPendingUnit>,
    on<MotionConfig::ID, onMotionConfig>,
};

}  // namespace

void sysman_OnCommonMessage(const TaskMessageBody& body) { osMsg_Dispatch<messages>(body); }

bool sysman_IsInEmergency() {
    return pers_AreBothFlagsSet() || emerg_IsActive() || emerg_IsCountingDown();
}

EmergencyRequestCode sysman_EmergencyWanted() {
    const EmergencyRequestCode onChannel = emergency_Wanted();
    const EmergencyRequestCode wanted = onChannel == EMERGENCY_CANCEL ? emerg_Wanted() : onChannel;
    const bool isUnknown = wanted == EMERGENCY_START_SILENT && alarmMon_HasCalledSilently();
    return isUnknown ? EMERGENCY_SILENT : wanted;
}

void sysman_LoadReportFlag() {
    uint8_t stored = 0;
    persStore_ReadItem(PERS_ITEM_REPORT_PENDING, &stored, sizeof stored);
    self.reportPending = sysErr_DumpPendingSaved() || stored != 0;
}
bool sysman_IsReportPending() { return self.reportPending; }
void sysman_MarkModeEntered() { self.modeEntered = true; }
bool sysman_HasEnteredMode() { return self.modeEntered; }

void sysman_SendCpSetting(AudioSource source, bool on) {
    osMsg_Send(TASK_ID_CP, AudioInhibit{.source = source, .on = on});
}

void sysman_SendUnitNotice(Requester requester, UnitNotice notice) {
    pers_PostFor(requester, notice);
}

void sysman_SendModeIndexNotice() {
    osMsg_Send(TASK_ID_PERS, ModeHandlerReady{.modeIndex = sysman_GetModeHandlerIndex()});
    self.reportPending = false;
    // The supply had failed before this start alone.
    if (!persStore_HasItem(PERS_ITEM_REPORT_PENDING) || !persStore_BeginWrite()) return;
    persStore_InvalidateItem(PERS_ITEM_REPORT_PENDING);
    persStore_EndWrite();
}

void pers_PostRequest1d38(StartMode mode, uint32_t selection, bool byUser) {
    // A disabled radio starts where it was disabled, whatever is asked for.
    if (sysman_IsInEmergency() || radioSvc_IsStunnedOrKilled()) {
        // No word gives away who calls for help silently.
        const EmergencyRequestCode wanted = sysman_EmergencyWanted();
        const bool isSilent = wanted == EMERGENCY_SILENT || wanted == EMERGENCY_START_SILENT;
        if (!isSilent) pers_PostAnswer(pers_OwnRequester(), TRUNK_REFUSED);
        return;
    }
    pers_Post(RestartNotice{});
    const bool staysTrunked = mode == START_MODE_TRUNKED_OTHER;
    if (byUser) fn20_RequestOff(staysTrunked ? AUTO_ZONE_OFF_BY_CHOICE : AUTO_ZONE_OFF_BY_MODE);
    if (persStore_BeginWrite()) {
        const Be16 stored = static_cast<uint16_t>(mode);
        persStore_WriteItem(PERS_ITEM_START_MODE, &stored, sizeof stored);
        storeSelection(mode, selection);
        persStore_EndWrite();
    }
    osTask_PostWhenIdle(
        [](uintptr_t) -> uintptr_t {
            osMsg_Call<restartIntoMode>(TASK_ID_PERS);
            return 0;
        },
        0);
}
