#include "pers/core/modes.h"

#include <iterator>

#include "cp/speaker/audioArb.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/task/powerDown.h"
#include "cp/task/stunKill.h"
#include "cp/transmit/txSwitch.h"
#include "cp/transmit/voiceKey.h"
#include "data/sock.h"
#include "gps/reports/geoZone.h"
#include "hal/controls/halMessages.h"
#include "hal/dsp/dspCommands.h"
#include "hal/power/boardStart.h"
#include "otap/update/otapActivation.h"
#include "pers/calls/callSessions.h"
#include "pers/calls/persDmr.h"
#include "pers/channel/autoZone.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/cpSend.h"
#include "pers/channel/lowPower.h"
#include "pers/channel/serialConnection.h"
#include "pers/channel/userChannel.h"
#include "pers/core/everyMode.h"
#include "pers/core/normalMode.h"
#include "pers/core/persEvents.h"
#include "pers/core/persNotices.h"
#include "pers/core/persTask.h"
#include "pers/core/rssiReport.h"
#include "pers/core/serialOwners.h"
#include "pers/core/testEntry.h"
#include "pers/emergency/emergency.h"
#include "pers/interface/modeMessages.h"
#include "pers/lines/inputFunctions.h"
#include "pers/lines/lineService.h"
#include "pers/lines/selectionLines.h"
#include "pers/messages/dataLinkFe.h"
#include "pers/messages/dmrInbox.h"
#include "pers/messages/keptRequest.h"
#include "pers/messages/openLines.h"
#include "pers/messages/presetSeq.h"
#include "pers/messages/serialLink.h"
#include "pers/talk/monitorLevel.h"
#include "pers/talk/transmitting.h"
#include "platform/crashDump.h"
#include "platform/osBoot.h"
#include "platform/osTimer.h"
#include "rf/synth/bands.h"
#include "rf/synth/rfPath.h"
#include "settings/ports.h"
#include "settings/powerUp.h"
#include "settings/radio.h"
#include "settings/systems.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramEdit.h"
#include "storage/config/persStore.h"
#include "storage/files/smlog.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t POWER_CHECK_MS = 100;

constinit struct {
    PersMode mode;
    OperatingKind kind;
    StartStatus status;

    SystemType systemType;
    bool systemTypeKnown;
    uint16_t storedStartMode = 0xFF;
    bool startFlag;

    SoftTimer* powerCheck;  // the start waits for ignition and supply
    uint16_t heldStart;

    bool heard = true;  // somebody is heard
} self{};

// --- The decision

void startMinimal(StartStatus status) {
    self.status = status;
    osMsg_SendEvent(TASK_ID_PERS, PERS_START_MINIMAL, 1);
}

StartStatus missingDatabase() {
    if (!paramDb_IsLoaded(1) || !paramDb_IsLoaded(2)) return START_WITHOUT_SETTINGS;
    return paramDb_IsLoaded(0) ? START_WITHOUT_OPTIONS : START_WITHOUT_CALIBRATION;
}

void requireSoundSettings() {
    LbmVersion* settings = paramDb_OpenDatabase(1, true);
    if (settings == nullptr) sysErr_FatalStop(1, 0);
    paramDb_MarkChecked();
    paramDb_Release(&settings);
}

void runStartupChecks() {
    if (osTask_RestartFlagA()) return startMinimal(START_AFTER_STOPS);
    if (dsp_Cmd1Read() & 1) return startMinimal(START_DSP_FAULT);
    if (!flash_SpiFlashParamBlock()) return startMinimal(START_WITHOUT_FLASH);
    if (paramDb_IsLoaded(0) && rf_SegmentCount() == 0) return startMinimal(START_RF_FAULT);
    if (!paramDb_AllLoaded()) return startMinimal(missingDatabase());
    requireSoundSettings();
    if (rf_SegmentCount() != 1) sysErr_Record(913, 0, rf_SegmentCount());
    rf_PostSelectAllSegments();
    osMsg_SendEvent(TASK_ID_PERS, PERS_START_NORMAL, 1);
}

