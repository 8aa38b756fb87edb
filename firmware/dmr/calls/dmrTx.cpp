#include "dmr/calls/dmrTx.h"

#include <algorithm>
#include <utility>

#include "dmr/calls/dmrCall.h"
#include "dmr/calls/dmrRequests.h"
#include "dmr/calls/dmrTalker.h"
#include "dmr/calls/dmrTraffic.h"
#include "dmr/calls/dmrTrafficEvents.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/conventional/dmrAccess.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "dmr/data/dmrShortData.h"
#include "dmr/formats/dmrTrace.h"
#include "dmr/mac/dmrMacRx.h"
#include "platform/osClock.h"
#include "rf/synth/rfDirection.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

enum Speech : uint8_t { SILENT, STARTS, ON_AIR, ENDS };

constinit struct {
    bool receives;
    bool loadsKey;
    Speech speech;
    uint64_t beganMs;
    DmrLcVoiceUser linkControl;
    std::optional<DmrPrivacyHeader> privacy;
} self{};

// --- The radio's own speech

void fail() {
    hunt_SendCallActivity(CALL_ACTIVITY_REFUSED);
    dmrTch_Event(TCH_ON_TX_FAILED);
}

// The MAC also comes here when speech that was on the air has broken off.
void onStartResult(DmrJobResult result) {
    const Speech former = self.speech;
    if (former != STARTS && former != ON_AIR) return;
    self.speech = result == DMR_JOB_DONE ? ON_AIR : SILENT;
    if (former == STARTS) return result == DMR_JOB_DONE ? dmrTch_Event(TCH_ON_TX_STARTED) : fail();
    if (result == DMR_JOB_DONE) return;
    hunt_SendCallActivity(CALL_ACTIVITY_OFF);
    dmrTch_Event(TCH_ON_RELEASE);
}

void onEndResult(DmrJobResult result) {
    if (self.speech != ENDS) sysErr_Record(226, self.speech);
    if (result != DMR_JOB_DONE) sysErr_Record(227, result);
    self.speech = SILENT;
    hunt_SendCallActivity(CALL_ACTIVITY_OFF);
    dmrTch_Event(TCH_ON_TX_ENDED);
}

template <DmrProcKind Kind, auto Body>
void queueResult(const DmrJobEnd& end) {
    dmrProc_Submit<Body>(Kind, hunt_GetCurrentChannel(), end.result);
}

void traceSent(std::span<const uint8_t> octets, DmrTraceVoice what) {
    dmr_CsbkTraceName(DMR_PDU_VOICE, hunt_GetCurrentChannel(), octets, DMR_TRACE_SENT, what);
}

void dmrTx_StartVoice() {
    DmrSpeechRequest speech{.headers = dmrTrunkCfg_VoiceHeaders(),
                            .linkControl = dmrLc_BuildVoiceUser(self.linkControl),
                            .started = queueResult<DMR_PROC_VOICE_STARTED, onStartResult>};
    if (self.privacy) {
        speech.privacyHeader = dmrPi_Build(*self.privacy);
        traceSent(*speech.privacyHeader, DMR_TRACE_PRIVACY_HEADER);
    }
    traceSent(*speech.linkControl, DMR_TRACE_VOICE_HEADER);
    self.speech = STARTS;
    self.beganMs = osClock_Milliseconds();
    dmrProc_ReserveSlots(hunt_GetCurrentChannel(), DMR_PROC_VOICE_STARTED);
    dmrMac_StartVoiceTransmit(speech);
}

void onAccess(DmrJobResult result) {
    if (result != DMR_JOB_DONE) return fail();
    dmrTch_Event(TCH_ON_MAY_TRANSMIT);
}

void probeOrStart() {
    if (dmrTch_State() == TCH_TX_START) return dmrTx_Start();
    dmrAccess_StartLc(hunt_GetCurrentChannel(), self.linkControl, onAccess);
}

void onKeyLoaded(bool loaded, uint32_t initialisationValue) {
    self.loadsKey = false;
    const DmrTchState state = dmrTch_State();
    if (state == TCH_TX_ABORT && self.speech == SILENT) return fail();
    const bool isWanted = state == TCH_TX_START || state == TCH_TX_ACCESS;
    // The over, or its call, has ended before the DSP could begin with the key.
    if (loaded && !isWanted) return dmrConv_PrivacyEnd(DMR_PRIVACY_TRANSMIT);
    if (!isWanted) return;
    if (!loaded || !self.privacy) return fail();
    self.privacy->initialisationValue = initialisationValue;
    probeOrStart();
}

// --- The speech of others

struct Heard {
    bool ended;
    DmrBurstType type;
    uint16_t channelWord;
    uint8_t length;
    uint8_t octets[DMR_BLOCK_SIZE];
};

std::optional<DmrLcVoiceUser> linkControlOf(const Heard& heard) {
    std::optional<DmrLcVoiceUser> user;
    DmrMsg* message;
    if (heard.length == 0 || heard.type == DMR_BURST_PRIVACY_HEADER ||
        !dmrLc_Parse(std::span(heard.octets).first<DMR_LC_SIZE>(), &message)) {
        return user;
    }
    if (dmrLc_IsVoiceUser(message->kind)) user = dmrMsg_Fields<DmrLcVoiceUser>(*message);
    dmrMsg_Free(message);
    return user;
}

