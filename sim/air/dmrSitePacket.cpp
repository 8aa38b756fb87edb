#include "sim/air/dmrSitePacket.h"

#include <algorithm>

namespace {

using Dmr = SiteDmr;

constexpr SiteField WANTS_ANSWER{2, 1}, PAD_HIGH{4, 1}, SAP{9, 4}, PAD_LOW{13, 4}, IS_FULL{65, 1},
    TO_FOLLOW{66, 7}, NUMBER{74, 3}, FRAGMENT{77, 4}, VERDICT{73, 5}, ANSWERED_NUMBER{78, 3};
constexpr SiteField SERIAL{1, 7}, BLOCK_CHECK{8, 9};
constexpr SiteField END_WANTS_ANSWER{66, 1}, END_IS_FULL{67, 1}, END_NUMBER{70, 3};
constexpr uint32_t RESPONSE = 1, UNCONFIRMED = 2, CONFIRMED = 3;  // DPF
constexpr uint32_t SAP_IP = 4, ONLY_FRAGMENT = 8, END_OF_DATA = 0x30;
constexpr size_t PREFIX = 2, CHECK = 4;  // octets: of a confirmed block, of the whole packet

// Over the data and then the serial number; x^9 + x^6 + x^4 + x^3 + 1, turned, and masked by rate.
uint32_t checkOfBlock(const SiteBurst& block) {
    uint32_t rest = 0;
    const auto feed = [&](uint32_t first, size_t count) {
        for (uint32_t bit = first; bit < first + count; bit++) {
            const bool differs = (rest >> 8 ^ siteBits_Get(block.content, {bit, 1})) & 1;
            rest = (rest << 1 ^ (differs ? 0x059 : 0)) & 0x1FF;
        }
    };
    feed(PREFIX * 8 + 1, (siteBurst_Length(block) - PREFIX) * 8);
    feed(SERIAL.first, SERIAL.width);
    const uint32_t mask = block.type == SITE_RATE_1_2   ? 0x0F0
                          : block.type == SITE_RATE_3_4 ? 0x1FF
                                                        : 0x10F;
    return rest ^ 0x1FF ^ mask;
}

// Into the last four octets, the lowest first. It takes the second octet of each pair first.
void putCheck(SiteOctets& octets) {
    const size_t count = octets.size() - CHECK;
    uint32_t rest = 0;
    for (size_t i = 0; i < count; i++) {
        rest ^= uint32_t{octets[std::min(i ^ 1, count - 1)]} << 24;
        for (int bit = 0; bit < 8; bit++) rest = rest << 1 ^ (rest >> 31 ? 0x04C11DB7 : 0);
    }
    for (size_t i = 0; i < CHECK; i++) octets[count + i] = static_cast<uint8_t>(rest >> 8 * i);
}

bool isSound(const SiteOctets& octets) {
    SiteOctets right = octets;
    if (right.size() >= CHECK) putCheck(right);
    return right.size() >= CHECK && right == octets;
}

bool hasArrived(const SiteOctets& arrived, size_t block) {
    return block / 8 < arrived.size() && arrived[block / 8] >> block % 8 & 1;
}

SiteBurst addressed(SiteBurstType type, uint32_t source, uint32_t target, SiteValues values) {
    uint8_t octets[Dmr::INFORMATION] = {};
    siteBits_Put(octets, {{Dmr::UDT_TARGET, target}, {Dmr::UDT_SOURCE, source}});
    siteBits_Put(octets, values);
    return siteBurst_Make(type, octets);
}

size_t wholeBlocks(size_t octets, size_t inBlock) {
    return (octets + CHECK + inBlock - 1) / inBlock;
}

void takeHeader(SitePacketReceiver& receiver, const SiteBurst& burst) {
    const SiteDmrMessage header{SITE_DATA_HEADER, {burst.content, burst.content + Dmr::BLOCK}};
    const uint32_t format = header.get(Dmr::DPF);
    receiver.toFollow = header.get(TO_FOLLOW);
    if (format == RESPONSE ||
        ((format == UNCONFIRMED || format == CONFIRMED) && header.get(IS_FULL))) {
        receiver.header = header;
        receiver.blocks.assign(receiver.toFollow, {});
    } else if (format != CONFIRMED ||
               (receiver.header && receiver.header->get(Dmr::DPF) != CONFIRMED)) {
        receiver.header.reset();
    }
    receiver.isOpen = receiver.header.has_value();
    receiver.isResponse = format == RESPONSE;
}

void takeBlock(SitePacketReceiver& receiver, const SiteBurst& burst) {
    const bool isConfirmed = receiver.header->get(Dmr::DPF) == CONFIRMED;
    const size_t place = isConfirmed ? siteBits_Get(burst.content, SERIAL)
                                     : receiver.blocks.size() - receiver.toFollow;
    receiver.toFollow--;
    if (place >= receiver.blocks.size()) return;
    if (isConfirmed && siteBits_Get(burst.content, BLOCK_CHECK) != checkOfBlock(burst)) return;
    receiver.blocks[place].assign(burst.content + (isConfirmed ? PREFIX : 0),
                                  burst.content + siteBurst_Length(burst));
}

}  // namespace

