#include "cp/transmit/txSwitch.h"

#include <utility>

#include "cp/channel/channelBusy.h"
#include "cp/channel/convContext.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/task/cpTask.h"
#include "cp/transmit/txEngine.h"
#include "platform/BaseLibrary/stateTable.h"
#include "platform/BaseLibrary/timeout.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/synth/rfDirection.h"
#include "rf/synth/rfPath.h"
#include "rf/transmitter/txHardware.h"
#include "rf/transmitter/txKeying.h"
#include "rf/transmitter/txSupervision.h"
#include "storage/files/smlog.h"
#include "storage/files/smlogRecords.h"

namespace {

constexpr uint32_t LONGEST_STEP_MS = 80;

enum State : uint8_t {
    BUSY,
    ON_AIR,
    RX,
    RX_OFF,
    READY,
    KEYING,
    DEKEYING,
    OFF_AIR,
    TO_RX,
    STARTING,
    NOT_STARTED,
    STATES,
};

enum Event : uint8_t {
    STEP_DONE,
    KEY_UP,
    DEKEY,
    DEKEY_FINISHED,
    RECEIVE_ANEW,
    CHANNEL_BUSY,
    CHANNEL_FREE,
    SWITCH_OFF,
    START,
    EVENTS,
};

constexpr SwitchingSteps noSteps{};

constinit struct {
    Machine machine;
    bool transmits;
    bool calibrated;

    const SwitchingSteps* steps = &noSteps;  // of the context
    const SwitchingSteps* channelSteps = &noSteps;
    const SwitchingSteps* (*getter)();
    void (*keyed)();

    uint8_t step;  // number of the latest RF step
    bool late;
    bool paused;
    TimeoutHolder supervision;

    uint32_t loggedTemperature;
    DiagnosticsEvent start = DIAGNOSTICS_STARTED;
    bool listensForLog;
} self{};

void step(Event event) { machine_Step(self.machine, event); }

template <class... Arguments>
void call(void (*function)(Arguments...), std::type_identity_t<Arguments>... arguments) {
    if (function) function(arguments...);
}

// --- Steps of the RF section

// Each is watched, and has a number: what still comes of an earlier one must not end this one.

void beginStep() {
    self.step++;
    self.late = self.paused = false;
    rf_SetHwRequestBits(RF_REQUEST_SWITCHING);
    baseLib_TimeoutArm(&self.supervision, LONGEST_STEP_MS);
}
void endStep() {
    baseLib_TimeoutCancel(&self.supervision);
    rf_ClearHwRequestBits(RF_REQUEST_SWITCHING);
    osMsg_SendEvent(TASK_ID_CP, CP_MSG_RF_STEP_DONE, self.step);
}

int errorOf(RxCompletionKind what, RxCompletionResult result) {
    switch (what) {
        case RX_IS_OFF:
        case RX_IS_ON:
        case RX_REFUSED:
        case RX_REPLACED:
            return result == RX_RESULT_DONE ? 0 : 1169;
        case RX_UPDATED:
            return 1145;
        case RX_REJECTED:
            return result == RX_RESULT_NO_FREQUENCY ? 0 : 1165;
    }
    return 1144;
}

void cp_RfDoneA(RxCompletionKind what, RxCompletionResult result) {
    const uint8_t state = self.machine.state;
    if (state != DEKEYING && state != TO_RX && state != RX_OFF) return;
    if (const int code = errorOf(what, result)) sysErr_Record(code, what, result);
    endStep();
}
void cp_OnRfDoneA(const RxCompletion& completion) {
    osMsg_Call<cp_RfDoneA>(TASK_ID_CP, completion.kind, completion.result);
}

int errorOf(TxResult result, TxReason reason) {
    if (reason == TX_REASON_NONE || reason == TX_REASON_NO_FREQUENCY) return 0;
    if (result == TX_RESULT_OTHER_OBJECT) return 1185;
    return result == TX_RESULT_INVALID ? 1218 : 1222;
}

// Only a carrier counts. Whatever else has become of the request: back to receiving.
void cp_RfDoneB(TxResult result, TxReason reason) {
    if (self.machine.state != KEYING) return;
    if (result == TX_RESULT_KEYED) return endStep();
    if (cp_GetTaskState() == CP_TASK_STOPPED) return;  // it has been switched off in this moment
    if (const int code = errorOf(result, reason)) sysErr_Record(code, result, reason);
    cp_StopAllIfKeyed();
    if (self.machine.state == KEYING) step(DEKEY);
}
void cp_OnRfDoneB(const TxCompletion& completion) {
    osMsg_Call<cp_RfDoneB>(TASK_ID_CP, completion.result, completion.reason);
}

void onTxStopped() { endStep(); }
void postTxStopped(const TxCompletion&) { osMsg_Call<onTxStopped>(TASK_ID_CP); }

bool isAllOff() { return rx_IsSequencerOff() && rf_TxHardwareState() == RF_STATE_OFF; }

// The report of the RF section is lost: its state must do.
void cp_SupervisionExpired(TimeoutHolder* supervision) {
    if (self.machine.state == DEKEYING && isAllOff()) return endStep();
    if (!self.late && cp_GetTaskState() != CP_TASK_STOPPED) sysErr_Record(1077, self.machine.state);
    self.late = true;
    rf_PostStateCheck();
    baseLib_TimeoutArm(supervision, LONGEST_STEP_MS);
}

// --- What the states do

void takeSteps() {
    if (const auto getter = std::exchange(self.getter, nullptr)) {
        if (const SwitchingSteps* steps = getter()) self.steps = steps;
    }
}

void enterBusy() { call(self.steps->channelBusy); }
void enterTransmitting() {
    self.transmits = true;
    call(self.steps->keyed);
}
void enterReceiving() {
    takeSteps();
    call(self.steps->receiving);
}
void enterReceiverOff() {
    beginStep();
    rx_RequestRxOff(ctxParam_RxObject(), cp_OnRfDoneA);
    rf_LinkRestore();
}
void enterReady() {
    takeSteps();
    if (!std::exchange(self.calibrated, true)) osMsg_SendEvent(TASK_ID_CP, CP_MSG_CALIBRATE);
}
void enterKeyingUp() {
    call(self.steps->keyingUp);
    beginStep();
    rfMon_ForceTxAlarm();
    rf_RequestKey(ctxParam_TxObject(), cp_OnRfDoneB);
    rf_LinkHandOver();
}
void enterDekeying() {
    call(self.steps->dekeying);
    beginStep();
    if (ctxParam_RxFrequency() == 0) return rf_RequestStop(ctxParam_TxObject(), postTxStopped);
    rx_WaitRxOn(cp_OnRfDoneA);
    rf_RequestStop(ctxParam_TxObject(), nullptr);
    rf_LinkActivate();
}
void enterDekeyed() {
    const bool wasTimed = txTimeout_IsRunning();
    txTimeout_Stop();
    self.transmits = false;
    call(self.steps->dekeyed, wasTimed);
    step(DEKEY_FINISHED);
}
void enterToReceive() {
    call(self.steps->toReceive);
    beginStep();
    const bool receives = ctxParam_RxFrequency() != 0;
    if (receives) rx_RequestRxOn(ctxParam_RxObject(), cp_OnRfDoneA);
    rf_LinkActivate();
    if (!receives) endStep();
}
void enterStarting() {
    beginStep();
    rf_SyncWithIoHi([] { osMsg_Call<endStep>(TASK_ID_CP); });
}

constexpr MachineAction entered[] = {
    enterBusy,     enterTransmitting, enterReceiving, enterReceiverOff, enterReady, enterKeyingUp,
    enterDekeying, enterDekeyed,      enterToReceive, enterStarting,    nullptr,
};

constexpr uint8_t no = MACHINE_IGNORE;
constexpr uint8_t bad = MACHINE_ERROR;
// clang-format off
constexpr uint8_t next[STATES][EVENTS] = {
    // done   key up  dekey     over  anew      busy  free  off     start
    {bad,     KEYING, bad,      bad,  TO_RX,    no,   RX,   RX_OFF, bad},       // BUSY
    {bad,     bad,    DEKEYING, bad,  DEKEYING, bad,  no,   bad,    bad},       // ON_AIR
    {no,      KEYING, bad,      bad,  TO_RX,    BUSY, no,   RX_OFF, bad},       // RX
    {READY,   bad,    bad,      bad,  bad,      bad,  no,   bad,    bad},       // RX_OFF
    {bad,     KEYING, bad,      bad,  TO_RX,    no,   no,   READY,  bad},       // READY
    {ON_AIR,  bad,    DEKEYING, bad,  bad,      bad,  no,   bad,    bad},       // KEYING
    {OFF_AIR, bad,    bad,      bad,  bad,      bad,  no,   bad,    bad},       // DEKEYING
    {bad,     bad,    bad,      RX,   bad,      bad,  no,   bad,    bad},       // OFF_AIR
    {RX,      bad,    bad,      bad,  no,       no,   no,   bad,    bad},       // TO_RX
    {READY,   bad,    bad,      bad,  bad,      bad,  no,   bad,    bad},       // STARTING
    {bad,     bad,    bad,      bad,  bad,      bad,  no,   bad,    STARTING},  // NOT_STARTED
};
// clang-format on
constexpr MachineTable table = machine_Table(next, entered, 921);

void cp_OnBusyListener(BusyState state) {
    if (state == BUSY_BUSY) step(CHANNEL_BUSY);
    if (state == BUSY_FREE) step(CHANNEL_FREE);
}

// --- What the log and PERS hear of

void cp_OnCarrierReport(uint32_t temperatureClass) {
    osMsg_Send(TASK_ID_PERS, TxTemperature{.level = temperatureClass});
    if (temperatureClass > 3 || temperatureClass == self.loggedTemperature) return;
    self.loggedTemperature = temperatureClass;
    smlog_WriteDiagnostics(
        static_cast<DiagnosticsEvent>(DIAGNOSTICS_TEMPERATURE + temperatureClass));
}

void postTemperature(uint32_t temperatureClass) {
    osMsg_Call<cp_OnCarrierReport>(TASK_ID_CP, temperatureClass);
}
void postTxBlock(uint32_t block) { osMsg_Call<ctxKind_OnTxBlock>(TASK_ID_CP, block); }
void onAntenna(bool isBad) {
    smlog_WriteDiagnostics(isBad ? DIAGNOSTICS_BAD_ANTENNA : DIAGNOSTICS_GOOD_ANTENNA);
    osMsg_SendEvent(TASK_ID_CP, isBad ? CP_MSG_TX_SENSE_ALARM : CP_MSG_TX_SENSE_ALARM_OVER);
}

void onLogReady(bool ready) {
    if (ready) smlog_WriteDiagnostics(self.start);
}

void setChannelType(uint32_t channelType, uint32_t frequency) {
    const bool wasRunning = chanStat_IsRunning();
    ctxParam_SetChannelType(channelType, frequency);
    chanStat_Restart(ctxParam_RxFrequency(), channelType);
    if (wasRunning) chanStat_Activate();
}

}  // namespace

