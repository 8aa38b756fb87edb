// IP packets in DMR bursts (ETSI TS 102 361-3) as the site's gateway sends and reads them: header,
// blocks and their checks, and the response that confirms them.
#pragma once
#include "sim/air/dmrSiteBlocks.h"

struct SitePacket {
    uint32_t source, target;
    uint32_t number;  // N(S)
    SiteOctets data;
};

// Class and type of a response.
enum SiteVerdict : uint8_t {
    SITE_PACKET_TAKEN = 1,
    SITE_PACKET_DAMAGED = 9,
    SITE_PACKET_LACKS = 16
};

// Header, confirmed blocks and terminator. `arrived` has a bit for each block, as a response tells
// it; without it all blocks are sent.
std::vector<SiteBurst> dmrSitePacket_Bursts(const SitePacket& packet, SiteBurstType rate,
                                            const SiteOctets& arrived = {});
std::vector<SiteBurst> dmrSitePacket_Response(const SitePacket& packet, uint32_t verdict,
                                              const SiteOctets& arrived);

// Collects one sender's bursts.
struct SitePacketReceiver {
    std::optional<SiteDmrMessage> header;  // of the whole packet, or of a response
    std::vector<SiteOctets> blocks;        // empty: it hasn't come
    size_t toFollow;
    bool isOpen, isResponse;
};
void dmrSitePacket_Take(SitePacketReceiver& receiver, const SiteBurst& burst);

struct SiteReceived {
    bool isResponse, isConfirmed;
    uint32_t verdict;    // the response's, or what the packet has earned
    SitePacket packet;   // its data only when it is taken
    SiteOctets arrived;  // with SITE_PACKET_LACKS
};
// When the sender has ended. A packet that lacks blocks stays, to be completed.
SiteReceived dmrSitePacket_Close(SitePacketReceiver& receiver);
