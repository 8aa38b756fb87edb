#include "otap/transfer/otapBroadcast.h"

#include <cstdio>
#include <cstring>

#include "otap/transfer/otapQueue.h"

namespace {

using Packet = OtapBroadcastPacket;

constexpr BitField reserved{0, 3};
constexpr BitField isControl{3, 1};
constexpr BitField controlKind{4, 4};

constexpr BitMember<Packet> dataBits[] = {{5, 24, &Packet::block}, {25, 56, &Packet::sufi}};
constexpr BitMember<Packet> listBits[] = {{9, 40, &Packet::sufi}};
constexpr BitMember<Packet> doneBits[] = {{9, 40, &Packet::sufi}, {41, 64, &Packet::value}};
constexpr BitMember<Packet> abortBits[] = {
    {9, 40, &Packet::sufi}, {41, 64, &Packet::value}, {65, 72, &Packet::code}};
constexpr BitMember<OtapRange> rangeBits[] = {{1, 20, &OtapRange::first},
                                              {21, 40, &OtapRange::last}};
constexpr size_t RANGE_SIZE = 5;

struct Layout {
    size_t size;
    std::span<const BitMember<Packet>> bits;
};
constexpr Layout layouts[] = {  // by kind
    {OTAP_DATA_HEADER_SIZE, dataBits},
    {5, listBits},
    {8, doneBits},
    {9, abortBits}};

OtapPacket* newPacket(const Packet& content, size_t restSize = 0) {
    const Layout& layout = layouts[content.packetKind];
    OtapPacket* packet = otap_NewPacket(layout.size + restSize);
    if (!packet) return nullptr;
    const std::span<uint8_t> bytes(packet->data, packet->length);
    baseLib_BitFieldWrite(isControl, content.packetKind != OTAP_DATA, bytes);
    baseLib_BitFieldWrite(controlKind, content.packetKind, bytes);
    baseLib_BitRecordWrite(layout.bits, content, bytes);
    return packet;
}

bool sendAndFree(const OtapEndpoint* to, OtapPacket* packet) {
    if (!packet) return false;
    const bool queued = to && otap_SendPacket(*to, *packet);
    otap_FreePacket(packet);
    return queued;
}

// Without the data, which may be a key.
void traceData(const Packet& packet, char* text, size_t size) {
    snprintf(text, size, "Data[%d]: sufi=%08X, block=%d", static_cast<int>(packet.rest.size()),
             packet.sufi, static_cast<int>(packet.block));
}

void traceHoles(const Packet& packet, char* text, size_t size) {
    snprintf(text, size, "HoleList sufi=%08X ", packet.sufi);
    for (size_t i = 0, at; i < otap_HoleCount(packet) && (at = strlen(text)) + 11 < size; i++) {
        const OtapRange hole = otap_Hole(packet, i);
        snprintf(text + at, size - at, "(%u,%u),", hole.first, hole.last);
    }
}

}  // namespace

bool otap_ParseBroadcastPacket(const OtapPacket& packet, OtapBroadcastPacket* out) {
    const std::span<const uint8_t> bytes(packet.data, packet.length);
    if (bytes.empty() || baseLib_BitFieldRead(reserved, bytes) != 0) return false;
    uint64_t packetKind = OTAP_DATA;
    if (baseLib_BitFieldRead(isControl, bytes) != 0) {
        packetKind = baseLib_BitFieldRead(controlKind, bytes);
        if (packetKind < OTAP_HOLE_LIST || packetKind > OTAP_ABORT) return false;
    }
    const Layout& layout = layouts[packetKind];
    if (bytes.size() < layout.size) return false;
    *out = {.packetKind = static_cast<OtapBroadcastKind>(packetKind),
            .rest = bytes.subspan(layout.size)};
    baseLib_BitRecordRead(layout.bits, bytes, out);
    return true;
}

size_t otap_HoleCount(const OtapBroadcastPacket& list) { return list.rest.size() / RANGE_SIZE; }

OtapRange otap_Hole(const OtapBroadcastPacket& list, size_t index) {
    OtapRange hole;
    baseLib_BitRecordRead(rangeBits, list.rest.subspan(index * RANGE_SIZE), &hole);
    return hole;
}

void otap_BroadcastTrace(const OtapBroadcastPacket& packet, char* text, size_t size) {
    switch (packet.packetKind) {
        case OTAP_DATA:
            return traceData(packet, text, size);
        case OTAP_HOLE_LIST:
            return traceHoles(packet, text, size);
        case OTAP_DONE:
            snprintf(text, size, "Done sufi=0x%08X", packet.sufi);
            return;
        case OTAP_ABORT:
            snprintf(text, size, "Abort(%d) sufi=%08X", packet.code, packet.sufi);
            return;
    }
}

OtapPacket* otap_NewDataPacket(uint32_t sufi, uint32_t block, size_t length) {
    return newPacket({.packetKind = OTAP_DATA, .sufi = sufi, .block = block}, length);
}

OtapPacket* otap_NewHoleList(uint32_t sufi, const OtapBlockMap& map) {
    OtapPacket* packet = newPacket({.packetKind = OTAP_HOLE_LIST, .sufi = sufi});
    OtapRange hole;
    for (uint32_t from = 0; packet && packet->length + RANGE_SIZE < otap_BearerMaxPayload() &&
                            otap_NextHole(map, from, &hole);
         from = hole.last + 1) {
        const size_t at = packet->length;
        otap_ResizePacket(packet, at + RANGE_SIZE);
        baseLib_BitRecordWrite(rangeBits, hole, {packet->data + at, RANGE_SIZE});
    }
    return packet;
}

bool otap_SendHoleList(const OtapEndpoint* to, uint32_t sufi, const OtapBlockMap& map) {
    return sendAndFree(to, otap_NewHoleList(sufi, map));
}

bool otap_SendDonePacket(const OtapEndpoint* to, uint32_t sufi, uint32_t value) {
    return sendAndFree(to, newPacket({.packetKind = OTAP_DONE, .sufi = sufi, .value = value}));
}

bool otap_SendAbortPacket(const OtapEndpoint* to, uint32_t sufi, OtapAbortCode code,
                          uint32_t value) {
    return sendAndFree(
        to, newPacket({.packetKind = OTAP_ABORT, .sufi = sufi, .value = value, .code = code}));
}
