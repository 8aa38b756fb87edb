#include "data/nat.h"

#include <algorithm>
#include <iterator>

#include "data/ipInterface.h"
#include "data/ipPacket.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constexpr uint16_t FIRST_PORT = 49152;
constexpr int32_t LIFE = 300;
constexpr int32_t STATIC = INT32_MIN;  // as a life: for ever

struct NatEntry {
    int32_t life;  // 0: free
    uint32_t inside;
    uint32_t remote;  // 0: anybody
    uint16_t natPort;
    uint16_t insidePort;
    uint16_t remotePort;
};

struct NatEchoEntry {
    int32_t life;  // 0: free
    uint32_t inside;
    uint32_t remote;
    uint16_t identifier;
    uint16_t sequence;
};

struct NatRecord {
    NatRecord* next;
    netif* outside;
    bool strict;
    NatEchoEntry echoes[8];  // answers over the air take seconds
    NatEntry tcp[32];
    NatEntry udp[32];

    uint32_t address() const { return ipPacket_Number(*netif_ip4_addr(outside)); }
};

constinit NatRecord* records = nullptr;

NatRecord* recordOf(const netif* outside) {
    NatRecord* record = records;
    while (record && record->outside != outside) record = record->next;
    return record;
}

// A packet, or the beginning of one that an error quotes.
struct PacketView {
    IpHeader* ip;
    uint8_t* content;
    size_t size;  // of the content

    // Null: it doesn't reach that far.
    template <class Header>
    Header* as() const {
        return size < sizeof(Header) ? nullptr : reinterpret_cast<Header*>(content);
    }
    // The ports are in the first 8 bytes; an error need not quote more.
    bool quotesPorts() const {
        return size >= sizeof(UdpHeader) && (ip->protocol == IP_TCP || ip->protocol == IP_UDP);
    }
    bool hasPorts() const {
        return quotesPorts() && (ip->protocol == IP_UDP || size >= sizeof(TcpHeader));
    }
    IcmpHeader* icmp() const {
        auto* header = as<IcmpHeader>();
        return header && ip->protocol == IP_ICMP ? header : nullptr;
    }
    UdpHeader& ports() const { return *reinterpret_cast<UdpHeader*>(content); }

    // Null: there is none to keep right.
    Be16* checksum() const {
        if (ip->protocol == IP_TCP) {
            auto* tcp = as<TcpHeader>();
            return tcp ? &tcp->checksum : nullptr;
        }
        return ports().checksum == 0 ? nullptr : &ports().checksum;
    }
};

PacketView viewOf(void* start, size_t length) {
    auto* ip = static_cast<IpHeader*>(start);
    if (length < sizeof *ip || ip->size() < sizeof *ip || length < ip->size()) return {ip, {}, 0};
    return {ip, static_cast<uint8_t*>(start) + ip->size(), length - ip->size()};
}

PacketView viewOf(pbuf* packet) { return viewOf(packet->payload, packet->len); }

// What an ICMP error quotes; without content when that is too short to tell anything.
PacketView quotationOf(const PacketView& error) {
    return viewOf(error.content + sizeof(IcmpHeader), error.size - sizeof(IcmpHeader));
}

void changeEnd(const PacketView& packet, Be32& address, uint32_t newAddress, Be16& port,
               uint16_t newPort) {
    Be16* checksum = packet.checksum();
    if (checksum) {
        Be32 covered = address;
        ipPacket_Change(covered, newAddress, checksum);
    }
    ipPacket_Change(port, newPort, checksum);
    // 0 would say that there is none.
    if (checksum && packet.ip->protocol == IP_UDP && *checksum == 0) *checksum = 0xFFFF;
    ipPacket_Change(address, newAddress, &packet.ip->checksum);
}

void changeSource(const PacketView& packet, uint32_t address, uint16_t port) {
    changeEnd(packet, packet.ip->source, address, packet.ports().sourcePort, port);
}
void changeDestination(const PacketView& packet, uint32_t address, uint16_t port) {
    changeEnd(packet, packet.ip->destination, address, packet.ports().destinationPort, port);
}

// --- Entries

using NatTable = NatEntry[32];

NatTable& tableFor(NatRecord& record, uint8_t protocol) {
    return protocol == IP_TCP ? record.tcp : record.udp;
}

void refresh(NatEntry& entry) {
    if (entry.life != STATIC) entry.life = LIFE;
}

template <class Matches>
NatEntry* findEntry(NatTable& table, Matches matches) {
    for (NatEntry& entry : table) {
        if (entry.life == 0 || !matches(entry)) continue;
        refresh(entry);
        return &entry;
    }
    return nullptr;
}

bool goesTo(const NatEntry& entry, uint32_t remote, uint16_t remotePort) {
    return entry.remote == 0 || (entry.remote == remote && entry.remotePort == remotePort);
}

