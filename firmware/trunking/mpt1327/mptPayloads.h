// What short data messages of MPT1327 carry for the call manager: positions, and lists of groups.
// In the caller's task.
#pragma once
#include <span>

#include "gps/receiver/gpsFix.h"
#include "trunking/system/trunkAddress.h"

struct MptDataMessage {
    uint32_t dataType;
    uint8_t payload[200];
    uint16_t size;
    uint16_t lastBits;  // that count in its last byte
};

// --- Questions for the position

enum MptDataClass : uint32_t {
    MPT_DATA_NOT_FOR_THIS,  // about positions, but no question to this radio
    MPT_DATA_ASKS_POSITION,
    MPT_DATA_ASKS_ALARM,
    MPT_DATA_ASKS_LONG_REPORT,
    MPT_DATA_OTHER,
};
// Both take a payload of at least six bytes.
MptDataClass mpt_ClassifyDataHeader(std::span<const uint8_t> payload, uint32_t type,
                                    bool withAddress);
MptDataClass mpt_ClassifyDataEvent(const MptDataMessage& message);

struct MptSender {
    bool flag;
    TrunkAddress address;
};
MptSender mpt_GetPayloadSender(std::span<const uint8_t> payload);
MptSender mpt_GetEventSender(const MptDataMessage& message);

// --- Positions

struct MptNetworkValues {
    uint8_t quality;
    uint8_t indicator;
    uint8_t hour, minute, second;
    uint8_t classes[2];  // 4 bits each
    uint16_t counter;    // 12 bits
    uint8_t counterFlags;
    uint8_t levels[2];  // 4 bits each
    uint8_t value;
    uint16_t lastValue;  // 12 bits
};
struct MptPosition {
    PositionBlock position;
    bool hasAltitude;
    uint64_t receivedAtMs;
    MptNetworkValues network;
};

enum MptReportType : uint32_t {
    MPT_REPORT_SHORT,
    MPT_REPORT_ALARM,
    MPT_REPORT_LONG,
    MPT_REPORT_NETWORK,
    MPT_REPORT_NETWORK_AGAIN,
};
// Without a position, both say that there is none.
MptDataMessage mpt_BuildPositionReport(const MptPosition* position, MptReportType type);
constexpr size_t MPT_POSITION_MESSAGE_SIZE = 14;
size_t mpt_BuildPositionMessage(const MptPosition* position, bool alarm, bool withAddress,
                                uint8_t (&message)[MPT_POSITION_MESSAGE_SIZE]);  // its size

// --- Lists

enum MptListType : uint32_t {
    MPT_LIST_ADDRESSES = 0,
    MPT_LIST_SHORT_ANSWER = 1,
    MPT_LIST_OTHER_ADDRESSES = 2,
    MPT_LIST_TABLE = 4,
};
struct MptAddressList {
    MptListType type;
    bool flag;
    uint8_t count;
    uint8_t start;  // of a short answer
    struct {
        TrunkAddress address;
        uint8_t entryKind;
    } entries[32];
};
[[nodiscard]] bool mpt_EncodeListPayload(const MptAddressList& list, MptDataMessage* out);
[[nodiscard]] bool mpt_DecodeListPayload(const MptDataMessage& message, MptAddressList* out);
constexpr uint8_t mpt_ListHeaderBits() { return 16; }
