#include "sim/air/analogRepeater.h"

namespace {

constexpr uint32_t SEND_HZ = 440'200'000, LISTEN_HZ = 430'200'000;
constexpr unsigned CARRIER = 0;
constexpr uint32_t BEAT_MS = 20;

constinit struct {
    bool isKeyed;
    uint64_t heardMs;
    uint32_t tailMs = 1000;
} self{};

void setKeyed(bool isKeyed) {
    if (self.isKeyed == isKeyed) return;
    self.isKeyed = isKeyed;
    site_Trace("", SITE_NOTE, isKeyed ? "sends" : "is silent");
    site_Key(CARRIER, isKeyed ? AIR_ANALOG : AIR_SILENCE);
}

void onBeat(uint64_t) {
    if (site_HearsCarrier(CARRIER)) {
        self.heardMs = site_Ms();
        setKeyed(true);
    }
    if (!self.isKeyed) return;
    site_RepeatSubAudible(CARRIER);
    if (site_Ms() - self.heardMs > self.tailMs) setKeyed(false);
}

void hear(unsigned, const AirMessage& message, bool isClear) {
    if (!self.isKeyed || !isClear) return;
    if (message.type == AIR_WORD) site_SendWord(CARRIER, message.word);
    if (message.type == AIR_TONE) site_RepeatTone(CARRIER, message);
}

std::string start(unsigned) {
    site_Tune(CARRIER, SEND_HZ, LISTEN_HZ);
    return "analog repeater, sends on 440.2000 MHz, listens on 430.2000 MHz";
}

bool setTail(const SiteWords& arguments) {
    const auto ms = arguments.size() == 1 ? site_Number(arguments[0], 0, 10'000) : std::nullopt;
    if (ms) self.tailMs = static_cast<uint32_t>(*ms);
    return ms.has_value();
}
constexpr SiteCommand commands[] = {
    {"tail", "MS", "sends on for so long behind what it hears; 1000 at first", setTail},
};

}  // namespace

constinit const SiteKind analogRepeater = {
    .name = "analog",
    .meaning = "for conventional analog channels",
    .numbers = 1,
    .pace = {.beats = 1, .inMs = BEAT_MS},
    .start = start,
    .beat = onBeat,
    .hear = hear,
    .commands = commands,
};
