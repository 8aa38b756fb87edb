#include "sim/testing/simNetwork.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "data/ipInterface.h"
#include "data/ipPacket.h"
#include "data/sock.h"
#include "platform/osMsg.h"
#include "sim/sim.h"

namespace {

SimInterface* interfaces[SOCK_INTERFACES];

template <uint16_t Index>
void transmit(pbuf* packet) {
    SimPacket bytes(packet->tot_len);
    sock_ReadBuffer(packet, bytes.data(), packet->tot_len);
    SimInterface& interface = *interfaces[Index];
    interface.sent.push_back(bytes);
    if (!interface.comesBack) return;
    const SimPacket back = simNetwork_Mirrored(bytes);
    pbuf* copy = sock_AllocBuffer(packet->tot_len);
    sock_CopyToBuffer(copy, back.data(), packet->tot_len);
    osMsg_Call<sock_IfInput>(TASK_ID_SISCM_LOW_LATENCY, Index, copy);
}

// --- Packets as text

struct End {
    uint32_t address;
    uint16_t port;
};

End parseEnd(const char* text) {
    unsigned bytes[4];
    End end{};
    if (sscanf(text, "%u.%u.%u.%u:%hu", &bytes[0], &bytes[1], &bytes[2], &bytes[3], &end.port) < 4)
        abort();
    for (const unsigned byte : bytes) end.address = end.address << 8 | byte;
    return end;
}

std::string textOf(uint32_t address) {
    char text[16];
    sock_FormatIpv4(address, text, sizeof text);
    return text;
}
std::string textOf(uint32_t address, uint16_t port) {
    return textOf(address) + ":" + std::to_string(port);
}

template <class Header>
Header* add(SimPacket& packet) {
    packet.resize(packet.size() + sizeof(Header));
    return reinterpret_cast<Header*>(&packet[packet.size() - sizeof(Header)]);
}

// Over the content and what else the protocol covers; 0 when it is right.
uint16_t contentChecksum(const SimPacket& packet) {
    const auto& ip = reinterpret_cast<const IpHeader&>(packet[0]);
    const size_t size = packet.size() - ip.size();
    SimPacket covered(packet.begin() + static_cast<long>(ip.size()), packet.end());
    if (ip.protocol != IP_ICMP) {
        struct {
            Be32 source, destination;
            Be16 protocol, length;
        } addresses = {ip.source, ip.destination, ip.protocol, static_cast<uint16_t>(size)};
        const auto* bytes = reinterpret_cast<const uint8_t*>(&addresses);
        covered.insert(covered.begin(), bytes, bytes + sizeof addresses);
    }
    return ipPacket_Checksum(covered.data(), covered.size());
}

std::string describe(const uint8_t* data, size_t size) {
    const auto& ip = reinterpret_cast<const IpHeader&>(*data);
    const uint8_t* content = data + ip.size();
    const std::string ends = textOf(ip.source) + " > " + textOf(ip.destination);
    if (ip.fragment & 0x1FFF) return "fragment " + ends;
    if (ip.protocol != IP_ICMP) {
        const auto& udp = reinterpret_cast<const UdpHeader&>(*content);
        const size_t header = ip.protocol == IP_UDP ? sizeof(UdpHeader) : sizeof(TcpHeader);
        std::string text = ip.protocol == IP_UDP ? "udp " : "tcp ";
        text +=
            textOf(ip.source, udp.sourcePort) + " > " + textOf(ip.destination, udp.destinationPort);
        if (content + header < data + size)
            text += " " + std::string(content + header, data + size);
        return text;
    }
    const auto& icmp = reinterpret_cast<const IcmpHeader&>(*content);
    if (icmp.type != ICMP_ECHO_REPLY && icmp.type != ICMP_ECHO_REQUEST) {
        const uint8_t* quoted = content + sizeof icmp;
        return "error " + std::to_string(icmp.type) + "." + std::to_string(icmp.code) + " " + ends +
               " [" + describe(quoted, static_cast<size_t>(data + size - quoted)) + "]";
    }
    return (icmp.type == ICMP_ECHO_REPLY ? "pong " : "ping ") + ends + " " +
           std::to_string(icmp.identifier) + "." + std::to_string(icmp.sequence);
}

}  // namespace

void sim_StartNetwork() {
    sim_StartTask(TASK_ID_SISCM_LOW_LATENCY, nullptr);
    sock_Init();
    sock_IfInitTable();
}

void sim_InNetworkTask(const std::function<void()>& work) {
    static const std::function<void()>* now;
    now = &work;
    osMsg_PostCall(TASK_ID_SISCM_LOW_LATENCY, [] { (*now)(); });
}

