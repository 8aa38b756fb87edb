#include "cp/task/cpTask.h"

#include <algorithm>
#include <iterator>

#include "cp/audio/audioPath.h"
#include "cp/audio/lastOver.h"
#include "cp/channel/analogDigital.h"
#include "cp/channel/convChan.h"
#include "cp/channel/signallingOverrides.h"
#include "cp/channel/subAudible.h"
#include "cp/scan/chanSweep.h"
#include "cp/scan/freqSampler.h"
#include "cp/scan/scanRouting.h"
#include "cp/signalling/convData.h"
#include "cp/signalling/linkDrivers.h"
#include "cp/signalling/selcallReceive.h"
#include "cp/signalling/selcallSend.h"
#include "cp/signalling/toneBurst.h"
#include "cp/signalling/toneSignalling.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/audioChan.h"
#include "cp/speaker/audioProf.h"
#include "cp/speaker/outputProfile.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/speaker/speakerDemand.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/task/dspEvents.h"
#include "cp/transmit/dialTones.h"
#include "cp/transmit/txCheck.h"
#include "cp/transmit/txEngine.h"
#include "cp/transmit/txRequest.h"
#include "cp/transmit/txSwitch.h"
#include "cp/transmit/voiceKey.h"
#include "dmr/control/dmrTrunk.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvData.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspHealth.h"
#include "hal/dsp/toneGen.h"
#include "pers/interface/serviceMessages.h"
#include "platform/crashDump.h"
#include "platform/osVersion.h"
#include "rf/receiver/rfMonitor.h"
#include "rf/receiver/rxLevel.h"
#include "rf/receiver/rxSwitch.h"
#include "rf/receiver/squelchResult.h"
#include "rf/synth/rfDirection.h"
#include "rf/transmitter/vcoCal.h"
#include "service/testmode/testCommands.h"
#include "settings/radio.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramDb.h"
#include "trunking/hunting/huntMachine.h"
#include "trunking/mpt1327/mptControl.h"
#include "trunking/mpt1327/mptMessages.h"
#include "trunking/mpt1327/mptTask.h"
#include "trunking/mptLink/mptModem.h"
#include "trunking/mptLink/mptTune.h"
#include "trunking/system/dtmf.h"

