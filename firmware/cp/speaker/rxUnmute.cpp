#include "cp/speaker/rxUnmute.h"

#include "cp/channel/analogDigital.h"
#include "cp/channel/channelBusy.h"
#include "cp/channel/contextSwitch.h"
#include "cp/channel/signallingMode.h"
#include "cp/scan/convScan.h"
#include "cp/signalling/toneBurst.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/outputProfile.h"
#include "cp/task/cpTask.h"
#include "cp/transmit/txSwitch.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/ctcssDcs.h"
#include "platform/BaseLibrary/listenerList.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/BaseLibrary/timeout.h"
#include "rf/receiver/rxTiming.h"

namespace {

constexpr size_t LISTENERS = 11;
constexpr uint32_t RELEASE_MS = 50;

constinit struct {
    bool heard;
    bool forcedOpen;
    bool digitalSignal;
    bool frozen;
    bool callFlag;
    bool emergency;
    bool isEmergencyShown;
    UnmuteOverride override;
    HuntHold huntHold;
    ListenerList<LISTENERS, bool> listeners;
    TimeoutHolder release;
} self{};

// --- The rule

bool isSignalRight() {
    const bool awaitsSignal = subSig_DecoderActive();
    if (awaitsSignal && subSig_DecoderResult() == SUB_SIG_PRESENT) return true;
    return sibt_IsDecodeRequired() ? sibt_IsDecodeOpen() : !awaitsSignal;
}

bool isDigital(bool (*DigitalChannelOps::*question)()) {
    const DigitalChannelOps* digital = chanMode_DigitalOps();
    return digital && chanMode_Get() == CHANNEL_MODE_DIGITAL && (digital->*question)();
}

bool isForThisRadio() {
    if (self.emergency && self.isEmergencyShown && chanMode_Get() != CHANNEL_MODE_DIGITAL)
        return true;
    if (self.callFlag) return convScan_SignallingNotRequired();
    if (chanStat_Mode() != BUSY_BY_DIGITAL) return isSignalRight();
    if (!self.digitalSignal || chanMode_Get() != CHANNEL_MODE_DIGITAL) return false;
    return cp_GetTaskState() != CP_TASK_CONVENTIONAL || isDigital(&DigitalChannelOps::isInCall);
}

bool mayBeHeard() {
    if (cp_ChannelTxFlag() || self.huntHold != HUNT_HOLD_NONE) return false;
    const uint32_t level = convSig_PersValue();
    if (level == CHANNEL_LEVEL_MONITOR) return !ctxSw_IsChanging();
    if (chanStat_BusyState() != BUSY_BUSY) return false;
    if (level == CHANNEL_LEVEL_OPEN) return true;
    if (level == 0) return self.forcedOpen || isForThisRadio();
    if (chanStat_Mode() == BUSY_BY_DIGITAL) return isDigital(&DigitalChannelOps::isLinked);
    return self.forcedOpen || isSignalRight();
}

void tell(bool heard) {
    self.heard = heard;
    if (heard) rxTiming_Mark(RX_MILESTONE_UNMUTE);
    audioArb_SetRequest(AUDIO_RECEPTION, heard);
    listenerList_Call(self.listeners, heard);
}

void note(UnmuteEvent event) {
    const auto flagOf = [event](UnmuteEvent on, UnmuteEvent off, bool& flag) {
        if (event == on || event == off) flag = event == on;
    };
    flagOf(UNMUTE_FORCE_OPEN, UNMUTE_FORCE_END, self.forcedOpen);
    flagOf(UNMUTE_DMR_ON, UNMUTE_DMR_OFF, self.digitalSignal);
    flagOf(UNMUTE_FREEZE, UNMUTE_THAW, self.frozen);
}

bool isOfAnalogSignal(UnmuteEvent event) {
    return event >= UNMUTE_SIGNAL_PRESENT && event <= UNMUTE_TONE_BURST_CLOSES;
}

void rxUnmute_OnDspFuncAResult(SubSigResult result) {
    switch (result) {
        case SUB_SIG_RESULT_NONE:
            return rxUnmute_Evaluate(UNMUTE_SIGNAL_UNKNOWN);
        case SUB_SIG_PRESENT:
            return rxUnmute_Evaluate(UNMUTE_SIGNAL_PRESENT);
        case SUB_SIG_ABSENT:
            return rxUnmute_Evaluate(UNMUTE_SIGNAL_ABSENT);
    }
}

void rxUnmute_ApplyHuntHold(HuntHold hold) {
    if (hold == self.huntHold) return;
    self.huntHold = hold;
    rxUnmute_Evaluate(UNMUTE_HUNT_HOLD);
    radioSvc_Reevaluate();
}

// --- As a source of audio

void rxUnmute_Route() {
    radioSvc_Reevaluate();
    audioRoute_Row72On();
    audioRoute_Apply();
}
void rxUnmute_Release(TimeoutHolder*) {
    radioSvc_Reevaluate();
    audioRoute_Row72Off();
    audioRoute_Apply();
    audioArb_PostReleased(AUDIO_RECEPTION);
}
void rxUnmute_StartReleaseTimer() { baseLib_TimeoutArm(&self.release, RELEASE_MS); }

void addListener(UnmuteListener listener) {
    if (!listenerList_Add(self.listeners, listener)) sysErr_Record(828);
}
void removeListener(UnmuteListener listener) { listenerList_Remove(self.listeners, listener); }

void rxUnmute_SendTestReport(bool heard) {
    constexpr uint32_t COMMAND = 146;
    TestCommandReply* reply = sidata_ReplyNew(COMMAND);
    sidata_Init(reply->result.values, sidata_FLAVOUR_INT_32S);
    sidata_AppendSigned(reply->result.values, heard);
    cmdText_SendReplyToConsole(reply);
}

}  // namespace

