// IP packets as they are on the wire, and the errors that are sent about them.
#pragma once
#include <cstddef>
#include <cstdint>

#include "lwip/ip4_addr.h"
#include "lwip/pbuf.h"
#include "platform/BaseLibrary/bigEndian.h"

enum IpProtocol : uint8_t { IP_ICMP = 1, IP_TCP = 6, IP_UDP = 17, IP_UDPLITE = 136 };

struct IpHeader {
    uint8_t versionAndSize = 0x45;  // the size in words of 4 bytes
    uint8_t service;
    Be16 length;
    Be16 identification;
    Be16 fragment;  // flags, and the place in units of 8 bytes
    uint8_t hopsLeft = 255;
    uint8_t protocol;
    Be16 checksum;
    Be32 source;
    Be32 destination;

    size_t size() const { return (versionAndSize & 0xF) * size_t{4}; }
    bool isFragment() const { return (fragment & 0x3FFF) != 0; }
    bool isFirst() const { return (fragment & 0x1FFF) == 0; }  // or the only one
    bool mustStayWhole() const { return (fragment & 0x4000) != 0; }
};
static_assert(sizeof(IpHeader) == 20);

struct UdpHeader {
    Be16 sourcePort;
    Be16 destinationPort;
    Be16 length;    // of UDP-Lite: how much the checksum covers
    Be16 checksum;  // 0: none
};
static_assert(sizeof(UdpHeader) == 8);

struct TcpHeader {
    Be16 sourcePort;
    Be16 destinationPort;
    Be32 sequence;
    Be32 acknowledged;
    Be16 flags;
    Be16 window;
    Be16 checksum;
    Be16 urgent;
};
static_assert(sizeof(TcpHeader) == 20);

enum IcmpType : uint8_t {
    ICMP_ECHO_REPLY = 0,
    ICMP_UNREACHABLE = 3,
    ICMP_QUENCH = 4,
    ICMP_ECHO_REQUEST = 8,
    ICMP_EXCEEDED = 11,
    ICMP_BAD_PARAMETER = 12,
};
constexpr uint8_t ICMP_CODE_TOO_LONG = 4;  // of ICMP_UNREACHABLE

struct IcmpHeader {
    uint8_t type;
    uint8_t code;
    Be16 checksum;
    Be16 identifier;
    Be16 sequence;  // an error that a packet is too long: what would fit
};
static_assert(sizeof(IcmpHeader) == 8);

constexpr ip4_addr_t ipPacket_Address(uint32_t address) { return {PP_HTONL(address)}; }
inline uint32_t ipPacket_Number(const ip4_addr_t& address) { return lwip_ntohl(address.addr); }

uint16_t ipPacket_Checksum(const void* data, size_t length);
// Keeps a checksum right while a field that it covers changes.
void ipPacket_Change(Be32& field, uint32_t value, Be16* checksum);
void ipPacket_Change(Be16& field, uint16_t value, Be16* checksum);

// Cuts off what follows the packet. Null: its header is damaged.
IpHeader* ipPacket_Header(pbuf* packet);
bool ipPacket_IsWhole(const pbuf* packet);  // no fragment, and in one piece of memory
// Takes the packet, gives the whole one. Null: other fragments are still on their way.
[[nodiscard]] pbuf* ipPacket_MakeWhole(pbuf* packet);

struct IpError {
    uint8_t type;
    uint8_t code;
    uint16_t mostBytes;  // with ICMP_CODE_TOO_LONG
};
// Null: there is no memory left for it.
[[nodiscard]] pbuf* ipPacket_Error(const pbuf* about, uint32_t sender, const IpError& error);
