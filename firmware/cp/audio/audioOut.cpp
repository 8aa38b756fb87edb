#include "cp/audio/audioOut.h"

#include "cp/audio/btAudio.h"
#include "cp/speaker/outputProfile.h"
#include "hal/board/boardPorts.h"
#include "hal/board/gpio.h"
#include "hal/controls/accessory.h"
#include "hal/dsp/dspCommands.h"
#include "pers/core/persNotices.h"
#include "platform/osMsg.h"
#include "settings/radio.h"
#include "storage/config/paramDb.h"

namespace {

enum AudioOutRoute : uint32_t { ROUTE_INTERNAL, ROUTE_ACCESSORY, ROUTE_BLUETOOTH, ROUTE_NONE_YET };

struct Boost {  // what the DSP multiplies the output with; 8192 is unity
    uint16_t normal;
    uint16_t boosted;
};
constexpr Boost boosts[] = {{7512, 15024}, {7512, 15024}, {7512, 7512}};

constinit struct {
    AudioOutRoute route = ROUTE_NONE_YET;
    bool toAccessory;
    bool forcedInternal;
    bool accessoryPresent;
    bool headsetWanted;
    bool toneActive;
    uint16_t gain;  // as the DSP has it

    bool hasBoostOverride;
    int16_t boostOverride;

    SpeakerSelection speaker;
    bool underTest;
    SpeakerSelection testSpeaker;  // takes its place then
} self{};

void audioOut_ApplySpeakerSelection() {
    constexpr uint16_t OUTPUT_NONE = 0, OUTPUT_SPEAKER = 1, OUTPUT_HEADSET = 2;
    const SpeakerSelection selection = self.underTest ? self.testSpeaker : self.speaker;
    const AudioSwitch lines = self.toAccessory ? AUDIO_SWITCH_B : AUDIO_SWITCH_A;
    const bool headset = self.route == ROUTE_BLUETOOTH;
    const bool on = selection == SPEAKER_SELECT_ON;
    if (headset || selection == SPEAKER_SELECT_IDLE) {
        portOut_AudioSwitchPlain();
    } else if (on) {
        portOut_AudioSwitch(lines);
    } else {
        portOut_AudioSwitchChecked(lines);
    }
    const uint16_t output = headset ? OUTPUT_HEADSET : OUTPUT_SPEAKER;
    dsp_Cmd121(on ? output : OUTPUT_NONE);
    osMsg_SendEvent(TASK_ID_PERS, on ? NOTICE_SPEAKER_ON : NOTICE_SPEAKER_OFF);
}

AudioOutRoute candidate() {
    if (self.forcedInternal) return ROUTE_INTERNAL;
    if (self.headsetWanted && btAudio_CanPlay()) return ROUTE_BLUETOOTH;
    return self.accessoryPresent ? ROUTE_ACCESSORY : ROUTE_INTERNAL;
}

bool isBoosted() {
    if (self.toneActive || self.route == ROUTE_BLUETOOTH || !paramDb_IsLoaded(1)) return false;
    const bool internal = self.route == ROUTE_INTERNAL;
    return paramDb_ReadField(internal ? options_boostInternal : options_boostAccessory) != 0;
}

int boostValue() {
    const Boost& boost = boosts[self.route];
    if (!isBoosted()) return boost.normal;
    return self.hasBoostOverride ? self.boostOverride : boost.boosted;
}

void sendGain() {
    const auto gain = static_cast<uint16_t>(boostValue());
    self.gain = gain;
    dsp_Cmd87(gain);
}

void audioOut_Update(bool force) {
    const AudioOutRoute route = candidate();
    if (route != ROUTE_BLUETOOTH) self.toAccessory = route == ROUTE_ACCESSORY;
    if (!force && route == self.route) return;
    self.route = route;
    sendGain();
    audioOut_ApplySpeakerSelection();
}

void audioOut_ReadAccessoryPresence() {
    self.accessoryPresent = acc_SlotValue(ACCESSORY_PRESENT) != 0;
    audioOut_Update(false);
}

void audioOut_SetBtAudioWanted(bool wanted) {
    self.headsetWanted = wanted;
    btAudio_SetVoiceWanted(wanted);
    audioOut_Update(false);
}
void audioOut_OnBtConnected(uint8_t linkKind) {
    if (linkKind == 0) return;
    btAudio_SetConnected(linkKind);
    audioOut_SetBtAudioWanted(true);
}
void audioOut_OnBtDisconnected() {
    btAudio_SetDisconnected();
    audioOut_SetBtAudioWanted(false);
    radioSvc_OnHeadsetGone();
}

// --- Test mode

void testAction(uint32_t action) {
    switch (action) {
        case 0:
        case 1:
            self.accessoryPresent = action == 1;
            return audioOut_Update(false);
        case 2:
        case 3:
            return audioOut_SetBtAudioWanted(action == 3);
        case 4:
            return;
    }
    sysErr_FatalStop(action);
}

void audioOut_ApplyTestSetting(uint32_t mode, uint32_t action) {
    constexpr uint32_t END_TEST = 3;
    constexpr SpeakerSelection selections[] = {SPEAKER_SELECT_IDLE, SPEAKER_SELECT_ON,
                                               SPEAKER_SELECT_READY};
    if (mode > END_TEST) sysErr_FatalStop(mode);
    testAction(action);
    self.underTest = mode != END_TEST;
    if (self.underTest) self.testSpeaker = selections[mode];
    audioOut_ApplySpeakerSelection();
}

}  // namespace

