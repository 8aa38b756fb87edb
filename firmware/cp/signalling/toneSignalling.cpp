#include "cp/signalling/toneSignalling.h"

#include <string_view>
#include <utility>

#include "cp/channel/signallingMode.h"
#include "cp/speaker/accessoryAudio.h"
#include "cp/speaker/outputProfile.h"
#include "cp/transmit/dialTones.h"
#include "cp/transmit/txEngine.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/timeout.h"
#include "settings/board.h"
#include "settings/signalling.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t MICROPHONE_RETURNS_MS = 150;

using Codes = BoundedList<uint8_t, TONE_GEN_MOST_ELEMENTS>;
using ToneSequence = BoundedList<ToneGenElement, TONE_GEN_MOST_ELEMENTS>;

constexpr TransmitReason sequenceReasons[] = {TRANSMIT_TONES_A, TRANSMIT_TONES_B};
constexpr TransmitReason liveReasons[] = {TRANSMIT_LIVE_TONES_A, TRANSMIT_LIVE_TONES_B};

struct System {
    ToneSigConfig config;
    bool asks;  // its request to transmit has no answer yet
    ToneSequence sequence;
};

void returnMicrophone(TimeoutHolder*) { radioSvc_RouteActivityIf(ROUTE_REMOVE, ROUTE_BY_PERS); }

constinit struct {
    System systems[TONE_GEN_SINGLE];
    ToneGenInstance live;  // whose keys are being played
    bool liveOnAir;
    TimeoutHolder microphone{nullptr, returnMicrophone};
    bool onAir;
} self{};

void takeAudio(ToneGenInstance system) {
    if (self.systems[system].config.audible) accPath_SelectExternal(EXTERNAL_AUDIO_TONES);
    accPath_SetExternalFlag();
}

void applyConfig(ToneGenInstance system, const ToneSigConfig& config) {
    self.systems[system].config = config;
    if (config.enabled && !toneGen_SetParams(system, config.tones)) sysErr_FatalStop(system);
}

// --- Sequences

// The first tone is the longer one.
template <class IsOther>
ToneSequence sequenceOf(const Codes& codes, IsOther isOther) {
    ToneSequence sequence{};
    bool isFirst = true;
    for (const uint8_t code : codes) {
        if (code >= TONE_GEN_CODES) {
            sequence.add({DTMF_PAUSE, TONE_GEN_PAUSE});
        } else if (std::exchange(isFirst, false)) {
            sequence.add({code, isOther(code) ? TONE_GEN_FIRST_OTHER_TONE : TONE_GEN_FIRST_TONE});
        } else {
            sequence.add({code, isOther(code) ? TONE_GEN_OTHER_TONE : TONE_GEN_TONE});
        }
    }
    return sequence;
}
bool isNoDigit(uint8_t code) { return code >= DTMF_HASH; }

Codes readCodes(ParamField field, uint16_t record) {
    Codes codes{};
    codes.count = paramDb_ReadArray(field, record, std::span<uint8_t>(codes.items));
    return codes;
}

// A character without a tone is a pause. Of a text that is too long nothing is sent.
ToneSequence sequenceOfText(const char* text) {
    Codes codes{};
    for (const char character : std::string_view(text ? text : "")) {
        if (!codes.add(cpDtmf_CharToCode(character).value_or(DTMF_PAUSE))) return {};
    }
    return sequenceOf(codes, isNoDigit);
}

template <ToneGenInstance Which>
void onSendDecision(bool accepted) {
    System& system = self.systems[Which];
    system.asks = false;
    if (accepted && !toneGen_Compile(Which, system.sequence)) sysErr_FatalStop(Which);
}

template <ToneGenInstance Which>
void requestSequence(TransmitRequest request, const ToneSequence& sequence, bool withLead) {
    System& system = self.systems[Which];
    system.asks = true;
    system.sequence = sequence;
    request.reason = sequenceReasons[Which];
    request.startDelayMs = withLead ? system.config.leadMs : 0;
    request.holdMs = system.config.tailMs;
    cp_RequestTransmit(request, onSendDecision<Which>);
}

void startGenerator(const TransmitRequest&) { toneGen_PeripheralOn(); }
template <ToneGenInstance Which>
void playSequence(const TransmitRequest&) {
    if (!toneGen_Start(Which)) sysErr_FatalStop(Which);
    takeAudio(Which);
}
void stopGenerator() {
    if (toneGen_IsBusy()) toneGen_Stop();
    toneGen_PeripheralOff();
}

// --- Tones as keys are pressed

void playKey(uint8_t code) {
    if (!accPath_ExternalFlag()) takeAudio(self.live);
    if (!toneGen_PlayCode(code, self.live)) {
        sysErr_Record(1099, code);
        return;
    }
    cpDtmf_OnToneStarted(code);
}
void releaseKey() {
    toneGen_Stop();
    cpDtmf_OnToneEnded();
}
constexpr DigitToneOps keyOps{
    .toneOn = playKey,
    .toneOff = releaseKey,
    .hangOver = [] { osMsg_SendEvent(TASK_ID_PERS, CP_TONE_SENDER_STOPPED); },
};

