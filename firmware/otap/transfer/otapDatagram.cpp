#include "otap/transfer/otapDatagram.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "otap/transfer/otapDispatch.h"
#include "otap/transfer/otapLog.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/tables.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

enum Error : int {
    ERROR_TOO_LONG_RECEIVED = 1,
    ERROR_EMPTY = 2,
    ERROR_TOO_LONG_FOR_LINK = 3,
    ERROR_CHECKSUM_KIND = 4,
    ERROR_BLOCK_SIZE = 5,
};

constexpr size_t HEADER_SIZE = 6;
constexpr size_t CRC_SIZE = 2;

constexpr BitField isDatagram{0, 1};
constexpr BitField reserved{1, 2};
constexpr BitField datagramType{3, 5};
constexpr BitField checksumKind{9, 2};
constexpr BitField timeExponent{11, 4};
constexpr BitField replyFlag{15, 1};
constexpr BitField sequenceNumber{18, 6};
constexpr BitField entityAddress{24, 24};

constexpr uint8_t UNSEEDED = 0xFF;
constinit struct {
    uint8_t sequence = UNSEEDED;
    uint32_t livePackets;
} self{};

// --- The bodies; all bits are counted from the header's first one

constexpr BitMember<OtapBody> registrationBits[] = {{49, 72, &OtapBody::entity}};
constexpr BitMember<OtapBody> registeredBits[] = {{56, &OtapBody::registered}};
constexpr BitMember<OtapBody> operationBits[] = {{49, 80, &OtapBody::sufi},
                                                 {81, 88, &OtapBody::code}};
constexpr BitMember<OtapBody> fileBits[] = {{49, 80, &OtapBody::sufi}};
constexpr BitMember<OtapBody> transferBits[] = {{49, 80, &OtapBody::sufi},
                                                {81, &OtapBody::isManifest},
                                                {82, 92, &OtapBody::blockSize},
                                                {93, 112, &OtapBody::blockCount}};
constexpr BitMember<OtapBody> statusBits[] = {
    {49, 80, &OtapBody::sufi}, {81, 112, &OtapBody::lastSufi}, {113, 120, &OtapBody::code}};
constexpr BitMember<OtapBody> discoveryBits[] = {{53, 72, &OtapBody::offset},
                                                 {73, 88, &OtapBody::length}};
constexpr BitMember<OtapBody> discoveryDataBits[] = {{49, 72, &OtapBody::offset}};
constexpr BitMember<OtapBody> discoveryErrorBits[] = {{53, 56, &OtapBody::code}};

