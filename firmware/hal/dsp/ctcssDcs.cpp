#include "hal/dsp/ctcssDcs.h"

#include <utility>

#include "hal/dsp/audioRoute.h"
#include "hal/dsp/dspCommands.h"
#include "hal/dsp/dspFunctions.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/listenerList.h"
#include "platform/osClock.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t LONGEST_TAIL_MS = 300;  // of a carrier behind its signalling

enum Override : uint8_t { OVERRIDE_NONE, OVERRIDE_HOLD, OVERRIDE_ONCE };

constinit struct {
    bool suspended;  // both count as inactive

    SubSigConfig decoder;
    bool running;
    SubSigResult result;
    uint64_t endedMs;
    Override override;
    SubSigResult overrideResult;
    bool gate;
    bool detectedOnce;
    void (*onResult)(SubSigResult);
    void (*onType)(SubSigResult);
    void (*onChange)();
    void (*onFirstDetection)();
    ListenerList<2, SubSigResult> listeners;

    SubSigConfig encoder;
    void (*onEncoderEvent)(SubSigType type, uint32_t value);
} self{};

// --- What the DSP gets

struct ToneDecoderRecord {
    Be16 tone;
    Be16 form;
    Be16 parameter;
};
struct CodeDecoderRecord {
    Be32 word;
    Be16 polarity;
    Be16 parameter;
    Be32 unused;
};
struct ToneEncoderRecord {
    Be16 tone;
    Be16 form;
    Be16 parameter;
    Be16 level;
};
struct CodeEncoderRecord {
    Be32 word;
    Be16 polarity;
    Be16 parameter;
    Be16 level;
    Be16 unused;
};

// A Golay code: 23 bits, of which any 3 may be received wrongly.
uint32_t codeWord(uint16_t code) {
    constexpr uint32_t GENERATOR = 0xC75;
    const uint32_t data = (code & 0x1FF) | 0x800;
    uint32_t check = data;
    for (unsigned bit = 0; bit < 12; bit++) check = (check & 1 ? check ^ GENERATOR : check) >> 1;
    return check << 12 | data;
}

int16_t levelWord(uint16_t level) {
    constexpr int32_t SILENCE = 17530;
    return static_cast<int16_t>((SILENCE - level) * 32768 / SILENCE);
}

struct Codec {  // what a tone and a code differ in
    DspCapability capability;
    void (*configure)();
    void (*start)();
    void (*stop)();
    void (*routesOn)();
    void (*routesOff)();
};

void configureToneDecoder();
void configureCodeDecoder();
void configureToneEncoder();
void configureCodeEncoder();

constexpr Codec toneDecoder{DSP_CAP_TONE_DECODER, configureToneDecoder, dsp_Cmd51, nullptr,
                            audioRoute_ToneDecOn, audioRoute_ToneDecOff};
constexpr Codec codeDecoder{DSP_CAP_CODE_DECODER, configureCodeDecoder, dsp_Cmd53, nullptr,
                            audioRoute_CodeDecOn, audioRoute_CodeDecOff};
constexpr Codec toneEncoder{DSP_CAP_TONE_ENCODER, configureToneEncoder, dsp_Cmd55, dsp_Cmd57,
                            audioRoute_ToneEncOn, audioRoute_ToneEncOff};
constexpr Codec codeEncoder{DSP_CAP_CODE_ENCODER, configureCodeEncoder, dsp_Cmd56, dsp_Cmd58,
                            audioRoute_CodeEncOn, audioRoute_CodeEncOff};

// Null: off.
const Codec* decoderCodec() {
    if (self.decoder.type == SUB_SIG_TONE) return &toneDecoder;
    return self.decoder.type == SUB_SIG_CODE ? &codeDecoder : nullptr;
}
const Codec* encoderCodec() {
    if (self.encoder.type == SUB_SIG_TONE) return &toneEncoder;
    return self.encoder.type == SUB_SIG_CODE ? &codeEncoder : nullptr;
}

void configureToneDecoder() {
    if (self.decoder.type != SUB_SIG_TONE) return;
    dsp_Cmd47(ToneDecoderRecord{self.decoder.tone, self.decoder.toneForm, self.decoder.parameter});
    dsp_Cmd51();
}
void configureCodeDecoder() {
    if (self.decoder.type != SUB_SIG_CODE) return;
    dsp_Cmd49(CodeDecoderRecord{codeWord(self.decoder.code), self.decoder.polarity,
                                self.decoder.parameter, 0});
    dsp_Cmd53();
}
void configureToneEncoder() {
    const SubSigConfig& config = self.encoder;
    if (config.type != SUB_SIG_TONE) return;
    dsp_Cmd48(ToneEncoderRecord{config.tone, config.toneForm, config.parameter, config.level});
    dsp_Cmd54(levelWord(config.level));
    dsp_Cmd52();
}
void configureCodeEncoder() {
    const SubSigConfig& config = self.encoder;
    if (config.type != SUB_SIG_CODE) return;
    dsp_Cmd50(CodeEncoderRecord{codeWord(config.code), config.polarity, config.parameter,
                                config.level, 0});
    dsp_Cmd54(levelWord(config.level));
}

