#include "sim/air/mptSiteWords.h"

#include <algorithm>
#include <bit>

namespace {

using Mpt = SiteMpt;

constexpr uint64_t PAUSE_MS = 150;  // ends a message that isn't whole

// A long division by x^15 + x^14 + x^13 + x^11 + x^4 + x^2 + 1; the rest with its last bit turned,
// and a bit that makes all ones even.
uint16_t checkOf(uint64_t information) {
    constexpr uint64_t DIVISOR = 0xE815;
    uint64_t rest = information << 15;
    for (int bit = 62; bit >= 15; bit--) {
        if (rest >> bit & 1) rest ^= DIVISOR << (bit - 15);
    }
    rest ^= 1;
    return static_cast<uint16_t>(rest << 1 | (std::popcount(information << 15 | rest) & 1));
}

uint64_t informationOf(std::span<const uint16_t> words) {
    return uint64_t{words[0]} << 32 | uint64_t{words[1]} << 16 | words[2];
}

std::vector<uint16_t> wordsOf(const SiteOctets& message) {
    std::vector<uint16_t> words;
    for (uint32_t bit = 1; bit < message.size() * 8; bit += 16) {
        words.push_back(static_cast<uint16_t>(siteBits_Get(message, {bit, 16})));
        if (words.size() % 4 == 3)
            words.push_back(checkOf(informationOf(std::span(words).last(3))));
    }
    return words;
}

void append(SiteOctets& octets, std::span<const uint16_t> words) {
    for (const uint16_t word : words) {
        octets.push_back(static_cast<uint8_t>(word >> 8));
        octets.push_back(static_cast<uint8_t>(word));
    }
}

std::string hexOf(std::span<const uint16_t> words) {
    SiteOctets octets;
    append(octets, words);
    return siteBits_Hex(octets, 2);
}

// As a radio sends them.
size_t codewordsOf(const SiteOctets& message) {
    const Mpt::Type type = mptSiteWords_TypeOf(message);
    if (type == Mpt::HEAD) return 2 + siteBits_Get(message, Mpt::LEN);
    if (type == Mpt::SAMIS_PSTN) return 1 + siteBits_Get(message, Mpt::MORE_DIGITS);
    if (type == Mpt::SITH) return 1 + siteBits_Get(message, Mpt::BLOCKS);
    return 1;
}

// --- Words

using Message = const SiteOctets&;

std::string number(Message message, SiteField field) {
    return std::to_string(siteBits_Get(message, field));
}
std::string flag(Message message, SiteField field, const char* meaning) {
    return siteBits_Get(message, field) != 0 ? std::string(", ") + meaning : "";
}
std::string first(Message message) {
    return mptSiteWords_NameOf(siteBits_Get(message, Mpt::ADDRESS1));
}
std::string second(Message message) {
    return mptSiteWords_NameOf(mptSiteWords_SecondParty(message));
}
std::string parties(Message message) { return second(message) + " to " + first(message); }

std::string acknowledgement(Message message) {
    constexpr const char* meanings[8][2] = {
        {"done", "cancelled"},         {"rings", "wait"},
        {"queued", "queued, engaged"}, {"refused", "refused, overloaded"},
        {"not in contact", "engaged"}, {"emergency taken", "emergency taken"},
        {"diverted", "diverted"},      {"will call back", "send again"}};
    const Mpt::Type type = mptSiteWords_TypeOf(message);
    const char* meaning = meanings[type - Mpt::ACK][siteBits_Get(message, Mpt::QUAL)];
    if (siteBits_Get(message, Mpt::IDENT1) != Mpt::REGI) return parties(message) + ", " + meaning;
    return second(message) + (type == Mpt::ACK ? " is registered" : ", " + std::string(meaning));
}

std::string callRequest(Message message) {
    const bool isExtension = siteBits_Get(message, Mpt::EXT);
    const bool isEmergency = mptSiteWords_TypeOf(message) == Mpt::RQE;
    const bool isPriority = !isEmergency && siteBits_Get(message, Mpt::LEVEL) == 0;
    const bool isBroadcast = !isExtension && siteBits_Get(message, Mpt::IDENT1) != Mpt::PSTNGI &&
                             siteBits_Get(message, Mpt::FLAG1);
    return (isExtension ? second(message) + " to extension " + number(message, Mpt::IDENT1)
                        : parties(message)) +
           flag(message, Mpt::DT, isEmergency ? "special" : "data") +
           (isPriority ? ", priority" : "") + (isBroadcast ? ", broadcast" : "");
}

std::string ahoy(Message message) {
    return parties(message) + flag(message, Mpt::D, "data") + flag(message, Mpt::CHECK, "ring") +
           flag(message, Mpt::E, "emergency");
}

std::string diversion(Message message) {
    if (siteBits_Get(message, Mpt::DIV)) return second(message) + " ends diversion";
    return second(message) + " diverts to " + first(message);
}

std::string grant(Message message) {
    const uint32_t caller =
        Mpt::address(siteBits_Get(message, Mpt::PFIX), siteBits_Get(message, Mpt::GTC_IDENT2));
    return mptSiteWords_NameOf(caller) + " to " + first(message) + " on " +
           number(message, Mpt::GTC_CHAN) + flag(message, Mpt::GTC_D, "data");
}

std::string maintenance(Message message) {
    constexpr const char* operations[] = {"talks",  "releases", "talks on",       "disconnects",
                                          "OPER 4", "OPER 5",   "alone may stay", "may not talk"};
    return first(message) + " " + operations[siteBits_Get(message, Mpt::OPER)];
}

std::string broadcast(Message message) {
    constexpr const char* meanings[] = {"control channel ", "withdrawn: ", nullptr, nullptr,
                                        "neighbour on ",    "vote now on "};
    const uint32_t kind = siteBits_Get(message, Mpt::SYSDEF);
    if (kind >= std::size(meanings) || meanings[kind] == nullptr) {
        return "SYSDEF " + std::to_string(kind);
    }
    return meanings[kind] + number(message, Mpt::CHAN);
}

std::string status(Message message) {
    return parties(message) + ", status " + number(message, Mpt::STATUS);
}
std::string registration(Message message) { return first(message) + " registers"; }
std::string invitation(Message message) { return second(message) + " for " + first(message); }
std::string digits(Message message) { return "digits " + mptSiteWords_DigitsOf(message); }
std::string move(Message message) { return "to " + number(message, Mpt::CHAN); }
std::string blocks(Message message) { return number(message, Mpt::BLOCKS) + " blocks"; }
std::string clear(Message message) { return "back to " + number(message, Mpt::CLEAR_CONT); }
std::string head(Message message) {
    return mptSiteWords_NameOf(siteBits_Get(message, Mpt::ADDRESS2)) + " to " + first(message);
}

struct NameRow {
    Mpt::Type type;
    const char* sent;  // null: not in this direction
    const char* heard;
    std::string (*says)(Message message);  // null: no more than its name
};
constexpr NameRow names[] = {
    {Mpt::ALH, "ALH"},
    {Mpt::ALHR, "ALHR", nullptr, first},
    {Mpt::ACK, "ACK", "ACK", acknowledgement},
    {Mpt::ACKI, "ACKI", "ACKI", acknowledgement},
    {Mpt::ACKQ, "ACKQ", nullptr, acknowledgement},
    {Mpt::ACKX, "ACKX", "ACKX", acknowledgement},
    {Mpt::ACKV, "ACKV", "ACKV", acknowledgement},
    {Mpt::ACKE, "ACKE", nullptr, acknowledgement},
    {Mpt::ACKT, "ACKT", nullptr, acknowledgement},
    {Mpt::ACKB, "ACKB", "ACKB", acknowledgement},
    {Mpt::AHY, "AHY", nullptr, ahoy},
    {Mpt::AHYI, "AHYI", nullptr, parties},
    {Mpt::AHYX, "AHYX", "RQX", parties},
    {Mpt::AHYK, "AHYK", nullptr, parties},
    {Mpt::AHYL, "AHYL", nullptr, parties},
    {Mpt::AHYP, "AHYP", nullptr, parties},
    {Mpt::AHYQ, "AHYQ", "RQQ", status},
    {Mpt::AHYC, "AHYC", nullptr, invitation},
    {Mpt::RQS, nullptr, "RQS", callRequest},
    {Mpt::RQT, nullptr, "RQT", diversion},
    {Mpt::RQE, nullptr, "RQE", callRequest},
    {Mpt::RQR, nullptr, "RQR", registration},
    {Mpt::RQC, nullptr, "RQC", parties},
    {Mpt::MARK, "MARK"},
    {Mpt::MAINT, "MAINT", "MAINT", maintenance},
    {Mpt::CLEAR, "CLEAR", nullptr, clear},
    {Mpt::MOVE, "MOVE", nullptr, move},
    {Mpt::BCAST, "BCAST", nullptr, broadcast},
    {Mpt::SAMIS, nullptr, "SAMIS"},
    {Mpt::SAMIS_PSTN, nullptr, "SAMIS", digits},
    {Mpt::SAMIS_PABX, nullptr, "SAMIS"},
    {Mpt::HEAD, "HEAD", "HEAD", head},
    {Mpt::DACK, "DACKDN", "DACKDN"},
    {Mpt::SACK, "SACKDN", "SACKDN"},
    {Mpt::SITH, "SITHN", "SITHN", blocks},
    {Mpt::GTC, "GTC", nullptr, grant},
};

const NameRow* rowOf(Message message, SiteEvent direction) {
    for (const NameRow& row : names) {
        const char* name = direction == SITE_SENT ? row.sent : row.heard;
        if (row.type == mptSiteWords_TypeOf(message) && name != nullptr) return &row;
    }
    return nullptr;
}

std::string columns(const std::string& name, const std::string& words, const std::string& hex) {
    return site_Column(name, 6, 1) + site_Column(words, 22, 2) + hex;
}

}  // namespace