struct TypeRow {
    OtapDatagramType type;
    uint8_t leastBody;
    bool bounded;  // every link must carry it
    const char* name;
    std::span<const BitMember<OtapBody>> body;
};
constexpr TypeRow types[] = {
    {OTAP_INVALID_DATAGRAM, 0, false, "OTAP_INVALID_DATAGRAM", {}},
    {OTAP_REGISTER_COMMAND, 4, true, "OTAP_REGISTER_COMMAND", registrationBits},
    {OTAP_REGISTER_RESPONSE, 1, true, "OTAP_REGISTER_RESPONSE", registeredBits},
    {OTAP_ACTIVATE_COMMAND, 5, true, "OTAP_ACTIVATE_COMMAND", operationBits},
    {OTAP_GET_FILE_COMMAND, 6, false, "OTAP_GET_FILE_COMMAND", fileBits},
    {OTAP_PUT_FILE_COMMAND, 8, true, "OTAP_PUT_FILE_COMMAND", transferBits},
    {OTAP_GET_DATA_COMMAND, 6, false, "OTAP_GET_DATA_COMMAND", {}},
    {OTAP_SET_GROUP_MEMBERSHIP_COMMAND, 4, false, "OTAP_SET_GROUP_MEMBERSHIP_COMMAND", {}},
    {OTAP_QUERY_DEVICES_COMMAND, 1, false, "OTAP_QUERY_DEVICES_COMMAND", {}},
    {OTAP_QUERY_DEVICES_RESPONSE, 1, false, "OTAP_QUERY_DEVICES_RESPONSE", {}},
    {OTAP_ROLLBACK_COMMAND, 5, true, "OTAP_ROLLBACK_COMMAND", operationBits},
    {OTAP_QUERY_STATUS_COMMAND, 0, false, "OTAP_QUERY_STATUS_COMMAND", {}},
    {OTAP_QUERY_STATUS_RESPONSE, 9, false, "OTAP_QUERY_STATUS_RESPONSE", statusBits},
    {OTAP_ACTIVATE_RESPONSE, 5, false, "OTAP_ACTIVATE_RESPONSE", operationBits},
    {OTAP_ROLLBACK_RESPONSE, 5, false, "OTAP_ROLLBACK_RESPONSE", operationBits},
    {OTAP_GET_DISC_FILE_DATA, 5, false, "OTAP_GET_DISC_FILE_DATA", discoveryBits},
    {OTAP_DISC_FILE_DATA_RESP, 3, false, "OTAP_DISC_FILE_DATA_RESP", discoveryDataBits},
    {OTAP_DISC_FILE_ERROR_RESP, 1, false, "OTAP_DISC_FILE_ERROR_RESP", discoveryErrorBits},
};
static_assert(table_IsIndexedBy(&TypeRow::type, types));
static_assert(std::size(types) == OTAP_DATAGRAM_TYPES);

std::span<uint8_t> bytesOf(const OtapPacket& packet) { return {packet.data, packet.length}; }
std::span<uint8_t> bytesOf(const OtapDatagram& datagram) { return bytesOf(*datagram.packet); }
uint32_t get(BitField field, const OtapDatagram& datagram) {
    return static_cast<uint32_t>(baseLib_BitFieldRead(field, bytesOf(datagram)));
}
void set(BitField field, uint32_t value, OtapDatagram* datagram) {
    baseLib_BitFieldWrite(field, value, bytesOf(*datagram));
}

size_t trailerSize(const OtapDatagram& datagram) {
    return otap_ChecksumKind(datagram) == OTAP_CRC_16 ? CRC_SIZE : 0;
}

Be16 crcOf(const OtapPacket& packet) {
    return baseLib_Crc16(packet.data, packet.length - CRC_SIZE);
}

bool isValid(const OtapDatagram& datagram) {
    if (get(reserved, datagram) != 0 || !otap_CheckCrc(datagram)) return false;
    const uint32_t type = get(datagramType, datagram);
    return type != OTAP_INVALID_DATAGRAM && type < OTAP_DATAGRAM_TYPES &&
           datagram.packet->length >= HEADER_SIZE + types[type].leastBody + trailerSize(datagram);
}

void resize(OtapDatagram* datagram, size_t length) {
    if (types[otap_DatagramType(*datagram)].bounded && length > otap_BearerMaxPayload()) {
        sysErr_Record(ERROR_TOO_LONG_FOR_LINK, length);
    }
    otap_ResizePacket(datagram->packet, length);
}

}  // namespace

// --- Packets

OtapPacket* otap_NewPacket(size_t length) {
    if (length == 0 || length > otap_BearerMaxPayload()) return nullptr;
    OtapPacket* packet = osHeap_New<OtapPacket>();
    packet->data = static_cast<uint8_t*>(osHeap_Calloc(1, length));
    packet->length = static_cast<uint16_t>(length);
    self.livePackets++;
    return packet;
}
OtapPacket* otap_PacketFromBytes(const void* bytes, size_t length) {
    OtapPacket* packet = otap_NewPacket(length);
    if (packet) memcpy(packet->data, bytes, length);
    return packet;
}
OtapPacket* otap_ClonePacket(const OtapPacket& packet) {
    return otap_PacketFromBytes(packet.data, packet.length);
}
void otap_FreePacket(OtapPacket* packet) {
    if (!packet) return;
    osHeap_Free(packet->data);
    osHeap_Free(packet);
    self.livePackets--;
}
uint32_t otap_LivePackets() { return self.livePackets; }

