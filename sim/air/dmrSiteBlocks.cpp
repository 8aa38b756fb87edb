#include "sim/air/dmrSiteBlocks.h"

#include <algorithm>

#include "sim/air/dmrSitePosition.h"
#include "sim/air/siteExchange.h"

namespace {

using Dmr = SiteDmr;
using Message = const SiteDmrMessage&;

size_t blocksOf(Message message) { return message.isUdt() ? 2 + message.get(Dmr::UDT_BLOCKS) : 1; }

// The blocks behind a header share one check.
uint16_t checkOfRest(Message message) {
    return siteBurst_Crc(
        std::span(message.octets).subspan(Dmr::BLOCK, message.octets.size() - Dmr::BLOCK - 2));
}
SiteField placeOfCheck(Message message) {
    return {static_cast<uint32_t>(message.octets.size() * 8 - 15), 16};
}

uint32_t dataBitsOf(Message udt) {
    const auto room = static_cast<uint32_t>((udt.octets.size() - Dmr::BLOCK - 2) * 8);
    return room - std::min(room, 4 * udt.get(Dmr::UDT_PAD));
}

// --- Words

std::string number(Message message, SiteField field) { return std::to_string(message.get(field)); }
std::string name(Message message, SiteField field) {
    return dmrSiteBlocks_NameOf(message.get(field));
}
std::string parties(Message message) {
    return name(message, Dmr::SOURCE) + " to " + name(message, Dmr::TARGET);
}

std::string service(Message message) {
    constexpr const char* kinds[16] = {
        "call",          "group call",    "data call",        "group data call", "message",
        "group message", "poll",          "status",           "diversion",       "answer",
        "include",       "group include", "maker's function", "stun or revive",  "registration",
        "cancel"};
    const uint32_t kind = message.get(Dmr::KIND);
    std::string text = parties(message) + ", " + kinds[kind];
    if (kind == Dmr::STATUS) {
        text += " " + std::to_string(message.get(Dmr::STATUS_HIGH) << 2 | message.get(Dmr::BLOCKS));
    }
    if (kind <= Dmr::GROUP_DATA && message.get(Dmr::EMERGENCY)) text += ", emergency";
    if (kind <= Dmr::GROUP_DATA && message.get(Dmr::PRIORITY)) text += ", priority";
    if (kind == Dmr::GROUP_SPEECH && message.get(Dmr::BROADCAST)) text += ", broadcast";
    return text;
}

std::string request(Message message) {
    const std::string unit = name(message, Dmr::SOURCE);
    const uint32_t kind = message.get(Dmr::KIND), options = message.get(Dmr::OPTIONS);
    if (kind == Dmr::ANSWER) return unit + (message.get(Dmr::REJECTS) ? " rejects" : " answers");
    if (kind != Dmr::REGISTRATION || options > 1) return service(message);
    if (message.get(Dmr::ATTACHMENT)) return unit + " attaches to " + name(message, Dmr::TARGET);
    return unit + (options == 1 ? " registers" : " deregisters");
}

std::string ahoy(Message message) {
    const uint32_t kind = message.get(Dmr::KIND);
    if (kind == Dmr::REGISTRATION && message.source() <= Dmr::LAST_UNIT) {
        return name(message, Dmr::TARGET) + " is challenged";
    }
    return service(message) +
           (kind == Dmr::UNIT_SPEECH && message.get(Dmr::KIND_FLAG) ? ", ring" : "") +
           (message.get(Dmr::AMBIENT) ? ", ambient" : "");
}

std::string acknowledgement(Message message) {
    constexpr struct {
        uint32_t reason;
        const char* words;
    } reasons[] = {{0, "not supported"},
                   {Dmr::RECIPIENT_REFUSED, "refused by the unit"},
                   {Dmr::USER_REFUSED, "refused"},
                   {Dmr::NOT_REGISTERED, "not registered"},
                   {Dmr::NOT_IN_CONTACT, "not in contact"},
                   {Dmr::CALL_CANCELLED, "no answer"},
                   {Dmr::SYSTEM_BUSY, "overloaded"},
                   {Dmr::REGISTRATION_DENIED, "denied"},
                   {Dmr::CALLED_BUSY, "engaged"},
                   {Dmr::UNIT_ACCEPTED, "accepted"},
                   {Dmr::CALL_BACK, "will call back"},
                   {Dmr::RINGING, "rings"},
                   {Dmr::ACCEPTED, "done"},
                   {Dmr::SUBSCRIBED, "attached"},
                   {Dmr::QUEUED, "queued"},
                   {Dmr::WAIT, "wait"}};
    const uint32_t reason = message.get(Dmr::REASON);
    if (reason == Dmr::REGISTERED) {  // which also answers a unit that deregisters
        const bool isGone = siteExchange_HasDeregistered(message.get(Dmr::TARGET));
        return name(message, Dmr::TARGET) + (isGone ? " is deregistered" : " is registered");
    }
    if (reason == Dmr::UNIT_RESPONSE) return name(message, Dmr::SOURCE) + " responds";
    if (reason == Dmr::SITE_RESPONSE) return "response for " + name(message, Dmr::TARGET);
    if (reason == Dmr::UNIT_STATUS || reason == Dmr::POLLED_STATUS) {
        return parties(message) + ", has status " + std::to_string(message.get(Dmr::INFO));
    }
    for (const auto& row : reasons) {
        if (row.reason == reason) return parties(message) + ", " + row.words;
    }
    return parties(message) + ", reason " + std::to_string(reason);
}

std::string grant(Message message) {
    constexpr SiteField APPENDED_CHANNEL{119, 12};
    const uint32_t channel =
        message.get(message.type == SITE_CSBK ? Dmr::CHANNEL : APPENDED_CHANNEL);
    const SiteTimeslot timeslot{static_cast<uint16_t>(channel),
                                static_cast<uint8_t>(message.get(Dmr::TIMESLOT))};
    return parties(message) + " on " + dmrSiteBlocks_NameOf(timeslot) +
           (message.get(Dmr::GRANT_EMERGENCY) ? ", emergency" : "") +
           (message.get(Dmr::LATE_ENTRY) ? ", late entry" : "");
}

std::string announcement(Message message) {
    switch (const uint32_t kind = message.get(Dmr::ANNOUNCEMENT)) {
        case Dmr::TIMERS:
            return "call timers";
        case Dmr::VOTE_NOW:
            return "vote now on " + number(message, Dmr::ANNOUNCED_CHANNEL);
        case Dmr::MASS_REGISTRATION:
            return "all register";
        case Dmr::NEIGHBOUR:
            return "neighbour on " + number(message, Dmr::ANNOUNCED_CHANNEL);
        default:
            return "type " + std::to_string(kind);
    }
}

std::string move(Message message) { return "to " + number(message, Dmr::MOVE_CHANNEL); }
std::string clear(Message message) { return name(message, Dmr::TARGET); }
std::string maintenance(Message message) { return name(message, Dmr::SOURCE) + " disconnects"; }
std::string challenge(Message) { return "challenges the site"; }
std::string transport(Message message) {
    return name(message, Dmr::UDT_SOURCE) + " to " + name(message, Dmr::UDT_TARGET) + ", " +
           dmrSiteBlocks_ContentOf(message);
}

struct NameRow {
    Dmr::Opcode opcode;
    SiteEvent direction;
    const char* name;
    std::string (*says)(Message message);  // null: no more than its name
    bool isUdt;
};
constexpr NameRow names[] = {
    {Dmr::C_ALOHA, SITE_SENT, "C_ALOHA"},
    {Dmr::C_UDTHD, SITE_SENT, "C_UDTHD", transport, true},
    {Dmr::C_UDTHU, SITE_HEARD, "C_UDTHU", transport, true},
    {Dmr::C_AHOY, SITE_SENT, "C_AHOY", ahoy},
    {Dmr::C_ACKVIT, SITE_HEARD, "C_ACKVIT", challenge},
    {Dmr::C_RAND, SITE_HEARD, "C_RAND", request},
    {Dmr::C_ACKD, SITE_SENT, "C_ACKD", acknowledgement},
    {Dmr::C_ACKU, SITE_HEARD, "C_ACKU", acknowledgement},
    {Dmr::P_ACKD, SITE_SENT, "P_ACKD", acknowledgement},
    {Dmr::P_ACKU, SITE_HEARD, "P_ACKU", acknowledgement},
    {Dmr::C_DGNAHD, SITE_SENT, "C_DGNAHD", transport, true},
    {Dmr::C_DGNAHU, SITE_HEARD, "C_DGNAHU", transport, true},
    {Dmr::C_BCAST, SITE_SENT, "C_BCAST", announcement},
    {Dmr::P_MAINT, SITE_HEARD, "P_MAINT", maintenance},
    {Dmr::P_CLEAR, SITE_SENT, "P_CLEAR", clear},
    {Dmr::P_PROTECT, SITE_SENT, "P_PROTECT", parties},
    {Dmr::PV_GRANT, SITE_SENT, "PV_GRANT", grant},
    {Dmr::TV_GRANT, SITE_SENT, "TV_GRANT", grant},
    {Dmr::BTV_GRANT, SITE_SENT, "BTV_GRANT", grant},
    {Dmr::PD_GRANT, SITE_SENT, "PD_GRANT", grant},
    {Dmr::TD_GRANT, SITE_SENT, "TD_GRANT", grant},
    {Dmr::C_MOVE, SITE_SENT, "C_MOVE", move},
};

const NameRow* rowOf(Message message, SiteEvent direction) {
    const uint32_t opcode = message.get(message.isUdt() ? Dmr::UDT_OPCODE : Dmr::OPCODE);
    const uint32_t featureSet = message.isUdt() ? 0 : message.get(Dmr::FID);
    if (featureSet != 0 && featureSet != Dmr::MAKER_FID) return nullptr;
    for (const NameRow& row : names) {
        if (row.opcode == opcode && row.direction == direction && row.isUdt == message.isUdt()) {
            return &row;
        }
    }
    return nullptr;
}

SiteDmrMessage messageOf(const SiteBurst& burst) {
    return {static_cast<SiteBurstType>(burst.type), {burst.content, burst.content + Dmr::BLOCK}};
}

std::string charactersOf(Message udt, uint32_t width) {
    std::u16string characters;
    for (uint32_t bit = 0; bit + width <= dataBitsOf(udt); bit += width) {
        characters += static_cast<char16_t>(udt.get({97 + bit, width}));
    }
    return "text " + siteBits_Quoted(characters);
}

}  // namespace

