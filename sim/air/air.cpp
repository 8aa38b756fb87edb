#include "sim/air/air.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <span>

#include "platform/BaseLibrary/boundedList.h"
#include "platform/osClock.h"
#include "sim/cpu/clock.h"
#include "sim/dsp/earAndMouth.h"

namespace {

constexpr size_t MOST_LISTENERS = 8;
constexpr uint32_t WIDTH_HZ = 2500;
constexpr int DISTURBANCE = 60;  // 0.1 dB
// How long a DMR sender has its timeslot after a burst. Speech is told once a superframe.
constexpr uint32_t BURST_MS = 30, SPEECH_MS = 450;

struct Carrier {
    AirMessage latest;
    bool isOwn;      // of this process
    uint16_t level;  // while this process is away, too
    RawTime slotTakenUntil[2];
};

constinit struct {
    Carrier carriers[AIR_MOST_CARRIERS + AIR_MOST_CARRIERS_OF_MEMBER];
    size_t carrierCount;
    void (*listeners[MOST_LISTENERS])(const AirMessage& message);
    size_t listenerCount;
    BoundedList<void (*)(AirTunings* list), MOST_LISTENERS> tuned;  // those of them that are
    void (*link)(const AirMessage& message);
    uint32_t sender = 1;
    uint32_t sequence;
    bool isAway;
} self{};

int levelOf(const AirMessage& message) { return static_cast<int16_t>(uint16_t{message.level}); }

std::span<Carrier> carriers() { return {self.carriers, self.carrierCount}; }

Carrier* carrierOf(uint32_t sender) {
    for (Carrier& carrier : carriers()) {
        if (carrier.latest.sender == sender) return &carrier;
    }
    return nullptr;
}

void rememberCarrier(const AirMessage& message, bool isOwn) {
    Carrier* known = carrierOf(message.sender);
    if (message.carrier.modulation == AIR_SILENCE) {
        if (known == nullptr) return;
        std::copy(known + 1, self.carriers + self.carrierCount, known);
        self.carrierCount--;
    } else if (known != nullptr) {
        known->latest = message;
        known->isOwn = isOwn;
    } else if (self.carrierCount < std::size(self.carriers)) {
        self.carriers[self.carrierCount++] = {.latest = message, .isOwn = isOwn};
    }
}

void rememberBurst(const AirMessage& message) {
    constexpr uint8_t LAST_HEADER_OF_SPEECH = 1;  // the privacy header is 0
    Carrier* carrier = carrierOf(message.sender);
    if (carrier == nullptr) return;
    const uint8_t type = message.burst.type;
    const bool speechFollows = type == BURST_SPEECH || type <= LAST_HEADER_OF_SPEECH;
    carrier->slotTakenUntil[message.burst.slot] =
        simClock_Now() + osClock_MsToRaw(speechFollows ? SPEECH_MS : BURST_MS);
}

void tell(const AirMessage& message, bool isOwn) {
    if (message.type == AIR_CARRIER) rememberCarrier(message, isOwn);
    if (message.type == AIR_BURST) rememberBurst(message);
    for (size_t i = 0; i < self.listenerCount; i++) self.listeners[i](message);
}

template <class Counts>
AirReception receptionOf(uint32_t hz, uint32_t exceptSender, Counts counts) {
    AirReception reception{};
    int second = INT16_MIN;
    for (const Carrier& each : carriers()) {
        const AirMessage& carrier = each.latest;
        if (carrier.sender == exceptSender || !air_IsNear(carrier.hz, hz) || !counts(each))
            continue;
        if (reception.carrier == nullptr || levelOf(carrier) > levelOf(*reception.carrier)) {
            if (reception.carrier != nullptr) second = levelOf(*reception.carrier);
            reception.carrier = &carrier;
        } else {
            second = std::max(second, levelOf(carrier));
        }
    }
    reception.disturbed =
        reception.carrier != nullptr && second >= levelOf(*reception.carrier) - DISTURBANCE;
    return reception;
}

AirMessage fromAfar(AirMessage message) {
    constexpr int16_t LEVEL = -1400;
    message.level = static_cast<uint16_t>(LEVEL);
    return message;
}

std::string nameOf(uint32_t sender) {
    const std::string member = std::to_string(sender % AIR_SITE_CARRIER);
    if (sender & AIR_TEST_CARRIER) return "radio " + member + "'s test carrier";
    return (sender >= AIR_SITE_CARRIER ? "site " : "radio ") + member;
}

std::string textOfCarrier(const AirMessage& message) {
    const auto& carrier = message.carrier;
    if (carrier.modulation == AIR_SILENCE) return "carrier off";
    char text[80];
    snprintf(text, sizeof text, "%s carrier, %.1f dBm",
             carrier.modulation == AIR_DMR ? "DMR" : "analog", levelOf(message) / 10.0);
    const std::string signal = air_SignalText(carrier.subAudible, carrier.subAudibleValue);
    return carrier.subAudible == SUB_AUDIBLE_NONE ? text : text + (", " + signal);
}

std::string contentOf(const AirMessage& message) {
    char text[80] = "";
    switch (message.type) {
        case AIR_CARRIER:
            return textOfCarrier(message);
        case AIR_TONE:
            if (message.tone.code == TONE_SILENCE) {
                snprintf(text, sizeof text, "tone ends");
                break;
            }
            snprintf(text, sizeof text, "tone %u of kind %u for %u ms", unsigned{message.tone.code},
                     message.tone.kind, unsigned{message.tone.ms});
            break;
        case AIR_WORD:
            snprintf(text, sizeof text, "word %04X", unsigned{message.word});
            break;
        case AIR_BURST: {
            int length = snprintf(text, sizeof text, "burst %u in slot %u ", message.burst.type,
                                  message.burst.slot + 1);
            for (size_t i = 0; i < 12; i++) {
                length += snprintf(text + length, sizeof text - static_cast<size_t>(length), "%02X",
                                   message.burst.content[i]);
            }
            break;
        }
    }
    return text;
}

void sendNextTestTone(SimEvent* event);
constinit struct {
    BoundedList<AirTestTone, AIR_MOST_TEST_TONES> tones;
    SimEvent next{.run = sendNextTestTone};
} pager{};

void sendNextTestTone(SimEvent* event) {
    const Carrier* carrier = carrierOf(self.sender | AIR_TEST_CARRIER);
    if (carrier == nullptr) return;
    const AirTestTone tone = pager.tones.empty() ? AirTestTone{} : pager.tones[0];
    AirMessage message = air_Message(AIR_TONE);
    message.sender = carrier->latest.sender;
    message.hz = carrier->latest.hz;
    message.level = carrier->latest.level;
    message.tone = {
        .kind = TONE_SEQUENCE, .ms = tone.ms, .code = tone.bits ? tone.bits : TONE_SILENCE};
    air_Send(message);
    if (pager.tones.empty()) return;
    pager.tones.dropFirst();
    simClock_At(event, simClock_Now() + osClock_MsToRaw(tone.ms));
}

}  // namespace

