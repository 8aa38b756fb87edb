#include "trunking/mpt1327/mptPayloads.h"

#include <algorithm>
#include <initializer_list>

#include "platform/BaseLibrary/bits.h"
#include "platform/osClock.h"
#include "platform/sysErr.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint8_t POSITION = 0x10, WITH_ADDRESS = 0x20;  // first byte
enum PositionFormat : uint8_t {                          // second byte
    FORMAT_QUESTION = 1,
    FORMAT_SHORT = 2,
    FORMAT_NO_POSITION = 3,
    FORMAT_LONG_QUESTION = 5,
    FORMAT_ALARM_QUESTION = 6,
    FORMAT_ALARM = 7,
};
constexpr uint8_t MOST_LISTED = 6;

constinit struct { bool hasHadFix; } self{};

// Fields one behind the other, the highest bit first.
struct Bits {
    uint16_t width;
    uint32_t value;
};
struct BitWriter {
    std::span<uint8_t> bytes;
    uint16_t used = 0;

    void put(std::initializer_list<Bits> fields) {
        for (const Bits& field : fields) {
            baseLib_BitFieldWrite({used, field.width}, field.value & ((1u << field.width) - 1),
                                  bytes);
            used += field.width;
        }
    }
    uint16_t size() const { return static_cast<uint16_t>((used + 7) / 8); }
};
struct BitReader {
    std::span<const uint8_t> bytes;
    uint16_t used = 0;

    uint16_t take(uint16_t width) {
        used += width;
        const BitField field{static_cast<uint16_t>(used - width), width};
        return static_cast<uint16_t>(baseLib_BitFieldRead(field, bytes));
    }
};

TrunkAddress addressOf(uint16_t prefix, uint16_t ident) {
    return trunkAddr_Join({TRUNK_SCHEME_MPT, prefix, ident});
}
TrunkAddressParts ownAddress() {
    return trunkAddr_Split({TRUNK_SCHEME_MPT, dbGet_OwnSystemAddress()});
}

// The prefix, then the ident with its low byte first.
TrunkAddress readAddress(std::span<const uint8_t> bytes) {
    return addressOf(bytes[0] & 0x7F, static_cast<uint16_t>((bytes[2] & 0x1F) << 8 | bytes[1]));
}

TrunkDataClass classOfQuestion(uint8_t format) {
    return format == FORMAT_ALARM_QUESTION ? TRUNK_CLASS_ASKS_ALARM : TRUNK_CLASS_ASKS_POSITION;
}
bool isQuestion(uint8_t format) {
    return format == FORMAT_QUESTION || format == FORMAT_ALARM_QUESTION;
}

// --- Positions

uint32_t clamped(int value, int most) { return static_cast<uint32_t>(std::clamp(value, 0, most)); }

void mpt_PackShortPosition(BitWriter& out, const MptPosition* record, bool alarm,
                           bool withAddress) {
    const bool isValid = record && record->position.status == FIX_VALID;
    const PositionFormat format = alarm ? FORMAT_ALARM : FORMAT_SHORT;
    out.put({{8, POSITION}, {8, isValid ? format : FORMAT_NO_POSITION}});
    if (withAddress) {
        const TrunkAddressParts own = ownAddress();
        out.put({{8, own.prefix}, {8, own.ident}, {8, uint32_t{own.ident} >> 8}});
    }
    if (!isValid) return out.put({{8, record ? 1u : 2u}});

    const PositionBlock& at = record->position;
    out.put({{2, 1},
             {1, at.latitude.hemisphere == HEMISPHERE_SOUTH},
             {7, at.latitude.degrees},
             {6, at.latitude.minutes},
             {10, at.latitude.fraction / 10u},
             {1, at.longitude.hemisphere == HEMISPHERE_WEST},
             {8, at.longitude.degrees},
             {6, at.longitude.minutes},
             {10, at.longitude.fraction / 10u}});
    if (!alarm) return out.put({{5, 0}});
    out.put({{9, clamped(at.courseDegrees, 359)},
             {8, clamped(at.speedKnots * 1852 / 1000, UINT8_MAX)},
             {4, 0}});
}

uint32_t unitsOf(const GeoPosPart& angle) {  // of 1/100000 degree
    return angle.degrees * 100000u + angle.minutes * 10000u / 6 + angle.fraction / 6u;
}
uint32_t qualityOf(const MptNetworkValues& network) {
    return clamped((network.quality - 9) / 2, 15);
}