// Each entry has ports of its own, so it needs another one only where a forward has taken that.
uint16_t portFor(const NatTable& table, const NatEntry& place) {
    auto port = static_cast<uint16_t>(FIRST_PORT + (&place - table));
    const auto isForwarded = [&port](const NatEntry& entry) {
        return entry.life == STATIC && entry.natPort == port;
    };
    while (std::any_of(std::begin(table), std::end(table), isForwarded)) port += std::size(table);
    return port;
}

// The entry of a flow to the outside, a new one if need be. Null: all are static.
NatEntry* entryForOutgoing(NatTable& table, const IpHeader& ip, const UdpHeader& ports) {
    NatEntry* place = nullptr;  // free, or the one that has been idle the longest
    for (NatEntry& entry : table) {
        if (entry.life == 0) {
            place = &entry;
            break;
        }
        if (entry.inside == ip.source && entry.insidePort == ports.sourcePort &&
            goesTo(entry, ip.destination, ports.destinationPort)) {
            refresh(entry);
            return &entry;
        }
        if (entry.life != STATIC && (!place || entry.life <= place->life)) place = &entry;
    }
    if (!place) return nullptr;
    *place = {.life = LIFE,
              .inside = ip.source,
              .remote = ip.destination,
              .natPort = portFor(table, *place),
              .insidePort = ports.sourcePort,
              .remotePort = ports.destinationPort};
    return place;
}

NatEchoEntry* findEcho(NatRecord& record, uint32_t remote, const IcmpHeader& echo) {
    for (NatEchoEntry& entry : record.echoes) {
        if (entry.life != 0 && entry.remote == remote && entry.identifier == echo.identifier &&
            entry.sequence == echo.sequence) {
            return &entry;
        }
    }
    return nullptr;
}

void addEcho(NatRecord& record, const IpHeader& ip, const IcmpHeader& echo) {
    NatEchoEntry& entry = *std::min_element(
        std::begin(record.echoes), std::end(record.echoes),
        [](const NatEchoEntry& a, const NatEchoEntry& b) { return a.life < b.life; });
    entry = {LIFE, ip.source, ip.destination, echo.identifier, echo.sequence};
}

// --- Errors, and the packets that they quote

bool isError(uint8_t type) {
    return type == ICMP_UNREACHABLE || type == ICMP_QUENCH || type == ICMP_EXCEEDED ||
           type == ICMP_BAD_PARAMETER;
}

void sealIcmp(const PacketView& message) {
    IcmpHeader* icmp = message.icmp();
    icmp->checksum = 0;
    icmp->checksum = ipPacket_Checksum(icmp, message.size);
}

// About a packet that has left through the translation.
bool translateIncomingError(NatRecord& record, const PacketView& error) {
    const PacketView quoted = quotationOf(error);
    const uint32_t own = record.address();
    uint32_t inside;
    if (quoted.quotesPorts()) {
        const UdpHeader& ports = quoted.ports();
        const NatEntry* entry =
            findEntry(tableFor(record, quoted.ip->protocol), [&](const NatEntry& candidate) {
                return quoted.ip->source == own && candidate.natPort == ports.sourcePort &&
                       goesTo(candidate, quoted.ip->destination, ports.destinationPort);
            });
        if (!entry) return false;
        inside = entry->inside;
        changeSource(quoted, inside, entry->insidePort);
    } else {
        const auto* echo = quoted.icmp();
        if (!echo || echo->type != ICMP_ECHO_REQUEST) return false;
        NatEchoEntry* entry = findEcho(record, quoted.ip->destination, *echo);
        if (!entry) return false;
        inside = entry->inside;
        entry->life = 0;
        ipPacket_Change(quoted.ip->source, inside, &quoted.ip->checksum);
    }
    sealIcmp(error);
    ipPacket_Change(error.ip->destination, inside, &error.ip->checksum);
    return true;
}

// From a host behind the radio, about a packet that the translation has let in.
bool translateOutgoingError(NatRecord& record, const PacketView& error) {
    const PacketView quoted = quotationOf(error);
    if (!quoted.quotesPorts()) return false;
    const UdpHeader& ports = quoted.ports();
    const NatEntry* entry =
        findEntry(tableFor(record, quoted.ip->protocol), [&](const NatEntry& candidate) {
            return candidate.inside == quoted.ip->destination &&
                   candidate.insidePort == ports.destinationPort &&
                   (candidate.remote == 0 || candidate.remote == quoted.ip->source);
        });
    if (!entry) return false;
    changeDestination(quoted, record.address(), entry->natPort);
    sealIcmp(error);
    ipPacket_Change(error.ip->source, record.address(), &error.ip->checksum);
    return true;
}

}  // namespace

err_t ipnat_add_interface(netif* outside, bool strict) {
    if (!outside) return ERR_VAL;
    NatRecord** last = &records;
    for (; *last; last = &(*last)->next) {
        if ((*last)->outside == outside) return ERR_USE;
    }
    *last = osHeap_New<NatRecord>();
    (*last)->outside = outside;
    (*last)->strict = strict;
    return ERR_OK;
}

