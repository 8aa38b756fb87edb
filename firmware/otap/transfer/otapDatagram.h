// The datagrams between the radio and the servers that program it over the air: a header, a body by
// type, and a CRC where one is wanted. Packets without the first bit set belong to file transfers.
// In FS_CLIENT.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "otap/transfer/otapUdp.h"
#include "platform/BaseLibrary/bitRecord.h"

struct OtapPacket {
    uint8_t* data;  // from osHeap_
    uint16_t length;
};
// Zeroed; null when it wouldn't fit the link.
[[nodiscard]] OtapPacket* otap_NewPacket(size_t length);
[[nodiscard]] OtapPacket* otap_PacketFromBytes(const void* bytes, size_t length);
[[nodiscard]] OtapPacket* otap_ClonePacket(const OtapPacket& packet);
void otap_FreePacket(OtapPacket* packet);
void otap_ResizePacket(OtapPacket* packet, size_t length);  // new octets are 0
bool otap_IsDatagramPacket(const OtapPacket& packet);
uint32_t otap_LivePackets();

void otap_ReceivePacket(const OtapEndpoint& source, const void* bytes, size_t length);

enum OtapDatagramType : uint8_t {
    OTAP_INVALID_DATAGRAM,
    OTAP_REGISTER_COMMAND,
    OTAP_REGISTER_RESPONSE,
    OTAP_ACTIVATE_COMMAND,
    OTAP_GET_FILE_COMMAND,
    OTAP_PUT_FILE_COMMAND,
    OTAP_GET_DATA_COMMAND,
    OTAP_SET_GROUP_MEMBERSHIP_COMMAND,
    OTAP_QUERY_DEVICES_COMMAND,
    OTAP_QUERY_DEVICES_RESPONSE,
    OTAP_ROLLBACK_COMMAND,
    OTAP_QUERY_STATUS_COMMAND,
    OTAP_QUERY_STATUS_RESPONSE,
    OTAP_ACTIVATE_RESPONSE,
    OTAP_ROLLBACK_RESPONSE,
    OTAP_GET_DISC_FILE_DATA,
    OTAP_DISC_FILE_DATA_RESP,
    OTAP_DISC_FILE_ERROR_RESP,
    OTAP_DATAGRAM_TYPES,
};
// The longest of the datagrams that every link must be able to carry.
uint16_t otap_LongestBoundedDatagram();

struct OtapDatagram {
    OtapPacket* packet;  // its own
};
// A type that doesn't exist stops the radio. Null: it doesn't fit the link.
[[nodiscard]] OtapDatagram* otap_NewDatagram(OtapDatagramType type);
[[nodiscard]] OtapDatagram* otap_ParseDatagram(const OtapPacket& packet);  // a copy; null: invalid
void otap_FreeDatagram(OtapDatagram* datagram);
size_t otap_DatagramBodyLength(const OtapDatagram& datagram);

// --- The header

enum OtapChecksumKind : uint8_t { OTAP_NO_CHECKSUM = 0, OTAP_CRC_16 = 1 };

OtapDatagramType otap_DatagramType(const OtapDatagram& datagram);
OtapChecksumKind otap_ChecksumKind(const OtapDatagram& datagram);
uint32_t otap_DatagramTimeout(const OtapDatagram& datagram);  // s
bool otap_DatagramReplyFlag(const OtapDatagram& datagram);
uint8_t otap_DatagramSequence(const OtapDatagram& datagram);
uint32_t otap_DatagramAddress(const OtapDatagram& datagram);

void otap_SetDatagramTimeout(OtapDatagram* datagram,
                             uint32_t seconds);  // never less, at most 32767
void otap_SetDatagramReplyFlag(OtapDatagram* datagram, bool reply);
void otap_SetDatagramSequence(OtapDatagram* datagram, uint8_t sequence);
void otap_SetDatagramAddress(OtapDatagram* datagram, uint32_t address);
uint8_t otap_NextSequence();

// The last steps before a datagram is sent: makes room for the checksum, fills it in.
void otap_SetChecksumKind(OtapDatagram* datagram, OtapChecksumKind kind);
void otap_AppendCrc(OtapDatagram* datagram);
[[nodiscard]] bool otap_CheckCrc(const OtapDatagram& datagram);

// Writes a line about it; gives its length.
size_t otap_DatagramTrace(const OtapDatagram& datagram, char* text, size_t size);

// --- The body

// What isn't in a datagram of some type is 0 when it is read, and ignored when it is written.
struct OtapBody {
    uint32_t sufi;  // of the file that it is about, or the active manifest's
    uint8_t code;   // how to activate or roll back, or with which result

    uint32_t entity;  // REGISTER_COMMAND: the radio
    bool registered;  // REGISTER_RESPONSE

    bool isManifest;  // PUT_FILE_COMMAND
    uint16_t blockSize;
    uint32_t blockCount;

    uint32_t lastSufi;  // QUERY_STATUS_RESPONSE: of the last activation or rollback

    uint32_t offset;  // of data in the discovery file
    uint16_t length;
};
OtapBody otap_Body(const OtapDatagram& datagram);
void otap_SetBody(OtapDatagram* datagram, const OtapBody& body);

// Makes room for the data of a DISC_FILE_DATA_RESP.
std::span<uint8_t> otap_ResizeDiscoveryData(OtapDatagram* datagram, size_t length);