void startRestricted() {
    if (!paramDb_AllLoaded()) return startMinimal(missingDatabase());
    paramDb_MarkChecked();
    rf_PostSelectAllSegments();
    osMsg_SendEvent(TASK_ID_PERS, PERS_START_RESTRICTED, 1);
}

// --- Which system

uint16_t readItem(PersItem item, uint16_t absent) {
    Be16 value;
    return persStore_ReadItem(item, &value, sizeof value) ? uint16_t{value} : absent;
}

void writeItem(PersItem item, uint16_t value) {
    const Be16 stored = value;
    persStore_SaveItem(item, &stored, sizeof stored);
}

bool isTrunked(SystemType type) {
    return type == SYSTEM_TRUNKED || type == SYSTEM_TRUNKED_CHOSEN || type == SYSTEM_TRUNKED_OTHER;
}

SystemType typeOfSettings() {
    return paramDb_ReadField(radio_startsTrunked) == 1 ? SYSTEM_TRUNKED : SYSTEM_CONVENTIONAL;
}

SystemType typeOfStartMode(uint16_t startMode) {
    switch (startMode) {
        case START_MODE_CHANNEL:
            return SYSTEM_CONVENTIONAL_CHANNEL;
        case START_MODE_CHANNEL_HELD:
            return SYSTEM_CONVENTIONAL_HELD;
        case START_MODE_TRUNKED:
            return SYSTEM_TRUNKED_CHOSEN;
        case START_MODE_CONVENTIONAL:
            return SYSTEM_CONVENTIONAL;
        case START_MODE_TRUNKED_OTHER:
            return SYSTEM_TRUNKED_OTHER;
        case 255:
            sysErr_Record(1419, startMode);
            break;
    }
    return self.systemType;
}

SystemType typeOfChoice(OperatingKind formerKind) {
    const SystemType former = formerKind == OPERATES_TRUNKED ? SYSTEM_TRUNKED : SYSTEM_CONVENTIONAL;
    if (osTask_HasRestarted()) return former;  // its user hasn't switched it on
    if (paramDb_ReadField(powerUp_last) == 0) {
        const uint32_t fixed = paramDb_ReadField(radio_fixedSystem);
        const uint8_t system = static_cast<uint8_t>(fixed - 1);
        if (fixed != 0 && dbGet_IsSystem(system)) dbGet_SetCurrentSelection(system);
    }
    switch (paramDb_ReadField(radio_startsIn)) {
        case 0:
            return typeOfSettings();
        case 1:
            return former;
    }
    return self.systemType;
}

DiagnosticsEvent logTypeOf(uint16_t startMode, OperatingKind formerKind) {
    switch (startMode) {
        case START_MODE_CHANNEL:
        case START_MODE_CHANNEL_HELD:
        case START_MODE_CONVENTIONAL:
            return DIAGNOSTICS_STARTED_CONVENTIONAL;
        case START_MODE_TRUNKED:
        case START_MODE_TRUNKED_OTHER:
            return formerKind == OPERATES_TRUNKED ? DIAGNOSTICS_RESTARTED_TRUNKED
                                                  : DIAGNOSTICS_STARTED_TRUNKED;
    }
    return DIAGNOSTICS_STARTED;
}

// --- What everybody hears of it

// The emergency line at switch-on: 0 calls for help, 1 does so silently, 2 is at rest.
uint8_t heldLine(ModeStatus mode) {
    constexpr uint8_t ofState[] = {0, 1, 2, 0, 1};
    const uint32_t state = inFn_HoldState();
    const uint8_t line = state < std::size(ofState) ? ofState[state] : 2;
    return mode == MODE_STATUS_TRUNKED && line == 1 ? 0 : line;
}