uint32_t ageOf(const MptPosition& record) {
    constexpr uint64_t limitsMs[] = {2000, 10'000, 100'000};
    if (record.position.status != FIX_NONE) self.hasHadFix = true;
    if (!self.hasHadFix) return std::size(limitsMs);
    const uint64_t ageMs = osClock_Microseconds() / 1000 - record.receivedAtMs;
    return static_cast<uint32_t>(std::ranges::lower_bound(limitsMs, ageMs) - limitsMs);
}

void packLongPosition(BitWriter& out, const MptPosition& record) {
    const PositionBlock& at = record.position;
    const uint32_t longitude = unitsOf(at.longitude);
    const uint32_t accuracy = clamped(at.hdop * 10 + at.hdopTenths, 511);
    out.put({{8, 17}, {8, 0}});
    out.put({{5, at.hour}, {6, at.minute}, {6, at.second}, {1, 0}});
    out.put({{5, at.day}, {4, at.month}, {5, at.year}});
    out.put({{1, longitude >> 24},
             {3, ageOf(record)},
             {1, at.status == FIX_NONE},
             {1, at.longitude.hemisphere == HEMISPHERE_WEST},
             {1, at.latitude.hemisphere == HEMISPHERE_SOUTH},
             {9, clamped(at.courseDegrees, 359)}});
    out.put({{24, unitsOf(at.latitude)}, {24, longitude}, {8, clamped(at.speedKnots, UINT8_MAX)}});
    out.put({{4, qualityOf(record.network)}, {4, clamped(at.satellitesUsed, 15)}, {16, 0}});
    out.put({{1, record.hasAltitude}, {2, accuracy >> 7}, {13, clamped(at.altitudeMetres, 8191)}});
    out.put({{8, record.network.indicator}, {8, accuracy}});
}

void packNetworkReport(BitWriter& out, const MptNetworkValues& network) {
    constexpr uint16_t REPORT_BITS = 144;
    out.put({{8, REPORT_BITS / 8}, {8, network.indicator}});
    out.put({{5, network.hour}, {6, network.minute}, {6, network.second}, {7, 0}});
    out.put({{4, network.classes[0]}, {4, network.classes[1]}});
    out.put({{12, network.counter}, {3, network.counterFlags}, {1, 0}});
    out.put({{4, qualityOf(network)}, {4, 0}, {4, network.levels[0]}, {4, network.levels[1]}});
    out.put({{8, network.value}, {12, network.lastValue}});
    out.used = REPORT_BITS;
}

// --- Lists

// The second byte's upper six bits; HIGH: entry kinds, or the start, from 8 on.
enum ListFormat : uint8_t {
    LIST_DIGITS = 1,
    LIST_ADDRESSES = 2,
    LIST_ANSWER = 3,
    LIST_OTHER_ADDRESSES = 4,
    LIST_HIGH = 32,
};
constexpr uint8_t LOW_PLACES = 8;

void packAddresses(BitWriter& out, const GasRequest& list) {
    constexpr uint32_t HEAD_BITS = 11, ENTRY_BITS = 23;
    const uint32_t count = std::min(list.count, MOST_LISTED);
    const bool isOther = list.gasKind == GAS_GROUP_LIST;
    const uint32_t high = list.items[0].tag >= LOW_PLACES ? LIST_HIGH : 0;
    out.put({{8, count * ENTRY_BITS + HEAD_BITS},
             {6, high + (isOther ? LIST_OTHER_ADDRESSES : LIST_ADDRESSES)},
             {1, !isOther && list.flag},
             {3, count},
             {1, 0}});
    for (uint32_t i = 0; i < count; i++) {
        const TrunkAddressParts parts = trunkAddr_Split(list.items[i].address);
        out.put({{3, list.items[i].tag}, {7, parts.prefix}, {13, parts.ident}});
    }
}

uint8_t answerCount(uint8_t count, uint8_t start) {
    return std::min<uint8_t>({count, MOST_LISTED, uint8_t(LOW_PLACES - start % LOW_PLACES)});
}

void packAnswer(BitWriter& out, const GasRequest& list) {
    const uint8_t start = list.start == UINT8_MAX ? 0 : std::min<uint8_t>(list.start, 15);
    out.put({{8, 14},
             {6, (start >= LOW_PLACES ? uint32_t{LIST_HIGH} : 0) + LIST_ANSWER},
             {1, 0},
             {3, answerCount(list.count, start)},
             {1, 0},
             {3, start}});
}