void otap_ResizePacket(OtapPacket* packet, size_t length) {
    if (length == 0 || length > UINT16_MAX) {
        sysErr_Record(ERROR_EMPTY, length);
        return;
    }
    if (length > packet->length) {
        uint8_t* data = static_cast<uint8_t*>(osHeap_Calloc(1, length));
        memcpy(data, packet->data, packet->length);
        osHeap_Free(packet->data);
        packet->data = data;
    }
    packet->length = static_cast<uint16_t>(length);
}

bool otap_IsDatagramPacket(const OtapPacket& packet) {
    if (packet.length > 0) return baseLib_BitFieldRead(isDatagram, bytesOf(packet));
    sysErr_Record(ERROR_EMPTY);
    return false;
}

void otap_ReceivePacket(const OtapEndpoint& source, const void* bytes, size_t length) {
    if (length > otap_BearerMaxPayload()) {
        sysErr_Record(ERROR_TOO_LONG_RECEIVED, length);
        return;
    }
    OtapPacket* packet = otap_PacketFromBytes(bytes, length);
    if (!packet) return;
    otap_LogPacket(OTAP_LOG_ALL, "Rx:", *packet);
    otap_HandleDatagram(source, *packet);
    otap_FreePacket(packet);
}

// --- Datagrams

uint16_t otap_LongestBoundedDatagram() {
    uint8_t longest = 0;
    for (const TypeRow& row : types) {
        if (row.bounded) longest = std::max(longest, row.leastBody);
    }
    return static_cast<uint16_t>(HEADER_SIZE + longest + CRC_SIZE);
}

OtapDatagram* otap_NewDatagram(OtapDatagramType type) {
    if (type == OTAP_INVALID_DATAGRAM || type >= OTAP_DATAGRAM_TYPES) sysErr_FatalStop(type);
    const size_t length = HEADER_SIZE + types[type].leastBody;
    OtapPacket* packet = otap_NewPacket(length);
    if (!packet) {
        if (types[type].bounded) sysErr_Record(ERROR_TOO_LONG_FOR_LINK, length);
        return nullptr;
    }
    OtapDatagram* datagram = osHeap_New<OtapDatagram>();
    datagram->packet = packet;
    set(isDatagram, true, datagram);
    set(datagramType, type, datagram);
    return datagram;
}

OtapDatagram* otap_ParseDatagram(const OtapPacket& received) {
    if (received.length < HEADER_SIZE || !otap_IsDatagramPacket(received)) return nullptr;
    OtapPacket* packet = otap_ClonePacket(received);
    if (!packet) return nullptr;
    OtapDatagram* datagram = osHeap_New<OtapDatagram>();
    datagram->packet = packet;
    if (isValid(*datagram)) return datagram;
    otap_FreeDatagram(datagram);
    return nullptr;
}

void otap_FreeDatagram(OtapDatagram* datagram) {
    if (!datagram) return;
    otap_FreePacket(datagram->packet);
    osHeap_Free(datagram);
}

size_t otap_DatagramBodyLength(const OtapDatagram& datagram) {
    return datagram.packet->length - HEADER_SIZE - trailerSize(datagram);
}

OtapDatagramType otap_DatagramType(const OtapDatagram& datagram) {
    return static_cast<OtapDatagramType>(get(datagramType, datagram));
}
OtapChecksumKind otap_ChecksumKind(const OtapDatagram& datagram) {
    return static_cast<OtapChecksumKind>(get(checksumKind, datagram));
}
uint32_t otap_DatagramTimeout(const OtapDatagram& datagram) {
    return (1u << get(timeExponent, datagram)) - 1;
}
bool otap_DatagramReplyFlag(const OtapDatagram& datagram) { return get(replyFlag, datagram); }
uint8_t otap_DatagramSequence(const OtapDatagram& datagram) {
    return static_cast<uint8_t>(get(sequenceNumber, datagram));
}
uint32_t otap_DatagramAddress(const OtapDatagram& datagram) { return get(entityAddress, datagram); }

