// The packed reports and requests of the location information protocol (LIP, ETSI TS 100 392-18-1),
// as DMR carries them. In the caller's task.
#pragma once
#include <cstdint>
#include <span>

#include "gps/receiver/gpsFix.h"

// --- Fields

uint32_t lip_EncodeLongitude(const GeoPosPart& longitude);  // 25 bits for the whole globe
uint32_t lip_EncodeLatitude(const GeoPosPart& latitude);    // 24 bits
uint8_t lip_EncodeDirection(int16_t degrees);               // one of 16 sectors
uint8_t lip_EncodeSpeed(int16_t knots, uint16_t tenths);    // 7 bits; 126: faster than any other
uint8_t lip_EncodeTimeElapsed(const PositionFix& fix);  // below 5 s, 5 min, 30 min; 3: not known
uint8_t lip_PositionError(const PositionFix& fix);      // 1: below 20 m; 7: not known
uint8_t lip_PositionErrorSimple(const PositionBlock& position);

uint8_t lip_EncodeInterval(uint32_t seconds);  // 7 bits, rounded down
uint32_t lip_DecodeInterval(uint8_t code);

enum LipTriggers : uint32_t {
    LIP_TRIGGER_EMERGENCY = 0x01,
    LIP_TRIGGER_POWER_ON = 0x02,
    LIP_TRIGGER_FIX_CHANGE = 0x08,
    LIP_TRIGGER_PERIODIC = 0x10,
    LIP_TRIGGER_DISTANCE = 0x40,
};
uint8_t lip_ResultCode(uint32_t triggers);  // a report's reason for sending

// --- The short report

constexpr unsigned LIP_REPORT_SIZE = 10;
// Writes into zeroed bytes.
void lip_EncodeReport(const PositionFix& fix, uint8_t reason, uint8_t (&report)[LIP_REPORT_SIZE]);
bool lip_IsForHelp(std::span<const uint8_t> report);  // a call follows

// --- Long PDUs: their first bytes, into a zeroed buffer of up to four

using LipPdu = std::span<uint8_t>;
size_t lip_Extend(LipPdu pdu, size_t byte);  // marks that an element follows; gives its byte

// The fixed responses to the extensions 6, 7, 8 and 12.
void lip_HeaderA(LipPdu pdu);
void lip_HeaderB(LipPdu pdu);
void lip_HeaderC(LipPdu pdu);
void lip_HeaderD(LipPdu pdu);

// The responses to the extensions 10, 9 and 5.
void lip_HeaderRequestId(LipPdu pdu, uint8_t result);
void lip_HeaderRequest(LipPdu pdu, uint8_t result, uint8_t interval, bool reporting);
void lip_HeaderRequestAlt(LipPdu pdu, uint8_t result, uint8_t interval, bool reporting);

// The requests with the extensions 5, 1 and 10.
void lip_HeaderInterval(LipPdu pdu, bool unacknowledged, uint32_t seconds);
void lip_HeaderStop(LipPdu pdu);
void lip_HeaderValue(LipPdu pdu, bool unacknowledged, uint8_t value);

// --- Of a received PDU. Bits beyond its end are 0.

using LipBytes = std::span<const uint8_t>;
uint8_t lip_Get2Bits(LipBytes pdu);  // its type
uint8_t lip_Get4Bits(LipBytes pdu);  // the extension of a long one
bool lip_GetNotBit1(LipBytes pdu);   // it is a request
bool lip_GetBit0(LipBytes pdu);      // that wants a response
bool lip_GetBit7Byte1(LipBytes pdu);
uint8_t lip_Get7Bits(LipBytes pdu);   // an interval
uint8_t lip_GetPair01(LipBytes pdu);  // these two: a report type
uint8_t lip_GetPair12(LipBytes pdu);
