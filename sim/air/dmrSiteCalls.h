// The procedures of DMR tier III as a site runs them: what a request means, and how the steps of
// the exchange go over the air.
#pragma once
#include "sim/air/dmrSiteBlocks.h"
#include "sim/air/siteExchange.h"

constexpr uint32_t SITE_DMR_DISPATCHER = 2000;

void dmrSiteCalls_Start();
void dmrSiteCalls_OnRequest(const SiteDmrMessage& request);
