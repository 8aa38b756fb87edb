// The lines that are typed alike at both trunking sites: the dispatcher's, and those that make a
// site move, advise, refuse or send what a test wants. docs/guide/sites.md has them for users.
#pragma once
#include "sim/air/siteExchange.h"

struct SiteDeskOps {
    uint32_t dispatcher;
    long lastChannel, lastIdentity, lastStatus;
    std::optional<SiteParty> (*partyOf)(const std::string& word);
    bool (*putText)(SiteCall& call, const std::string& text);  // false: it can't be sent
    void (*stun)(uint32_t unit, bool isRevived);
    void (*setIdentity)(uint16_t identity);
    bool (*move)(uint16_t channel);  // false: the site needs that one for calls
    void (*vote)(uint16_t channel);
    void (*reregister)();
    bool (*isSendable)(const SiteOctets& octets);
    // On the control channel when `channel` is empty. False: there is no such one.
    bool (*send)(const std::string& channel, const SiteOctets& octets);
};

void siteDesk_Start(const SiteDeskOps& ops);
std::span<const SiteCommand> siteDesk_Commands();

// For a site's own lines.
std::optional<uint32_t> siteDesk_Unit(const std::string& word);
std::optional<bool> siteDesk_Switch(const std::string& word);  // on or off

// True: `reply` has answered this request, and the site has nothing more to do with it.
bool siteDesk_Replies();

// What `random` wants in place of this Aloha: `length` octets by chance, perhaps for one unit.
struct SiteChance {
    SiteOctets octets;
    std::optional<uint32_t> unit;
};
std::optional<SiteChance> siteDesk_Chance(size_t length);
