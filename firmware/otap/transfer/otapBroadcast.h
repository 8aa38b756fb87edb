// The packets in which files travel, to one radio or to many at once: a block of data, the blocks
// that are missing, done, abort. In FS_CLIENT.
#pragma once
#include "otap/transfer/otapBlocks.h"
#include "otap/transfer/otapDatagram.h"

enum OtapBroadcastKind : uint8_t { OTAP_DATA, OTAP_HOLE_LIST, OTAP_DONE, OTAP_ABORT };

enum OtapAbortCode : uint8_t {
    OTAP_ABORT_SILENCE,
    OTAP_ABORT_STORE,  // a file can't be written, or wouldn't fit
    OTAP_ABORT_BUSY,   // too many transfers, or this one has other blocks
    OTAP_ABORT_HAS_FILE,
    OTAP_ABORT_BAD_FILE,
    OTAP_ABORT_NOT_ACCEPTABLE,  // its manifest isn't for this radio
    OTAP_ABORT_NO_FILE = 0xFF,
};

struct OtapBroadcastPacket {
    OtapBroadcastKind packetKind;
    uint32_t sufi;
    uint32_t block;                 // data
    uint32_t value;                 // done, abort: for whom the transfer is
    uint8_t code;                   // abort: OtapAbortCode
    std::span<const uint8_t> rest;  // data, or ranges; they lie in the packet that was parsed
};

constexpr size_t OTAP_DATA_HEADER_SIZE = 7;

[[nodiscard]] bool otap_ParseBroadcastPacket(const OtapPacket& packet, OtapBroadcastPacket* out);
size_t otap_HoleCount(const OtapBroadcastPacket& list);
OtapRange otap_Hole(const OtapBroadcastPacket& list, size_t index);
void otap_BroadcastTrace(const OtapBroadcastPacket& packet, char* text, size_t size);

// Null: it doesn't fit the link. The caller fills in the data, behind their header.
[[nodiscard]] OtapPacket* otap_NewDataPacket(uint32_t sufi, uint32_t block, size_t length);
[[nodiscard]] OtapPacket* otap_NewHoleList(uint32_t sufi, const OtapBlockMap& map);  // all that fit

// False: there is nobody to send it to, or no room in the queue.
[[nodiscard]] bool otap_SendHoleList(const OtapEndpoint* to, uint32_t sufi,
                                     const OtapBlockMap& map);
[[nodiscard]] bool otap_SendDonePacket(const OtapEndpoint* to, uint32_t sufi, uint32_t value);
bool otap_SendAbortPacket(const OtapEndpoint* to, uint32_t sufi, OtapAbortCode code,
                          uint32_t value);