void onLinkControl(const DmrLcVoiceUser& user) {
    dmrTa_SetLcSource(user.source);
    if (user.source != 0 && user.source <= DMR_LAST_UNIT) {
        dmrTa_SetTalker(user.source, dmrReq_OptionsFromLc(user.serviceOptions));
    }
}

void onPrivacyHeader(const Heard& heard) {
    uint8_t octets[DMR_PI_SIZE];
    std::copy_n(heard.octets, sizeof octets, octets);
    DmrMsg* message;
    if (!dmrPi_Parse(octets, &message)) return;
    const auto& header = dmrMsg_Fields<DmrPrivacyHeader>(*message);
    dmrConv_OnPrivacyHeader(header.keyId, header.algorithm, header.initialisationValue);
    dmrMsg_Free(message);
}

// What the site repeats of the radio's own speech names no talker, and loads no key.
void onSpeechSignal(const Heard& heard) {
    const bool isPrivacyHeader = heard.type == DMR_BURST_PRIVACY_HEADER;
    if (heard.length != 0) {
        DmrTraceVoice what = heard.ended ? DMR_TRACE_VOICE_TERMINATOR : DMR_TRACE_VOICE_HEADER;
        if (isPrivacyHeader) what = DMR_TRACE_PRIVACY_HEADER;
        dmr_CsbkTraceName(DMR_PDU_VOICE, heard.channelWord, {heard.octets, heard.length},
                          DMR_TRACE_RECEIVED, what);
    }
    if (!self.receives || dmrCall_GetPhase() != DMR_CALL_PAYLOAD) return;
    const std::optional<DmrLcVoiceUser> user = linkControlOf(heard);
    // PTT was let go while the radio asked whether the channel is free: this is what it asked with.
    if (!heard.ended && user && user->source == dmrCall_OwnUnit()) return;
    if (user) dmrTch_OnPartyHeard(user->target);
    if (dmrTch_Call().mayBeOver) return;  // this may be strangers' speech
    dmrTch_Event(heard.ended ? TCH_ON_SPEECH_OVER : TCH_ON_SPEECH);
    if (dmrTch_State() != TCH_RECEIVE) return;
    if (isPrivacyHeader) return onPrivacyHeader(heard);
    if (user) onLinkControl(*user);
}

void queueSpeechSignal(const DmrSpeechSignal& signal) {
    Heard heard{signal.ended, signal.type, signal.channelWord};
    heard.length = static_cast<uint8_t>(std::min(signal.octets.size(), sizeof heard.octets));
    std::copy_n(signal.octets.begin(), heard.length, heard.octets);
    dmrProc_Submit<onSpeechSignal>(DMR_PROC_VOICE_RECEIVED, signal.channelWord, heard);
}

}  // namespace

void dmrCall_AttachMac() {
    dmrMacRx_SetRaw(queueSpeechSignal);
    dmrMacRx_Register(DMR_PDU_SHORT_DATA, dmrSd_OnSlotReceive);
    dmrTa_InstallOwnAlias();
}
void dmrCall_DetachMac() {
    dmrMacRx_ClearRaw();
    dmrMacRx_Unregister(DMR_PDU_SHORT_DATA);
}

void dmrTx_SetReceiving(bool on) { self.receives = on; }

void dmrTx_PrepareAndStart() {
    dspCap_Enable(DSP_CAP_TONE_GENERATOR);  // for DTMF
    const DmrGrant& call = dmrTch_Call();
    // In the ordinary call of his group, too, whoever needs help is known by his speech.
    const uint16_t help = call.answersOwnHelp ? TRUNK_FLAG_EMERGENCY : 0;
    const uint8_t options = dmrReq_LcOptions(dmrReq_OptionsFromGrant(call) | help);
    const bool isPrivate = dmrConv_IsSpeechPrivate(options & DMR_OPTION_EMERGENCY);
    self.linkControl = dmrLc_VoiceUser(call.isGroupCall, isPrivate, options, dmrTch_OtherParty(),
                                       dmrCall_OwnUnit());
    self.privacy.reset();
    if (!isPrivate) {
        dmrConv_PrivacyTxClear();
        return probeOrStart();
    }
    // The key of an over that was given up is still on its way.
    if (self.loadsKey) return fail();
    self.privacy = {.group = call.isGroupCall, .target = self.linkControl.target};
    self.loadsKey =
        dmrConv_RequestTxKey(&self.privacy->keyId, &self.privacy->algorithm, onKeyLoaded);
    if (!self.loadsKey) fail();
}

void dmrTx_Start() {
    dmrTch_StopReceiving();
    if (!dmrTch_NeedsPermitTone()) dmrTx_OpenMicrophone();
    dmrTx_StartVoice();
}

bool dmrTx_HasJustBegun() {
    constexpr uint32_t NOBODY_HAS_HEARD_MS = 1000;
    return osClock_Milliseconds() - self.beganMs < NOBODY_HAS_HEARD_MS;
}

void dmrTx_EndVoice() {
    if (std::exchange(self.speech, ENDS) == SILENT) return onEndResult(DMR_JOB_DONE);
    dmrProc_ReserveSlots(hunt_GetCurrentChannel(), DMR_PROC_VOICE_ENDED);
    dmrMac_EndVoiceTransmit(queueResult<DMR_PROC_VOICE_ENDED, onEndResult>);
}

void dmrTx_OpenMicrophone() {
    rf_LinkHandOver();
    audioProf_SetConfig(hunt_GetChannelProfile());
}