void packTable(BitWriter& out, const GasRequest& list) {
    constexpr size_t ENTRIES = 2;
    for (size_t i = 0; i < ENTRIES; i++) {
        const TrunkAddressParts parts =
            i < list.count ? trunkAddr_Split(list.items[i].address) : TrunkAddressParts{};
        out.put({{8, parts.prefix}, {16, parts.ident}});
    }
}

void mpt_UnpackAddressList(BitReader& in, bool isLow, GasRequest* list) {
    in.take(1);
    for (auto& entry : std::span(list->items, list->count)) {
        entry.tag = static_cast<uint8_t>(in.take(3) + (isLow ? 0 : LOW_PLACES));
        const uint16_t prefix = in.take(7);
        entry.address = addressOf(prefix, in.take(13));
    }
}

// Idents of the own prefix, in four decimal digits.
void unpackDigits(BitReader& in, GasRequest* list) {
    for (auto& entry : std::span(list->items, list->count)) {
        entry.tag = static_cast<uint8_t>(in.take(4));
        uint16_t ident = 0;
        for (int digit = 0; digit < 4; digit++)
            ident = static_cast<uint16_t>(ident * 10 + in.take(4));
        entry.address = addressOf(ownAddress().prefix, ident);
    }
}

// --- For the call manager

MptPosition positionOf(const ReportBlock& report) {
    const RadioSnapshot& radio = report.snapshot;
    const uint64_t seconds = radio.timeMs / 1000;
    return {.position = report.fix.position,
            .hasAltitude = report.fix.hasGga,
            .receivedAtMs = report.fix.receivedAtMs,
            .network = {.quality = radio.signalLevel,
                        .indicator = radio.reportByte,
                        .hour = static_cast<uint8_t>(seconds / 3600 % 24),
                        .minute = static_cast<uint8_t>(seconds / 60 % 60),
                        .second = static_cast<uint8_t>(seconds % 60),
                        .classes = {radio.managerValues[0], radio.managerValues[1]},
                        .counter = radio.lastChannel,
                        .value = radio.triggerValue,
                        .lastValue = radio.channelValue}};
}

TrunkDataBlock buildReport(const ReportBlock* report, uint32_t type) {
    const MptPosition position = report ? positionOf(*report) : MptPosition{};
    return mpt_BuildPositionReport(report ? &position : nullptr, static_cast<MptReportType>(type));
}

size_t buildMessage(const ReportBlock* report, bool alarm, bool withAddress,
                    uint8_t (&message)[TRUNK_POSITION_MESSAGE_SIZE]) {
    const MptPosition position = report ? positionOf(*report) : MptPosition{};
    return mpt_BuildPositionMessage(report ? &position : nullptr, alarm, withAddress, message);
}

}  // namespace

constexpr SignallingQueryOps mptQueryOps{
    .classifyPayload = mpt_ClassifyDataHeader,
    .classifyBlock = mpt_ClassifyDataEvent,
    .blockSender = mpt_GetEventSender,
    .payloadSender = mpt_GetPayloadSender,
    .buildReport = buildReport,
    .buildMessage = buildMessage,
};

constexpr SignallingGasOps mptGasOps{
    .decode = mpt_DecodeListPayload,
    .encode = mpt_EncodeListPayload,
    .capacity = mpt_ListHeaderBits,
};

TrunkDataClass mpt_ClassifyDataHeader(std::span<const uint8_t> payload, uint32_t type,
                                      bool withAddress) {
    constexpr uint32_t TYPE_PLAIN = 2, TYPE_ADDRESSED = 5, TYPE_LONG = 6;
    if (payload.size() < 2) return TRUNK_CLASS_OTHER;
    if ((payload[0] & ~WITH_ADDRESS) != POSITION || !isQuestion(payload[1])) {
        const bool isLong =
            type == TYPE_LONG && payload[0] == 0 && payload[1] == FORMAT_LONG_QUESTION;
        return isLong ? TRUNK_CLASS_SETS_MODE : TRUNK_CLASS_OTHER;
    }
    const bool hasAddress = (payload[0] & WITH_ADDRESS) != 0;
    if (hasAddress != withAddress || type != (withAddress ? TYPE_ADDRESSED : TYPE_PLAIN)) {
        return TRUNK_CLASS_NOT_FOR_THIS;
    }
    if (withAddress && readAddress(payload.subspan(2)) != trunkAddr_Join(ownAddress())) {
        return TRUNK_CLASS_NOT_FOR_THIS;
    }
    return classOfQuestion(payload[1]);
}