SiteDmrMessage dmrSiteBlocks_Csbk(SiteDmr::Opcode opcode, SiteValues values) {
    SiteDmrMessage message{SITE_CSBK, SiteOctets(Dmr::BLOCK)};
    siteBits_Put(message.octets, {{Dmr::LAST_BLOCK, 1}, {Dmr::OPCODE, opcode}});
    siteBits_Put(message.octets, values);
    return message;
}

SiteDmrMessage dmrSiteBlocks_Udt(SiteValues values, const SiteOctets& data) {
    const auto blocks = static_cast<uint32_t>((data.size() + 2 + Dmr::BLOCK - 1) / Dmr::BLOCK);
    const auto fill = static_cast<uint32_t>(blocks * Dmr::BLOCK - 2 - data.size());
    SiteDmrMessage message{SITE_DATA_HEADER, SiteOctets(Dmr::BLOCK)};
    message.octets.resize((1 + blocks) * Dmr::BLOCK, 0xFF);
    std::ranges::copy(data, message.octets.begin() + Dmr::BLOCK);
    siteBits_Put(
        message.octets,
        {{Dmr::UDT_PAD, 2 * fill}, {Dmr::UDT_BLOCKS, blocks - 1}, {Dmr::UDT_OPCODE, Dmr::C_UDTHD}});
    siteBits_Put(message.octets, values);
    return message;
}

