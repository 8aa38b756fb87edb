#include "sim/air/dmrSiteGateway.h"

#include <algorithm>
#include <cstdio>
#include <numeric>

#include "sim/air/dmrSiteCalls.h"
#include "sim/air/dmrSitePacket.h"
#include "sim/air/dmrSitePayload.h"

namespace {

using Dmr = SiteDmr;

constexpr uint32_t NETWORK = 0x0A010000, OWN_ADDRESS = NETWORK + 254;
constexpr SiteField VERSION{1, 4}, HEADER_WORDS{5, 4}, LENGTH{17, 16}, IDENTITY{33, 16},
    FRAGMENT_OFFSET{52, 13}, LIFE{65, 8}, PROTOCOL{73, 8}, HEADER_SUM{81, 16}, FROM{97, 32},
    TO{129, 32};
constexpr SiteField ICMP_TYPE{1, 8}, ICMP_SUM{17, 16}, ICMP_NUMBER{49, 16};
constexpr size_t IP_HEADER = 20, ICMP_HEADER = 8;
constexpr uint32_t ICMP = 1, ECHO_REPLY = 0, ECHO = 8;

constexpr uint64_t ARRIVAL_MS = 360;  // after its grant a radio is on the channel
constexpr uint64_t PAUSE_MS = 200;    // then the radio has ended what it sent
constexpr uint64_t RESPONSE_MS = 500;
constexpr uint64_t LINGER_MS = 1500;  // a radio that has missed a response repeats after 1 s
constexpr uint64_t REPLY_MS = 10'000, RECALL_MS = 2000, LIFE_MS = 60'000;
constexpr uint64_t SEARCH_MS = 15'000;
constexpr unsigned TRIES = 20, CALLS = 4;
constexpr size_t MOST_WAITING = 128;

struct Outgoing {
    SiteOctets packet;
    std::optional<uint32_t> echoNumber;
};

// All that the gateway has to do with one radio.
struct Host {
    uint32_t unit, address;
    std::vector<Outgoing> waiting;  // the first is under way
    uint64_t firstSinceMs;
    unsigned tries, calls;  // for the first
    SiteOctets arrived;
    bool awaitsResponse;
    struct Echo {
        uint32_t number;
        uint64_t sinceMs, deliveredMs;
    };
    std::optional<Echo> echo;  // its reply is due