void rxUnmute_Init() {
    baseLib_TimeoutInit(&self.release, rxUnmute_Release);
    audioArb_RegisterClient(
        AUDIO_RECEPTION,
        {.start = [](uint32_t) { osMsg_Call<rxUnmute_Route>(TASK_ID_CP); },
         .stop = [](uint32_t) { osMsg_Call<rxUnmute_StartReleaseTimer>(TASK_ID_CP); }});
    subSig_SetResultCallback(rxUnmute_OnDspFuncAResult);
    rxUnmute_Evaluate(UNMUTE_SETTING_CHANGED);
    rxUnmute_Route();
}

void rxUnmute_Evaluate(UnmuteEvent event) {
    if (event >= UNMUTE_EVENTS) sysErr_FatalStop(event, UNMUTE_EVENTS);
    if (isOfAnalogSignal(event) && chanMode_Get() != CHANNEL_MODE_ANALOG) return;
    note(event);
    if (self.override != UNMUTE_AUTOMATIC || self.frozen) return;
    const bool heard = mayBeHeard();
    const bool again = heard && self.forcedOpen && convSig_PersValue() == 0;
    if (heard != self.heard || again) tell(heard);
}
void rxUnmute_Reevaluate() { rxUnmute_Evaluate(UNMUTE_SETTING_CHANGED); }

void rxUnmute_SetCallFlag(bool on) {
    self.callFlag = on;
    rxUnmute_Reevaluate();
}
void rxUnmute_ClearCallFlag() { rxUnmute_SetCallFlag(false); }
void rxUnmute_SetDmrPair(bool emergency, bool isEmergencyShown) {
    self.emergency = emergency;
    self.isEmergencyShown = isEmergencyShown;
}

void rxUnmute_SetOverride(UnmuteOverride override) {
    if (override == self.override) return;
    self.override = override;
    if (override == UNMUTE_AUTOMATIC) {
        rxUnmute_Reevaluate();
    } else {
        tell(override == UNMUTE_FORCED_OPEN);
    }
}
void rxUnmute_PostHuntHold(HuntHold hold) { osMsg_Call<rxUnmute_ApplyHuntHold>(TASK_ID_CP, hold); }

bool rxUnmute_IsMuted() { return !self.heard; }
HuntHold rxUnmute_HuntHold() { return self.huntHold; }

void rxUnmute_AddListener(UnmuteListener listener) {
    osMsg_Call<addListener>(TASK_ID_CP, listener);
}
void rxUnmute_RemoveListener(UnmuteListener listener) {
    osMsg_Call<removeListener>(TASK_ID_CP, listener);
}
void rxUnmute_TestReportListener(bool heard) {
    osMsg_Call<rxUnmute_SendTestReport>(TASK_ID_CP, heard);
}