SiteOctets dmrSiteBlocks_DataOf(const SiteDmrMessage& udt) {
    const auto data = std::span(udt.octets).subspan(Dmr::BLOCK, (dataBitsOf(udt) + 7) / 8);
    return {data.begin(), data.end()};
}

std::string dmrSiteBlocks_DigitsOf(const SiteDmrMessage& udt) {
    return siteBits_GetDigits(udt.octets, 97, dataBitsOf(udt) / 4);
}

std::vector<uint32_t> dmrSiteBlocks_AddressesOf(const SiteDmrMessage& udt) {
    std::vector<uint32_t> addresses;
    for (uint32_t bit = 8; bit + 24 <= dataBitsOf(udt); bit += 24) {
        if (const uint32_t address = udt.get({97 + bit, 24})) addresses.push_back(address);
    }
    return addresses;
}

std::vector<SiteBurst> dmrSiteBlocks_Bursts(const SiteDmrMessage& message) {
    SiteOctets octets = message.octets;
    if (octets.size() > Dmr::BLOCK) {
        siteBits_Put(octets, {{placeOfCheck(message), checkOfRest(message)}});
    }
    const SiteBurstType rest = message.isUdt() ? SITE_RATE_1_2 : SITE_MBC_BLOCK;
    std::vector<SiteBurst> bursts;
    for (size_t at = 0; at < octets.size(); at += Dmr::BLOCK) {
        bursts.push_back(siteBurst_Make(at == 0 ? message.type : rest,
                                        std::span(octets).subspan(at, Dmr::BLOCK)));
    }
    return bursts;
}