SimPacket simNetwork_Packet(const std::string& text, const SimPacketOptions& options) {
    char kind[8], source[32], destination[32];
    int read = 0;
    if (sscanf(text.c_str(), "%7s %31s > %31s%n", kind, source, destination, &read) != 3) abort();
    std::string rest = text.substr(static_cast<size_t>(read));
    if (!rest.empty()) rest.erase(0, 1);
    const End from = parseEnd(source);
    const End to = parseEnd(destination);
    const std::string name = kind;
    const bool isUdp = name == "udp";

    SimPacket packet;
    add<IpHeader>(packet);
    size_t checksumAt;
    if (isUdp || name == "tcp") {
        if (isUdp) {
            *add<UdpHeader>(packet) = {.length =
                                           static_cast<uint16_t>(sizeof(UdpHeader) + rest.size())};
            checksumAt = sizeof(IpHeader) + offsetof(UdpHeader, checksum);
        } else {
            *add<TcpHeader>(packet) = {.flags = 0x5002,
                                       .window = 1000};  // the first of a connection
            checksumAt = sizeof(IpHeader) + offsetof(TcpHeader, checksum);
        }
        auto& ports = reinterpret_cast<UdpHeader&>(packet[sizeof(IpHeader)]);
        ports.sourcePort = from.port;
        ports.destinationPort = to.port;
        packet.insert(packet.end(), rest.begin(), rest.end());
    } else {
        uint16_t identifier, sequence;
        if (sscanf(rest.c_str(), "%hu.%hu", &identifier, &sequence) != 2) abort();
        *add<IcmpHeader>(packet) = {.type = name == "ping" ? ICMP_ECHO_REQUEST : ICMP_ECHO_REPLY,
                                    .identifier = identifier,
                                    .sequence = sequence};
        checksumAt = sizeof(IpHeader) + offsetof(IcmpHeader, checksum);
    }
    auto& ip = reinterpret_cast<IpHeader&>(packet[0]);
    ip = {.length = static_cast<uint16_t>(packet.size()),
          .identification = static_cast<uint16_t>(rand()),
          .fragment = static_cast<uint16_t>(options.mustStayWhole ? 0x4000 : 0),
          .hopsLeft = options.hopsLeft,
          .protocol = isUdp           ? IP_UDP
                      : name == "tcp" ? IP_TCP
                                      : IP_ICMP,
          .source = from.address,
          .destination = to.address};
    ip.checksum = ipPacket_Checksum(&ip, sizeof ip);
    reinterpret_cast<Be16&>(packet[checksumAt]) = contentChecksum(packet);
    return packet;
}

SimPacket simNetwork_ErrorAbout(const SimPacket& packet) {
    pbuf* about = sock_AllocBuffer(static_cast<uint16_t>(packet.size()));
    sock_CopyToBuffer(about, packet.data(), static_cast<uint16_t>(packet.size()));
    const auto& ip = reinterpret_cast<const IpHeader&>(packet[0]);
    pbuf* error = ipPacket_Error(about, ip.destination, {.type = ICMP_UNREACHABLE});
    SimPacket bytes(error->tot_len);
    sock_ReadBuffer(error, bytes.data(), error->tot_len);
    sock_FreeBuffer(about);
    sock_FreeBuffer(error);
    return bytes;
}

SimPacket simNetwork_Mirrored(SimPacket packet) {
    auto& ip = reinterpret_cast<IpHeader&>(packet[0]);
    std::swap(ip.source, ip.destination);  // which no checksum notices
    return packet;
}

void simNetwork_Seal(SimPacket& packet) {
    if (packet.size() < sizeof(IpHeader)) return;
    auto& ip = reinterpret_cast<IpHeader&>(packet[0]);
    ip.checksum = 0;
    ip.checksum = ipPacket_Checksum(&ip, std::min(ip.size(), packet.size()));
}

std::string simNetwork_Text(const SimPacket& packet) {
    const auto& ip = reinterpret_cast<const IpHeader&>(packet[0]);
    const bool sound =
        ipPacket_Checksum(&ip, ip.size()) == 0 && (ip.isFragment() || contentChecksum(packet) == 0);
    return (sound ? "" : "damaged ") + describe(packet.data(), packet.size());
}

SimInterface::SimInterface(const char* address, uint16_t mtu) {
    sim_InNetworkTask([&] {
        constexpr void (*transmits[])(pbuf*) = {transmit<0>, transmit<1>};
        const uint32_t own = parseEnd(address).address;
        index = sock_IfAddIp(transmits[0]);  // finds the free place: the radio may have an own one
        sock_IfRemove(index);
        sock_IfAddIp(transmits[index]);
        interfaces[index] = this;
        sock_IfSetIpAddress(index, own);
        sock_IfSetNetmask(index, 0xFFFFFF00);
        sock_IfSetGateway(index, 0);
        sock_IfSetMtu(index, mtu);
        sock_IfUp(index);
    });
}

SimInterface::~SimInterface() {
    sim_InNetworkTask([&] { sock_IfRemove(index); });
    interfaces[index] = nullptr;
}

void SimInterface::receive(const SimPacket& packet) {
    sim_InNetworkTask([&] {
        pbuf* buffer = sock_AllocBuffer(static_cast<uint16_t>(packet.size()));
        sock_CopyToBuffer(buffer, packet.data(), static_cast<uint16_t>(packet.size()));
        sock_IfInput(index, buffer);
    });
}

std::string SimInterface::heard() {
    std::string text;
    for (const SimPacket& packet : sent) text += simNetwork_Text(packet) + "\n";
    sent.clear();
    return text;
}
