#include "sim/air/antenna.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "platform/osClock.h"
#include "sim/air/air.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/clock.h"
#include "sim/dsp/burstModem.h"
#include "sim/dsp/dspChip.h"
#include "sim/dsp/earAndMouth.h"
#include "sim/dsp/hearing.h"
#include "sim/dsp/wordModem.h"

namespace {

constexpr int16_t LEVEL_OF_1_W = -700;
constexpr double UNITS_PER_HZ = 3.189;  // of the DSP's frequency offset
constexpr int16_t EXACT_OFFSET = 97;    // what it tells of a carrier without any
constexpr uint16_t COLOUR_CODES = 16;
// How long a DMR carrier stays after a burst, until the next one of its timeslot.
constexpr uint32_t FRAME_MS = 70, SUPERFRAME_MS = 370;

void endDmrCarrier(SimEvent*);
void lookAtCarriers(SimEvent*);

struct Carrier {
    uint32_t hz;  // 0: none
    int16_t level;
    AirModulation modulation;
    bool isSilent;
    SubAudible subAudible;
    uint32_t subAudibleValue;
    bool operator==(const Carrier&) const = default;
};

constinit struct {
    Carrier sent;
    SubAudible subAudible;
    uint32_t subAudibleValue;
    SimEvent dmrEnds{.run = endDmrCarrier};

    uint32_t receiveHz;  // 0: the receiver is off
    Heard heard;         // as the DSP knows it
    SimEvent carrierChanges{.run = lookAtCarriers};
    RawTime modemsBusyUntil;
    uint32_t toneSender;
    ToneKind toneKind;
} self{};

// --- Transmission

AirMessage messageOf(AirMessageType type) {
    AirMessage message = air_Message(type);
    message.hz = self.sent.hz;
    message.level = static_cast<uint16_t>(self.sent.level);
    return message;
}

Carrier wantedCarrier(const RfOnAir& now) {
    const bool isDmr = now.dspSwitches && !now.isHeld && self.dmrEnds.waits;
    if (now.transmitHz == 0 || (!isDmr && !now.keyed)) return {};
    return {
        .hz = now.transmitHz,
        .level = antenna_LevelOf(now.powerMw),
        .modulation = isDmr ? AIR_DMR : AIR_ANALOG,
        .isSilent = !isDmr && !dspChip_IsRouted(DSP_SINK_OF_MICROPHONE),
        .subAudible = isDmr ? SUB_AUDIBLE_NONE : self.subAudible,
        .subAudibleValue = isDmr ? 0 : self.subAudibleValue,
    };
}

void sendCarrier(AirModulation modulation) {
    AirMessage message = messageOf(AIR_CARRIER);
    message.carrier = {.modulation = modulation,
                       .subAudible = self.sent.subAudible,
                       .isSilent = self.sent.isSilent,
                       .subAudibleValue = self.sent.subAudibleValue};
    air_Send(message);
}

void updateCarrier() {
    const Carrier wanted = wantedCarrier(rfBlock_OnAir());
    if (wanted == self.sent) return;
    if (self.sent.hz != 0 && wanted.hz != self.sent.hz) sendCarrier(AIR_SILENCE);
    self.sent = wanted;
    if (wanted.hz != 0) sendCarrier(wanted.modulation);
}

bool isKeyed() {
    const RfOnAir now = rfBlock_OnAir();
    return now.keyed || now.dspSwitches;
}

void sendSubAudible(SubAudible kind, uint32_t value) {
    self.subAudible = kind;
    self.subAudibleValue = value;
    updateCarrier();
}

void sendTone(ToneKind kind, uint16_t ms, uint32_t code) {
    if (self.sent.hz == 0) return;
    AirMessage message = messageOf(AIR_TONE);
    message.tone = {.kind = kind, .ms = ms, .code = code};
    air_Send(message);
}

void sendWord(uint16_t word) {
    if (self.sent.hz == 0) return;
    AirMessage message = messageOf(AIR_WORD);
    message.word = word;
    air_Send(message);
}

void sendBurst(const AirBurst& burst) {
    const bool isSpeech = burst.type == BURST_SPEECH;
    simClock_At(&self.dmrEnds,
                simClock_Now() + osClock_MsToRaw(isSpeech ? SUPERFRAME_MS : FRAME_MS));
    updateCarrier();
    if (self.sent.hz == 0) return;  // the synthesizer isn't locked: nobody hears it
    AirMessage message = messageOf(AIR_BURST);
    message.burst = {
        .slot = static_cast<uint8_t>(burst.slot % 2),  // "both" sends in the first
        .type = burst.type,
        .sync = static_cast<uint8_t>(isSpeech ? SYNC_VOICE : SYNC_DATA),
        .syncParameter = SYNC_OF_MOBILE,
        .colourCode = static_cast<uint16_t>(
            dspChip_Word(dspChip_Last(DSP_COMMAND_DMR_START_SLOT), 4) % COLOUR_CODES),
    };
    memcpy(message.burst.content, burst.content, sizeof burst.content);
    air_Send(message);
}

void endDmrCarrier(SimEvent*) { updateCarrier(); }

// --- Reception

AirReception reception() { return air_ReceptionAt(self.receiveHz, air_Sender()); }

int16_t offsetOf(uint32_t hz) {
    const int16_t exact = rfBlock_OnAir().oscillatorAbove ? EXACT_OFFSET : -EXACT_OFFSET;
    const double away = static_cast<double>(hz) - self.receiveHz;
    return static_cast<int16_t>(exact + std::lround(away * UNITS_PER_HZ));
}

Heard listen() {
    Heard heard{.receiverOn = self.receiveHz != 0};
    const AirMessage* strongest = heard.receiverOn ? reception().carrier : nullptr;
    if (strongest == nullptr) return heard;
    const auto& carrier = strongest->carrier;
    heard.speech = carrier.modulation == AIR_ANALOG;
    heard.level = std::max(static_cast<int16_t>(uint16_t{strongest->level}), LEVEL_NOISE);
    heard.offset = offsetOf(strongest->hz);
    heard.frontEndLoss = rfBlock_OnAir().mistuning;
    heard.isSilent = carrier.isSilent != 0;
    heard.subAudible = static_cast<SubAudible>(carrier.subAudible);
    heard.subAudibleValue = carrier.subAudibleValue;
    return heard;
}

// The DSP knows nothing of others' microphones.
Heard heardByDsp() {
    Heard heard = listen();
    heard.isSilent = false;
    return heard;
}

void hearTone(const AirMessage& message) {
    self.toneSender = message.sender;
    self.toneKind = static_cast<ToneKind>(message.tone.kind);
    hearing_Tone(self.toneKind, message.tone.code);
}

void endLostTone() {
    const AirMessage* carrier = self.receiveHz != 0 ? reception().carrier : nullptr;
    if (!carrier || carrier->sender != self.toneSender) hearing_Tone(self.toneKind, TONE_SILENCE);
}

void hearBurst(const AirMessage& message, bool bad) {
    AirBurst burst{
        .slot = message.burst.slot,
        .type = message.burst.type,
        .sync = static_cast<BurstSync>(message.burst.sync),
        .syncParameter = message.burst.syncParameter,
        .colourCode = message.burst.colourCode,
        .bad = bad,
    };
    memcpy(burst.content, message.burst.content, sizeof burst.content);
    burstModem_Hear(burst);
}

// Carriers elsewhere come and go all the time, and must not restart the DSP's decoders.
void lookAtCarriers(SimEvent*) {
    endLostTone();
    const Heard heard = heardByDsp();
    if (std::exchange(self.heard, heard) != heard) hearing_Changed();
}

// No transmitter sends that much. What comes in a heap because this machine was busy does pass.
bool isBeyondModems() {
    constexpr RawTime EACH = osClock_MsToRaw(4), HEAP = 48 * EACH;
    const RawTime now = simClock_Now();
    if (self.modemsBusyUntil > now + HEAP) return true;
    self.modemsBusyUntil = std::max(self.modemsBusyUntil, now) + EACH;
    return false;
}

void hear(const AirMessage& message) {
    if (message.sender == air_Sender() || self.receiveHz == 0) return;
    if (message.type == AIR_CARRIER) {  // also one that has moved away from here
        if (!self.carrierChanges.waits) simClock_At(&self.carrierChanges, simClock_Now());
        return;
    }
    const AirHearing hearing = air_HearingOf(message, self.receiveHz, air_Sender());
    if (hearing == AIR_UNHEARD || hearing == AIR_DROWNED || isBeyondModems()) return;
    const auto level = static_cast<int16_t>(uint16_t{message.level});
    if (message.type != AIR_TONE && level < LEVEL_MODEMS) return;
    switch (message.type) {
        case AIR_TONE:
            hearTone(message);
            break;
        case AIR_WORD:
            wordModem_Hear(message.word ^ (hearing == AIR_DISTURBED ? 0x5555 : 0));
            break;
        case AIR_BURST:
            hearBurst(message, hearing == AIR_DISTURBED);
            break;
    }
}

void updateReceiver() {
    const RfOnAir now = rfBlock_OnAir();
    const uint32_t hz = now.receives || now.dspSwitches ? now.receiveHz : 0;
    if (hz == self.receiveHz) return;
    self.receiveHz = hz;
    self.heard = heardByDsp();
    endLostTone();
    if (hz != 0) {
        hearing_ReceiverOn();
    } else {
        hearing_Changed();
    }
}

// What is left of a DMR carrier stays behind on the channel that the radio leaves.
void onRfChanged() {
    if (rfBlock_OnAir().transmitHz != self.sent.hz) simClock_Cancel(&self.dmrEnds);
    updateCarrier();
    updateReceiver();
}

}  // namespace

void antenna_PowerOn() {
    ear_Connect({.listen = listen});
    mouth_Connect({.isKeyed = isKeyed,
                   .routesChanged = updateCarrier,
                   .subAudible = sendSubAudible,
                   .tone = sendTone,
                   .word = sendWord,
                   .burst = sendBurst});
    air_ListenTuned(hear, [](AirTunings* list) { list->add(self.receiveHz); });
    rfBlock_SetListener(onRfChanged);
}

int16_t antenna_LevelOf(uint32_t milliwatts) {
    if (milliwatts == 0) return LEVEL_NOISE;
    return static_cast<int16_t>(LEVEL_OF_1_W + std::lround(100 * std::log10(milliwatts / 1000.0)));
}
