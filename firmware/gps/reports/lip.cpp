#include "gps/reports/lip.h"

#include <algorithm>

#include "gps/receiver/gpsConvert.h"
#include "platform/BaseLibrary/bitRecord.h"
#include "platform/osClock.h"
#include "platform/sysErr.h"

namespace {

constexpr uint8_t AGE_NOT_KNOWN = 3;
constexpr uint8_t ERROR_SMALL = 1;
constexpr uint8_t ERROR_NOT_KNOWN = 7;

// The highest speed of each code k in 0.1 knots: k km/h below 28, then 16 x 1.038^(k - 13) km/h.
constexpr uint16_t speedLimits[] = {
    0,    5,    11,   16,   22,   27,   32,   38,   43,   49,   54,   59,   65,   70,   76,   81,
    86,   92,   97,   103,  108,  113,  119,  124,  130,  135,  140,  146,  151,  157,  163,  169,
    175,  182,  189,  196,  204,  211,  219,  228,  236,  245,  255,  264,  275,  285,  296,  307,
    319,  331,  343,  356,  370,  384,  399,  414,  430,  446,  463,  480,  499,  518,  537,  558,
    579,  601,  624,  647,  672,  697,  724,  751,  780,  810,  840,  872,  906,  940,  976,  1013,
    1051, 1091, 1133, 1176, 1220, 1267, 1315, 1365, 1417, 1471, 1526, 1584, 1645, 1707, 1772, 1839,
    1909, 1982, 2057, 2135, 2216, 2301, 2388, 2479, 2573, 2671, 2772, 2878, 2987, 3100, 3218, 3341,
    3468, 3599, 3736, 3878, 4025, 4178, 4337, 4502, 4673, 4851, 5026, 5217, 5417, 5622};
constexpr uint8_t SPEED_ABOVE_ALL = std::size(speedLimits);

struct ShortReport {
    uint8_t age;
    uint32_t longitude;
    uint32_t latitude;
    uint8_t error;
    uint8_t speed;
    uint8_t direction;
    uint8_t reason;
};
constexpr BitMember<ShortReport> reportBits[] = {
    {3, 4, &ShortReport::age},        {5, 29, &ShortReport::longitude},
    {30, 53, &ShortReport::latitude}, {54, 56, &ShortReport::error},
    {57, 63, &ShortReport::speed},    {64, 67, &ShortReport::direction},
    {69, 76, &ShortReport::reason},
};

int32_t partOfCircle(const GeoPosPart& part, double circle, unsigned bits) {
    return static_cast<int32_t>(gps_DegreesOf(part) / circle * (1u << bits));
}

void writeReport(const PositionBlock& position, uint8_t age, uint8_t error, uint8_t reason,
                 std::span<uint8_t> bytes) {
    const ShortReport report{.age = age,
                             .longitude = lip_EncodeLongitude(position.longitude),
                             .latitude = lip_EncodeLatitude(position.latitude),
                             .error = error,
                             .speed = lip_EncodeSpeed(position.speedKnots, position.speedTenths),
                             .direction = lip_EncodeDirection(position.courseDegrees),
                             .reason = reason};
    baseLib_BitRecordWrite(reportBits, report, bytes);
}

// --- Long PDUs; the first bit has number 0

constexpr BitField PDU_TYPE = {0, 2};
constexpr BitField EXTENSION = {2, 4};
constexpr BitField IS_RESPONSE = {6, 1};
constexpr BitField WANTS_RESPONSE = {7, 1};
constexpr BitField REQUEST_FLAG = {8, 1};
constexpr BitField REQUEST_INTERVAL = {8, 7};
constexpr BitField REQUEST_VALUE = {8, 8};
constexpr BitField REPORT_TYPE = {7, 2};
constexpr BitField REPORT_TYPE_AFTER_INTERVAL = {15, 2};
constexpr BitField RESULT = {7, 8};
constexpr BitField IS_REPORTING = {15, 1};
constexpr BitField RESPONSE_INTERVAL = {23, 7};
constexpr BitField RESPONSE_REPORT_TYPE = {30, 2};

constexpr uint8_t LONG_PDU = 1;
constexpr uint8_t SHORT_REPORT_PREFERRED = 3;

enum Extension : uint8_t {
    EXTENSION_IMMEDIATE_REPORT = 1,
    EXTENSION_BASIC_PARAMETERS = 5,
    EXTENSION_ADD_TRIGGER = 6,
    EXTENSION_REMOVE_TRIGGER = 7,
    EXTENSION_REPORT_TRIGGER = 8,
    EXTENSION_REPORT_PARAMETERS = 9,
    EXTENSION_ENABLE = 10,
    EXTENSION_BACKLOG = 12,
};

void writeRequest(LipPdu pdu, Extension extension) {
    baseLib_BitFieldWrite(PDU_TYPE, LONG_PDU, pdu);
    baseLib_BitFieldWrite(EXTENSION, extension, pdu);
}

void writeResponse(LipPdu pdu, Extension extension, uint8_t result) {
    writeRequest(pdu, extension);
    baseLib_BitFieldWrite(IS_RESPONSE, 1, pdu);
    baseLib_BitFieldWrite(RESULT, result, pdu);
}

void writeParameters(LipPdu pdu, Extension extension, uint8_t result, uint8_t interval,
                     bool reporting) {
    writeResponse(pdu, extension, result);
    baseLib_BitFieldWrite(IS_REPORTING, reporting, pdu);
    baseLib_BitFieldWrite(RESPONSE_INTERVAL, interval, pdu);
    baseLib_BitFieldWrite(RESPONSE_REPORT_TYPE, SHORT_REPORT_PREFERRED, pdu);
}

constexpr uint8_t RESULT_OF_TRIGGERS = 26;
constexpr uint8_t RESULT_OF_BACKLOG = 12;

uint8_t read(BitField field, LipBytes pdu) {
    uint8_t head[3] = {};
    std::copy_n(pdu.begin(), std::min(pdu.size(), sizeof head), head);
    return static_cast<uint8_t>(baseLib_BitFieldRead(field, head));
}

}  // namespace

