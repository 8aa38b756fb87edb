#include "sim/air/air.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "platform/osClock.h"
#include "sim/cpu/clock.h"
#include "sim/dsp/earAndMouth.h"

namespace {

constexpr size_t MOST_CARRIERS = 256;
constexpr size_t MOST_LISTENERS = 8;
constexpr uint32_t WIDTH_HZ = 2500;
constexpr int DISTURBANCE = 60;  // 0.1 dB

constinit struct {
    AirMessage carriers[MOST_CARRIERS];  // the latest message of each sender
    size_t carrierCount;
    void (*listeners[MOST_LISTENERS])(const AirMessage& message);
    size_t listenerCount;
    void (*link)(const AirMessage& message);
    uint32_t sender = 1;
    uint32_t sequence;
} self{};

int levelOf(const AirMessage& message) { return static_cast<int16_t>(uint16_t{message.level}); }

AirMessage* endOfCarriers() { return self.carriers + self.carrierCount; }

AirMessage* carrierOf(uint32_t sender) {
    return std::find_if(self.carriers, endOfCarriers(),
                        [sender](const AirMessage& carrier) { return carrier.sender == sender; });
}

void remember(const AirMessage& carrier) {
    AirMessage* end = endOfCarriers();
    AirMessage* known = carrierOf(carrier.sender);
    if (carrier.carrier.modulation == AIR_SILENCE) {
        if (known == end) return;
        std::copy(known + 1, end, known);
        self.carrierCount--;
    } else if (known != end) {
        *known = carrier;
    } else if (self.carrierCount < MOST_CARRIERS) {
        self.carriers[self.carrierCount++] = carrier;
    } else {
        fprintf(stderr, "the air is full: %zu carriers\n", self.carrierCount);
        abort();
    }
}

void tell(const AirMessage& message) {
    if (message.type == AIR_CARRIER) remember(message);
    for (size_t i = 0; i < self.listenerCount; i++) self.listeners[i](message);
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

}  // namespace

AirMessage air_Message(AirMessageType type) {
    constexpr size_t lengths[] = {0,
                                  sizeof(AirMessage::carrier),
                                  sizeof(AirMessage::tone),
                                  sizeof(AirMessage::word),
                                  sizeof(AirMessage::burst),
                                  sizeof(AirMessage::time)};
    AirMessage message{.type = type, .length = static_cast<uint16_t>(lengths[type])};
    message.burst = {};
    message.sender = self.sender;
    return message;
}

void air_Send(AirMessage message) {
    message.sequence = ++self.sequence;
    message.start = simClock_Now();
    tell(message);
    if (self.link != nullptr) self.link(message);
}

void air_Take(const AirMessage& message) { tell(message); }

void air_Listen(void (*hear)(const AirMessage& message)) {
    if (self.listenerCount == MOST_LISTENERS) abort();
    self.listeners[self.listenerCount++] = hear;
}

void air_SetLink(void (*send)(const AirMessage& message)) { self.link = send; }

void air_ForgetOthers() {
    for (size_t i = self.carrierCount; i > 0; i--) {
        AirMessage carrier = self.carriers[i - 1];
        if ((carrier.sender & ~AIR_TEST_CARRIER) == self.sender) continue;
        carrier.carrier.modulation = AIR_SILENCE;
        tell(carrier);
    }
}

AirReception air_ReceptionAt(uint32_t hz, uint32_t exceptSender) {
    AirReception reception{};
    int second = INT16_MIN;
    for (size_t i = 0; i < self.carrierCount; i++) {
        const AirMessage& carrier = self.carriers[i];
        if (carrier.sender == exceptSender || !air_IsNear(carrier.hz, hz)) continue;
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

bool air_IsNear(uint32_t hz, uint32_t otherHz) {
    return std::max(hz, otherHz) - std::min(hz, otherHz) <= WIDTH_HZ;
}

void air_SetSender(uint32_t sender) { self.sender = sender; }
uint32_t air_Sender() { return self.sender; }

void air_PutTestCarrier(uint32_t hz, int16_t level, uint16_t tone) {
    const uint32_t sender = self.sender | AIR_TEST_CARRIER;
    if (const AirMessage* former = carrierOf(sender);
        former != endOfCarriers() && former->hz != hz) {
        AirMessage silence = *former;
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
    for (size_t i = 0; i < self.carrierCount; i++) {
        const AirMessage& carrier = self.carriers[i];
        text += air_TextOf(carrier);
        text += carrier.sender == self.sender ? "  (this radio)\n" : "\n";
    }
    return text;
}

std::string air_TextOf(const AirMessage& message) {
    const uint32_t sender = message.sender;
    const uint64_t us = osClock_RawToUs(message.start);
    const uint32_t hz = message.hz;
    char text[96];
    snprintf(text, sizeof text, "%3u.%03u s  radio %u%s  %u.%04u MHz  ",
             static_cast<unsigned>(us / 1'000'000), static_cast<unsigned>(us / 1000 % 1000),
             sender & ~AIR_TEST_CARRIER, sender & AIR_TEST_CARRIER ? "'s test carrier" : "",
             hz / 1'000'000, hz / 100 % 10'000);
    return text + contentOf(message);
}
