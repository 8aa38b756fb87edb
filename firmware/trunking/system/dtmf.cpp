#include "trunking/system/dtmf.h"

#include <utility>

#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/outputProfile.h"
#include "cp/transmit/dialTones.h"
#include "cp/transmit/txEngine.h"
#include "cp/transmit/txRequest.h"
#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspFunctions.h"
#include "hal/dsp/toneGen.h"
#include "settings/board.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntRecord.h"

namespace {

constinit struct {
    bool enabled;
    bool held;
    bool started;  // a burst runs, or waits for the end of a hold
    uint8_t toneCode;
    DigitTimingRecord times;
    bool (*mayBegin)();
    void (*burstEnded)();
} self{};

// MPT1327 asks for the transmitter for each tone; the others hold it for the whole burst.
bool isMpt() { return hunt_GetSignallingOwner() == SIGNALLING_OWNER_MPT; }
bool isDmr() { return hunt_GetSignallingOwner() == SIGNALLING_OWNER_DMR; }
bool isOutside() { return hunt_GetSignallingOwner() == SIGNALLING_OWNER_CALL_CONTROL; }

void dtmf_RestoreAudio() {
    if (isMpt()) return;
    if (isDmr()) toneGen_PeripheralOff();
    audioRoute_Apply();  // the over may have ended before the tones, and somebody be heard by now
}

void giveBackAudio() {
    hunt_RunInCp<radioSvc_ResetMask>();
    dtmf_RestoreAudio();
}

// --- One tone. Transmitter and generator belong to the CP task.

void dtmf_EndBurst();

void releaseTransmitter() { cp_ApplyTransmitReason(TRANSMIT_SINGLE_TONE, false); }

// Outside, no transmitter turns it on, and each new channel turns it off, also amid a tone.
void enableGenerator() {
    if (!isOutside()) return;
    dspCap_Enable(DSP_CAP_TONE_GENERATOR);
    dspCap_RefreshSystemFeature();
}

void dtmf_OnTransmitter(bool granted) {
    if (!granted) {
        sysErr_Record(512);
        return cpDtmf_OnToneEnded();
    }
    accPath_SelectExternal(isOutside() ? EXTERNAL_AUDIO_OTHER : EXTERNAL_AUDIO_TONES);
    accPath_SetExternalFlag();
    enableGenerator();
    if (toneGen_PlayCode(self.toneCode, TONE_GEN_SINGLE))
        return cpDtmf_OnToneStarted(self.toneCode);

    sysErr_Record(542, self.toneCode);
    cpDtmf_Stop();  // which ends the tone, and so lets go of transmitter and path
    self.started = false;
    if (isDmr()) return dtmf_EndBurst();  // or its transmitter stays on, with the microphone open
    giveBackAudio();
}

void requestTransmitter() {
    static constexpr TransmitRequesterOps silent{};
    cp_RequestTransmit({.txKind = TX_KIND_MPT,
                        .slot = cp_AllocGenericRequesterSlot(&silent),
                        .path = PATH_SIGNALLING,
                        .reason = TRANSMIT_SINGLE_TONE},
                       dtmf_OnTransmitter);
}

void dtmf_StartTone(uint8_t code) {
    self.toneCode = code;
    if (isMpt()) return hunt_RunInCp<requestTransmitter>();
    dtmf_OnTransmitter(true);
}

void silence(bool byMpt) {
    enableGenerator();
    if (toneGen_IsBusy()) toneGen_Stop();
    if (byMpt) return releaseTransmitter();
    accPath_ReleaseExternal();
}

void dtmf_EndTone() {
    hunt_RunInCp<silence>(isMpt());
    cpDtmf_OnToneEnded();
}

// --- A burst

void dtmf_EndBurst() {
    if (self.burstEnded) {
        if (isDmr()) dtmf_Hold([] {});
        self.burstEnded();
    }
    if (isMpt()) return;
    self.started = false;
    giveBackAudio();
}

constexpr DigitToneOps senderOps{
    .toneOn = dtmf_StartTone, .toneOff = dtmf_EndTone, .hangOver = dtmf_EndBurst};

void startSequencer() {
    self.times.owner = isMpt() ? TASK_ID_MPT : TASK_ID_CP;
    cpDtmf_Start(self.times, senderOps, !isMpt());
}

// False: the call doesn't allow it now, and somebody may be heard in it.
bool dtmf_BeginBurst() {
    const auto mayBegin = std::exchange(self.mayBegin, nullptr);
    if (!mayBegin || !mayBegin()) {
        if (!isMpt()) hunt_RunInCp<radioSvc_ResetMask>();
        return false;
    }
    if (isDmr()) toneGen_PeripheralOn();
    hunt_RunInCp<radioSvc_SetStickyBits>();
    return true;
}

void onKeyDown(const DtmfKeyDown& key) {
    if (hunt_IsPayloadPhase() || isOutside()) dtmf_OnKeyDown(key);
}

constexpr MsgRow messages[] = {
    on<DtmfKeyDown::ID, onKeyDown>,
    on<CP_MSG_DTMF_KEY_UP, dtmf_OnKeyUp>,
};

}  // namespace

void dtmf_SetupForSystem() {
    self.started = false;
    self.enabled = hunt_DtmfOn() || hunt_DtmfWhileDialling();
    if (!self.enabled) return;
    self.times = {.leadMs = hunt_DtmfLeadMs(),
                  .toneMs = hunt_DtmfToneMs(),
                  .otherToneMs = hunt_DtmfOtherToneMs(),
                  .gapMs = hunt_DtmfGapMs(),
                  .hangMs = hunt_DtmfHangMs()};
    if (!toneGen_SetValue(paramDb_ReadField(toneLevels_dtmfLevel))) sysErr_Record(542);
}

// The settings stay: a mixed system goes on with its other signalling without a system change.
void dtmf_ClearState() { self = {.enabled = self.enabled, .times = self.times}; }

void dtmf_OnKeyDown(const DtmfKeyDown& key) {
    self.burstEnded = key.burstEnded;
    self.mayBegin = key.mayBegin;
    if (!self.enabled) return;
    if (!self.started) {
        if (!self.held && !dtmf_BeginBurst()) return;
        self.started = true;
        startSequencer();
        if (self.held) cpDtmf_Pause(nullptr);
    }
    cpDtmf_QueueDigit(key.key);
}

void dtmf_OnKeyUp() {
    if (dtmf_IsActive()) cpDtmf_QueueEnd();
}

bool dtmf_IsActive() { return self.enabled && self.started; }

void dtmf_Hold(void (*paused)()) {
    self.held = true;
    if (dtmf_IsActive()) return cpDtmf_Pause(paused);
    paused();
}

void dtmf_Resume() {
    if (!std::exchange(self.held, false) || !dtmf_IsActive()) return;
    if (self.mayBegin) dtmf_BeginBurst();
    cpDtmf_Resume();
}
void dtmf_PostResume() { osMsg_Call<dtmf_Resume>(TASK_ID_CP); }

void dtmf_Stop() {
    if (!dtmf_IsActive()) return;
    cpDtmf_Stop();
    self.started = false;
    self.held = false;
    giveBackAudio();
}

bool dtmf_HandleMessage(const TaskMessageBody& body) { return osMsg_Dispatch<messages>(body); }