void tellStatus(ModeStatus mode) {
    StunKillState disabled;
    radioSvc_ReadStunKillState(&disabled);
    pers_Post(ModeStatusNotice{
        .mode = static_cast<uint8_t>(mode),
        .heldLine = heldLine(mode),
        .stunKill = static_cast<uint8_t>(disabled),
        .reportPending = sysman_IsReportPending(),
        .startInfo = osTask_BootFlagM(),
        .final = 1,
        .startFlag = self.startFlag,
    });
}

void enterMode(PersMode mode) {
    self.mode = mode;
    ModeChange change{.modeIndex = mode, .status = MODE_READY, .detail = baseLib_OwnUnitAddress()};
    if (mode == PERS_MODE_MINIMAL) {
        change.status = self.status;
        change.detail = 0;
    }
    pers_Post(change);
}

// An update or a tool has the radio for a while.
bool isBackSoon() {
    return self.status == START_FOR_UPDATE || self.status == START_TO_PROGRAM ||
           self.status == START_TO_PROGRAM_MARKED;
}

void enterMinimalMode() {
    enterMode(PERS_MODE_MINIMAL);
    otap_CheckOperationAtStart();
    if (isBackSoon()) ioFn_StartEmergencyInputs();
    if (self.status != START_FOR_UPDATE && self.status != START_BY_MARK_11) {
        sysman_EnterMinimalMode();
    }
}

void armSupplyCheck() { osMsg_SendEvent(TASK_ID_IO_HI, IO_HI_ARM_SUPPLY_CHECK); }

// --- From the start request to the mode

void startOperatingKind(OperatingKind kind) {
    self.kind = kind;
    otap_ReportOperationStatus(false);
    switch (kind) {
        case OPERATES_NORMAL:
            sysman_StartApi();
            osMsg_SendEvent(TASK_ID_CP, CP_MSG_START_NORMAL, self.startFlag);
            tellStatus(MODE_STATUS_CONVENTIONAL);
            rssiRep_Start();
            fn20_SetHold(self.startFlag || sysman_GoesOn());
            break;
        case OPERATES_TRUNKED:
            sysman_StartApi();
            osMsg_SendEvent(TASK_ID_CP, CP_MSG_START_MPT, self.startFlag);
            tellStatus(MODE_STATUS_TRUNKED);
            fn20_SetHold(self.startFlag || sysman_GoesOn());
            break;
        case OPERATES_RESTRICTED:
            osMsg_SendEvent(TASK_ID_CP, CP_MSG_START_RESTRICTED);
            tellStatus(MODE_STATUS_RESTRICTED);
            break;
        case OPERATES_MINIMAL:
            tellStatus(MODE_STATUS_MINIMAL);
            enterMinimalMode();
            break;
    }
}

OperatingKind kindOf(SystemType type) {
    if (isTrunked(type)) return OPERATES_TRUNKED;
    return type <= SYSTEM_CONVENTIONAL_HELD ? OPERATES_NORMAL : OPERATES_MINIMAL;
}

void start(uint16_t request) {
    switch (request) {
        case PERS_START_NORMAL: {
            const OperatingKind kind = kindOf(sysman_ComputeSystemType());
            writeItem(PERS_ITEM_OPERATING_KIND,
                      kind == OPERATES_MINIMAL ? OPERATES_RESTRICTED : kind);
            smlog_Start();
            startOperatingKind(kind);
            break;
        }
        case PERS_START_RESTRICTED:
            startOperatingKind(OPERATES_RESTRICTED);
            break;
        case PERS_START_MINIMAL:
            startOperatingKind(OPERATES_MINIMAL);
            armSupplyCheck();
            break;
    }
}

void postHeldStart() { osMsg_SendEvent(TASK_ID_PERS, self.heldStart, 1); }

// A radio that has lost ignition or supply meanwhile starts when they are back.
void onStartRequest(const TaskMessageBody& request) {
    if (!hal_MayStart()) {
        self.heldStart = request.id;
        if (!self.powerCheck) self.powerCheck = osTimer_CreateFunction(postHeldStart);
        osTimer_Start(self.powerCheck, POWER_CHECK_MS);
        return;
    }
    if (self.powerCheck) osTimer_Delete(&self.powerCheck);
    start(request.id);
}