    bool isCalling;
    uint64_t callsAtMs;
    SiteCallRef call;  // what follows is of this one
    uint64_t busyMs;   // when either side last sent
    uint32_t nextNumber;
    std::optional<uint32_t> takenNumber;
    SitePacketReceiver receiver;
};

constinit struct {
    std::vector<Host> hosts;
    uint32_t echoes;
} self{};

Host& hostOf(uint32_t unit) {
    const auto known = std::ranges::find(self.hosts, unit, &Host::unit);
    if (known != self.hosts.end()) return *known;
    return self.hosts.emplace_back(unit, NETWORK + (unit - SITE_DMR_DISPATCHER) % 256);
}

uint32_t unitOf(const SiteCall& call) {
    return call.caller == Dmr::IPI ? call.called.address : call.caller;
}

void print(const std::string& text) { site_Trace("", SITE_NOTE, text); }

// --- IP

std::string dotted(uint32_t address) {
    return std::to_string(address >> 24) + "." + std::to_string(address >> 16 & 0xFF) + "." +
           std::to_string(address >> 8 & 0xFF) + "." + std::to_string(address & 0xFF);
}

// 0 for octets that hold their right sum.
uint32_t sumOf(std::span<const uint8_t> octets) {
    uint32_t sum = 0;
    for (uint32_t bit = 1; bit <= octets.size() * 8; bit += 16)
        sum += siteBits_Get(octets, {bit, 16});
    while (sum > 0xFFFF) sum = (sum & 0xFFFF) + (sum >> 16);
    return sum ^ 0xFFFF;
}

SiteOctets icmpPacket(uint32_t to, uint32_t type, SiteOctets message) {
    siteBits_Put(message, {{ICMP_TYPE, type}, {ICMP_SUM, 0}});
    siteBits_Put(message, {{ICMP_SUM, sumOf(message)}});
    SiteOctets packet(IP_HEADER);
    siteBits_Put(packet, {{VERSION, 4},
                          {HEADER_WORDS, IP_HEADER / 4},
                          {LENGTH, static_cast<uint32_t>(IP_HEADER + message.size())},
                          {IDENTITY, siteBits_Get(message, ICMP_NUMBER)},
                          {LIFE, 64},
                          {PROTOCOL, ICMP},
                          {FROM, OWN_ADDRESS},
                          {TO, to}});
    siteBits_Put(packet, {{HEADER_SUM, sumOf(packet)}});
    packet.insert(packet.end(), message.begin(), message.end());
    return packet;
}

void trace(const Host& host, SiteEvent direction, const SiteOctets& packet) {
    const std::string words =
        dotted(siteBits_Get(packet, FROM)) + " to " + dotted(siteBits_Get(packet, TO));
    site_Trace(dmrSiteBlocks_NameOf(dmrSitePayload_TimeslotOf(host.call->channel)), direction,
               site_Column("IP", 8, 1) + words + "  " + siteBits_Hex(packet));
}

void enqueue(Host& host, Outgoing outgoing) {
    if (host.waiting.size() == MOST_WAITING) {
        print("gateway: too many packets wait for " + dmrSiteBlocks_NameOf(host.unit));
        return;
    }
    if (host.waiting.empty()) host.firstSinceMs = site_Ms();
    host.waiting.push_back(std::move(outgoing));
}

void takeReply(Host& host, uint32_t from, std::span<const uint8_t> message) {
    const uint32_t number = siteBits_Get(message, ICMP_NUMBER);
    if (!host.echo || host.echo->number != number) return;
    char seconds[24];
    snprintf(seconds, sizeof seconds, "%.1f s",
             static_cast<double>(site_Ms() - host.echo->sinceMs) / 1000);
    print("reply from " + dotted(from) + ", " + std::to_string(message.size()) + " octets, " +
          seconds);
    host.echo.reset();
    host.firstSinceMs = site_Ms();
}

// Fragments aren't joined, so their sum is wrong.
void takePacket(Host& host, const SiteOctets& packet) {
    trace(host, SITE_HEARD, packet);
    const size_t header = 4 * siteBits_Get(packet, HEADER_WORDS),
                 length = siteBits_Get(packet, LENGTH);
    if (siteBits_Get(packet, VERSION) != 4 || header < IP_HEADER || length > packet.size() ||
        length < header + ICMP_HEADER || sumOf(std::span(packet).first(header)) != 0) {
        return;
    }
    const auto message = std::span(packet).subspan(header, length - header);
    if (siteBits_Get(packet, PROTOCOL) != ICMP || siteBits_Get(packet, TO) != OWN_ADDRESS ||
        siteBits_Get(packet, FRAGMENT_OFFSET) != 0 || sumOf(message) != 0) {
        return;
    }
    const uint32_t from = siteBits_Get(packet, FROM), type = siteBits_Get(message, ICMP_TYPE);
    if (type == ECHO)
        enqueue(host, {icmpPacket(from, ECHO_REPLY, {message.begin(), message.end()})});
    if (type == ECHO_REPLY) takeReply(host, from, message);
}

// --- The first waiting packet

void dropFirst(Host& host) {
    site_TakeFirst(host.waiting);
    host.firstSinceMs = site_Ms();
    host.tries = host.calls = 0;
    host.arrived.clear();
    host.awaitsResponse = false;
}

void giveUp(Host& host, const std::string& reason) {
    print((host.waiting.front().echoNumber ? "no reply from " : "gateway: no packet to ") +
          dmrSiteBlocks_NameOf(host.unit) + ": " + reason);
    dropFirst(host);
}

void send(const Host& host, const std::vector<SiteBurst>& bursts) {
    for (const SiteBurst& burst : bursts) dmrSitePayload_Send(host.call->channel, burst);
}

void sendFirst(Host& host) {
    if (host.tries == TRIES) {
        giveUp(host, "it confirms nothing");
        siteExchange_Clear(host.call->channel);  // it may have left, and is called again
        return;
    }
    const SiteOctets& packet = host.waiting.front().packet;
    if (host.tries++ == 0) trace(host, SITE_SENT, packet);
    send(host, dmrSitePacket_Bursts({Dmr::IPI, host.unit, host.nextNumber, packet}, SITE_RATE_3_4,
                                    host.arrived));
    host.arrived.clear();  // when no response comes, the radio may have lost the packet's beginning
    host.awaitsResponse = true;
    host.busyMs = site_Ms();
}

void takeResponse(Host& host, const SiteReceived& response) {
    if (!host.awaitsResponse) return;
    host.awaitsResponse = false;
    if (response.verdict == SITE_PACKET_TAKEN) {
        host.nextNumber = (host.nextNumber + 1) % 8;
        if (const auto number = host.waiting.front().echoNumber) {
            host.echo = {*number, host.firstSinceMs, site_Ms()};
        }
        dropFirst(host);
    } else if (response.verdict == SITE_PACKET_LACKS) {
        host.arrived = response.arrived;
    } else if (response.verdict != SITE_PACKET_DAMAGED) {
        giveUp(host, "it refuses the packet");
    }
}

void closeReception(Host& host) {
    const SiteReceived received = dmrSitePacket_Close(host.receiver);
    if (received.packet.target != Dmr::IPI) return;
    if (received.isResponse) {
        takeResponse(host, received);
        return;
    }
    if (received.isConfirmed) {
        send(host, dmrSitePacket_Response(received.packet, received.verdict, received.arrived));
    }
    if (received.verdict != SITE_PACKET_TAKEN) return;
    if (received.isConfirmed && host.takenNumber == received.packet.number) return;
    if (received.isConfirmed) host.takenNumber = received.packet.number;
    takePacket(host, received.packet.data);
}

// --- Calls

// A silent radio may be looking for the control channel, or be in a group call.
bool isWorthAnotherCall(SiteOutcome outcome, uint64_t waitedMs) {
    if (waitedMs >= LIFE_MS) return false;
    if (outcome == SITE_SILENT && waitedMs < SEARCH_MS) return true;
    for (unsigned channel = 0; outcome == SITE_SILENT && channel < SITE_DMR_PAYLOAD_CHANNELS;
         channel++) {
        const SiteCallRef call = siteExchange_CallOn(channel);
        if (call && call->called.kind == SITE_GROUP) return true;
    }
    return outcome == SITE_ENGAGED || outcome == SITE_OVERLOADED;
}

void onCallFailed(const SiteCall& call, SiteOutcome outcome) {
    Host& host = hostOf(call.called.address);
    const bool mayWait = isWorthAnotherCall(outcome, site_Ms() - host.firstSinceMs);
    host.isCalling = false;
    host.callsAtMs = site_Ms() + (mayWait ? RECALL_MS : 0);
    if (!host.waiting.empty() && !host.call && !mayWait)
        giveUp(host, siteExchange_WordsOf(outcome));
}

void callUp(Host& host) {
    if (host.isCalling || site_Ms() < host.callsAtMs) return;
    if (host.calls == CALLS) {
        giveUp(host, "its calls end too soon");
        return;
    }
    host.isCalling = true;
    siteExchange_Place({.service = SITE_DATA_CALL,
                        .caller = Dmr::IPI,
                        .called = {SITE_UNIT, host.unit},
                        .onEnd = onCallFailed});
}

Host& hostOn(unsigned channel) {
    const SiteCallRef call = siteExchange_CallOn(channel);
    Host& host = hostOf(unitOf(*call));
    if (host.call == call) return host;
    host.call = call;
    host.calls += !host.waiting.empty();
    host.isCalling = host.awaitsResponse = false;
    host.arrived.clear();
    host.nextNumber = 0;
    host.takenNumber.reset();
    host.receiver = {};
    host.busyMs = site_Ms() + (call->caller == Dmr::IPI ? ARRIVAL_MS - PAUSE_MS : LINGER_MS);
    return host;
}

// One echo at a time, and none while the radio sends.
void serve(Host& host) {
    if (dmrSitePayload_IsSending(host.call->channel)) {
        siteExchange_NoteTransmission(host.call->channel);
        host.busyMs = site_Ms();
    }
    const auto hasPassed = [&](uint64_t ms) { return site_Ms() >= host.busyMs + ms; };
    if (!hasPassed(host.awaitsResponse ? RESPONSE_MS : PAUSE_MS)) return;
    if (host.receiver.isOpen) {
        closeReception(host);
    } else if (!host.waiting.empty() && !(host.echo && host.waiting.front().echoNumber)) {
        sendFirst(host);
    } else if (host.call->caller == Dmr::IPI && !host.echo && hasPassed(LINGER_MS)) {
        siteExchange_Clear(host.call->channel);
    }
}

}  // namespace

