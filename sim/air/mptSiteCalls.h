// The procedures of MPT1327 as a site runs them: what a request means, and how the steps of the
// exchange go over the air.
#pragma once
#include "sim/air/mptSiteWords.h"
#include "sim/air/siteExchange.h"

constexpr uint32_t SITE_MPT_DISPATCHER = SiteMpt::address(1, 199);

void mptSiteCalls_Start();
void mptSiteCalls_OnRequest(const SiteOctets& request);
// Colleagues who talked elsewhere must still learn who needs help.
void mptSiteCalls_InviteLateEntry(const SiteCall& emergency);

// No request says whether it calls a group: high idents are groups, unless one has registered.
SiteParty mptSiteCalls_PartyOf(uint32_t address);
