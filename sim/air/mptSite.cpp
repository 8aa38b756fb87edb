#include "sim/air/mptSite.h"

#include <cstdio>

#include "sim/air/mptSiteCalls.h"
#include "sim/air/mptSiteControl.h"
#include "sim/air/mptSiteText.h"
#include "sim/air/mptSiteTraffic.h"
#include "sim/air/siteDesk.h"

namespace {

using Mpt = SiteMpt;

constexpr struct {
    SiteMptPlace place;
    uint16_t firstTrafficChannel;
} sites[] = {
    {{.identity = 0x1234, .channel = 5, .neighbour = 21, .neighbourNumber = 2}, 37},
    {{.identity = 0x123C, .channel = 21, .neighbour = 5, .neighbourNumber = 1}, 53},
};

// --- Typed lines

// 200 or 1/200.
std::optional<SiteParty> partyOf(const std::string& word) {
    const size_t slash = word.find('/');
    const auto prefix = slash == std::string::npos
                            ? std::optional<long>(Mpt::prefixOf(SITE_MPT_DISPATCHER))
                            : site_Number(word.substr(0, slash), 0, 127);
    const auto ident = site_Number(word.substr(slash + 1), 1, Mpt::ALLI);
    if (!prefix || !ident || (*ident >= long{Mpt::PSTNGI} && *ident != Mpt::ALLI))
        return std::nullopt;
    return mptSiteCalls_PartyOf(
        Mpt::address(static_cast<uint32_t>(*prefix), static_cast<uint32_t>(*ident)));
}

void report(uint32_t unit, const std::string& text) {
    site_Trace("", SITE_NOTE, mptSiteWords_NameOf(unit) + " " + text);
}

void stun(uint32_t unit, bool isRevived) {
    const SiteOctets order = mptSiteWords_Make(isRevived ? Mpt::AHYL : Mpt::AHYK,
                                               {{Mpt::ADDRESS1, unit}, {Mpt::IDENT2, Mpt::TSCI}});
    mptSiteControl_Ask(order, 1, [=](const SiteOctets* answer) {
        if (answer == nullptr) {
            report(unit, "doesn't answer");
        } else if (mptSiteWords_TypeOf(*answer) != Mpt::ACK) {
            report(unit, "refuses");
        } else {
            report(unit, isRevived ? "is revived" : "is stunned");
        }
    });
}

std::string serialText(const SiteOctets& samis) {
    constexpr SiteField MAKER{2, 8}, MODEL{10, 4}, CHECK{14, 8}, NUMBER{31, 18};
    return "has serial number " + std::to_string(siteBits_Get(samis, NUMBER)) + ", maker " +
           std::to_string(siteBits_Get(samis, MAKER)) + ", model " +
           std::to_string(siteBits_Get(samis, MODEL)) + ", check " +
           std::to_string(siteBits_Get(samis, CHECK));
}

bool askSerial(const SiteWords& words) {
    const auto unit = words.size() == 1 ? siteDesk_Unit(words[0]) : std::nullopt;
    if (!unit) return false;
    const SiteOctets question = mptSiteWords_Make(
        Mpt::AHYC, {{Mpt::ADDRESS1, *unit}, {Mpt::IDENT2, Mpt::TSCI}, {Mpt::SLOTS, 1}});
    mptSiteControl_Ask(question, 1, [=](const SiteOctets* answer) {
        if (answer == nullptr) {
            report(*unit, "doesn't answer");
        } else {
            report(*unit,
                   mptSiteWords_TypeOf(*answer) == Mpt::SAMIS ? serialText(*answer) : "refuses");
        }
    });
    return true;
}

bool move(uint16_t channel) {
    if (mptSiteTraffic_Find(channel)) return false;
    mptSiteControl_Move(channel);
    return true;
}

void reregister() {
    for (const uint32_t unit : siteExchange_Units()) {
        siteExchange_ExpectRegistration(unit);
        mptSiteControl_DemandRegistration(unit);
    }
}

bool isSendable(const SiteOctets& octets) { return octets.size() % Mpt::OCTETS == 0; }

bool send(const std::string& channel, const SiteOctets& codewords) {
    const long number =
        channel.empty() ? mptSiteControl_Channel() : site_Number(channel, 1, 1023).value_or(0);
    const std::optional<unsigned> traffic = mptSiteTraffic_Find(number);
    if (!traffic && number != mptSiteControl_Channel()) return false;
    for (const SiteOctets& message : mptSiteWords_Split(codewords)) {
        if (traffic) {
            mptSiteTraffic_Send(*traffic, message);
        } else {
            mptSiteControl_TellTyped(message);
        }
    }
    return true;
}

constexpr SiteDeskOps desk = {
    .dispatcher = SITE_MPT_DISPATCHER,
    .lastChannel = 1023,
    .lastIdentity = 0x7FFF,
    .lastStatus = 31,
    .partyOf = partyOf,
    .putText = mptSiteText_Write,
    .stun = stun,
    .setIdentity = mptSiteControl_SetIdentity,
    .move = move,
    .vote = mptSiteControl_Vote,
    .reregister = reregister,
    .isSendable = isSendable,
    .send = send,
};

constexpr SiteCommand commands[] = {
    {"serial", "UNIT", "asks for the radio's serial number", askSerial},
};

// --- The site

std::string start(unsigned number) {
    const auto& [place, traffic] = sites[number - 1];
    mptSiteCalls_Start();
    siteDesk_Start(desk);
    mptSiteControl_Start(place, mptSiteCalls_OnRequest);
    mptSiteTraffic_Start(traffic);
    char text[100];
    snprintf(text, sizeof text,
             "MPT1327, identity %04X, control channel %u (%.4f MHz), traffic %u %u", place.identity,
             place.channel, Mpt::hzOf(place.channel) / 1e6, traffic, traffic + 1u);
    return text;
}

void onBeat(uint64_t number) {
    if (number % 8 == 0) siteExchange_Tick();
    mptSiteControl_Beat(number);
    mptSiteTraffic_Beat();
}

void hear(unsigned carrier, const AirMessage& message, bool isClear) {
    if (carrier >= SITE_MPT_CONTROL_CARRIERS) {
        mptSiteTraffic_Hear(carrier, message, isClear);
    } else if (message.type == AIR_WORD) {
        mptSiteControl_Hear(carrier, message, isClear);
    }
}

}  // namespace

constinit const SiteKind mptSite = {
    .name = "mpt",
    .meaning = "MPT1327 trunking",
    .addresses = "A unit is 200 or 2/200, a group 5000 or more, and 8191 everybody.",
    .numbers = std::size(sites),
    .pace = {.beats = 75, .inMs = 1000},
    .start = start,
    .beat = onBeat,
    .hear = hear,
    .commands = commands,
    .sharedCommands = siteDesk_Commands,
    .channelWidth = 3,
};
