#include "data/ipPacket.h"

#include <algorithm>

#include "lwip/inet_chksum.h"
#include "lwip/ip4_frag.h"

namespace {

constexpr uint16_t QUOTED = sizeof(IpHeader) + 8;

// What a checksum becomes when one of the words below it does (RFC 1624).
uint16_t adjusted(uint16_t checksum, uint16_t before, uint16_t after) {
    uint32_t sum = static_cast<uint16_t>(~checksum);
    sum += static_cast<uint16_t>(~before);
    sum += after;
    sum = (sum & 0xFFFF) + (sum >> 16);
    sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<uint16_t>(~sum);
}

}  // namespace

uint16_t ipPacket_Checksum(const void* data, size_t length) {
    return lwip_ntohs(inet_chksum(data, static_cast<uint16_t>(length)));
}

void ipPacket_Change(Be16& field, uint16_t value, Be16* checksum) {
    if (checksum) *checksum = adjusted(*checksum, field, value);
    field = value;
}

void ipPacket_Change(Be32& field, uint32_t value, Be16* checksum) {
    const uint32_t before = field;
    if (checksum) {
        const uint16_t high = adjusted(*checksum, static_cast<uint16_t>(before >> 16),
                                       static_cast<uint16_t>(value >> 16));
        *checksum = adjusted(high, static_cast<uint16_t>(before), static_cast<uint16_t>(value));
    }
    field = value;
}

IpHeader* ipPacket_Header(pbuf* packet) {
    if (packet->len < sizeof(IpHeader)) return nullptr;
    auto* header = static_cast<IpHeader*>(packet->payload);
    const size_t size = header->size();
    if (header->versionAndSize >> 4 != 4 || size < sizeof(IpHeader) || size > packet->len ||
        size > header->length || header->length > packet->tot_len ||
        ipPacket_Checksum(header, size) != 0) {
        return nullptr;
    }
    pbuf_realloc(packet, header->length);
    return header;
}

bool ipPacket_IsWhole(const pbuf* packet) {
    return !packet->next && !static_cast<const IpHeader*>(packet->payload)->isFragment();
}

pbuf* ipPacket_MakeWhole(pbuf* packet) {
    if (static_cast<const IpHeader*>(packet->payload)->isFragment()) packet = ip4_reass(packet);
    if (!packet || !packet->next) return packet;
    packet = pbuf_coalesce(packet, PBUF_RAW);
    if (!packet->next) return packet;
    pbuf_free(packet);  // no memory for it
    return nullptr;
}

pbuf* ipPacket_Error(const pbuf* about, uint32_t sender, const IpError& error) {
    const uint16_t quoted = std::min(about->tot_len, QUOTED);
    const auto length = static_cast<uint16_t>(sizeof(IpHeader) + sizeof(IcmpHeader) + quoted);
    pbuf* message = pbuf_alloc(PBUF_RAW, length, PBUF_RAM);
    if (!message) return nullptr;
    auto* ip = static_cast<IpHeader*>(message->payload);
    auto* icmp = reinterpret_cast<IcmpHeader*>(ip + 1);
    pbuf_copy_partial(about, icmp + 1, quoted, 0);
    *icmp = {.type = error.type, .code = error.code, .sequence = error.mostBytes};
    icmp->checksum = ipPacket_Checksum(icmp, sizeof *icmp + quoted);
    *ip = {.length = length,
           .protocol = IP_ICMP,
           .source = sender,
           .destination = reinterpret_cast<const IpHeader*>(icmp + 1)->source};
    ip->checksum = ipPacket_Checksum(ip, sizeof *ip);
    return message;
}