SiteOctets mptSiteWords_Make(SiteMpt::Type type, SiteValues values, size_t appended) {
    SiteOctets message((1 + appended) * Mpt::OCTETS);
    siteBits_Put(message, {{Mpt::IS_ADDRESS, 1}});
    if (type != Mpt::GTC) siteBits_Put(message, {{Mpt::IS_NO_GTC, 1}, {Mpt::TYPE, type}});
    siteBits_Put(message, values);
    return message;
}

// Its second word is the one that makes its check the sync word. The check is linear but for a
// constant, so each next word, in Gray's order, costs one step.
SiteOctets mptSiteWords_Ccsc(uint16_t identity) {
    uint16_t words[] = {identity, 0, Mpt::PREAMBLE}, effects[16];
    for (int bit = 0; bit < 16; bit++)
        effects[bit] = checkOf(uint64_t{1} << (16 + bit)) ^ checkOf(0);
    uint16_t check = checkOf(informationOf(words));
    for (uint32_t step = 1; check != Mpt::SYNC && step <= UINT16_MAX; step++) {
        words[1] ^= static_cast<uint16_t>(1u << std::countr_zero(step));
        check ^= effects[std::countr_zero(step)];
    }
    SiteOctets codeword;
    append(codeword, words);
    return codeword;
}