void dmrSiteGateway_Frame() {
    for (unsigned channel = 0; channel < SITE_DMR_PAYLOAD_CHANNELS; channel++) {
        if (dmrSiteGateway_Has(channel)) serve(hostOn(channel));
    }
    for (Host& host : self.hosts) {
        if (host.echo && site_Ms() - host.echo->deliveredMs > REPLY_MS) {
            print("no reply from " + dmrSiteBlocks_NameOf(host.unit) + ": it has the echo");
            host.echo.reset();
        }
        if (host.call && host.call->state == SITE_CALL_ENDED) {
            host.call.reset();
            host.callsAtMs = site_Ms() + LINGER_MS;  // the radio is on its way back
        }
        if (!host.call && !host.echo && !host.waiting.empty()) callUp(host);
    }
}

bool dmrSiteGateway_Has(unsigned channel) {
    const SiteCallRef call = siteExchange_CallOn(channel);
    return call && call->service == SITE_DATA_CALL &&
           (call->caller == Dmr::IPI || call->called.address == Dmr::IPI);
}

// A packet ends with its terminator, a response with its last block.
void dmrSiteGateway_Hear(unsigned channel, const SiteBurst& burst) {
    Host& host = hostOn(channel);
    host.busyMs = site_Ms();
    dmrSitePacket_Take(host.receiver, burst);
    if (!host.receiver.isOpen) return;
    if (host.receiver.isResponse ? host.receiver.toFollow == 0 : burst.type == SITE_TERMINATOR)
        closeReception(host);
}

void dmrSiteGateway_Learn(uint32_t unit, uint32_t address) { hostOf(unit).address = address; }

void dmrSiteGateway_Ping(uint32_t unit, size_t octets) {
    const uint32_t number = ++self.echoes % 0x10000;
    SiteOctets message(octets);
    std::iota(message.begin() + ICMP_HEADER, message.end(), uint8_t{0});
    siteBits_Put(message, {{ICMP_NUMBER, number}});
    Host& host = hostOf(unit);
    enqueue(host, {icmpPacket(host.address, ECHO, message), number});
}

void dmrSiteGateway_Send(uint32_t unit, SiteOctets packet) {
    enqueue(hostOf(unit), {std::move(packet)});
}