void expectActive(const Codec& codec) {
    if (!dspCap_IsActive(codec.capability)) sysErr_FatalStop();
}

// --- Results

template <class... Arguments>
void callIfSet(void (*function)(Arguments...), Arguments... arguments) {
    if (function != nullptr) function(arguments...);
}

void report(SubSigResult result) {
    if (result != SUB_SIG_RESULT_NONE && !self.detectedOnce) {
        self.detectedOnce = true;
        callIfSet(self.onFirstDetection);
    }
    callIfSet(self.onType, result);
    listenerList_Call(self.listeners, result);
    callIfSet(self.onResult, result);
}

void change(SubSigResult result) {
    const SubSigResult former = std::exchange(self.result, result);
    if (former == SUB_SIG_PRESENT && result != former) self.endedMs = osClock_Milliseconds();
    if (self.override == OVERRIDE_HOLD) return;
    self.override = OVERRIDE_NONE;
    report(result);
}

SubSigResult forced(uint32_t value) { return value == 1 ? SUB_SIG_PRESENT : SUB_SIG_ABSENT; }

}  // namespace

void subSig_Init() { self = {}; }

void subSig_SuspendAll() {
    self.suspended = true;
    subSig_DecoderStop();
    subSig_EncoderStop();
    subSig_EncoderRoutesOff();
}

bool subSig_Resume(SubSigResume what) {
    self.suspended = false;
    switch (what) {
        case SUB_SIG_RESUME_DECODER:
            if (decoderCodec() != nullptr) subSig_DecoderStart();
            return false;
        case SUB_SIG_RESUME_ENCODER:
        case SUB_SIG_RESUME_ENCODER_QUIETLY:
            if (encoderCodec() == nullptr) return false;
            subSig_EncoderRoutesOn();
            return what == SUB_SIG_RESUME_ENCODER;
    }
    return false;
}

// --- Decoder

void subSig_DecoderConfigure(const SubSigConfig& config) {
    self.detectedOnce = false;
    self.decoder = config;
    const Codec* codec = decoderCodec();
    if (codec == nullptr) {
        self.decoder.type = SUB_SIG_OFF;
        return;
    }
    dspCap_Register(codec->capability, codec->configure);
    if (dspCap_IsActive(codec->capability)) {
        codec->configure();
    } else {
        dspCap_Enable(codec->capability);
        dspCap_ActivateReceive();
    }
}

void subSig_DecoderConfigureFromChannel(const SubSigChannel& channel) {
    const SubSigForce& force = channel.force;
    // It may still run for a carrier that has ended, and must not listen for that tone here.
    const Codec* former = decoderCodec();
    if (self.running && former != nullptr) former->routesOff();
    self.running = false;
    self.override = OVERRIDE_NONE;
    if (force.always) {
        self.override = OVERRIDE_HOLD;
        self.overrideResult = forced(force.alwaysValue);
    } else if (force.once) {
        self.override = OVERRIDE_ONCE;
        self.overrideResult = forced(force.onceValue);
    }
    subSig_DecoderConfigure(channel.receive);
}

void subSig_DecoderStart() {
    if (const Codec* codec = decoderCodec()) {
        expectActive(*codec);
        codec->start();
        codec->routesOn();
        audioRoute_RefreshReceive();
    }
    self.running = true;
    if (self.override != OVERRIDE_NONE) report(self.overrideResult);
}

void subSig_DecoderStartOnce() {
    self.override = OVERRIDE_ONCE;
    self.overrideResult = SUB_SIG_PRESENT;
    subSig_DecoderStart();
}

void subSig_DecoderStop() {
    if (self.running) {
        change(SUB_SIG_ABSENT);
        callIfSet(self.onChange);
    }
    change(SUB_SIG_RESULT_NONE);
    if (const Codec* codec = decoderCodec()) {
        codec->routesOff();
        audioRoute_RefreshReceive();
        self.running = false;
    }
}

SubSigResult subSig_DecoderResult() {
    return self.running && self.override != OVERRIDE_NONE ? self.overrideResult : self.result;
}