SiteMpt::Type mptSiteWords_TypeOf(std::span<const uint8_t> message) {
    if (!siteBits_Get(message, Mpt::IS_ADDRESS)) return Mpt::DATA;
    if (!siteBits_Get(message, Mpt::IS_NO_GTC)) return Mpt::GTC;
    const uint32_t type = siteBits_Get(message, Mpt::TYPE);
    if ((type & 0xF0) == Mpt::HEAD) return Mpt::HEAD;  // these have other fields in place of FUNC
    return static_cast<Mpt::Type>(type >= Mpt::DACK ? type & 0xF8 : type);
}

uint32_t mptSiteWords_SecondParty(const SiteOctets& message) {
    return Mpt::address(siteBits_Get(message, Mpt::PFIX), siteBits_Get(message, Mpt::IDENT2));
}

std::vector<SiteOctets> mptSiteWords_Split(const SiteOctets& codewords) {
    std::vector<SiteOctets> messages;
    for (size_t at = 0; at < codewords.size(); at += Mpt::OCTETS) {
        const auto codeword = std::span(codewords).subspan(at, Mpt::OCTETS);
        if (at == 0 || mptSiteWords_TypeOf(codeword) != Mpt::DATA) messages.emplace_back();
        messages.back().insert(messages.back().end(), codeword.begin(), codeword.end());
    }
    return messages;
}