namespace {

constinit struct {
    CpTaskState state = CP_TASK_WAITS;
    bool storedStart;  // the radio starts as it was told before
} self{};

template <uint16_t Event>
void tellPers() {
    osMsg_SendEvent(TASK_ID_PERS, Event);
}

// --- Start and stop

// While somebody only looks at a channel, its level is nobody's business.
bool isLevelHeld() {
    if (chanSweep_IsRunning() && !chanSweep_IsStopped()) return true;
    if (cp_SamplerBusy()) return true;
    return convAdapt_ScanInUse() && !convAdapt_OnChannel() && !convAdapt_Halted();
}

void startModules(bool trunked) {
    toneGen_CheckFreed();
    dsp_StartLoadPeaks();
    dsp_StartStackMargins();
    audioProf_Init();
    audioPath_Init();
    lastOver_Init();
    chanStat_Init();
    cp_ChannelModuleInit();
    dmrConv_Init();
    convChan_Init();
    cpDtmf_Init();
    convAdapt_Init();
    convSig_ResetMode();
    radioSvc_InitOutputs(trunked);
    dspDet_Init();
    audioChan_AnnounceOwnUnit();
}

void startConventional(const TaskEvent& start) {
    self = {.state = CP_TASK_CONVENTIONAL, .storedStart = start.value != 0};
    startModules(false);
}
void startTrunked(const TaskEvent& start) {
    mpt_RunFileInits();
    if (start.value) mpt_ForgetKeptCall();  // its user comes from another mode
    self = {.state = CP_TASK_TRUNKED, .storedStart = start.value != 0};
    startModules(true);
}

void onStop(const TaskEvent& stop) {
    if (self.state != CP_TASK_WAITS) {
        audioPath_Shutdown();
        lastOver_Shutdown();
        rf_StopLayer();
        if (stop.value) convChan_ResetOverrides();
    }
    tellPers<CP_STOPPED>();
    self.state = CP_TASK_STOPPED;
}

// --- What has no module of its own

void onTextForwarding(const ForwardTexts& message) { dmrConv_SetLcTextForwarding(message.on == 1); }
void onDmrFlags(const DmrFlags& flags) {
    rxUnmute_SetDmrPair(flags.emergency, flags.isShown);
    dmrConv_SetEmergency(flags.emergency);
}
void onAudioInhibit(const AudioInhibit& message) {
    audioArb_SetInhibit(message.source, message.on == 1);
}
void onAudioRequest(const AudioRequest& message) {
    audioArb_SetRequest(message.source, message.on == 1);
}

void calibrate() {
    if (self.storedStart) {
        vcoCal_LoadFromCp();
    } else {
        vcoCal_StartFromCp();
    }
}

template <auto Switch, auto Refresh>
void route() {
    Switch();
    Refresh();
}

void onRfStepDone(const TaskEvent& event) { convChan_OnPauseMsg(event.value); }

void onDataRequest(const TxDataRequest& request) {
    if (!cp_MayTransmitFor(static_cast<TransmitKind>(request.txKind))) {
        osMsg_Send(TASK_ID_PERS, TxRefused{.key = request.key, .reasons = TX_REFUSED_DISABLED});
    } else if (chanMode_Get() == CHANNEL_MODE_DIGITAL) {
        dmrConv_DataRequest(request);
    } else {
        convData_HandleMessage(request);
    }
}

void onTrunkedRfStepDone(const TaskEvent& event) {
    cp_OnRfStepDone(event.value);
    if (!rfMon_RxState()) {
        if (!mpt_IsModemSuspended()) osMsg_SendEvent(TASK_ID_MPT, MPT_MSG_SYNTH_UNLOCKED);
        mpt_PostLockSemaphore();
        mpt_StopTransmitCycle();
    } else if (rfMon_TxState()) {
        mpt_OnChannelEvent();
    } else {
        mpt_StopTransmitCycle();
        tellPers<CP_OUT_OF_LOCK>();
    }
}

void ignore() {}

// --- The messages, by the task's state

constexpr MsgRow always[] = {
    on<ForwardTexts::ID, onTextForwarding>,
    on<CP_MSG_RESERVED_NOTICE, ignore>,
    on<CP_MSG_STOP, onStop>,
};
constexpr MsgRow whileWaiting[] = {
    on<CP_MSG_TX_ABORT_ALL, tellPers<CP_TX_OFF>>,
    on<CP_MSG_START_NORMAL, startConventional>,
    on<CP_MSG_START_RESTRICTED, startConventional>,
    on<CP_MSG_START_MPT, startTrunked>,
};
constexpr MsgRow inService[] = {
    on<CP_MSG_TX_SENSE_ALARM, tellPers<CP_TX_SENSE_ALARM>>,
    on<CP_MSG_TX_SENSE_ALARM_OVER, tellPers<CP_TX_SENSE_ALARM_OVER>>,
    on<CP_MSG_CALIBRATE, calibrate>,
    on<DmrFlags::ID, onDmrFlags>,
    on<CP_MSG_TX_ABORT_ALL, ctxKind_AbortAll>,
    on<AudioInhibit::ID, onAudioInhibit>,
    on<AudioRequest::ID, onAudioRequest>,
    on<CP_MSG_AUX_ROUTE_ON, route<audioRoute_Row10On, audioRoute_RefreshTransmit>>,
    on<CP_MSG_AUX_ROUTE_OFF, route<audioRoute_Row10Off, audioRoute_RefreshTransmit>>,
    on<CP_MSG_DECODE_ROUTE_ON, route<audioRoute_Row64On, audioRoute_RefreshReceive>>,
    on<CP_MSG_DECODE_ROUTE_OFF, route<audioRoute_Row64Off, audioRoute_RefreshReceive>>,
};
constexpr MsgRow conventional[] = {
    on<CP_MSG_SYNTHESIZER_UNLOCKED, tellPers<CP_OUT_OF_LOCK>>,
    on<CP_MSG_SYNTHESIZER_LOCKED, tellPers<CP_LOCKED>>,
    on<CP_MSG_BOARD_TEST, [] { pers_Post(BoardTestNotice{}); }>,
    on<CP_MSG_RF_STEP_DONE, onRfStepDone>,
    on<CP_MSG_RESERVED_CHANNEL_REQUEST, ignore>,
    on<TxDataRequest::ID, onDataRequest>,
};
constexpr MsgRow trunked[] = {
    on<CP_MSG_SYNTHESIZER_UNLOCKED, mpt_CpPoll>,
    on<CP_MSG_SYNTHESIZER_LOCKED, mpt_StopCpPoll>,
    on<CP_MSG_RF_STEP_DONE, onTrunkedRfStepDone>,
    on<TxInhibit::ID, ignore>,
    on<CP_MSG_DATA_RX_HOLD, ignore>,  // timers of modules that don't run here
    on<CP_MSG_DATA_TX_WATCHDOG, ignore>,
    on<CP_MSG_GATE_STOP, ignore>,
    on<PrioritySample::ID, ignore>,
};

using Module = bool (*)(const TaskMessageBody& body);
constexpr Module modulesAlways[] = {
    osMsg_Dispatch<always>,
    audioChan_HandleMessage,
    speakerDemand_HandleMessage,
    levelCtl_HandleMessage,
};
constexpr Module modulesInService[] = {
    osMsg_Dispatch<inService>,   txRequest_HandleMessage, txEngine_HandleMessage,
    outputProfile_HandleMessage, voiceKey_HandleMessage,  dialTones_HandleMessage,
    linkPort_HandleMessage,      dtmf_HandleMessage,      huntMachine_HandleMessage,
};
constexpr Module modulesConventional[] = {
    osMsg_Dispatch<conventional>, convChan_HandleMessage,       channelParams_HandleMessage,
    subAudible_HandleMessage,     signallingMode_HandleMessage, txCheck_HandleMessage,
    convAdapt_HandleMessage,      convData_HandleMessage,       selcallReceive_HandleMessage,
    selcallSend_HandleMessage,    toneBurst_HandleMessage,      toneSignalling_HandleMessage,
    testCommands_HandleMessage,
};
constexpr Module modulesTrunked[] = {
    osMsg_Dispatch<trunked>,
    mptModem_HandleMessage,
    mptTune_HandleMessage,
};

template <size_t Count>
bool isTakenBy(const Module (&modules)[Count], const TaskMessageBody& body) {
    return std::any_of(std::begin(modules), std::end(modules),
                       [&](Module takes) { return takes(body); });
}

}  // namespace

