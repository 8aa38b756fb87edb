#include "sim/air/dmrSite.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "sim/air/dmrSiteAuth.h"
#include "sim/air/dmrSiteCalls.h"
#include "sim/air/dmrSiteControl.h"
#include "sim/air/dmrSiteGateway.h"
#include "sim/air/dmrSitePayload.h"
#include "sim/air/dmrSitePosition.h"
#include "sim/air/siteDesk.h"

namespace {

using Dmr = SiteDmr;

constexpr struct {
    SiteDmrPlace place;
    uint16_t payloadChannel;
} sites[] = {
    {{.code = 0x1237, .channel = 5, .neighbourCode = 0x123B, .neighbourChannel = 21}, 37},
    {{.code = 0x123B, .channel = 21, .neighbourCode = 0x1237, .neighbourChannel = 5}, 53},
};

// --- The lines of both trunking sites

// A typed number doesn't say whether it is a group: low ones are, unless one has registered.
std::optional<SiteParty> partyOf(const std::string& word) {
    constexpr uint32_t FIRST_UNIT = 1000;
    if (word == "all") return SiteParty{SITE_GROUP, Dmr::ALL};
    const auto number = site_Number(word, 1, Dmr::LAST_UNIT);
    if (!number) return std::nullopt;
    const auto address = static_cast<uint32_t>(*number);
    const bool isUnit = address >= FIRST_UNIT || siteExchange_IsRegistered(address);
    return SiteParty{isUnit ? SITE_UNIT : SITE_GROUP, address};
}

bool putText(SiteCall& call, const std::string& text) {
    if (text.size() > SITE_MOST_UDT_OCTETS) return false;
    call.parts = {
        dmrSiteBlocks_Udt({{Dmr::UDT_FORMAT, Dmr::FORMAT_8_BITS}}, {text.begin(), text.end()})
            .octets};
    return true;
}

bool move(uint16_t channel) {
    if (channel == dmrSitePayload_TimeslotOf(1).channel) return false;
    if (channel == dmrSiteControl_Channel()) return true;
    const SiteTimeslot former = dmrSitePayload_TimeslotOf(0);
    dmrSiteControl_Move(channel);
    dmrSitePayload_Leave(former);
    return true;
}

void reregister() {
    constexpr SiteField WINDOW{27, 4};
    constexpr uint32_t ONE_SECOND = 2, FIVE_SECONDS = 4;
    const uint32_t window = siteExchange_Units().size() <= 3 ? ONE_SECOND : FIVE_SECONDS;
    dmrSiteControl_Tell(dmrSiteControl_Announcement(Dmr::MASS_REGISTRATION, {{WINDOW, window}}));
}

bool sendBurst(const std::string& timeslot, const SiteBurst& burst) {
    if (timeslot.empty() || timeslot == dmrSiteBlocks_NameOf({dmrSiteControl_Channel(), 0})) {
        dmrSiteControl_TellBurst(burst);
        return true;
    }
    for (unsigned channel = 0; channel < SITE_DMR_PAYLOAD_CHANNELS; channel++) {
        if (timeslot != dmrSiteBlocks_NameOf(dmrSitePayload_TimeslotOf(channel))) continue;
        dmrSitePayload_Send(channel, burst);
        return true;
    }
    return false;
}

bool isSendable(const SiteOctets& octets) { return octets.size() % Dmr::INFORMATION == 0; }

bool send(const std::string& timeslot, const SiteOctets& blocks) {
    for (size_t at = 0; at < blocks.size(); at += Dmr::INFORMATION) {
        const auto block = std::span(blocks).subspan(at, Dmr::INFORMATION);
        if (!sendBurst(timeslot, siteBurst_Make(SITE_CSBK, block))) return false;
    }
    return true;
}

constexpr SiteDeskOps desk = {
    .dispatcher = SITE_DMR_DISPATCHER,
    .lastChannel = 4094,
    .lastIdentity = 0xFFFF,
    .lastStatus = 127,
    .partyOf = partyOf,
    .putText = putText,
    .stun = dmrSiteAuth_Stun,
    .setIdentity = dmrSiteControl_SetCode,
    .move = move,
    .vote = dmrSiteControl_Vote,
    .reregister = reregister,
    .isSendable = isSendable,
    .send = send,
};

// --- Its own lines

std::optional<uint32_t> unitOf(const SiteWords& words, size_t least, size_t most) {
    if (words.size() < least || words.size() > most) return std::nullopt;
    return siteDesk_Unit(words[0]);
}

std::optional<SiteOctets> hexBehind(const SiteWords& words, size_t count) {
    if (words.size() <= count) return std::nullopt;
    return siteBits_FromHex(std::span(words).subspan(count));
}

void print(const std::string& text) { site_Trace("", SITE_NOTE, text); }

SiteDmrAnswered reporting(uint32_t unit, const std::string& what) {
    return [=](const SiteDmrMessage* answer) {
        const bool isTaken = answer != nullptr && answer->get(Dmr::REASON) == Dmr::UNIT_ACCEPTED;
        print(dmrSiteBlocks_NameOf(unit) +
              (answer == nullptr ? " doesn't answer" : (isTaken ? " takes " : " refuses ") + what));
    };
}

bool setChallenge(const SiteWords& words) {
    const auto isOn = words.size() == 1 ? siteDesk_Switch(words[0]) : std::nullopt;
    if (!isOn) return false;
    dmrSiteAuth_Prepare();
    dmrSiteControl_Habits().challenges = *isOn;
    return true;
}

bool setSerial(const SiteWords& words) {
    const auto unit = unitOf(words, 2, 2);
    const auto serial = unit ? site_Number(words[1], 1, INT32_MAX) : std::nullopt;
    if (serial) dmrSiteAuth_SetSerial(*unit, static_cast<uint32_t>(*serial));
    return serial.has_value();
}

bool setKey(const SiteWords& words) {
    const auto unit = unitOf(words, 2, SIZE_MAX);
    const auto octets = hexBehind(words, 1);
    SiteKey key;
    if (!unit || !octets || octets->size() != key.size()) return false;
    std::ranges::copy(*octets, key.begin());
    dmrSiteAuth_SetKey(*unit, key);
    return true;
}

bool ping(const SiteWords& words) {
    const auto unit = unitOf(words, 1, 2);
    const auto octets = words.size() == 2 ? site_Number(words[1], 8, SITE_MOST_PACKET_OCTETS - 20)
                                          : std::optional(64L);
    if (unit && octets) dmrSiteGateway_Ping(*unit, static_cast<size_t>(*octets));
    return unit && octets;
}

bool sendPacket(const SiteWords& words) {
    const auto unit = unitOf(words, 2, SIZE_MAX);
    const auto packet = hexBehind(words, 1);
    if (!unit || !packet || packet->size() > SITE_MOST_PACKET_OCTETS) return false;
    dmrSiteGateway_Send(*unit, *packet);
    return true;
}

std::optional<double> degreesOf(const std::string& word, double most) {
    char* end;
    const double degrees = strtod(word.c_str(), &end);
    if (*end != 0 || !(std::fabs(degrees) <= most)) return std::nullopt;
    return degrees;
}

bool locateWithin(const SiteWords& words) {
    const auto party = partyOf(words[0]);
    const auto latitude = degreesOf(words[1], 90), longitude = degreesOf(words[2], 180);
    const auto radiusKm = site_Number(words[3], 1, 127);
    const auto zone = words.size() == 5 ? site_Number(words[4], 1, 1023) : 0;
    if (!party || !latitude || !longitude || !radiusKm || !zone) return false;
    const SiteDmrMessage request = dmrSiteBlocks_Udt(
        {{Dmr::UDT_GROUP, party->kind == SITE_GROUP},
         {Dmr::UDT_ANSWER, party->kind == SITE_UNIT},
         {Dmr::UDT_FORMAT, Dmr::FORMAT_MAKER},
         {Dmr::UDT_TARGET, party->address},
         {Dmr::UDT_SOURCE, SITE_DMR_DISPATCHER}},
        dmrSitePosition_Request({*latitude, *longitude, static_cast<uint32_t>(*radiusKm),
                                 static_cast<uint32_t>(*zone)}));
    if (party->kind == SITE_GROUP) {
        dmrSiteControl_Tell(request);
    } else {
        dmrSiteControl_Ask(party->address, request, reporting(party->address, "the request"));
    }
    return true;
}

bool locate(const SiteWords& words) {
    if (words.size() == 4 || words.size() == 5) return locateWithin(words);
    const auto unit = unitOf(words, 1, 1);
    if (!unit) return false;
    const SiteDmrMessage poll =
        dmrSiteBlocks_Csbk(Dmr::C_AHOY, {{Dmr::OPTIONS, Dmr::FORMAT_NMEA},
                                         {Dmr::KIND, Dmr::POLL},
                                         {Dmr::TARGET, *unit},
                                         {Dmr::SOURCE, SITE_DMR_DISPATCHER}});
    dmrSiteControl_AskForUdt(*unit, poll, [=](const SiteDmrMessage* answer) {
        const std::string name = dmrSiteBlocks_NameOf(*unit);
        if (answer != nullptr && answer->isUdt()) {
            print(name + ": " + dmrSiteBlocks_ContentOf(*answer));
        } else {
            print("no answer came from " + name +
                  (answer != nullptr ? ": it tells no position" : ""));
        }
    });
    return true;
}

bool assignGroups(const SiteWords& words) {
    constexpr size_t MOST_GROUPS = 15;
    const auto unit = unitOf(words, 1, 1 + MOST_GROUPS);
    if (!unit) return false;
    SiteOctets data = {1};                                 // the list is valid
    data.resize((words.size() + 3) / 4 * Dmr::BLOCK - 2);  // whole blocks: 0 is no group
    for (uint32_t i = 1; i < words.size(); i++) {
        const auto group = site_Number(words[i], 1, Dmr::LAST_UNIT);
        if (!group) return false;
        siteBits_Put(data, {{{24 * i - 15, 24}, static_cast<uint32_t>(*group)}});
    }
    const SiteDmrMessage list = dmrSiteBlocks_Udt({{Dmr::UDT_ANSWER, 1},
                                                   {Dmr::UDT_FORMAT, Dmr::FORMAT_ADDRESSES},
                                                   {Dmr::UDT_TARGET, *unit},
                                                   {Dmr::UDT_SOURCE, Dmr::DGNAI},
                                                   {Dmr::UDT_OPCODE, Dmr::C_DGNAHD}},
                                                  data);
    dmrSiteControl_Ask(*unit, list, reporting(*unit, "the groups"));
    return true;
}

bool announceTimers(const SiteWords& words) {
    constexpr SiteField fields[] = {{22, 9}, {31, 5}, {57, 12}, {69, 12}};
    if (words.size() != std::size(fields)) return false;
    SiteDmrMessage message = dmrSiteControl_Announcement(Dmr::TIMERS, {});
    for (size_t i = 0; i < words.size(); i++) {
        const auto code = site_Number(words[i], 0, (1 << fields[i].width) - 1);
        if (!code) return false;
        siteBits_Put(message.octets, {{fields[i], static_cast<uint32_t>(*code)}});
    }
    dmrSiteControl_Tell(message);
    return true;
}

bool setHabit(const SiteWords& words) {
    constexpr struct {
        const char* name;
        bool SiteDmrHabits::*isOn;
        uint32_t SiteDmrHabits::*number;
        long most;
    } rows[] = {
        {"fullResponse", &SiteDmrHabits::fullResponse},
        {"lateEntry", &SiteDmrHabits::lateEntry},
        {"acksFirst", &SiteDmrHabits::acksFirst},
        {"clearsAll", &SiteDmrHabits::clearsAll},
        {"frequencies", &SiteDmrHabits::frequencies},
        {"secondSlot", &SiteDmrHabits::secondSlot},
        {"gatewayAcks", &SiteDmrHabits::gatewayAcks},
        {"silentDecline", &SiteDmrHabits::silentDecline},
        {"standardOnly", &SiteDmrHabits::standardOnly},
        {"plainGrants", &SiteDmrHabits::plainGrants},
        {"version", nullptr, &SiteDmrHabits::version, 7},
        {"wait", nullptr, &SiteDmrHabits::wait, 15},
        {"backoff", nullptr, &SiteDmrHabits::backoff, 15},
    };
    SiteDmrHabits& habits = dmrSiteControl_Habits();
    for (const auto& row : rows) {
        if (words.size() != 2 || words[0] != row.name) continue;
        if (row.number != nullptr) {
            const auto number = site_Number(words[1], 0, row.most);
            if (number) habits.*row.number = static_cast<uint32_t>(*number);
            return number.has_value();
        }
        const auto isOn = siteDesk_Switch(words[1]);
        if (!isOn) return false;
        habits.*row.isOn = *isOn;
        if (row.isOn == &SiteDmrHabits::secondSlot) siteExchange_Withhold(0, *isOn);
        return true;
    }
    return false;
}

bool sendUdt(const SiteWords& words) {
    const auto octets = hexBehind(words, 0);
    if (!octets || octets->size() <= Dmr::INFORMATION ||
        octets->size() > Dmr::INFORMATION + SITE_MOST_UDT_OCTETS) {
        return false;
    }
    SiteDmrMessage udt = dmrSiteBlocks_Udt({}, {octets->begin() + Dmr::INFORMATION, octets->end()});
    std::copy_n(octets->begin(), Dmr::INFORMATION, udt.octets.begin());
    dmrSiteControl_Tell(udt);
    return true;
}

// With all the octets of its type it keeps their check, right or wrong.
bool sendAnyBurst(const SiteWords& words) {
    const auto octets = hexBehind(words, 2);
    const auto type = octets ? site_Number(words[1], 0, SITE_SPEECH) : std::nullopt;
    if (!type || octets->size() > sizeof(SiteBurst::content)) return false;
    SiteBurst burst = siteBurst_Make(static_cast<SiteBurstType>(*type), *octets);
    if (octets->size() >= siteBurst_Length(burst)) std::ranges::copy(*octets, burst.content);
    return sendBurst(words[0], burst);
}

constexpr SiteCommand commands[] = {
    {"challenge", "on|off", "a radio registers only with the right response", setChallenge},
    {"serial", "UNIT NUMBER", "the radio's key comes from this serial number", setSerial},
    {"key", "UNIT HEX", "the radio has this key: 32 hex digits", setKey},
    {"ping", "UNIT [OCTETS]", "an ICMP echo from the gateway 10.1.0.254", ping},
    {"ip", "UNIT HEX", "any IP packet from the gateway", sendPacket},
    {"locate", "UNIT [NORTH EAST KM [ZONE]]", "asks for the position; or those within KM", locate},
    {"groups", "UNIT [GROUP ...]", "assigns the radio these groups", assignGroups},
    {"timers", "EMERGENCY DATA UNIT LINE", "announces call timers, in their codes", announceTimers},
    {"habit", "NAME on|off", "fullResponse lateEntry acksFirst clearsAll frequencies secondSlot",
     setHabit},
    {"habit", "NAME on|off", "gatewayAcks silentDecline standardOnly plainGrants", setHabit},
    {"habit", "version|wait|backoff NUMBER", "what its Aloha says; at first 3, 5, 1", setHabit},
    {"udt", "HEX", "any short data: 10 octets of header, then the data", sendUdt},
    {"burst", "CHANNEL/SLOT TYPE HEX", "any burst; a check that is left out is added",
     sendAnyBurst},
};

// --- The site

std::string start(unsigned number) {
    const auto& [place, payload] = sites[number - 1];
    dmrSiteCalls_Start();
    siteDesk_Start(desk);
    dmrSiteControl_Start(place, dmrSiteCalls_OnRequest);
    dmrSitePayload_Start(payload);
    char text[100];
    snprintf(text, sizeof text,
             "DMR, code %04X, control channel %u/1 (%.4f MHz), payload %u/2 %u/1 %u/2", place.code,
             place.channel, Dmr::hzOf(place.channel) / 1e6, place.channel, payload, payload);
    return text;
}

void onBeat(uint64_t number) {
    const auto slot = static_cast<uint8_t>(number % 2);
    if (slot == 0) {
        siteExchange_Tick();
        dmrSiteGateway_Frame();
        dmrSiteControl_Frame();
    }
    dmrSitePayload_Beat(slot);
}

void hear(unsigned carrier, const AirMessage& message, bool isClear) {
    const bool isControl = carrier == dmrSiteControl_Carrier();
    if (message.type != AIR_BURST || (carrier < SITE_DMR_CONTROL_CARRIERS && !isControl)) return;
    if (isControl && message.burst.slot == 0) {
        dmrSiteControl_Hear(message, isClear);
    } else {
        dmrSitePayload_Hear(carrier, message.burst, isClear);
    }
}

}  // namespace

constinit const SiteKind dmrSite = {
    .name = "dmr",
    .meaning = "DMR tier III trunking",
    .addresses = "A unit is 1000 or more, a group less, and all is everybody.",
    .numbers = std::size(sites),
    .pace = {.beats = 1, .inMs = 30},
    .start = start,
    .beat = onBeat,
    .hear = hear,
    .commands = commands,
    .sharedCommands = siteDesk_Commands,
    .channelWidth = 4,
};