void audioOut_Init() {
    self.route = ROUTE_NONE_YET;
    self.toAccessory = self.forcedInternal = false;
    self.accessoryPresent = self.headsetWanted = false;
    gpio_VoiceCodecOnce();
    btAudio_Init([] { osMsg_Call<audioOut_Update>(TASK_ID_CP, false); });
}

void audioOut_SetForceInternal(bool on) {
    self.forcedInternal = on;
    audioOut_Update(false);
}

void audioOut_PostBtConnected(uint8_t linkKind) {
    osMsg_Call<audioOut_OnBtConnected>(TASK_ID_CP, linkKind);
}
void audioOut_PostBtDisconnected() { osMsg_Call<audioOut_OnBtDisconnected>(TASK_ID_CP); }
void audioOut_SetBtAudioWantedPosted(bool wanted) {
    osMsg_Call<audioOut_SetBtAudioWanted>(TASK_ID_CP, wanted);
}

void audioOut_AccessoryChanged() {
    if (self.underTest) return;
    audioOut_ReadAccessoryPresence();
    audioOut_Update(true);
}

void audioOut_SetSpeakerSelection(SpeakerSelection selection) {
    const bool isBegun = self.speaker == SPEAKER_SELECT_IDLE && selection != SPEAKER_SELECT_IDLE;
    self.speaker = selection;
    if (isBegun) btAudio_RequestLink();
    if (self.underTest) return;
    if (self.route == ROUTE_NONE_YET) {
        audioOut_ReadAccessoryPresence();
    } else {
        audioOut_ApplySpeakerSelection();
    }
}

void audioOut_SetToneActive(bool on) {
    self.toneActive = on;
    // A route that was chosen meanwhile has the tone's gain.
    if (on || self.route == ROUTE_NONE_YET) return;
    if (self.gain != static_cast<uint16_t>(boostValue())) sendGain();
}
void audioOut_SetBoostOverride(int16_t value) {
    self.boostOverride = value;
    self.hasBoostOverride = true;
}
bool audioOut_IsAccessoryRoute() { return self.toAccessory; }
void audioOut_PostTestSetting(uint32_t mode, uint32_t action) {
    osMsg_Call<audioOut_ApplyTestSetting>(TASK_ID_CP, mode, action);
}
