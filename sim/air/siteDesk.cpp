#include "sim/air/siteDesk.h"

#include <algorithm>

namespace {

constinit struct {
    const SiteDeskOps* ops;
    std::vector<SiteOctets> replies;
    uint32_t randomPercent;
    std::optional<uint32_t> randomUnit;
} self{};

std::optional<long> onlyNumber(const SiteWords& words, long least, long most, int base = 10) {
    return words.size() == 1 ? site_Number(words[0], least, most, base) : std::nullopt;
}

// --- The dispatcher

std::optional<SiteCall> callTo(const SiteWords& words, SiteService service) {
    const auto party = words.empty() ? std::nullopt : self.ops->partyOf(words[0]);
    if (!party) return std::nullopt;
    return SiteCall{.service = service, .caller = self.ops->dispatcher, .called = *party};
}

bool placeCall(const SiteWords& words) {
    auto call = callTo(words, SITE_SPEECH_CALL);
    const std::string kind = words.size() == 2 ? words[1] : "";
    if (!call || words.size() > 2) return false;
    call->ringsFirst = kind.empty();
    call->isEmergency = kind == "emergency";
    call->isBroadcast = kind == "broadcast" && call->called.kind == SITE_GROUP;
    if (kind == "data") call->service = SITE_DATA_CALL;
    if (!call->ringsFirst && !call->isEmergency && !call->isBroadcast && kind != "data") {
        return false;
    }
    siteExchange_Place(*call);
    return true;
}

bool sendStatus(const SiteWords& words) {
    auto call = callTo(words, SITE_STATUS);
    const auto status =
        words.size() == 2 ? site_Number(words[1], 0, self.ops->lastStatus) : std::nullopt;
    if (!call || !status) return false;
    call->status = static_cast<uint8_t>(*status);
    siteExchange_Place(*call);
    return true;
}

bool sendText(const SiteWords& words) {
    auto call = callTo(words, SITE_MESSAGE);
    if (!call || words.size() < 2) return false;
    std::string text = words[1];
    for (const std::string& word : std::span(words).subspan(2)) text += " " + word;
    const bool isPlain = std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; });
    if (!isPlain || !self.ops->putText(*call, text)) return false;
    siteExchange_Place(*call);
    return true;
}

bool clearCalls(const SiteWords& words) {
    if (words.empty()) siteExchange_ClearAll();
    return words.empty();
}

bool forget(const SiteWords& words) {
    if (words.empty()) siteExchange_Forget();
    return words.empty();
}

template <bool isRevived>
bool stun(const SiteWords& words) {
    const auto unit = words.size() == 1 ? siteDesk_Unit(words[0]) : std::nullopt;
    if (unit) self.ops->stun(*unit, isRevived);
    return unit.has_value();
}

// --- The site

bool setIdentity(const SiteWords& words) {
    const auto identity = onlyNumber(words, 0, self.ops->lastIdentity, 16);
    if (identity) self.ops->setIdentity(static_cast<uint16_t>(*identity));
    return identity.has_value();
}

bool setManner(const SiteWords& words) {
    constexpr const char* names[] = {"accept", "refuse", "queue", "ignore"};
    const auto* name = words.size() == 1 ? std::ranges::find(names, words[0]) : std::end(names);
    if (name == std::end(names)) return false;
    siteExchange_SetManner(static_cast<SiteManner>(name - names));
    return true;
}

bool move(const SiteWords& words) {
    const auto channel = onlyNumber(words, 1, self.ops->lastChannel);
    return channel && self.ops->move(static_cast<uint16_t>(*channel));
}

bool vote(const SiteWords& words) {
    const auto channel = onlyNumber(words, 1, self.ops->lastChannel);
    if (channel) self.ops->vote(static_cast<uint16_t>(*channel));
    return channel.has_value();
}

bool reregister(const SiteWords& words) {
    if (words.empty()) self.ops->reregister();
    return words.empty();
}

// --- Anything at all

bool send(const SiteWords& words) {
    const bool namesChannel = words.size() > 2 && words[0] == "on";
    const auto octets = siteBits_FromHex(std::span(words).subspan(namesChannel ? 2 : 0));
    return octets && self.ops->isSendable(*octets) &&
           self.ops->send(namesChannel ? words[1] : "", *octets);
}

bool reply(const SiteWords& words) {
    const auto octets = siteBits_FromHex(words);
    if (!octets || !self.ops->isSendable(*octets)) return false;
    self.replies.push_back(*octets);
    return true;
}

bool setRandom(const SiteWords& words) {
    if (words.empty() || words.size() > 2) return false;
    const auto percent = site_Number(words[0], 0, 100);
    const auto unit = words.size() == 2 ? siteDesk_Unit(words[1]) : std::nullopt;
    if (!percent || (words.size() == 2 && !unit)) return false;
    self.randomPercent = static_cast<uint32_t>(*percent);
    self.randomUnit = unit;
    return true;
}

constexpr SiteCommand commands[] = {
    {"identity", "HEX", "becomes another system", setIdentity},
    {"answer", "accept|refuse|queue|ignore", "how it meets requests from now on", setManner},
    {"move", "CHANNEL", "moves its control channel there, but not to one for calls", move},
    {"vote", "CHANNEL", "advises radios to measure that one", vote},
    {"reregister", "", "asks all to register again", reregister},
    {"call", "ADDRESS [KIND]", "from the dispatcher; emergency, broadcast or data", placeCall},
    {"status", "ADDRESS NUMBER", "from the dispatcher; 0 to 31, on DMR to 127", sendStatus},
    {"text", "ADDRESS WORDS", "from the dispatcher, in ASCII; up to 100 letters, on DMR 46",
     sendText},
    {"clear", "", "ends all calls", clearCalls},
    {"forget", "", "loses its radios, calls and diversions, as when it starts anew", forget},
    {"stun", "UNIT", "disables the radio", stun<false>},
    {"revive", "UNIT", "enables it again", stun<true>},
    {"send", "[on CHANNEL] HEX", "any message without its check: 12 digits a codeword, 20 a CSBK",
     send},
    {"reply", "HEX", "the same in answer to the next request", reply},
    {"random", "PERCENT [UNIT]", "that share of Alohas becomes random messages, half for UNIT",
     setRandom},
};

}  // namespace

void siteDesk_Start(const SiteDeskOps& ops) { self.ops = &ops; }

std::span<const SiteCommand> siteDesk_Commands() { return commands; }

std::optional<uint32_t> siteDesk_Unit(const std::string& word) {
    const auto party = self.ops->partyOf(word);
    if (!party || party->kind != SITE_UNIT) return std::nullopt;
    return party->address;
}

std::optional<bool> siteDesk_Switch(const std::string& word) {
    if (word != "on" && word != "off") return std::nullopt;
    return word == "on";
}

bool siteDesk_Replies() {
    if (self.replies.empty()) return false;
    self.ops->send("", site_TakeFirst(self.replies));
    return true;
}

std::optional<SiteChance> siteDesk_Chance(size_t length) {
    if (self.randomPercent == 0 || site_Random() % 100 >= self.randomPercent) return std::nullopt;
    SiteChance chance{.octets = SiteOctets(length)};
    for (uint8_t& octet : chance.octets) octet = static_cast<uint8_t>(site_Random() >> 8);
    if (site_Random() & 0x8000) chance.unit = self.randomUnit;
    return chance;
}