void air_Send(AirMessage message) {
    message.sequence = ++self.sequence;
    message.start = simClock_Now();
    tell(message, true);
    if (self.link != nullptr && !self.isAway) self.link(message);
}

void air_Take(const AirMessage& message) {
    const Carrier* known = carrierOf(message.sender);
    if (known != nullptr && known->isOwn) return;
    tell(self.isAway ? fromAfar(message) : message, false);
    if (Carrier* carrier = carrierOf(message.sender)) carrier->level = message.level;
}

void air_SetAway(bool isAway) {
    self.isAway = isAway;
    for (Carrier& carrier : carriers()) {
        AirMessage message = carrier.latest;
        if (!carrier.isOwn) {
            message.level = carrier.level;
            tell(isAway ? fromAfar(message) : message, false);
        } else if (self.link != nullptr) {
            if (isAway) message.carrier.modulation = AIR_SILENCE;
            message.sequence = ++self.sequence;
            message.start = simClock_Now();
            self.link(message);
        }
    }
}

void air_Listen(void (*hear)(const AirMessage& message)) {
    if (self.listenerCount == MOST_LISTENERS) abort();
    self.listeners[self.listenerCount++] = hear;
}

void air_ListenTuned(void (*hear)(const AirMessage& message),
                     void (*addTunings)(AirTunings* list)) {
    air_Listen(hear);
    self.tuned.add(addTunings);
}

void air_GetTunings(AirTunings* list) {
    list->count = 0;
    if (self.tuned.size() != self.listenerCount) return;
    for (const auto addTunings : self.tuned) addTunings(list);
}

void air_SetLink(void (*send)(const AirMessage& message)) {
    self.link = send;
    for (const Carrier& carrier : carriers()) {
        if (carrier.isOwn && send != nullptr) send(carrier.latest);
    }
}