void ipnat_remove_interface(netif* outside) {
    for (NatRecord** place = &records; *place; place = &(*place)->next) {
        if ((*place)->outside != outside) continue;
        NatRecord* record = *place;
        *place = record->next;
        osHeap_Free(record);
        return;
    }
}

bool ipnat_has_interface(const netif* outside) { return recordOf(outside) != nullptr; }

void sock_IfEnableNat(uint16_t index) {
    const err_t result = ipnat_add_interface(sock_IfNetif(index), false);
    if (result != ERR_OK) sysErr_Record(654, index, static_cast<uintptr_t>(result));
}

void nat_SetStaticEntry(uint16_t index, const PortForwardRule& rule) {
    const struct {
        bool wanted;
        bool tcp;
        int error;
    } rows[] = {
        {rule.protocols == FORWARD_UDP || rule.protocols == FORWARD_BOTH, false, 669},
        {rule.protocols == FORWARD_TCP || rule.protocols == FORWARD_BOTH, true, 677},
    };
    for (const auto& row : rows) {
        if (!row.wanted) continue;
        const err_t result = nat_AddStaticEntry(sock_IfNetif(index), rule.outsidePort, row.tcp,
                                                rule.insidePort, rule.insideAddress);
        if (result != ERR_OK) {
            sysErr_Record(row.error, rule.outsidePort, static_cast<uintptr_t>(result));
        }
    }
}

err_t nat_AddStaticEntry(netif* outside, uint16_t outsidePort, bool tcp, uint16_t insidePort,
                         uint32_t insideAddress) {
    NatRecord* record = recordOf(outside);
    if (!record) return ERR_VAL;
    NatTable& table = tcp ? record->tcp : record->udp;
    NatEntry* place = std::ranges::find(table, outsidePort, [](const NatEntry& entry) {
        return entry.life == 0 ? uint16_t{0} : entry.natPort;
    });
    if (place != std::end(table) && place->life == STATIC) return ERR_USE;
    if (place == std::end(table)) place = std::ranges::find(table, 0, &NatEntry::life);
    if (place == std::end(table)) return ERR_MEM;
    *place = {
        .life = STATIC, .inside = insideAddress, .natPort = outsidePort, .insidePort = insidePort};
    return ERR_OK;
}

bool ipnat_input_trans(pbuf* whole, netif* input) {
    NatRecord* record = recordOf(input);
    if (!record) return false;
    const PacketView packet = viewOf(whole);
    if (packet.hasPorts()) {
        const UdpHeader& ports = packet.ports();
        NatEntry* entry =
            findEntry(tableFor(*record, packet.ip->protocol), [&](const NatEntry& candidate) {
                return (candidate.remote == 0 || candidate.remote == packet.ip->source) &&
                       (!record->strict || candidate.remotePort == ports.sourcePort) &&
                       candidate.natPort == ports.destinationPort;
            });
        if (!entry) return false;
        entry->remotePort = ports.sourcePort;
        changeDestination(packet, entry->inside, entry->insidePort);
        return true;
    }
    const IcmpHeader* icmp = packet.icmp();
    if (!icmp) return false;
    if (isError(icmp->type)) return translateIncomingError(*record, packet);
    if (icmp->type != ICMP_ECHO_REPLY) return false;
    NatEchoEntry* entry = findEcho(*record, packet.ip->source, *icmp);
    if (!entry) return false;
    entry->life = 0;
    ipPacket_Change(packet.ip->destination, entry->inside, &packet.ip->checksum);
    return true;
}

bool ipnat_output_trans(pbuf* whole, netif* output) {
    NatRecord* record = recordOf(output);
    if (!record) return false;
    const PacketView packet = viewOf(whole);
    if (packet.hasPorts()) {
        const NatEntry* entry =
            entryForOutgoing(tableFor(*record, packet.ip->protocol), *packet.ip, packet.ports());
        if (!entry) return false;
        changeSource(packet, record->address(), entry->natPort);
        return true;
    }
    const IcmpHeader* icmp = packet.icmp();
    if (!icmp) return false;
    if (isError(icmp->type)) return translateOutgoingError(*record, packet);
    if (icmp->type != ICMP_ECHO_REQUEST) return false;
    addEcho(*record, *packet.ip, *icmp);
    ipPacket_Change(packet.ip->source, record->address(), &packet.ip->checksum);
    return true;
}

void ipnat_age_entries() {
    const auto age = [](auto& table) {
        for (auto& entry : table) {
            if (entry.life > 1) entry.life--;
        }
    };
    for (NatRecord* record = records; record; record = record->next) {
        age(record->tcp);
        age(record->udp);
        age(record->echoes);
    }
}
