#include "dmr/calls/dmrUdtRecords.h"

#include <algorithm>

namespace {

template <class Field>
void append(TrunkDataBlock* block, Field field) {
    static_assert(sizeof field <= 2);
    if constexpr (sizeof field == 2) block->data[block->dataLength++] = field >> 8;
    block->data[block->dataLength++] = static_cast<uint8_t>(field);
}
template <class... Fields>
TrunkDataBlock record(TrunkDataType type, Fields... fields) {
    TrunkDataBlock block{.dataType = type, .dataLastBits = 8};
    (append(&block, fields), ...);
    return block;
}
constexpr uint16_t UNUSED_WORD = 0;
uint8_t octet(uint32_t value, unsigned number) { return static_cast<uint8_t>(value >> 8 * number); }

template <class Field>
void take(const uint8_t* data, size_t* place, Field* field) {
    if constexpr (sizeof *field == 2) {
        *place += *place % 2 + 2;
        *field = static_cast<uint16_t>(data[*place - 2] << 8 | data[*place - 1]);
    } else {
        *field = data[(*place)++];
    }
}
template <class... Fields>
void read(const TrunkDataBlock& block, Fields&... fields) {
    size_t place = 0;
    (take(block.data, &place, &fields), ...);
}

TrunkDataBlock dmrUdtRec_Position1(const DmrPosReport& p) {
    return record(TRUNK_DATA_POSITION_COARSE, p.valueA, p.north, p.east, p.valid, p.speed,
                  p.latDegrees, p.latMinutes, p.latFraction, p.lonDegrees, p.lonMinutes,
                  p.lonFraction, p.directionCode, p.valueB, p.valueC, p.valueD, UNUSED_WORD);
}
TrunkDataBlock dmrUdtRec_Position2(const DmrPosReport& p) {
    return record(TRUNK_DATA_POSITION_ALTITUDE, p.valueA, p.north, p.east, p.valid, p.speed,
                  p.latDegrees, p.latMinutes, p.latFraction, p.lonDegrees, p.lonMinutes,
                  p.lonFraction, p.directionCode, p.valueB, p.altitude, p.levelCode, p.valueG,
                  UNUSED_WORD, p.valueH, p.ageClass, p.notOwn, p.source);
}
TrunkDataBlock dmrUdtRec_Position12(const DmrPosReport& p) {
    return record(TRUNK_DATA_POSITION_FINE, p.valueA, p.north, p.east, p.valid, p.speed,
                  p.latDegrees, p.latMinutes, p.latFraction, p.lonDegrees, p.lonMinutes,
                  p.lonFraction, octet(p.course, 0), p.valueB, p.altitude, p.levelCode, p.valueG,
                  UNUSED_WORD, p.valueH, p.ageClass, p.notOwn, p.valueC, p.valueD, p.valueE,
                  octet(p.source, 1));
}
TrunkDataBlock dmrUdtRec_Version(const DmrUdtVersion& v) {
    return record(TRUNK_DATA_VERSION, v.identity, v.versionA, v.versionB, v.versionC, v.position,
                  v.hasAlias, v.hasDataAddress, v.unknown, v.valueD, v.valueE, v.last);
}
TrunkDataBlock dmrUdtRec_RfStatus(const DmrUdtRfStatus& s) {
    return record(TRUNK_DATA_RF_STATUS, s.rateA, s.levelA, s.rateB, s.channel, s.slot, s.levelB,
                  s.age, s.count);
}

TrunkDataBlock identityText(const DmrUdt& udt) {
    constexpr uint16_t BEFORE_TEXT = 2;
    const uint32_t type = TRUNK_DATA_BOARD_NAME + udt.subFormat - DMR_OWN_FIRST_TEXT;
    TrunkDataBlock block = dmrUdtRec_Octets(static_cast<TrunkDataType>(type), udt);
    block.dataLength -= BEFORE_TEXT;
    return block;
}

TrunkDataBlock positionBesideSpeech(uint32_t kind, const DmrLcPosition& p) {
    switch (kind) {
        case DMR_LC_POSITION_A1:
            return record(TRUNK_DATA_SPEECH_A1, p.part, p.valid, p.north, p.latDegrees,
                          p.latMinutes, p.latFraction, p.east, p.lonDegrees, p.lonMinutes,
                          p.lonFraction);
        case DMR_LC_POSITION_A2:
            return record(TRUNK_DATA_SPEECH_A2, p.part, p.valid, p.course, p.speed);
        case DMR_LC_POSITION_B2:
            return record(TRUNK_DATA_SPEECH_B2, p.part, p.valueA, p.valid, p.valueB,
                          p.directionCode, p.speed, p.levelCode, p.valueC, p.valueD, p.valueE);
        case DMR_LC_POSITION_C2:
            return record(TRUNK_DATA_SPEECH_C2, p.part, p.valueA, p.valid, p.valueB,
                          p.directionCode, p.speed, p.levelCode, p.notOwn, p.altitude, p.ageClass,
                          p.valueG, p.valueH);
    }
    return record(kind == DMR_LC_POSITION_B1 ? TRUNK_DATA_SPEECH_B1 : TRUNK_DATA_SPEECH_C1, p.part,
                  p.valueA, p.valid, p.valueB, p.north, p.east, p.latDegrees, p.latMinutes,
                  p.latFraction, p.lonDegrees, p.lonMinutes, p.lonFraction);
}

}  // namespace