constexpr SwitchingSteps cp_ConvDriverOps{
    .toReceive =
        [] {
            accPath_PostDisengage();
            call(self.channelSteps->toReceive);
        },
    .receiving =
        [] {
            rxUnmute_Evaluate(UNMUTE_RECEIVES);
            if (ctxParam_RxFrequency() != 0 && !chanStat_IsRunning()) chanStat_Activate();
            call(self.channelSteps->receiving);
        },
    .channelBusy = [] { call(self.channelSteps->channelBusy); },
    .keyingUp =
        [] {
            chanStat_Stop(true);
            accPath_PostEngageCheck();
            cp_SendPowerLevelMatch(0);
            if (subSig_EncoderActive()) subSig_EncoderRoutesOn();
            call(self.channelSteps->keyingUp);
        },
    .keyed =
        [] {
            rxUnmute_Evaluate(UNMUTE_TRANSMITS);
            cp_SendPowerLevelMatch(0);
            cp_OnKeyed();  // may end the transmission at once
            call(self.channelSteps->keyed);
            call(std::exchange(self.keyed, nullptr));
        },
    .dekeyed =
        [](bool wasTimed) {
            subSig_EncoderRoutesOff();
            osMsg_SendEvent(TASK_ID_PERS, CP_TX_OFF);
            osMsg_SendEvent(TASK_ID_CP, CP_MSG_DEKEYED);
            call(self.channelSteps->dekeyed, wasTimed);
        },
    .dekeying =
        [] {
            accPath_PostDisengage();
            call(self.channelSteps->dekeying);
        },
};