// The keys come as soon as the request is accepted, so they wait in dialTones for the carrier.
template <ToneGenInstance Which>
void onLiveGranted(bool granted) {
    System& system = self.systems[Which];
    system.asks = false;
    if (!granted) return;
    self.live = Which;
    const ToneSigConfig& config = system.config;
    cpDtmf_Start({.leadMs = config.leadMs,
                  .toneMs = config.tones.toneMs,
                  .otherToneMs = config.tones.otherToneMs,
                  .gapMs = config.tones.gapMs,
                  .hangMs = config.hangMs},
                 keyOps, false);
    if (!self.liveOnAir) cpDtmf_Pause(nullptr);
}

template <ToneGenInstance Which>
void requestLive(TransmitRequest request) {
    self.systems[Which].asks = true;
    request.reason = liveReasons[Which];
    cp_RequestTransmit(request, onLiveGranted<Which>);
}

void startLive(const TransmitRequest& request) {
    self.liveOnAir = true;
    startGenerator(request);
    cpDtmf_Resume();
}
void stopLive() {
    self.liveOnAir = false;
    cpDtmf_Stop();
    stopGenerator();
}

// Between the keys the microphone stays off the air, and for a moment after the last one.
void toneSigA_OnLiveStart(const TransmitRequest& request) {
    baseLib_TimeoutCancel(&self.microphone);
    radioSvc_RouteActivityIf(ROUTE_ADD, ROUTE_BY_PERS);
    radioSvc_SetStickyBits();
    startLive(request);
}
void toneSigA_OnLiveStop() {
    stopLive();
    radioSvc_ResetMask();
    baseLib_TimeoutArm(&self.microphone, MICROPHONE_RETURNS_MS);
}

// --- Requests

uint32_t objectionOf(ToneGenInstance system) {
    if (!self.systems[system].config.enabled) return TX_REFUSED_NO_SIGNALLING;
    return self.systems[system].asks ? uint32_t{TX_REFUSED_SENDER_BUSY} : 0;
}

void toneSigA_OnSendRequest(const TxToneRequest& message) {
    const TransmitRequest request = cp_SignallingRequestOf(message);
    const ToneSendBlock& block = message.block;
    if (const uint32_t objection = objectionOf(TONE_GEN_A)) {
        return cp_BuildTransmitRequest(request, objection);
    }
    if (block.mode == TONE_SEND_LIVE) return requestLive<TONE_GEN_A>(request);

    ToneSequence sequence{};
    uint16_t profile, stored;
    if (block.mode == TONE_SEND_TEXT) {
        sequence = sequenceOfText(block.text);
    } else if (convSig_Record(&profile) && dbGet_FindDtmfStatus(block.target, profile, &stored)) {
        const Codes codes = readCodes(dbGet_StatusDigitsField(block.part), stored);
        const bool isOther = dbGet_StatusDigitsField(block.part) != dtmfStatus_digitsBefore;
        sequence = sequenceOf(codes, [isOther](uint8_t) { return isOther; });
    } else {
        return cp_BuildTransmitRequest(request, TX_REFUSED_BAD_NUMBER);
    }
    if (sequence.empty()) return cp_BuildTransmitRequest(request, TX_REFUSED_EMPTY);
    requestSequence<TONE_GEN_A>(request, sequence, true);
}

ToneSequence storedSequence(ParamField table, ParamField digits, uint16_t record) {
    if (record >= paramDb_RecordCount(table)) return {};
    return sequenceOf(readCodes(digits, record), isNoDigit);
}

ToneSequence sequenceOfItem(const SignallingItem& item) {
    switch (item.itemKind) {
        case SIGNALLING_ITEM_IDENTITY:
        case SIGNALLING_ITEM_REPLY:
        case SIGNALLING_ITEM_STORED_CALL:
        case SIGNALLING_ITEM_EMERGENCY:
            return storedSequence(table_otherDigits, otherDigits_digits, item.record);
        case SIGNALLING_ITEM_DEFINED_CALL:
            return storedSequence(table_toneDigits, toneDigits_digits, item.record);
        case SIGNALLING_ITEM_DIALLED_CALL:
            return sequenceOfText(item.text);
        case SIGNALLING_ITEM_SINGLE_TONE:
        case SIGNALLING_ITEM_TEXT:
        case SIGNALLING_ITEM_LIVE_TONES:
        case SIGNALLING_ITEM_OWN_ADDRESS:
        case SIGNALLING_ITEM_SPEECH:
        case SIGNALLING_ITEM_CALL_TYPE:
        case SIGNALLING_ITEM_PARTNER:
        case SIGNALLING_ITEM_GATEWAY_DIGITS:
        case SIGNALLING_ITEM_GATEWAY_RELEASE:
            break;
    }
    return {};
}

