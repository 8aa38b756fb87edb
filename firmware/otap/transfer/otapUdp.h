// The UDP socket of over-the-air programming, on the best link there is. In FS_CLIENT.
#pragma once
#include <cstdint>

#include "data/dataLink.h"

struct OtapEndpoint {
    uint32_t address;
    uint16_t port;
};

using OtapBearerInfo = DataBearer;

// The bearer's id is the radio's address on it. False: the link or its profile is of no use.
[[nodiscard]] bool otap_ConfigureUdpBearer(uint32_t entityAddress, uint32_t bearerId,
                                           const OtapBearerInfo& link);
void otap_CloseUdpBearer();
[[nodiscard]] bool otap_UdpSend(const OtapEndpoint& to, const void* bytes, uint16_t length);

// --- Of the link and its profile

uint16_t otap_BearerMaxPayload();  // of a datagram
uint32_t otap_BearerAirTimeMs(uint16_t length);
IpMedium otap_BearerMedium();
uint8_t otap_BearerWindowDivisor();  // never 0
uint32_t otap_BearerReplyMarginMs();
uint32_t otap_BearerRepeatIntervalMs();  // 0: none

// --- Peers: the server, and the radio itself by its entity address. Null: there is no such one.

constexpr uint32_t OTAP_SERVER = 0;
const OtapEndpoint* otap_PeerPrimary(uint32_t peerId);    // where answers go,
const OtapEndpoint* otap_PeerSecondary(uint32_t peerId);  // and where files go
uint32_t otap_PeerIdOfEndpoint(const OtapEndpoint& endpoint);

struct OtapEndpointText {
    char text[22];
};
OtapEndpointText otap_FormatEndpoint(const OtapEndpoint& endpoint);