void cp_ChannelModuleInit() {
    ctxKind_Register(CONTEXT_CONVENTIONAL, cp_ConvKind);
    txSup_SetHooks({.temperatureClass = postTemperature,
                    .blockChanged = postTxBlock,
                    .antennaChanged = onAntenna});
    cp_InitTransmitEngine();
    txTimeout_Init();
    ctxSw_Init();
    if (self.machine.table) return;
    baseLib_TimeoutInit(&self.supervision, cp_SupervisionExpired);
    machine_Start(self.machine, table, NOT_STARTED);
    step(START);
    chanStat_AddListener(cp_OnBusyListener, 0);
}

void cp_SetChannelOps(const SwitchingSteps* steps) {
    if (steps && self.channelSteps != &noSteps) sysErr_Record(132);
    self.channelSteps = steps ? steps : &noSteps;
}

void cp_RequestKeyUp() { step(KEY_UP); }
void cp_RequestDekey() { step(DEKEY); }
bool cp_RequestReceiveMode() {
    if (cp_IsTransmitBusy()) return false;
    step(RECEIVE_ANEW);
    return true;
}

SwitchingState cp_SwitchingState() {
    if (!self.machine.table) return SWITCHING_OTHER;
    switch (self.machine.state) {
        case RX:
            return SWITCHING_RECEIVES;
        case BUSY:
            return SWITCHING_RECEIVES_BUSY;
        case ON_AIR:
            return SWITCHING_TRANSMITS;
        case KEYING:
            return SWITCHING_KEYS_UP;
    }
    return SWITCHING_OTHER;
}
bool cp_ChannelTxFlag() { return self.transmits; }
bool cp_CanTune() { return !self.transmits && rf_GetTxPathMode() == TX_PATH_NORMAL; }

void cp_SetPendingDriverOpsGetter(const SwitchingSteps* (*getter)()) { self.getter = getter; }
bool cp_SetKeyCallback(void (*keyed)()) {
    if (self.keyed) {
        sysErr_Record(276);
        return false;
    }
    if (self.transmits) {
        keyed();
    } else {
        self.keyed = keyed;
    }
    return true;
}

void cp_OnRfStepDone(uint8_t number) {
    if (number != self.step) return;
    self.step++;  // ends once
    baseLib_TimeoutCancel(&self.supervision);
    step(STEP_DONE);
}
void cp_PauseSupervision() {
    baseLib_TimeoutDisable(&self.supervision);
    self.paused = true;
}
void cp_ResumeSupervision() {
    if (std::exchange(self.paused, false)) baseLib_TimeoutArm(&self.supervision, LONGEST_STEP_MS);
}

void cp_PostSetChannelType(uint32_t channelType, uint32_t frequency) {
    osMsg_Call<setChannelType>(TASK_ID_CP, channelType, frequency);
}

void cp_SetSystemTypeForLog(DiagnosticsEvent start) {
    self.start = start;
    if (!std::exchange(self.listensForLog, true)) smlog_SetReadyListener(onLogReady);
}
