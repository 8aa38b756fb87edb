#include "cp/audio/alertTones.h"
#include "cp/audio/audioPath.h"
#include "cp/audio/lastOver.h"
#include "cp/channel/convChan.h"
#include "cp/channel/subAudible.h"
#include "cp/scan/chanSweep.h"
#include "cp/scan/freqSampler.h"
#include "cp/scan/scanList.h"
#include "cp/scan/scanRouting.h"
#include "cp/signalling/convData.h"
#include "cp/signalling/linkPort.h"
#include "cp/signalling/selcallReceive.h"
#include "cp/signalling/selcallSend.h"
#include "cp/signalling/toneBurst.h"
#include "cp/signalling/toneSignalling.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/audioArb.h"
#include "cp/speaker/audioChan.h"
#include "cp/speaker/outputProfile.h"
#include "cp/speaker/rxUnmute.h"
#include "cp/speaker/speakerDemand.h"
#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"
#include "cp/task/keyedRecord.h"
#include "cp/transmit/dialTones.h"
#include "cp/transmit/txCheck.h"
#include "cp/transmit/txEngine.h"
#include "cp/transmit/voiceKey.h"

using Body = TaskMessageBody;
template <uint16_t... Ids>
static bool isOneOf(const Body& body) {
    return ((body.id == Ids) || ...);
}

// channel/
void chanStat_Init() {}
void chanStat_Start(const ChannelCallConfig&, uint32_t, uint32_t) {}
void chanStat_Restart(uint32_t, uint32_t) {}
void chanStat_Activate() {}
void chanStat_Stop(bool) {}
bool chanStat_IsRunning() { return false; }
void chanStat_AddListener(void (*)(BusyState), uint8_t) {}
void convChan_Init() {}
void convChan_ResetOverrides() {}
void convChan_OnPauseMsg(uint8_t step) { cp_OnRfStepDone(step); }
bool convChan_HandleMessage(const Body& body) {
    return isOneOf<ChannelSelect::ID, CP_MSG_CHANNEL_DESELECT>(body);
}
void convSig_ResetMode() {}
void convSig_SetPersValue(uint32_t) {}
bool convSig_Record(uint16_t* profile) { return *profile = PROFILE_NONE, false; }
void convSig_AddDigit(uint8_t) {}
void convSig_DigitEndMarker() {}
bool signallingMode_HandleMessage(const Body& body) {
    return isOneOf<TxSignallingRequest::ID, SelcallRequest::ID, DigitCollection::ID>(body);
}
bool subAudible_HandleMessage(const Body& body) {
    return isOneOf<ReceiveCtcss::ID, TransmitCtcss::ID, ReceiveDcs::ID, TransmitDcs::ID,
                   SubAudiblePreset::ID, SubAudibleQuery::ID, SubAudibleCodesQuery::ID>(body);
}

// transmit/
bool txCheck_HandleMessage(const Body& body) {
    return isOneOf<CP_MSG_GATE_STOP, CP_MSG_QUALIFY_WAIT_OVER, CP_MSG_SCAN_DWELL_TIMER>(body);
}
void cpDtmf_Init() {}
bool dialTones_HandleMessage(const Body& body) {
    return isOneOf<CP_MSG_DIAL_TONE_NEXT, CP_MSG_DIAL_TONE_CANCEL, CP_MSG_DIAL_TONE_GAP_OVER,
                   CP_MSG_DIAL_TONE_HANG_OVER, ToneDigit::ID, CP_MSG_TONE_END>(body);
}
void dspDet_Init() {}
void dspDet_ResetFlags() {}
void dspDet_RestoreAtStart() {}
bool voiceKey_HandleMessage(const Body& body) {
    return isOneOf<CP_MSG_VOICE_DETECTOR_START, CP_MSG_VOICE_DETECTOR_STOP,
                   CP_MSG_VOICE_DETECTOR_REPORT, VoiceDetectorLevel::ID,
                   CP_MSG_VOICE_DETECTOR_REPEAT>(body);
}

// scan/
void chanSweep_Init() {}
bool chanSweep_IsRunning() { return false; }
bool chanSweep_IsStopped() { return false; }
bool cp_SamplerBusy() { return false; }
void cp_SamplerDspEvent57() {}
void cp_SamplerDspEvent58() {}
void convAdapt_Init() {}
void convAdapt_PostSelect(uint16_t) {}
void convAdapt_PostGoTo(uint16_t) {}
bool convAdapt_ScanInUse() { return false; }
bool convAdapt_OnChannel() { return false; }
bool convAdapt_Halted() { return false; }
bool convAdapt_HandleMessage(const Body& body) {
    const bool isTimer = body.id >= CP_MSG_QUALIFIED && body.id <= CP_MSG_CHANNEL_ENTERED;
    const bool isRequest =
        body.id >= CP_MSG_SCAN_CALL_BEGINS && body.id <= CP_MSG_SCAN_FREE_CHANNEL;
    return isTimer || isRequest || isOneOf<PrioritySample::ID, ScanTrace::ID>(body);
}