std::vector<SiteBurst> dmrSitePacket_Bursts(const SitePacket& packet, SiteBurstType rate,
                                            const SiteOctets& arrived) {
    const size_t inBlock = siteBurst_Length({.type = rate}) - PREFIX;
    const size_t count = wholeBlocks(packet.data.size(), inBlock);
    SiteOctets octets = packet.data;
    octets.resize(count * inBlock);
    putCheck(octets);
    std::vector<SiteBurst> bursts;
    for (uint32_t serial = 0; serial < count; serial++) {
        if (hasArrived(arrived, serial)) continue;
        SiteBurst& block = bursts.emplace_back(SiteBurst{.type = rate});
        std::copy_n(&octets[serial * inBlock], inBlock, block.content + PREFIX);
        siteBits_Put(block.content, {{SERIAL, serial}});
        siteBits_Put(block.content, {{BLOCK_CHECK, checkOfBlock(block)}});
    }
    const bool isFull = bursts.size() == count;
    const auto pad = static_cast<uint32_t>(isFull ? octets.size() - CHECK - packet.data.size() : 0);
    bursts.insert(bursts.begin(), addressed(SITE_DATA_HEADER, packet.source, packet.target,
                                            {{WANTS_ANSWER, 1},
                                             {PAD_HIGH, pad >> 4},
                                             {Dmr::DPF, CONFIRMED},
                                             {SAP, SAP_IP},
                                             {PAD_LOW, pad},
                                             {IS_FULL, isFull},
                                             {TO_FOLLOW, static_cast<uint32_t>(bursts.size())},
                                             {NUMBER, packet.number},
                                             {FRAGMENT, ONLY_FRAGMENT}}));
    bursts.push_back(addressed(SITE_TERMINATOR, packet.source, packet.target,
                               {{Dmr::OPCODE, END_OF_DATA},
                                {END_WANTS_ANSWER, 1},
                                {END_IS_FULL, isFull},
                                {END_NUMBER, packet.number}}));
    return bursts;
}

std::vector<SiteBurst> dmrSitePacket_Response(const SitePacket& packet, uint32_t verdict,
                                              const SiteOctets& arrived) {
    const size_t count = arrived.empty() ? 0 : wholeBlocks(arrived.size(), Dmr::BLOCK);
    std::vector<SiteBurst> bursts = {addressed(SITE_DATA_HEADER, packet.target, packet.source,
                                               {{Dmr::DPF, RESPONSE},
                                                {SAP, SAP_IP},
                                                {TO_FOLLOW, static_cast<uint32_t>(count)},
                                                {VERDICT, verdict},
                                                {ANSWERED_NUMBER, packet.number}})};
    SiteOctets octets = arrived;
    octets.resize(count * Dmr::BLOCK, 0xFF);
    if (count != 0) putCheck(octets);
    for (size_t at = 0; at < octets.size(); at += Dmr::BLOCK) {
        bursts.push_back(siteBurst_Make(SITE_RATE_1_2, std::span(octets).subspan(at, Dmr::BLOCK)));
    }
    return bursts;
}

void dmrSitePacket_Take(SitePacketReceiver& receiver, const SiteBurst& burst) {
    const bool isBlock =
        burst.type == SITE_RATE_1_2 || burst.type == SITE_RATE_3_4 || burst.type == SITE_RATE_1;
    if (burst.type == SITE_DATA_HEADER) takeHeader(receiver, burst);
    if (isBlock && receiver.isOpen && receiver.toFollow != 0) takeBlock(receiver, burst);
}

SiteReceived dmrSitePacket_Close(SitePacketReceiver& receiver) {
    const SiteDmrMessage header = *receiver.header;
    SiteReceived received{
        .isResponse = receiver.isResponse,
        .isConfirmed = header.get(Dmr::DPF) == CONFIRMED,
        .verdict = SITE_PACKET_DAMAGED,
        .packet = {header.source(), header.get(Dmr::UDT_TARGET), header.get(NUMBER)}};
    SiteOctets octets, arrived((receiver.blocks.size() + 7) / 8, 0xFF);
    bool lacks = false;
    for (size_t i = 0; i < receiver.blocks.size(); i++) {
        const SiteOctets& block = receiver.blocks[i];
        octets.insert(octets.end(), block.begin(), block.end());
        if (block.empty()) arrived[i / 8] &= static_cast<uint8_t>(~(1u << i % 8));
        lacks |= block.empty();
    }
    receiver.isOpen = false;
    if (lacks && received.isConfirmed) {
        received.verdict = SITE_PACKET_LACKS;
        received.arrived = arrived;
        return received;
    }
    receiver.header.reset();
    const size_t pad = header.get(PAD_HIGH) << 4 | header.get(PAD_LOW);
    if (received.isResponse) {
        received.verdict = header.get(VERDICT);
        if (isSound(octets)) received.arrived.assign(octets.begin(), octets.end() - CHECK);
    } else if (!lacks && isSound(octets) && octets.size() > CHECK + pad) {
        received.verdict = SITE_PACKET_TAKEN;
        octets.resize(octets.size() - CHECK - pad);
        received.packet.data = octets;
    }
    return received;
}
