#include "dmr/conventional/dmrConvVoice.h"

#include <utility>

#include "cp/transmit/txEngine.h"
#include "cp/transmit/txSwitch.h"
#include "dmr/conventional/dmrAccess.h"
#include "dmr/conventional/dmrConv.h"
#include "dmr/conventional/dmrConvActivity.h"
#include "dmr/conventional/dmrConvCalls.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvData.h"
#include "dmr/conventional/dmrConvRequests.h"
#include "dmr/conventional/dmrConvSetup.h"
#include "dmr/conventional/dmrPrivacy.h"
#include "hal/dsp/audioRoute.h"

namespace {

enum State : uint8_t {
    IDLE,
    STARTS,  // waits for the channel, the called radio, the key or the MAC
    PROBES,
    TRANSMITS,
    RELEASED,  // while it starts
    ENDS,      // the terminator is on its way
    FAILED,    // and waits for the engine's de-key
};

constinit struct {
    State state;
    bool keyed;  // the radio counts as transmitting
    bool skipsCallSetup;
    DmrTrackedCall call;
    DmrLcVoiceUser linkControl;
    std::optional<DmrPrivacyHeader> privacy;
} self{};

// --- The end

void returnToReceive() {
    self.state = IDLE;
    if (std::exchange(self.keyed, false)) return cp_RequestDekey();
    txTimeout_Stop();
    cp_ConvDriverOps.dekeyed(false);
}

void leave() {
    returnToReceive();
    dmrConv_OnOwnSpeechOver();
    dmrConv_PrivacyEnd(DMR_PRIVACY_TRANSMIT);
}

void dmrConv_EndVoice(TxRefusal reason, bool tellsClient = false) {
    dmrConv_OnOwnCallFailed(tellsClient);
    if (std::exchange(self.state, FAILED) == RELEASED) return leave();
    cp_SetRefusalBits(reason);
    cp_StopAllIfKeyed();
}

TxRefusal refusalOf(DmrJobResult result) {
    if (result == DMR_JOB_NO_ACCESS) return TX_FAILED_NO_REPEATER;
    return result == DMR_JOB_CHANNEL_BUSY ? TX_REFUSED_BUSY : TX_REFUSED_BY_DMR;
}

void dmrConv_OnVoiceStopped(const DmrJobEnd&) { leave(); }

void endSpeech() {
    self.state = ENDS;
    dmrMac_EndVoiceTransmit(dmrConv_OnVoiceStopped);
}

// A key that is released before anything is on the air sends nothing.
bool isStillWanted() {
    if (self.state == RELEASED) leave();
    return self.state == STARTS;
}

// --- The start, from its last step to its first

void dmrConv_OnVoiceStarted(const DmrJobEnd& end) {
    if (end.result != DMR_JOB_DONE) return dmrConv_EndVoice(refusalOf(end.result));
    const bool isReleased = std::exchange(self.state, TRANSMITS) == RELEASED;
    self.keyed = true;
    cp_RequestKeyUp();
    audioRoute_SelectTransmit();
    dmrConv_OnOwnCallStarted();
    if (isReleased) return endSpeech();
    const bool isQuiet = dmrConv_IsSelectionHeld() || cp_AnyPathSetup();
    const auto permit = dmrConv_Client().talkPermit;
    if (dmrConv_GetConfig().talkPermitTone && !isQuiet && permit) permit();
}

void speak() {
    self.state = STARTS;
    DmrSpeechRequest speech{.headers = dmrConv_GetConfig().voiceHeaders,
                            .linkControl = dmrLc_BuildVoiceUser(self.linkControl),
                            .started = dmrConv_OnVoiceStarted};
    if (self.privacy) speech.privacyHeader = dmrPi_Build(*self.privacy);
    dmrMac_StartVoiceTransmit(speech);
}

void dmrConv_OnVoiceAccess(DmrJobResult result) {
    if (result == DMR_JOB_DONE) {
        speak();
    } else {
        dmrConv_EndVoice(refusalOf(result));
    }
}

// In a telephone call the gateway has the repeater, and would swallow the probe. Where the radio's
// own data have it or probe for it, another probe would wait behind them, but speech doesn't.
void probeAndSpeak() {
    if (!dmrAccess_IsEnabled() || dmrConv_IsWithGateway() || dmrConv_DataBusy()) return speak();
    self.state = PROBES;
    dmrAccess_StartLc(dmrConv_GetConfig().channelWord, self.linkControl, dmrConv_OnVoiceAccess);
}

void dmrConv_OnVoiceActivity() {
    if (self.state != PROBES || dmrConv_IsFreeForUs()) return;
    dmrAccess_Cancel();
    dmrConv_EndVoice(TX_REFUSED_BUSY);
}

void onKeyLoaded(bool loaded, uint32_t initialisationValue) {
    if (!isStillWanted()) return;
    if (!loaded) return dmrConv_EndVoice(TX_REFUSED_BY_DMR);
    self.privacy->initialisationValue = initialisationValue;
    probeAndSpeak();
}

void dmrConv_StartVoice() {
    const DmrTrackedCall& call = self.call;
    const bool isPrivate = dmrConv_IsSpeechPrivate(dmrConv_IsEmergency());
    uint8_t options = dmrConv_IsEmergency() ? DMR_OPTION_EMERGENCY : 0;
    if (call.group && call.destination == DMR_ALL_CALL) options |= DMR_OPTION_BROADCAST;
    self.linkControl = dmrLc_VoiceUser(call.group, isPrivate, options, call.destination,
                                       dmrConv_GetConfig().ownAddress);
    self.privacy.reset();
    if (!isPrivate) {
        dmrConv_PrivacyTxClear();
        return probeAndSpeak();
    }
    self.privacy = {.group = call.group, .target = call.destination};
    if (!dmrConv_RequestTxKey(&self.privacy->keyId, &self.privacy->algorithm, onKeyLoaded)) {
        dmrConv_EndVoice(TX_REFUSED_BY_DMR);
    }
}

void dmrConv_OnCallSetupDone(DmrOutcome outcome) {
    if (!isStillWanted()) return;
    if (outcome == DMR_ANSWERED) return dmrConv_StartVoice();
    // Others have begun before that unit could answer. His next PTT still calls it.
    const bool isBusy = outcome == DMR_NOT_ANSWERED && !dmrConv_IsFreeForUs();
    if (isBusy) return dmrConv_EndVoice(TX_REFUSED_BUSY);
    dmrConv_EndVoice(outcome == DMR_NO_REPEATER ? TX_FAILED_NO_REPEATER : TX_FAILED_NO_ANSWER,
                     true);
}

void onChannelReady(bool ready) {
    if (!isStillWanted()) return;
    if (!ready) return dmrConv_EndVoice(TX_REFUSED_BUSY);
    self.call = dmrConv_ReplyDestination();
    if (self.call.destination == 0) return dmrConv_EndVoice(TX_REFUSED_BY_DMR);
    const bool asksFirst = dmrConv_GetConfig().callSetupEnabled && !self.call.group &&
                           !dmrConv_HasCall() && !self.skipsCallSetup;
    if (!asksFirst) return dmrConv_StartVoice();
    if (!dmrConv_StartCallSetup(self.call.destination, 0, dmrConv_OnCallSetupDone)) {
        dmrConv_EndVoice(TX_REFUSED_BUSY);  // his next PTT still calls that unit
    }
}

void setSkipsCallSetup(bool skips) { self.skipsCallSetup = skips; }

}  // namespace

