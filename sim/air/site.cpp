#include "sim/air/site.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <sstream>

#include "platform/osClock.h"
#include "sim/air/air.h"
#include "sim/air/analogRepeater.h"
#include "sim/air/dmrRepeater.h"
#include "sim/air/dmrSite.h"
#include "sim/air/mptSite.h"
#include "sim/cpu/clock.h"
#include "sim/dsp/earAndMouth.h"

namespace {

constexpr const SiteKind* kinds[] = {&mptSite, &dmrSite, &dmrRepeater, &analogRepeater};

struct Carrier {
    uint32_t sendHz;
    uint32_t listenHz;  // 0: never tuned
    AirModulation modulation;
    uint8_t subAudible;
    uint32_t subAudibleValue;
    uint8_t isSilent;  // as is whoever is repeated
};

void onBeat(SimEvent*);

constinit struct {
    const SiteKind* kind;
    SiteSetting setting;
    Carrier carriers[AIR_MOST_CARRIERS_OF_MEMBER];
    int16_t level = -700;  // 0.1 dBm
    uint32_t errorPercent;
    uint32_t random = 1;
    RawTime started;
    bool hasLookedAround;
    uint64_t nextBeat;
    SimEvent beat{.run = onBeat};
} self{};

// By then the hub has told which carriers there are.
constexpr RawTime LOOKS_AROUND_AFTER = osClock_MsToRaw(300);

uint32_t senderOf(unsigned carrier) { return air_Sender() + (carrier + 1) * AIR_SITE_CARRIER; }

// --- Pace

// Unlike a radio's, a site's time goes on while its process stands still.
RawTime sinceStart() { return simClock_Now() + simClock_Lost() - self.started; }

RawTime timeOfBeat(uint64_t number) {
    return number * osClock_MsToRaw(self.kind->pace.inMs) / self.kind->pace.beats;
}

// Two sites on one channel drown each other, and no radio finds either.
void lookAround() {
    self.hasLookedAround = true;
    for (unsigned i = 0; i < std::size(self.carriers); i++) {
        const Carrier& own = self.carriers[i];
        if (own.modulation == AIR_SILENCE) continue;
        const AirMessage* other = air_ReceptionAt(own.sendHz, senderOf(i)).carrier;
        if (other == nullptr) continue;
        self.setting.print("Another site is on this channel already, and they drown each other." +
                           std::string(self.kind->numbers > 1 ? " Take --number 2, or 1." : ""));
        return;
    }
}

void onBeat(SimEvent*) {
    const RawTime now = sinceStart();
    if (!self.hasLookedAround && !self.setting.isSimulated && now > LOOKS_AROUND_AFTER) {
        lookAround();
    }
    while (timeOfBeat(self.nextBeat + 1) <= now) self.nextBeat++;
    self.kind->beat(self.nextBeat++);
    simClock_At(&self.beat, simClock_Now() + timeOfBeat(self.nextBeat) - now);
}

// --- Carriers

AirMessage messageOf(unsigned carrier, AirMessageType type) {
    AirMessage message = air_Message(type);
    message.sender = senderOf(carrier);
    message.hz = self.carriers[carrier].sendHz;
    message.level = static_cast<uint16_t>(self.level);
    return message;
}

void sendCarrier(unsigned carrier) {
    AirMessage message = messageOf(carrier, AIR_CARRIER);
    message.carrier.modulation = self.carriers[carrier].modulation;
    message.carrier.subAudible = self.carriers[carrier].subAudible;
    message.carrier.subAudibleValue = self.carriers[carrier].subAudibleValue;
    message.carrier.isSilent = self.carriers[carrier].isSilent;
    air_Send(message);
}

void hear(const AirMessage& message) {
    if (message.type == AIR_CARRIER) return;
    for (unsigned i = 0; i < std::size(self.carriers); i++) {
        const uint32_t hz = self.carriers[i].listenHz;
        const AirHearing hearing = hz != 0 ? air_HearingOf(message, hz, senderOf(i)) : AIR_UNHEARD;
        if (hearing != AIR_UNHEARD) self.kind->hear(i, message, hearing == AIR_CLEAR);
    }
}

void addTunings(AirTunings* list) {
    for (const Carrier& carrier : self.carriers) {
        if (carrier.listenHz != 0) list->add(carrier.listenHz);
    }
}

// --- Typed lines

bool setLevel(const SiteWords& arguments) {
    const auto dBm = arguments.size() == 1 ? site_Number(arguments[0], -140, 0) : std::nullopt;
    if (!dBm) return false;
    self.level = static_cast<int16_t>(*dBm * 10);
    for (unsigned i = 0; i < std::size(self.carriers); i++) {
        if (self.carriers[i].modulation != AIR_SILENCE) sendCarrier(i);
    }
    return true;
}

bool setErrors(const SiteWords& arguments) {
    const auto percent = arguments.size() == 1 ? site_Number(arguments[0], 0, 100) : std::nullopt;
    if (percent) self.errorPercent = static_cast<uint32_t>(*percent);
    return percent.has_value();
}

constexpr SiteCommand commandsOfAll[] = {
    {"level", "DBM", "how strong radios hear it, -140 to 0; at first -70", setLevel},
    {"errors", "PERCENT", "spoils that share of what it sends", setErrors},
};

std::vector<SiteCommand> commands() {
    std::vector<SiteCommand> all(std::begin(commandsOfAll), std::end(commandsOfAll));
    if (self.kind->sharedCommands != nullptr) {
        const std::span<const SiteCommand> shared = self.kind->sharedCommands();
        all.insert(all.end(), shared.begin(), shared.end());
    }
    all.insert(all.end(), self.kind->commands.begin(), self.kind->commands.end());
    return all;
}

// Those of that name, or else all.
void listCommands(const std::string& name) {
    constexpr size_t FORM_WIDTH = 36;
    const std::vector<SiteCommand> all = commands();
    const auto isMeant = [&](const SiteCommand& command) { return name == command.name; };
    const bool isKnown = std::ranges::any_of(all, isMeant);
    self.setting.print(isKnown ? "usage:" : "this site understands:");
    bool namesRadios = false;
    for (const SiteCommand& command : all) {
        if (isKnown && !isMeant(command)) continue;
        const std::string form = std::string("  ") + command.name + " " + command.arguments;
        self.setting.print(site_Column(form, FORM_WIDTH, 1) + command.meaning);
        namesRadios |= form.find(" ADDRESS") != form.npos || form.find(" UNIT") != form.npos;
    }
    if (namesRadios) self.setting.print(std::string("  ") + self.kind->addresses);
}

}  // namespace

