// The control channel of the MPT1327 site: slots of a CCSC and an address codeword, Aloha frames
// that grow after collisions, and one question at a time. A beat is a word.
#pragma once
#include <functional>

#include "sim/air/mptSiteWords.h"

constexpr unsigned SITE_MPT_CONTROL_CARRIERS = 2;  // while it moves, it is on both

struct SiteMptPlace {
    uint16_t identity;
    uint16_t channel;
    uint16_t neighbour;  // its control channel
    uint8_t neighbourNumber;
};
void mptSiteControl_Start(const SiteMptPlace& place, void (*onRequest)(const SiteOctets& request));
void mptSiteControl_Beat(uint64_t number);
void mptSiteControl_Hear(unsigned carrier, const AirMessage& word, bool isClear);

uint16_t mptSiteControl_Channel();
void mptSiteControl_SetIdentity(uint16_t identity);
void mptSiteControl_Move(uint16_t channel);
void mptSiteControl_Vote(uint16_t channel);
void mptSiteControl_DemandRegistration(uint32_t unit);

void mptSiteControl_Tell(SiteOctets message);
// What has been typed may invite radios in a way of its own: for a while no request is late.
void mptSiteControl_TellTyped(SiteOctets message);

// Keeps so many slots for the answer, and repeats the question when none comes. Null: none came.
using SiteMptAnswered = std::function<void(const SiteOctets* answer)>;
void mptSiteControl_Ask(SiteOctets question, unsigned slots, SiteMptAnswered then);
// From there: what belongs to the question that has just been answered goes before all others.
void mptSiteControl_GoOn(SiteOctets question, unsigned slots, SiteMptAnswered then);