void convScanList_PostEdit(const ScanListEdit& edit) { edit.done(SCAN_KEEPS_NO_MEMBER); }

// signalling/
const TransmitUser selcall_transmitUser{};
const TransmitUser sibt_transmitUser{};
const TransmitUser toneSigA_transmitUser{};
const TransmitUser toneSigA_liveTransmitUser{};
const TransmitUser toneSigB_transmitUser{};
const TransmitUser toneSigB_liveTransmitUser{};
const TransmitUser toneSig_singleTransmitUser{};
const TransmitUser mdc_transmitUser{};
bool convData_HandleMessage(const Body& body) {
    const bool isSetting = body.id >= CP_MSG_DATA_STOP && body.id <= ModemRoute::ID;
    return isSetting || isOneOf<CP_MSG_DATA_RX_HOLD, CP_MSG_DATA_TX_WATCHDOG>(body);
}
bool linkPort_HandleMessage(const Body& body) {
    return isOneOf<CP_MSG_LINK_PORT_EVENTS, CP_MSG_LINK_PORT_IDLE, LinkPortOpen::ID,
                   LinkPortWrite::ID, LinkPortAttach::ID, LinkPortClose::ID, LinkPortEscape::ID>(
        body);
}
void selcall_OnToneEvent(uint16_t) {}
bool selcallReceive_HandleMessage(const Body& body) {
    return isOneOf<CP_MSG_SELCALL_EVALUATE, CP_MSG_SELCALL_END, CP_MSG_SELCALL_EVENT_TIMER>(body);
}
bool selcallSend_HandleMessage(const Body& body) { return isOneOf<SelcallText::ID>(body); }
uint16_t sibt_LeadMs() { return 0; }
void sibt_OnToneDetected() {}
void sibt_OnToneLost() {}
bool toneBurst_HandleMessage(const Body& body) {
    return isOneOf<CP_MSG_TONE_BURST_TIMER, CP_MSG_TONE_BURST_SENT, CP_MSG_TONE_BURST_GATE>(body);
}
bool toneSignalling_HandleMessage(const Body& body) {
    return isOneOf<TxToneRequest::ID, CP_MSG_TONE_ABORT>(body);
}

// speaker/, audio/
void accClientB_Register(uint32_t, bool, AccessoryClient) {}
void accClientB_Unregister(AccessoryClient) {}
void accPath_PostDisengage() {}
void accPath_PostEngageCheck() {}
void accPath_ReleaseExternal() {}
void alertQ_Pause(bool, void (*paused)()) { paused(); }
void audioArb_Init() {}
void audioArb_AddListener(AudioListener) {}
void audioArb_SetInhibit(uint32_t, bool) {}
void audioArb_SetRequest(uint32_t, bool) {}
void audioChan_Init() {}
void audioChan_AnnounceOwnUnit() {}
bool audioChan_HandleMessage(const Body& body) {
    return isOneOf<AudioChannelAnswer::ID, AudioUnitPresent::ID>(body);
}
void audioPath_Init() {}
void audioPath_Shutdown() {}
void audioProf_Init() {}
void audioProf_SetConfig(const AudioProfileConfig&) {}
void audioProf_SetRoutingFlag(bool) {}
void lastOver_Init() {}
void lastOver_Shutdown() {}
void levelCtl_Init(uint8_t) {}
bool levelCtl_HandleMessage(const Body& body) {
    return isOneOf<SpeakerLevel::ID, CP_MSG_SECOND_SPEAKER>(body);
}
void radioSvc_InitOutputs(bool) {}
void radioSvc_RouteActivityIf(RouteOperation, uint32_t) {}
bool outputProfile_HandleMessage(const Body& body) { return isOneOf<TalkSourceInUse::ID>(body); }
void rxUnmute_Init() {}
void rxUnmute_Evaluate(UnmuteEvent) {}
void rxUnmute_AddListener(UnmuteListener) {}
void rxUnmute_SetCallFlag(bool) {}
void rxUnmute_SetDmrPair(bool, bool) {}
void spkSeq_Init() {}
void cp_InitListeners() {}
void cp_StartSpeakerDemand() {}
bool speakerDemand_HandleMessage(const Body& body) {
    return isOneOf<AudioChannelState::ID, SpeakerForceOff::ID, SpeakerForceOn::ID>(body);
}

// task/
void radioSvc_InitProviderHooks() {}
void radioSvc_SetDefaultValue16(uint16_t) {}
void radioSvc_SetQueryHook(bool (*)(uint16_t*)) {}