bool subSig_HasJustEnded() {
    return self.endedMs != 0 && osClock_Milliseconds() - self.endedMs < LONGEST_TAIL_MS;
}

SubSigType subSig_DecoderType() { return self.decoder.type; }
bool subSig_DecoderActive() { return self.decoder.type != SUB_SIG_OFF && !self.suspended; }
const SubSigConfig& subSig_DecoderGetConfig() { return self.decoder; }

bool subSig_SquelchOpen() {
    return !subSig_DecoderActive() || subSig_DecoderResult() == SUB_SIG_PRESENT;
}
bool subSig_UpdateGate() { return self.gate = subSig_SquelchOpen(); }
bool subSig_GateAllows() { return !self.decoder.gates || !subSig_DecoderActive() || self.gate; }
bool subSig_OptionBMatch() {
    return self.decoder.blocksKeys && subSig_DecoderActive() &&
           subSig_DecoderResult() == SUB_SIG_PRESENT;
}

void subSig_SetResultCallback(void (*callback)(SubSigResult)) { self.onResult = callback; }
void subSig_SetTypeCallback(void (*callback)(SubSigResult)) { self.onType = callback; }
void subSig_SetChangeCallback(void (*callback)()) { self.onChange = callback; }

void subSig_SetFirstDetectionListener(void (*listener)()) {
    if (self.onFirstDetection != nullptr && self.onFirstDetection != listener) sysErr_FatalStop();
    self.onFirstDetection = listener;
    self.detectedOnce = false;  // what was heard before is no news
}
void subSig_ClearFirstDetectionListener(void (*listener)()) {
    if (self.onFirstDetection == listener) self.onFirstDetection = nullptr;
}

void subSig_AddListener(void (*listener)(SubSigResult), uint32_t order) {
    listenerList_Add(self.listeners, listener, order != 0);
}
void subSig_RemoveListener(void (*listener)(SubSigResult)) {
    listenerList_Remove(self.listeners, listener);
}

// --- Encoder

void subSig_EncoderConfigure(const SubSigConfig& config) {
    self.encoder = config;
    const Codec* codec = encoderCodec();
    if (codec == nullptr) {
        self.encoder.type = SUB_SIG_OFF;
        return;
    }
    dspCap_Register(codec->capability, codec->configure);
    if (dspCap_IsActive(codec->capability)) codec->configure();
    dspCap_Disable(codec == &toneEncoder ? DSP_CAP_CODE_ENCODER : DSP_CAP_TONE_ENCODER);
    dspCap_Enable(codec->capability);
}

void subSig_EncoderConfigureFromChannel(const SubSigChannel& channel) {
    subSig_EncoderConfigure(channel.transmit);
}

void subSig_EncoderStart(void (*onEvent)(SubSigType, uint32_t)) {
    self.onEncoderEvent = onEvent;
    if (const Codec* codec = encoderCodec()) {
        expectActive(*codec);
        codec->start();
    }
}

void subSig_EncoderStop() {
    const Codec* codec = encoderCodec();
    if (codec == nullptr) return;
    if (dspCap_IsActive(codec->capability)) {
        codec->stop();
    } else if (!self.suspended) {
        sysErr_FatalStop();
    }
}

void subSig_EncoderRoutesOn() {
    if (const Codec* codec = encoderCodec()) codec->routesOn();
    audioRoute_RefreshTransmit();
}
void subSig_EncoderRoutesOff() {
    if (const Codec* codec = encoderCodec()) codec->routesOff();
    audioRoute_RefreshTransmit();
}

void subSig_EncoderSendCmd52() {
    if (encoderCodec() == &toneEncoder && dspCap_IsActive(DSP_CAP_TONE_ENCODER)) dsp_Cmd52();
}

SubSigType subSig_EncoderType() { return self.encoder.type; }
bool subSig_EncoderActive() { return self.encoder.type != SUB_SIG_OFF && !self.suspended; }
const SubSigConfig& subSig_EncoderGetConfig() { return self.encoder; }
uint16_t subSig_EncoderWord16() { return self.encoder.tailMs; }
uint8_t subSig_EncoderByte18() { return self.encoder.releaseDelay; }

// --- Events of the DSP

void subSig_OnDetection(bool present) {
    if (!self.running) return;
    change(present ? SUB_SIG_PRESENT : SUB_SIG_ABSENT);
    callIfSet(self.onChange);
}

void subSig_OnEncoderEvent(uint32_t value) {
    callIfSet(self.onEncoderEvent, self.encoder.type, value);
}