uint32_t lip_EncodeLongitude(const GeoPosPart& longitude) {
    return partOfCircle(longitude, 360, 25) & ((1u << 25) - 1);
}

// The north pole itself has no code: one more is the south pole's.
uint32_t lip_EncodeLatitude(const GeoPosPart& latitude) {
    constexpr int32_t POLE = 1 << 23;
    return std::clamp(partOfCircle(latitude, 180, 24), -POLE, POLE - 1) & ((1u << 24) - 1);
}

uint8_t lip_EncodeDirection(int16_t degrees) { return (degrees * 4 + 45) / 90 & 15; }

uint8_t lip_EncodeSpeed(int16_t knots, uint16_t tenths) {
    if (knots < 0) return SPEED_ABOVE_ALL;
    if (tenths > 9) sysErr_Record(112, tenths);
    const int32_t speed = knots * 10 + (tenths > 9 ? 0 : tenths);
    return static_cast<uint8_t>(std::ranges::lower_bound(speedLimits, speed) - speedLimits);
}

uint8_t lip_EncodeTimeElapsed(const PositionFix& fix) {
    constexpr uint64_t limitsMs[] = {5000, 300'000, 1'800'000};
    if (fix.position.status == FIX_VOID || fix.position.status == FIX_NONE) return AGE_NOT_KNOWN;
    const uint64_t ageMs = osClock_Milliseconds() - fix.lastValidFixAtMs;
    return static_cast<uint8_t>(std::ranges::upper_bound(limitsMs, ageMs) - limitsMs);
}

uint8_t lip_PositionError(const PositionFix& fix) {
    return fix.receiverSilent || fix.parseError ? ERROR_NOT_KNOWN
                                                : lip_PositionErrorSimple(fix.position);
}
uint8_t lip_PositionErrorSimple(const PositionBlock& position) {
    return position.status == FIX_VALID ? ERROR_SMALL : ERROR_NOT_KNOWN;
}

// In steps of 10 s up to 5 minutes, of 30 s up to 20, and of a minute up to 88.
uint8_t lip_EncodeInterval(uint32_t seconds) {
    if (seconds < 10) return 0;
    if (seconds <= 300) return seconds / 10 - 1;
    if (seconds <= 1200) return (seconds - 300) / 30 + 29;
    return (std::min<uint32_t>(seconds, 5280) - 1200) / 60 + 59;
}

uint32_t lip_DecodeInterval(uint8_t code) {
    if (code <= 29) return code * 10 + 10;
    if (code <= 59) return code * 30 - 570;
    return code * 60 - 2340;
}

uint8_t lip_ResultCode(uint32_t triggers) {
    constexpr uint8_t ANY_OTHER_REASON = 20;
    constexpr struct {
        LipTriggers trigger;
        uint8_t reason;
    } reasons[] = {
        {LIP_TRIGGER_EMERGENCY, 2},   {LIP_TRIGGER_PERIODIC, 129}, {LIP_TRIGGER_POWER_ON, 0},
        {LIP_TRIGGER_FIX_CHANGE, 21}, {LIP_TRIGGER_DISTANCE, 130},
    };
    for (const auto& row : reasons) {
        if (triggers & row.trigger) return row.reason;
    }
    return ANY_OTHER_REASON;
}

void lip_EncodeReport(const PositionFix& fix, uint8_t reason, uint8_t (&report)[LIP_REPORT_SIZE]) {
    writeReport(fix.position, lip_EncodeTimeElapsed(fix), lip_PositionError(fix), reason, report);
}

bool lip_IsForHelp(LipBytes report) {
    ShortReport read{};
    baseLib_BitRecordRead(reportBits, report, &read);
    return read.reason == lip_ResultCode(LIP_TRIGGER_EMERGENCY);
}

size_t lip_Extend(LipPdu pdu, size_t byte) {
    baseLib_BitFieldWrite({static_cast<uint16_t>(byte * 8 + 7), 2}, 3, pdu);
    return byte + 1;
}

void lip_HeaderA(LipPdu pdu) {
    writeResponse(pdu, EXTENSION_ADD_TRIGGER, RESULT_OF_TRIGGERS);
    lip_Extend(pdu, 1);
}
void lip_HeaderB(LipPdu pdu) { writeResponse(pdu, EXTENSION_REMOVE_TRIGGER, RESULT_OF_TRIGGERS); }
void lip_HeaderC(LipPdu pdu) {
    writeResponse(pdu, EXTENSION_REPORT_TRIGGER, RESULT_OF_TRIGGERS);
    lip_Extend(pdu, 2);
}
void lip_HeaderD(LipPdu pdu) { writeResponse(pdu, EXTENSION_BACKLOG, RESULT_OF_BACKLOG); }

void lip_HeaderRequestId(LipPdu pdu, uint8_t result) {
    writeResponse(pdu, EXTENSION_ENABLE, result);
}
void lip_HeaderRequest(LipPdu pdu, uint8_t result, uint8_t interval, bool reporting) {
    writeParameters(pdu, EXTENSION_REPORT_PARAMETERS, result, interval, reporting);
}
void lip_HeaderRequestAlt(LipPdu pdu, uint8_t result, uint8_t interval, bool reporting) {
    writeParameters(pdu, EXTENSION_BASIC_PARAMETERS, result, interval, reporting);
}

void lip_HeaderInterval(LipPdu pdu, bool unacknowledged, uint32_t seconds) {
    writeRequest(pdu, EXTENSION_BASIC_PARAMETERS);
    baseLib_BitFieldWrite(WANTS_RESPONSE, !unacknowledged, pdu);
    baseLib_BitFieldWrite(REQUEST_INTERVAL, lip_EncodeInterval(seconds), pdu);
    lip_Extend(pdu, 1);
}

void lip_HeaderStop(LipPdu pdu) {
    writeRequest(pdu, EXTENSION_IMMEDIATE_REPORT);
    lip_Extend(pdu, 0);
}

void lip_HeaderValue(LipPdu pdu, bool unacknowledged, uint8_t value) {
    writeRequest(pdu, EXTENSION_ENABLE);
    baseLib_BitFieldWrite(WANTS_RESPONSE, !unacknowledged, pdu);
    baseLib_BitFieldWrite(REQUEST_VALUE, value, pdu);
}

uint8_t lip_Get2Bits(LipBytes pdu) { return read(PDU_TYPE, pdu); }
uint8_t lip_Get4Bits(LipBytes pdu) { return read(EXTENSION, pdu); }
bool lip_GetNotBit1(LipBytes pdu) { return !read(IS_RESPONSE, pdu); }
bool lip_GetBit0(LipBytes pdu) { return read(WANTS_RESPONSE, pdu); }
bool lip_GetBit7Byte1(LipBytes pdu) { return read(REQUEST_FLAG, pdu); }
uint8_t lip_Get7Bits(LipBytes pdu) { return read(REQUEST_INTERVAL, pdu); }
uint8_t lip_GetPair01(LipBytes pdu) { return read(REPORT_TYPE, pdu); }
// Some radios send two bytes of the three: the last bit, which they leave out, is set.
uint8_t lip_GetPair12(LipBytes pdu) {
    return read(REPORT_TYPE_AFTER_INTERVAL, pdu) | (pdu.size() <= 2 ? 1 : 0);
}
