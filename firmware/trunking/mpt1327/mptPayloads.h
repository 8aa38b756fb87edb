// What short data messages of MPT1327 carry for the call manager: positions, and lists of groups.
// In the caller's task.
#pragma once
#include <span>

#include "trunking/system/signallingOps.h"

// --- Questions for the position

// Both take a payload of at least six bytes.
TrunkDataClass mpt_ClassifyDataHeader(std::span<const uint8_t> payload, uint32_t type,
                                      bool withAddress);
TrunkDataClass mpt_ClassifyDataEvent(const TrunkDataBlock& message);

ReportTarget mpt_GetPayloadSender(std::span<const uint8_t> payload);
ReportTarget mpt_GetEventSender(const TrunkDataBlock& message);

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
TrunkDataBlock mpt_BuildPositionReport(const MptPosition* position, MptReportType type);
size_t mpt_BuildPositionMessage(const MptPosition* position, bool alarm, bool withAddress,
                                uint8_t (&message)[TRUNK_POSITION_MESSAGE_SIZE]);  // its size

// --- Lists

[[nodiscard]] bool mpt_EncodeListPayload(const GasRequest& list, TrunkDataBlock* out);
[[nodiscard]] bool mpt_DecodeListPayload(const TrunkDataBlock& message, GasRequest* out);
constexpr uint8_t mpt_ListHeaderBits() { return 16; }

// The same, as the call manager reaches them.
extern const SignallingQueryOps mptQueryOps;
extern const SignallingGasOps mptGasOps;