bool dmrSiteBlocks_Receive(SiteDmrMessage& message, const SiteBurst& burst) {
    const bool isOpen = message.isUdt() && message.octets.size() < blocksOf(message) * Dmr::BLOCK;
    if (isOpen && burst.type == SITE_RATE_1_2) {
        message.octets.insert(message.octets.end(), burst.content, burst.content + Dmr::BLOCK);
        return message.octets.size() == blocksOf(message) * Dmr::BLOCK &&
               message.get(placeOfCheck(message)) == checkOfRest(message);
    }
    message = messageOf(burst);
    if (message.isUdt() && message.get(Dmr::DPF) != 0) message = {};
    return message.type == SITE_CSBK;
}

std::string dmrSiteBlocks_NameOf(SiteTimeslot timeslot) {
    return std::to_string(timeslot.channel) + "/" + std::to_string(timeslot.slot + 1);
}

std::string dmrSiteBlocks_NameOf(uint32_t address) {
    constexpr struct {
        uint32_t address;
        const char* name;
    } gateways[] = {{Dmr::PSTNI, "telephone"}, {Dmr::PABXI, "extension"}, {Dmr::IPI, "gateway"},
                    {Dmr::ALLMSI, "all"},      {Dmr::ALL, "all"},         {Dmr::TATTSI, "groups"}};
    for (const auto& gateway : gateways) {
        if (gateway.address == address) return gateway.name;
    }
    return address > Dmr::LAST_UNIT ? "site" : std::to_string(address);
}

std::string dmrSiteBlocks_ContentOf(const SiteDmrMessage& udt) {
    const uint32_t format = udt.get(Dmr::UDT_FORMAT);
    if (format == Dmr::FORMAT_7_BITS) return charactersOf(udt, 7);
    if (format == Dmr::FORMAT_8_BITS) return charactersOf(udt, 8);
    if (format == Dmr::FORMAT_16_BITS) return charactersOf(udt, 16);
    if (format == Dmr::FORMAT_DIGITS) return "digits " + dmrSiteBlocks_DigitsOf(udt);
    if (const auto position = dmrSitePosition_OfUdt(udt)) return *position;
    if (format == Dmr::FORMAT_ADDRESSES) {
        std::string text = "addresses";
        for (const uint32_t each : dmrSiteBlocks_AddressesOf(udt))
            text += " " + std::to_string(each);
        return text;
    }
    return "data of format " + std::to_string(format) + ", " +
           siteBits_Hex(dmrSiteBlocks_DataOf(udt));
}

void dmrSiteBlocks_Trace(SiteTimeslot timeslot, SiteEvent direction,
                         const SiteDmrMessage& message) {
    const NameRow* row = rowOf(message, direction);
    std::string text = site_Column(row != nullptr ? row->name : "?", 8, 1) +
                       site_Column(row != nullptr && row->says ? row->says(message) : "", 19, 1);
    for (const SiteBurst& burst : dmrSiteBlocks_Bursts(message)) text += " " + siteBurst_Hex(burst);
    site_Trace(dmrSiteBlocks_NameOf(timeslot), direction, text);
}

void dmrSiteBlocks_Trace(SiteTimeslot timeslot, SiteEvent direction, const SiteBurst& burst) {
    if (burst.type == SITE_CSBK && rowOf(messageOf(burst), direction) != nullptr) {
        dmrSiteBlocks_Trace(timeslot, direction, messageOf(burst));
        return;
    }
    const std::string other = "burst of type " + std::to_string(burst.type) + "  ";
    site_Trace(dmrSiteBlocks_NameOf(timeslot), direction,
               siteBurst_IsSound(burst) ? siteBurst_Text(burst) : other + siteBurst_Hex(burst));
}

bool dmrSiteBlocks_Accepts(SiteTimeslot timeslot, const SiteBurst& burst, bool isClear) {
    const std::string fault = siteBurst_FaultOf(burst, isClear, Dmr::COLOUR_CODE);
    if (!fault.empty()) site_Trace(dmrSiteBlocks_NameOf(timeslot), SITE_HEARD, fault);
    return fault.empty();
}

void dmrSiteBlocks_Send(unsigned carrier, uint8_t slot, SiteBurst burst) {
    burst.slot = slot;
    burst.colourCode = Dmr::COLOUR_CODE;
    site_SendBurst(carrier, burst);
}

void dmrSiteBlocks_Tune(unsigned carrier, uint16_t channel) {
    site_Tune(carrier, Dmr::hzOf(channel), Dmr::hzOf(channel) + Dmr::DUPLEX_HZ);
}