// --- Normal operation

// Modules of the conventional mode, in the order in which they start.
constexpr void (*normalModules[])() = {
    pers_InitChannelFunctions,
    persAct_Reset,
    chanSel_Reset,
    chanLevel_Init,
    normalMode_InitLinkModules,
    callSess_Init,
    dataLinkFe_Init,
    sdl_LoadSettings,
    serData_Init,
    presetSeq_Reset,
    [] { limitMode_Init(paramDb_ReadField(options_lowPowerAtStart) != 0); },
    emergency_Init,
    sysman_ResetNormalMode,
    selLine_Resume,
    dmrCall_Init,
    // A scan may hear a message before PERS knows that it is on a DMR channel.
    [] {
        if (sdl_IsEnabled()) dmrCall_RegisterAlertReport();
    },
    dmrRx_EnableReception,
    keptReq_AfterStart,
};

void tellAudioState(bool heard) {
    if (heard == self.heard) return;
    self.heard = heard;
    sysman_TellAudioState();
}
void postAudioState(bool heard, uint16_t, uint16_t) {
    osMsg_Call<tellAudioState>(TASK_ID_PERS, heard);
}

void leaveChannel(void (*done)()) {
    keptReq_Begin();
    if (chanAction_IsPending()) geoZone_ChooseAnew();
    chanAction_Cancel();
    openLine_HangUpAll(done);
}
void powerDownClient(void (*done)()) { osMsg_Call<leaveChannel>(TASK_ID_PERS, done); }

void enterNormalMode() {
    if (!powerDown_RegisterClient(powerDownClient)) return;
    for (auto startModule : normalModules) startModule();
    audioArb_AddListener(postAudioState);
}

void enterOperatingKind(bool calibrated) {
    if (powerDown_IsUnderway()) return;
    armSupplyCheck();
    if (!calibrated && (self.kind == OPERATES_NORMAL || self.kind == OPERATES_TRUNKED)) {
        self.kind = OPERATES_MINIMAL;
        self.status = START_WITHOUT_CALIBRATION;
        tellStatus(MODE_STATUS_MINIMAL);
    }
    sock_SetPingReply(paramDb_IsLoaded(1) && paramDb_ReadField(dataPort_answersPing) != 0);
    switch (self.kind) {
        case OPERATES_NORMAL:
            enterMode(PERS_MODE_NORMAL);
            sysman_AssignSerialPorts();
            enterNormalMode();
            sysman_MarkModeEntered();
            dspDet_RestoreAtStart();
            break;
        case OPERATES_TRUNKED:
            enterMode(PERS_MODE_TRUNKED);
            pers_LeaveChannels();
            limitMode_Init(false);
            sysman_AssignSerialPorts();
            osMsg_SendEvent(TASK_ID_PERS, PERS_TRUNK_START);
            sysman_MarkModeEntered();
            dspDet_RestoreAtStart();
            break;
        case OPERATES_RESTRICTED:
            enterMode(PERS_MODE_RESTRICTED);
            sysman_EnterRestrictedMode();
            convSig_PostDigitSink(pers_PostConsoleText);
            osMsg_SendEvent(TASK_ID_CP, CP_MSG_ENTER_TEST_MODE);
            break;
        case OPERATES_MINIMAL:
            enterMinimalMode();
            break;
    }
}

void onRadioStarted(const TaskEvent& event) {
    osTask_RunWhenIdle(
        [](uintptr_t calibrated) -> uintptr_t {
            enterOperatingKind(calibrated != 0);
            return 0;
        },
        event.value);
}

// Who calls for help while the radio starts, is updated or is programmed isn't forgotten.
constexpr MsgRow emergencies[] = {on<EmergencyRequest::ID, inFn_KeepForStart>};

