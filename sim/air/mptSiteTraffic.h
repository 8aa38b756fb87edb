// The traffic channels of the MPT1327 site. Each repeats the carrier, words and tones of its call,
// and is silent between them.
#pragma once
#include "sim/air/mptSiteWords.h"
#include "sim/air/siteExchange.h"

constexpr unsigned SITE_MPT_TRAFFIC_CHANNELS = 2;

void mptSiteTraffic_Start(uint16_t firstNumber);
void mptSiteTraffic_Beat();
void mptSiteTraffic_Hear(unsigned carrier, const AirMessage& message, bool isClear);

// Channels are the exchange's, from 0; a number is what radios tune to.
uint16_t mptSiteTraffic_NumberOf(unsigned channel);
std::optional<unsigned> mptSiteTraffic_Find(long number);

void mptSiteTraffic_Send(unsigned channel, const SiteOctets& message);
void mptSiteTraffic_SilenceListeners(const SiteCall& broadcast);
void mptSiteTraffic_Begin(const SiteCall& call);  // whoever has missed the end of the last one goes
void mptSiteTraffic_Clear(unsigned channel);