TrunkDataBlock dmrUdtRec_Nmea(const DmrPosReport& p) {
    return record(TRUNK_DATA_NMEA, p.extra, p.north, p.east, p.valid, p.speed, UNUSED_WORD,
                  p.latDegrees, p.latMinutes, p.latFraction, p.lonDegrees, p.lonMinutes,
                  p.lonFraction, p.hour, p.minute, p.second);
}

TrunkDataBlock dmrUdtRec_OwnFormat(const DmrUdt& udt) {
    switch (udt.subFormat) {
        case DMR_OWN_POSITION_COARSE:
            return dmrUdtRec_Position1(udt.position);
        case DMR_OWN_POSITION_ALTITUDE:
            return dmrUdtRec_Position2(udt.position);
        case DMR_OWN_POSITION_FINE:
            return dmrUdtRec_Position12(udt.position);
        case DMR_OWN_VERSION:
            return dmrUdtRec_Version(udt.version);
        case DMR_OWN_RF_STATUS:
            return dmrUdtRec_RfStatus(udt.rfStatus);
    }
    const bool isText = udt.subFormat >= DMR_OWN_FIRST_TEXT && udt.subFormat <= DMR_OWN_LAST_TEXT;
    return isText ? identityText(udt) : TrunkDataBlock{.dataType = TRUNK_DATA_UNKNOWN};
}

TrunkDataBlock dmrUdtRec_LinkControl(const DmrMsg& linkControl) {
    if (linkControl.kind != DMR_LC_GPS_INFO) {
        return positionBesideSpeech(linkControl.kind, dmrMsg_Fields<DmrLcPosition>(linkControl));
    }
    const auto& p = dmrMsg_Fields<DmrLcGpsInfo>(linkControl);
    return record(TRUNK_DATA_SPEECH_GPS_INFO, p.positionError, octet(p.longitude, 3),
                  octet(p.longitude, 2), octet(p.longitude, 1), octet(p.longitude, 0),
                  octet(p.latitude, 2), octet(p.latitude, 1), octet(p.latitude, 0));
}

TrunkDataBlock dmrUdtRec_Octets(TrunkDataType type, const DmrUdt& udt) {
    TrunkDataBlock block{.dataType = type, .dataLastBits = udt.lastOctetBits};
    block.dataLength = std::min<uint16_t>(udt.payloadLength, sizeof udt.octets);
    std::copy_n(udt.octets, block.dataLength, block.data);
    return block;
}

uint8_t dmrUdtRec_DigitCount(const DmrUdt& udt) {
    if (udt.payloadLength == 0) return 0;
    return static_cast<uint8_t>(2 * udt.payloadLength - (udt.lastOctetBits < 8));
}

TrunkDataBlock dmrUdtRec_Digits(const DmrUdt& udt) {
    TrunkDataBlock block = record(TRUNK_DATA_DIGITS);
    for (size_t i = 0; i < dmrUdtRec_DigitCount(udt); i++) {
        append<uint8_t>(&block, i % 2 ? udt.octets[i / 2] & 0xF : udt.octets[i / 2] >> 4);
    }
    return block;
}

TrunkDataBlock dmrUdtRec_Characters(const DmrUdt& udt) {
    TrunkDataBlock block = record(TRUNK_DATA_TEXT_16);
    for (size_t i = 0; i < udt.payloadLength / 2u; i++) append(&block, udt.characters[i]);
    return block;
}

DmrPosReport dmrUdtRec_ReadPosition(DmrPosFormat format, const TrunkDataBlock& block) {
    DmrPosReport p{.format = format};
    if (format == DMR_POS_NMEA) {
        read(block, p.extra, p.north, p.east, p.valid, p.speed, p.course, p.latDegrees,
             p.latMinutes, p.latFraction, p.lonDegrees, p.lonMinutes, p.lonFraction, p.hour,
             p.minute, p.second, p.tensOfSeconds);
    } else if (format == DMR_POS_COARSE) {
        read(block, p.valueA, p.north, p.east, p.valid, p.speed, p.latDegrees, p.latMinutes,
             p.latFraction, p.lonDegrees, p.lonMinutes, p.lonFraction, p.directionCode, p.valueB,
             p.valueC, p.valueD);
    } else if (format == DMR_POS_ALTITUDE) {
        read(block, p.valueA, p.north, p.east, p.valid, p.speed, p.latDegrees, p.latMinutes,
             p.latFraction, p.lonDegrees, p.lonMinutes, p.lonFraction, p.directionCode, p.valueB,
             p.altitude, p.levelCode, p.valueG, p.valueF, p.valueH, p.ageClass, p.notOwn, p.source);
    } else {
        read(block, p.valueA, p.north, p.east, p.valid, p.speed, p.latDegrees, p.latMinutes,
             p.latFraction, p.lonDegrees, p.lonMinutes, p.lonFraction, p.course, p.valueB,
             p.altitude, p.levelCode, p.valueG, p.valueF, p.valueH, p.ageClass, p.notOwn, p.valueC,
             p.valueD, p.valueE, p.source);
    }
    return p;
}