constexpr MsgRow startupMessages[] = {
    on<CP_RADIO_STARTED, onRadioStarted>,
    on<PERS_START_NORMAL, onStartRequest>,
    on<PERS_START_RESTRICTED, onStartRequest>,
    on<PERS_START_MINIMAL, onStartRequest>,
};

}  // namespace

void sysman_DecideStartMode() {
    sysErr_KeepWords(CRASH_WORDS_OPERATING_KIND, &self.kind);
    sysErr_KeepWords(CRASH_WORDS_SHUT_DOWN, &self.mode);
    if (otap_OperationRunning()) return startMinimal(START_FOR_UPDATE);
    switch (osTask_BootArgByte()) {
        case '&':
        case '@':
            return startMinimal(START_FOR_UPDATE);
        case '!':
            return startMinimal(START_BY_MARK_11);
        case '*':
            return startMinimal(START_BY_MARK_12);
        case '#':
            return startMinimal(osTask_BootModeLetter3() == '~' ? START_TO_PROGRAM_MARKED
                                                                : START_TO_PROGRAM);
        case '$':
            return;
        case '^':
            return powerDown_RequestOnce();
        case '%':
            return startRestricted();
        case 'L':
            powerDown_Start(POWER_DOWN_HELD);
            break;
    }
    runStartupChecks();
}

SystemType sysman_ComputeSystemType() {
    if (self.systemTypeKnown || !paramDb_IsLoaded(1)) return self.systemType;
    self.storedStartMode = readItem(PERS_ITEM_START_MODE, START_MODE_NONE);
    const uint16_t startMode = self.storedStartMode;
    const OperatingKind absent =
        typeOfSettings() == SYSTEM_TRUNKED ? OPERATES_TRUNKED : OPERATES_NORMAL;
    const auto formerKind = static_cast<OperatingKind>(readItem(PERS_ITEM_OPERATING_KIND, absent));

    StunKillState disabled;
    self.startFlag = false;
    if (radioSvc_ReadStunKillState(&disabled)) {
        self.systemType = radioSvc_ReadStunKillOrigin() ? SYSTEM_CONVENTIONAL : SYSTEM_TRUNKED;
    } else if (startMode != START_MODE_NONE) {
        self.startFlag = true;
        self.systemType = typeOfStartMode(startMode);
    } else {
        self.systemType = typeOfChoice(formerKind);
    }
    if (isTrunked(self.systemType) && paramDb_RecordCount(table_system) == 0) {
        self.systemType = SYSTEM_CONVENTIONAL;
    }
    if (startMode != START_MODE_NONE) writeItem(PERS_ITEM_START_MODE, START_MODE_NONE);
    cp_SetSystemTypeForLog(logTypeOf(startMode, formerKind));
    self.systemTypeKnown = true;
    return self.systemType;
}

PersMode sysman_GetModeHandlerIndex() { return self.mode; }
void sysman_EnterShutdownMode() { self.mode = PERS_MODE_SHUTDOWN; }
bool sysman_IsNormalOperation() { return self.kind == OPERATES_NORMAL; }
bool sysman_GetStartFlag() { return self.startFlag; }
uint16_t sysman_GetStoredStartMode() { return self.storedStartMode; }
bool sysman_GoesOn() { return osTask_HasRestarted() && self.storedStartMode == START_MODE_NONE; }
StartStatus sysman_GetStartStatus() { return self.status; }

void sysman_TellAudioState() {
    pers_PostFor(REQUESTER_UI, AudioStateNotice{.silent = !self.heard});
}

void sysman_OnStartupMessage(const TaskMessageBody& body) {
    if (osMsg_Dispatch<startupMessages>(body) || osMsg_Dispatch<emergencies>(body)) return;
    sysman_OnCommonMessage(body);
}

void sysman_OnMinimalModeMessage(const TaskMessageBody& body) {
    if (isBackSoon() && osMsg_Dispatch<emergencies>(body)) return;
    sysman_OnCommonMessage(body);
}
