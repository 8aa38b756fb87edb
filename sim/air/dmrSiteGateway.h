// The IP gateway of the DMR site, 10.1.0.254. It takes and sends packets in data calls, prints
// them, and answers and sends ICMP echoes. It leads nowhere else.
#pragma once
#include "sim/air/dmrSiteBlocks.h"

constexpr size_t SITE_MOST_PACKET_OCTETS = 1500;

void dmrSiteGateway_Frame();
bool dmrSiteGateway_Has(unsigned channel);  // its call is with the gateway
void dmrSiteGateway_Hear(unsigned channel, const SiteBurst& burst);

// Without this, unit 2000 + N is 10.1.0.N.
void dmrSiteGateway_Learn(uint32_t unit, uint32_t address);
void dmrSiteGateway_Ping(uint32_t unit, size_t octets);  // of the ICMP message, from 8
void dmrSiteGateway_Send(uint32_t unit, SiteOctets packet);