TrunkDataClass mpt_ClassifyDataEvent(const TrunkDataBlock& message) {
    const uint8_t* bytes = message.data;  // the first counts those behind it
    if (message.dataType != TRUNK_DATA_BINARY) return TRUNK_CLASS_OTHER;
    if (bytes[0] == 2 && bytes[1] == POSITION && isQuestion(bytes[2])) {
        return classOfQuestion(bytes[2]);
    }
    const bool isLong = bytes[0] == 6 && bytes[1] == 0 && bytes[2] == FORMAT_LONG_QUESTION;
    return isLong ? TRUNK_CLASS_SETS_MODE : TRUNK_CLASS_OTHER;
}

ReportTarget mpt_GetPayloadSender(std::span<const uint8_t> payload) {
    return {.flag = payload[2] == 1, .address = readAddress(payload.subspan(3))};
}
ReportTarget mpt_GetEventSender(const TrunkDataBlock& message) {
    return mpt_GetPayloadSender(std::span(message.data).subspan(1));
}

TrunkDataBlock mpt_BuildPositionReport(const MptPosition* position, MptReportType type) {
    constexpr MptPosition none{.position = {.status = FIX_NONE}};
    TrunkDataBlock message{.dataType = TRUNK_DATA_BINARY, .dataLastBits = 8};
    BitWriter out{message.data};
    if (type == MPT_REPORT_LONG) {
        packLongPosition(out, position ? *position : none);
    } else if (type == MPT_REPORT_NETWORK || type == MPT_REPORT_NETWORK_AGAIN) {
        packNetworkReport(out, (position ? *position : none).network);
    } else {
        out.put({{8, 0}});
        mpt_PackShortPosition(out, position, type == MPT_REPORT_ALARM, false);
        message.data[0] = static_cast<uint8_t>(out.size());
    }
    message.dataLength = out.size();
    return message;
}

size_t mpt_BuildPositionMessage(const MptPosition* position, bool alarm, bool withAddress,
                                uint8_t (&message)[TRUNK_POSITION_MESSAGE_SIZE]) {
    std::ranges::fill(message, 0);
    BitWriter out{message};
    mpt_PackShortPosition(out, position, alarm, withAddress);
    return out.size();
}

bool mpt_EncodeListPayload(const GasRequest& list, TrunkDataBlock* out) {
    *out = {.dataType =
                list.gasKind == GAS_REGISTRATION_LIST ? TRUNK_DATA_BINARY : TRUNK_DATA_GROUP_LIST};
    BitWriter writer{out->data};
    switch (list.gasKind) {
        case GAS_SET_GROUPS:
        case GAS_GROUP_LIST:
            packAddresses(writer, list);
            break;
        case GAS_ASKS_LIST:
            packAnswer(writer, list);
            break;
        case GAS_REGISTRATION_LIST:
            packTable(writer, list);
            break;
        case GAS_NAMED_GROUP:
        case GAS_INVALID:
            break;
    }
    if (writer.used == 0) {
        sysErr_Record(354, list.gasKind);
        return false;
    }
    out->dataLength = writer.size();
    out->dataLastBits = static_cast<uint8_t>((writer.used - 1) % 8 + 1);
    return true;
}

bool mpt_DecodeListPayload(const TrunkDataBlock& message, GasRequest* out) {
    *out = {};
    BitReader in{message.data, 8};
    const uint16_t format = in.take(6);
    const bool flag = in.take(1) != 0;
    const uint8_t count = std::min(static_cast<uint8_t>(in.take(3)), MOST_LISTED);
    switch (format) {
        case LIST_DIGITS:
            *out = {.gasKind = GAS_SET_GROUPS, .flag = flag, .count = count};
            unpackDigits(in, out);
            return true;
        case LIST_ADDRESSES:
        case LIST_ADDRESSES + LIST_HIGH:
            *out = {.gasKind = GAS_SET_GROUPS, .flag = flag, .count = count};
            mpt_UnpackAddressList(in, format == LIST_ADDRESSES, out);
            return true;
        case LIST_ANSWER:
        case LIST_ANSWER + LIST_HIGH:
            in.take(1);
            out->gasKind = GAS_ASKS_LIST;
            out->start = static_cast<uint8_t>(in.take(3) + (format & LIST_HIGH ? LOW_PLACES : 0));
            out->count = answerCount(count, out->start);
            return true;
        case LIST_OTHER_ADDRESSES:
        case LIST_OTHER_ADDRESSES + LIST_HIGH:
            *out = {.gasKind = GAS_GROUP_LIST, .count = count};
            mpt_UnpackAddressList(in, false, out);
            return true;
    }
    sysErr_Record(862, message.data[1]);
    return false;
}