void air_ForgetOthers() {
    for (size_t i = self.carrierCount; i > 0; i--) {
        if (self.carriers[i - 1].isOwn) continue;
        AirMessage silence = self.carriers[i - 1].latest;
        silence.carrier.modulation = AIR_SILENCE;
        tell(silence, false);
    }
}

AirReception air_ReceptionAt(uint32_t hz, uint32_t exceptSender) {
    return receptionOf(hz, exceptSender, [](const Carrier&) { return true; });
}

AirHearing air_HearingOf(const AirMessage& message, uint32_t hz, uint32_t exceptSender) {
    const AirReception reception = receptionOf(hz, exceptSender, [&](const Carrier& carrier) {
        return message.type != AIR_BURST || carrier.latest.sender == message.sender ||
               carrier.latest.carrier.modulation != AIR_DMR ||
               carrier.slotTakenUntil[message.burst.slot] >= simClock_Now();
    });
    const Carrier* own = carrierOf(message.sender);
    if (own == nullptr || reception.carrier == nullptr || message.sender == exceptSender ||
        !air_IsNear(own->latest.hz, hz)) {
        return AIR_UNHEARD;
    }
    if (reception.carrier == &own->latest) return reception.disturbed ? AIR_DISTURBED : AIR_CLEAR;
    return AIR_DROWNED;
}

bool air_IsNear(uint32_t hz, uint32_t otherHz) {
    return std::max(hz, otherHz) - std::min(hz, otherHz) <= WIDTH_HZ;
}

void air_SetSender(uint32_t sender) { self.sender = sender; }
uint32_t air_Sender() { return self.sender; }

void air_PutTestCarrier(uint32_t hz, int16_t level, uint16_t tone) {
    const uint32_t sender = self.sender | AIR_TEST_CARRIER;
    if (const Carrier* former = carrierOf(sender); former != nullptr && former->latest.hz != hz) {
        AirMessage silence = former->latest;
        silence.carrier.modulation = AIR_SILENCE;
        air_Send(silence);
    }
    if (hz == 0) return;
    AirMessage message = air_Message(AIR_CARRIER);
    message.sender = sender;
    message.hz = hz;
    message.level = static_cast<uint16_t>(level);
    message.carrier = {
        .modulation = AIR_ANALOG,
        .subAudible = tone != 0 ? SUB_AUDIBLE_TONE : SUB_AUDIBLE_NONE,
        .subAudibleValue = tone,
    };
    air_Send(message);
}

bool air_SendTestTones(std::span<const AirTestTone> tones) {
    if (carrierOf(self.sender | AIR_TEST_CARRIER) == nullptr) return false;
    pager.tones = {};
    for (const AirTestTone& tone : tones) pager.tones.add(tone);
    sendNextTestTone(&pager.next);
    return true;
}

std::string air_SignalText(uint8_t subAudible, uint32_t value) {
    char text[32] = "no tone";
    if (subAudible == SUB_AUDIBLE_TONE) {
        snprintf(text, sizeof text, "tone %u.%u Hz", value / 10, value % 10);
    } else if (subAudible ==
               SUB_AUDIBLE_CODE) {  // its data are 9 bits, which people write in octal
        const bool isInverted = (value & 0x800) == 0;
        const unsigned data = (isInverted ? ~value : value) & 0x1FF;
        snprintf(text, sizeof text, "code D%03o%s", data, isInverted ? " inverted" : "");
    }
    return text;
}

std::string air_Text() {
    if (self.carrierCount == 0) return "nobody sends\n";
    std::string text;
    for (const Carrier& carrier : carriers()) {
        text += air_TextOf(carrier.latest);
        text += carrier.latest.sender == self.sender ? "  (this radio)\n" : "\n";
    }
    return text;
}

std::string air_TextOf(const AirMessage& message) {
    const uint64_t us = osClock_RawToUs(message.start);
    const uint32_t hz = message.hz + 50;  // rounded
    char text[96];
    snprintf(text, sizeof text, "%3u.%03u s  %s  %u.%04u MHz  ",
             static_cast<unsigned>(us / 1'000'000), static_cast<unsigned>(us / 1000 % 1000),
             nameOf(message.sender).c_str(), hz / 1'000'000, hz / 100 % 10'000);
    return text + contentOf(message);
}