CpTaskState cp_GetTaskState() { return self.state; }

void cp_TaskStart() {
    self = {.state = CP_TASK_WAITS};
    sysErr_KeepWords(CRASH_WORDS_CP_STATE, &self.state);
    dbGet_SetTrunkedTest([] { return self.state == CP_TASK_TRUNKED; });
    cp_AddDspEvents();
    dmrTrunk_Init();
    subSig_Init();  // before anybody asks for its results
    rx_SetHoldQuery(isLevelHeld);
    rf_StartSquelchResult();
    rf_AudioLevelsInit();
    rf_StartLayer();
    spkSeq_Init();
    levelCtl_Init(0);
    cp_StartSpeakerDemand();
    audioChan_Init();
    audioArb_Init();
    rxUnmute_Init();
}

void cp_TaskMessageHandler(const TaskMessageBody& body) {
    if (isTakenBy(modulesAlways, body)) return;
    switch (self.state) {
        case CP_TASK_WAITS:
            osMsg_Dispatch<whileWaiting>(body);
            return;
        case CP_TASK_CONVENTIONAL:
            if (isTakenBy(modulesConventional, body)) return;
            break;
        case CP_TASK_TRUNKED:
            if (isTakenBy(modulesTrunked, body)) return;
            break;
        case CP_TASK_STOPPED:
            return;
    }
    if (!isTakenBy(modulesInService, body)) sysErr_FatalStop(body.id);
}

bool cp_PowerLevelMatches() {
    return paramDb_IsLoaded(1) &&
           paramDb_ReadField(radio_lowPowerRow) == txProfile_GetPowerRow(nullptr);
}
void cp_SendPowerLevelMatch(uint8_t value) {
    osMsg_Send(TASK_ID_PERS, TxOn{.atConfiguredPower = cp_PowerLevelMatches(), .value = value});
}