void dmrConv_VoiceInit() { dmrConv_AddActivityListener(dmrConv_OnVoiceActivity); }

void dmrConv_VoiceKeyed() {
    if (dmrConv_ServiceBusy() || self.state != IDLE) return;
    self.state = STARTS;
    dmrConv_WhenChannelReady(onChannelReady);
}

void dmrConv_RefuseVoice(TxRefusal reason) {
    if (self.state != IDLE) return;
    self.state = STARTS;
    dmrConv_EndVoice(reason);
}

void dmrConv_VoiceDekeyed() {
    dmrConv_ServiceWithdrawn();
    switch (self.state) {
        case IDLE:
            return returnToReceive();
        case STARTS:
            self.state = RELEASED;
            return dmrConv_CallSetupStop();
        case PROBES:
            dmrAccess_Cancel();
            return leave();
        case TRANSMITS:
            return endSpeech();
        case FAILED:
            return leave();
        case RELEASED:
        case ENDS:
            return;
    }
}

bool dmrConv_VoiceStarting() { return self.state == STARTS; }
bool dmrConv_VoiceActive() { return self.state != IDLE; }

void dmrConv_SetSkipCallSetup() { osMsg_Call<setSkipsCallSetup>(TASK_ID_CP, true); }
void dmrConv_ClearSkipCallSetup() { osMsg_Call<setSkipsCallSetup>(TASK_ID_CP, false); }
