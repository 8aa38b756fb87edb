// Every IP packet that arrives: those for the radio itself go to its stack, the others on to the
// interface that leads to them. The radio trusts a sender by his address, and by the link that has
// it: so a packet reaches it at the address of its own interface alone, and nobody sends from an
// address that is another interface's.
#include "data/ipPacket.h"
#include "data/nat.h"
#include "data/sock.h"
#include "lwip/ip4.h"
#include "lwip/ip4_frag.h"

namespace {

constinit struct { bool forwards; } self{};

// A PPP link has none of its own, but a computer there may speak to all of its network.
bool isBroadcast(uint32_t address, const netif* interface) {
    const uint32_t hosts = ~ipPacket_Number(*netif_ip4_netmask(interface));
    const uint32_t own = ipPacket_Number(*netif_ip4_addr(interface));
    return (hosts != 0 && address == (own | hosts)) ||
           ip4_addr_isbroadcast_u32(lwip_htonl(address), interface);
}
bool isMulticast(uint32_t address) { return address >> 28 == 0xE; }
bool isLoopback(uint32_t address) { return address >> 24 == 127; }

bool isOwn(uint32_t address, const netif* interface) {
    return ipPacket_Number(*netif_ip4_addr(interface)) == address;
}
bool isForRadio(uint32_t address, const netif* input) {
    return isOwn(address, input) || isBroadcast(address, input);
}

bool isOwn(uint32_t address) {
    const netif* interface;
    NETIF_FOREACH(interface) {
        if (netif_is_up(interface) && isOwn(address, interface)) return true;
    }
    return false;
}

bool isInNetwork(const ip4_addr_t& address, const netif* interface) {
    return ip4_addr_netcmp(&address, netif_ip4_addr(interface), netif_ip4_netmask(interface));
}

// The peer of another interface, or a host of its network. A network so wide that it has the
// input's own address tells nothing about the hosts behind that one.
bool isElsewhere(uint32_t source, const netif* input) {
    const ip4_addr_t address = ipPacket_Address(source);
    const netif* other;
    NETIF_FOREACH(other) {
        if (!netif_is_up(other) || ip4_addr_cmp(netif_ip4_addr(other), netif_ip4_addr(input)))
            continue;
        if (ip4_addr_cmp(&address, netif_ip4_gw(other))) return true;
        if (isInNetwork(address, other) && !isInNetwork(*netif_ip4_addr(input), other)) return true;
    }
    return false;
}

bool isForged(uint32_t source, const netif* input) {
    return isMulticast(source) || isBroadcast(source, input) || isOwn(source) ||
           isElsewhere(source, input);
}

// May the radio's own stack have it? A whole packet.
bool isWelcome(const pbuf* packet, const IpHeader& ip) {
    const size_t size = packet->len - ip.size();
    const uint8_t* content = static_cast<const uint8_t*>(packet->payload) + ip.size();
    if (ip.protocol == IP_ICMP) {
        return size > 0 && (*content != ICMP_ECHO_REQUEST || sock_AnswersPing());
    }
    // A checksum that covers more than there is would stop the stack.
    if (ip.protocol == IP_UDPLITE && size >= sizeof(UdpHeader)) {
        return reinterpret_cast<const UdpHeader*>(content)->length <= size;
    }
    return true;
}

void answerError(const pbuf* packet, const IpHeader& ip, netif* input, const IpError& error) {
    if (ip.protocol == IP_ICMP || isMulticast(ip.destination)) return;
    pbuf* message = ipPacket_Error(packet, ipPacket_Number(*netif_ip4_addr(input)), error);
    if (!message) return;
    const ip4_addr_t sender = ipPacket_Address(ip.source);
    input->output(input, message, &sender);
    pbuf_free(message);
}

// Gives the packet back, or what it has become; null: it is kept for later.
pbuf* forward(pbuf* packet, netif* input) {
    auto* ip = static_cast<IpHeader*>(packet->payload);
    const bool staysHere = isBroadcast(ip->destination, input) || isMulticast(ip->destination);
    if (!self.forwards || staysHere || isLoopback(ip->destination) || isOwn(ip->destination)) {
        return packet;
    }
    const ip4_addr_t destination = ipPacket_Address(ip->destination);
    netif* output = ip4_route(&destination);
    // The network of a computer is a guess, and may be too wide: it sends here what isn't in there.
    if (output == input) output = netif_default;
    if (!output || output == input || !netif_is_up(output)) {
        answerError(packet, *ip, input, {.type = ICMP_UNREACHABLE});
        return packet;
    }
    if (ip->hopsLeft <= 1) {
        answerError(packet, *ip, input, {.type = ICMP_EXCEEDED});
        return packet;
    }
    if (ipnat_has_interface(output) && !ipPacket_IsWhole(packet)) {
        packet = ipPacket_MakeWhole(packet);
        if (!packet) return nullptr;
        ip = static_cast<IpHeader*>(packet->payload);
    }
    const bool tooLong = output->mtu != 0 && packet->tot_len > output->mtu;
    if (tooLong && ip->mustStayWhole()) {
        answerError(
            packet, *ip, input,
            {.type = ICMP_UNREACHABLE, .code = ICMP_CODE_TOO_LONG, .mostBytes = output->mtu});
        return packet;
    }
    ip->hopsLeft--;
    ip->checksum = 0;
    ip->checksum = ipPacket_Checksum(ip, ip->size());
    ipnat_output_trans(packet, output);
    if (tooLong) {
        ip4_frag(packet, output, &destination);
    } else {
        output->output(output, packet, &destination);
    }
    return packet;
}

}  // namespace

int lwip_InputHook(pbuf* packet, netif* input) {
    const IpHeader* ip = ipPacket_Header(packet);
    if (!ip || isForged(ip->source, input)) {
        pbuf_free(packet);
        return 1;
    }
    if (isForRadio(ip->destination, input)) {
        if (!ipPacket_IsWhole(packet)) {
            packet = ipPacket_MakeWhole(packet);
            if (packet) ip4_input(packet, input);  // comes here again
            return 1;
        }
        if (!ipnat_input_trans(packet, input)) {
            if (isWelcome(packet, *ip)) return 0;
            pbuf_free(packet);
            return 1;
        }
    } else if (ipnat_has_interface(input)) {  // only the translation leads to the hosts behind it
        pbuf_free(packet);
        return 1;
    }
    packet = forward(packet, input);
    if (packet) pbuf_free(packet);
    return 1;
}

netif* lwip_RouteHook(const ip4_addr_t* source, const ip4_addr_t* destination) {
    if (!source || ip4_addr_isany(source)) return nullptr;
    netif* usual = ip4_route(destination);
    if (usual && ip4_addr_cmp(netif_ip4_addr(usual), source)) return usual;
    netif* owner;
    NETIF_FOREACH(owner) {
        if (netif_is_up(owner) && ip4_addr_cmp(netif_ip4_addr(owner), source)) return owner;
    }
    return nullptr;
}

void ipnat_return_error(pbuf* error, netif* output) {
    const IpHeader* ip = ipPacket_Header(error);
    if (ip && (!isOwn(ip->destination) || ipnat_input_trans(error, output)))
        error = forward(error, output);
    if (error) pbuf_free(error);
}

void ipnat_set_forwarding(bool on) { self.forwards = on; }
bool ipnat_forwarding() { return self.forwards; }