std::span<const SiteKind* const> site_Kinds() { return kinds; }

const SiteKind* site_FindKind(const std::string& name) {
    for (const SiteKind* kind : kinds) {
        if (name == kind->name) return kind;
    }
    return nullptr;
}

void site_Start(const SiteKind& kind, const SiteSetting& setting) {
    self.kind = &kind;
    self.setting = setting;
    self.started = simClock_Now() + simClock_Lost();
    air_ListenTuned(hear, addTunings);
    setting.print("site     " + kind.start(setting.number));
    setting.print("ready");
    simClock_At(&self.beat, simClock_Now());
}

bool site_Type(const std::string& line) {
    std::istringstream words(line);
    std::string name;
    if (!(words >> name)) return true;
    const SiteWords arguments(std::istream_iterator<std::string>(words), {});
    for (const SiteCommand& command : commands()) {
        if (name == command.name && command.run(arguments)) return true;
    }
    listCommands(name);
    return false;
}

bool site_IsSimulated() { return self.setting.isSimulated; }

uint64_t site_Ms() { return osClock_RawToMs(sinceStart()); }

uint32_t site_Random() {
    self.random = self.random * 1'664'525 + 1'013'904'223;
    return self.random >> 16;
}

void site_Tune(unsigned carrier, uint32_t sendHz, uint32_t listenHz) {
    const AirModulation modulation = self.carriers[carrier].modulation;
    site_Key(carrier, AIR_SILENCE);
    self.carriers[carrier] = {.sendHz = sendHz, .listenHz = listenHz};
    site_Key(carrier, modulation);
}

void site_Key(unsigned carrier, AirModulation modulation) {
    if (self.carriers[carrier].modulation == modulation) return;
    self.carriers[carrier].modulation = modulation;
    sendCarrier(carrier);
}

bool site_HearsCarrier(unsigned carrier) {
    return air_ReceptionAt(self.carriers[carrier].listenHz, senderOf(carrier)).carrier != nullptr;
}

void site_RepeatSubAudible(unsigned carrier) {
    Carrier& own = self.carriers[carrier];
    const AirMessage* heard = air_ReceptionAt(own.listenHz, senderOf(carrier)).carrier;
    const uint8_t kind = heard ? heard->carrier.subAudible : 0;
    const uint32_t value = heard ? uint32_t{heard->carrier.subAudibleValue} : 0;
    const uint8_t isSilent = heard ? heard->carrier.isSilent : 0;
    if (kind == own.subAudible && value == own.subAudibleValue && isSilent == own.isSilent) return;
    own.isSilent = isSilent;
    own.subAudible = kind;
    own.subAudibleValue = value;
    if (own.modulation != AIR_SILENCE) sendCarrier(carrier);
}

bool site_IsToSpoil() { return site_Random() % 100 < self.errorPercent; }

void site_SendWord(unsigned carrier, uint16_t word) {
    AirMessage message = messageOf(carrier, AIR_WORD);
    message.word = word;
    air_Send(message);
}

void site_RepeatTone(unsigned carrier, const AirMessage& heard) {
    AirMessage message = messageOf(carrier, AIR_TONE);
    message.tone = heard.tone;
    air_Send(message);
}

void site_SendBurst(unsigned carrier, SiteBurst burst) {
    burst.sync = burst.type == BURST_SPEECH ? SYNC_VOICE : SYNC_DATA;
    burst.syncParameter = AIR_FROM_SITE;
    if (site_IsToSpoil()) {  // beyond what link control can correct, and what its sum can miss
        burst.content[3] ^= 0x01;
        burst.content[6] ^= 0x04;
    }
    AirMessage message = messageOf(carrier, AIR_BURST);
    message.burst = burst;
    air_Send(message);
}

void site_Trace(const std::string& channel, SiteEvent event, const std::string& text) {
    const uint64_t ms = osClock_RawToMs(site_IsSimulated() ? simClock_Now() : sinceStart());
    char head[48];
    snprintf(head, sizeof head, "%4u.%03u %*s %c ", static_cast<unsigned>(ms / 1000),
             static_cast<unsigned>(ms % 1000), self.kind->channelWidth, channel.c_str(), event);
    self.setting.print(head + text);
}

std::string site_Column(std::string text, size_t width, size_t leastGap) {
    text.resize(std::max(text.size() + leastGap, width), ' ');
    return text;
}

std::optional<long> site_Number(const std::string& word, long least, long most, int base) {
    char* end;
    const long long number = strtoll(word.c_str(), &end, base);
    if (word.empty() || *end != 0 || number < least || number > most) return std::nullopt;
    return static_cast<long>(number);
}