void toneSig_OnAbortRequest() {
    for (const TransmitReason reason : liveReasons) cp_ApplyTransmitReason(reason, false);
}

constexpr MsgRow messages[] = {
    on<TxToneRequest::ID, toneSigA_OnSendRequest>,
    on<CP_MSG_TONE_ABORT, toneSig_OnAbortRequest>,
};

// The two tables of times have the same columns.
struct TimingFields {
    ParamField toneMs, otherToneMs, gapMs, leadMs, firstToneFactor, tailMs, hangMs;
};
void readTiming(const TimingFields& fields, uint16_t timing, ToneSigConfig* config) {
    config->enabled = true;
    config->tones.toneMs = paramDb_ReadField(fields.toneMs, timing);
    config->tones.otherToneMs = paramDb_ReadField(fields.otherToneMs, timing);
    config->tones.gapMs = paramDb_ReadField(fields.gapMs, timing);
    config->tones.firstToneFactor = paramDb_ReadField(fields.firstToneFactor, timing);
    config->tones.level = paramDb_ReadField(toneLevels_dtmfLevel);
    config->leadMs = paramDb_ReadField(fields.leadMs, timing);
    config->tailMs = paramDb_ReadField(fields.tailMs, timing);
    config->hangMs = paramDb_ReadField(fields.hangMs, timing);
}

}  // namespace

constexpr TransmitUser toneSigA_transmitUser{
    .start = startGenerator, .run = playSequence<TONE_GEN_A>, .stop = stopGenerator};
constexpr TransmitUser toneSigB_transmitUser{
    .start = startGenerator, .run = playSequence<TONE_GEN_B>, .stop = stopGenerator};
constexpr TransmitUser toneSigA_liveTransmitUser{.start = toneSigA_OnLiveStart,
                                                 .stop = toneSigA_OnLiveStop};
constexpr TransmitUser toneSigB_liveTransmitUser{.start = startLive, .stop = stopLive};
constexpr TransmitUser toneSig_singleTransmitUser{.start = startGenerator, .stop = stopGenerator};

void toneSigA_ReadConfig(uint16_t profile, ToneSigConfig* config) {
    *config = {};
    uint16_t dtmf;
    if (!dbGet_FindDtmf(profile, &dtmf)) return;
    config->audible = paramDb_ReadField(dtmf_quick, dtmf);
    readTiming({dtmfTiming_toneMs, dtmfTiming_otherToneMs, dtmfTiming_gapMs, dtmfTiming_leadMs,
                dtmfTiming_firstToneFactor, dtmfTiming_tailMs, dtmfTiming_hangMs},
               paramDb_ReadField(dtmf_timing, dtmf), config);
}
void toneSigA_ApplyConfig(const ToneSigConfig& config) { applyConfig(TONE_GEN_A, config); }

void toneSigB_ReadConfig(uint16_t profile, ToneSigConfig* config) {
    const uint16_t signalling = dbGet_Signalling(profile);
    config->audible = paramDb_ReadField(toneSignalling_on, signalling);
    readTiming({toneTiming_toneMs, toneTiming_otherToneMs, toneTiming_gapMs, toneTiming_leadMs,
                toneTiming_firstToneFactor, toneTiming_tailMs, toneTiming_hangMs},
               paramDb_ReadField(toneSignalling_timing, signalling), config);
}
void toneSigB_ApplyConfig(const ToneSigConfig& config) { applyConfig(TONE_GEN_B, config); }

void toneSigB_OnSendRequest(const TransmitRequest& request, const SignallingItem& item) {
    if (const uint32_t objection = objectionOf(TONE_GEN_B)) {
        return cp_BuildTransmitRequest(request, objection);
    }
    if (item.itemKind == SIGNALLING_ITEM_LIVE_TONES) return requestLive<TONE_GEN_B>(request);
    const ToneSequence sequence = sequenceOfItem(item);
    if (sequence.empty()) return cp_BuildTransmitRequest(request, TX_REFUSED_BAD_NUMBER);
    requestSequence<TONE_GEN_B>(request, sequence, !(item.options & SIGNALLING_WITHOUT_LEAD));
}

void toneSig_OnSequenceDone() {
    const ToneGenInstance system = toneGen_GetSelected();
    if (!toneGen_IsBusy() || system == TONE_GEN_SINGLE) return;
    toneGen_OnDone();
    cp_ApplyTransmitReason(sequenceReasons[system], false);
}

void toneSig_SetOnAir(bool on) { self.onAir = on; }
bool toneSig_AreOnAir() { return self.onAir; }

bool toneSignalling_HandleMessage(const TaskMessageBody& body) {
    return osMsg_Dispatch<messages>(body);
}