void otap_SetDatagramTimeout(OtapDatagram* datagram, uint32_t seconds) {
    set(timeExponent, std::min<uint32_t>(std::bit_width(seconds), 15), datagram);
}
void otap_SetDatagramReplyFlag(OtapDatagram* datagram, bool reply) {
    set(replyFlag, reply, datagram);
}
void otap_SetDatagramSequence(OtapDatagram* datagram, uint8_t sequence) {
    set(sequenceNumber, sequence, datagram);
}
void otap_SetDatagramAddress(OtapDatagram* datagram, uint32_t address) {
    set(entityAddress, address, datagram);
}

uint8_t otap_NextSequence() {
    if (self.sequence == UNSEEDED) self.sequence = static_cast<uint8_t>(baseLib_Random(64));
    return ++self.sequence;
}

void otap_SetChecksumKind(OtapDatagram* datagram, OtapChecksumKind kind) {
    const size_t withoutTrailer = datagram->packet->length - trailerSize(*datagram);
    resize(datagram, withoutTrailer + (kind == OTAP_CRC_16 ? CRC_SIZE : 0));
    set(checksumKind, kind, datagram);
}
void otap_AppendCrc(OtapDatagram* datagram) {
    const OtapPacket& packet = *datagram->packet;
    switch (otap_ChecksumKind(*datagram)) {
        case OTAP_NO_CHECKSUM:
            return;
        case OTAP_CRC_16: {
            const Be16 crc = crcOf(packet);
            memcpy(packet.data + packet.length - CRC_SIZE, &crc, sizeof crc);
            return;
        }
    }
    sysErr_Record(ERROR_CHECKSUM_KIND, otap_ChecksumKind(*datagram));
}
bool otap_CheckCrc(const OtapDatagram& datagram) {
    const OtapPacket& packet = *datagram.packet;
    const OtapChecksumKind kind = otap_ChecksumKind(datagram);
    if (kind == OTAP_NO_CHECKSUM) return true;
    const Be16 crc = crcOf(packet);
    return kind == OTAP_CRC_16 &&
           memcmp(packet.data + packet.length - CRC_SIZE, &crc, sizeof crc) == 0;
}

size_t otap_DatagramTrace(const OtapDatagram& datagram, char* text, size_t size) {
    if (size == 0) return 0;
    const int length =
        snprintf(text, size, "%s Ns=%u T=%06X %c %u s", types[otap_DatagramType(datagram)].name,
                 otap_DatagramSequence(datagram), otap_DatagramAddress(datagram),
                 otap_DatagramReplyFlag(datagram) ? 'R' : '-', otap_DatagramTimeout(datagram));
    return std::min(static_cast<size_t>(length), size - 1);
}

// --- The body

OtapBody otap_Body(const OtapDatagram& datagram) {
    OtapBody body{};
    baseLib_BitRecordRead(types[otap_DatagramType(datagram)].body, bytesOf(datagram), &body);
    return body;
}

void otap_SetBody(OtapDatagram* datagram, const OtapBody& body) {
    constexpr uint32_t MOST_BLOCKS = 0xFFFFF;
    constexpr uint16_t LARGEST_BLOCK = 0x7FF;
    if (body.blockCount > MOST_BLOCKS) sysErr_FatalStop(body.blockCount, MOST_BLOCKS);
    if (body.blockSize > LARGEST_BLOCK) sysErr_Record(ERROR_BLOCK_SIZE, body.blockSize);
    baseLib_BitRecordWrite(types[otap_DatagramType(*datagram)].body, body, bytesOf(*datagram));
}

std::span<uint8_t> otap_ResizeDiscoveryData(OtapDatagram* datagram, size_t length) {
    constexpr size_t DATA = 9;
    resize(datagram, DATA + length);
    return bytesOf(*datagram).subspan(DATA);
}