std::vector<uint16_t> mptSiteWords_OnAir(const SiteOctets& message) {
    std::vector<uint16_t> words = wordsOf(message);
    for (size_t i = 1; i < words.size(); i += 4) words[i] = mptSiteWords_PerhapsSpoilt(words[i]);
    return words;
}

// Two wrong bits that aren't neighbours are neither corrected nor taken for something else.
uint16_t mptSiteWords_PerhapsSpoilt(uint16_t word) {
    return site_IsToSpoil() ? word ^ 0x0101 : word;
}

std::string mptSiteWords_NameOf(uint32_t address) {
    constexpr struct {
        uint32_t ident;
        const char* name;
    } specials[] = {{Mpt::PSTNGI, "telephone"},  {Mpt::PABXI, "extension"},
                    {Mpt::REGI, "registration"}, {Mpt::DIVERTI, "diversion"},
                    {Mpt::SDMI, "message"},      {Mpt::IPFIXI, "other prefix"},
                    {Mpt::TSCI, "site"},         {Mpt::ALLI, "all"}};
    for (const auto& [ident, name] : specials) {
        if (ident == Mpt::identOf(address)) return name;
    }
    return std::to_string(Mpt::prefixOf(address)) + "/" + std::to_string(Mpt::identOf(address));
}

std::string mptSiteWords_DigitsOf(const SiteOctets& samis) {
    std::string text = siteBits_GetDigits(samis, 2, 5) + siteBits_GetDigits(samis, 33, 4);
    for (uint32_t bit = 48; bit < samis.size() * 8; bit += 48) {
        text += siteBits_GetDigits(samis, bit + 5, 11);
    }
    return text;
}

std::string mptSiteWords_Text(const SiteOctets& message, SiteEvent direction) {
    const NameRow* row = rowOf(message, direction);
    const std::string hex = hexOf(wordsOf(message));
    if (row == nullptr) return columns("?", "", hex);
    return columns(direction == SITE_SENT ? row->sent : row->heard,
                   row->says != nullptr ? row->says(message) : "", hex);
}

void mptSiteWords_Trace(uint32_t channel, SiteEvent direction, const SiteOctets& message) {
    site_Trace(std::to_string(channel), direction, mptSiteWords_Text(message, direction));
}

SiteMptStep mptSiteWords_Receive(SiteMptReceiver& receiver, uint32_t channel, uint16_t sync,
                                 uint16_t word, bool isClear) {
    if (site_Ms() - receiver.latestMs > PAUSE_MS) receiver.isInMessage = false;
    receiver.latestMs = site_Ms();
    if (!receiver.isInMessage) {
        if (word != sync) return SITE_WORD_TAKEN;
        receiver = {receiver.sender, receiver.latestMs, true, !isClear};
        return SITE_MESSAGE_BEGINS;
    }
    receiver.isSpoilt |= !isClear;
    receiver.words.push_back(word);
    if (receiver.words.size() < 4) return SITE_WORD_TAKEN;
    if (receiver.isSpoilt || word != checkOf(informationOf(receiver.words))) {
        receiver.isInMessage = false;
        site_Trace(
            std::to_string(channel), SITE_HEARD,
            columns("?", receiver.isSpoilt ? "collision" : "wrong check", hexOf(receiver.words)));
        return receiver.isSpoilt ? SITE_MESSAGE_COLLIDED : SITE_WORD_TAKEN;
    }
    append(receiver.message, std::span(receiver.words).first(3));
    receiver.words.clear();
    if (receiver.message.size() < codewordsOf(receiver.message) * Mpt::OCTETS) {
        return SITE_WORD_TAKEN;
    }
    receiver.isInMessage = false;
    mptSiteWords_Trace(channel, SITE_HEARD, receiver.message);
    return rowOf(receiver.message, SITE_HEARD) != nullptr ? SITE_MESSAGE_HEARD : SITE_WORD_TAKEN;
}
