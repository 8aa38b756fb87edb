#include "dmr/formats/dmrUdt.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "platform/sysErr.h"

namespace {

constexpr int ERROR_NOT_SENDABLE = 262;
constexpr int ERROR_SUB_FORMAT = 247;

constexpr uint8_t FILL = 0xFF;
constexpr size_t DATA_START = DMR_BLOCK_SIZE;  // all bits are counted from the header's first one
constexpr size_t CRC_SIZE = 2;

constexpr size_t dataSize(size_t blocks) { return blocks * DMR_BLOCK_SIZE - CRC_SIZE; }

constexpr BitMember<DmrUdt> headerBits[] = {
    {1, &DmrUdt::isGroup},          {2, &DmrUdt::ackRequested},
    {3, &DmrUdt::emergency},        {4, &DmrUdt::bit4},
    {9, 12, &DmrUdt::sap},          {13, 16, &DmrUdt::format},
    {17, 40, &DmrUdt::destination}, {41, 64, &DmrUdt::source},
    {65, 69, &DmrUdt::padNibbles},  {71, 72, &DmrUdt::appendedBlocks},  // less one
    {73, &DmrUdt::supplementary},   {74, &DmrUdt::protect},
    {75, 80, &DmrUdt::opcode}};

// --- Positions

constexpr BitMember<DmrPosReport> nmeaBits[] = {{97, &DmrPosReport::extra},
                                                {98, &DmrPosReport::north},
                                                {99, &DmrPosReport::east},
                                                {100, &DmrPosReport::valid},
                                                {101, 107, &DmrPosReport::speed},
                                                {108, 114, &DmrPosReport::latDegrees},
                                                {115, 120, &DmrPosReport::latMinutes},
                                                {121, 134, &DmrPosReport::latFraction},
                                                {135, 142, &DmrPosReport::lonDegrees},
                                                {143, 148, &DmrPosReport::lonMinutes},
                                                {149, 162, &DmrPosReport::lonFraction},
                                                {163, 167, &DmrPosReport::hour},
                                                {168, 173, &DmrPosReport::minute}};
constexpr BitMember<DmrPosReport> nmeaShortBits[] = {{174, 176, &DmrPosReport::tensOfSeconds}};
constexpr BitMember<DmrPosReport> nmeaLongBits[] = {{174, 179, &DmrPosReport::second}};
constexpr BitMember<DmrPosReport> nmeaSpeedBits[] = {{193, 199, &DmrPosReport::speed}};
constexpr BitMember<DmrPosReport> nmeaCourseBits[] = {{200, 208, &DmrPosReport::course}};

constexpr BitMember<DmrPosReport> ownBits[] = {
    {102, &DmrPosReport::valueA},         {103, &DmrPosReport::north},
    {104, &DmrPosReport::east},           {105, &DmrPosReport::valid},
    {106, 112, &DmrPosReport::speed},     {113, 119, &DmrPosReport::latDegrees},
    {120, 125, &DmrPosReport::latMinutes}};
constexpr BitMember<DmrPosReport> ownFractionBits[] = {
    {126, 136, &DmrPosReport::latFraction},   {137, 144, &DmrPosReport::lonDegrees},
    {145, 150, &DmrPosReport::lonMinutes},    {151, 161, &DmrPosReport::lonFraction},
    {162, 167, &DmrPosReport::directionCode}, {168, &DmrPosReport::valueB}};
constexpr BitMember<DmrPosReport> coarseBits[] = {{169, 172, &DmrPosReport::valueC},
                                                  {173, 176, &DmrPosReport::valueD}};
constexpr BitMember<DmrPosReport> altitudeBits[] = {
    {169, 176, &DmrPosReport::altitude}, {177, 182, &DmrPosReport::levelCode},
    {183, 192, &DmrPosReport::valueG},   {193, 202, &DmrPosReport::valueH},
    {203, 204, &DmrPosReport::ageClass}, {205, &DmrPosReport::notOwn},
    {209, 224, &DmrPosReport::source}};
constexpr BitMember<DmrPosReport> fineBits[] = {
    {126, 139, &DmrPosReport::latFraction}, {140, 147, &DmrPosReport::lonDegrees},
    {148, 153, &DmrPosReport::lonMinutes},  {154, 167, &DmrPosReport::lonFraction},
    {168, 176, &DmrPosReport::course},      {177, &DmrPosReport::valueB},
    {178, 185, &DmrPosReport::altitude},    {186, 191, &DmrPosReport::levelCode},
    {192, 201, &DmrPosReport::valueG},      {202, 211, &DmrPosReport::valueH},
    {212, 213, &DmrPosReport::ageClass},    {214, &DmrPosReport::notOwn},
    {215, 218, &DmrPosReport::valueC},      {219, 222, &DmrPosReport::valueD},
    {223, 227, &DmrPosReport::valueE},      {233, 248, &DmrPosReport::source}};

// --- Other records of the own format

constexpr BitField subFormat{96, 5};
constexpr BitMember<DmrUdtStatus> statusBits[] = {{102, 104, &DmrUdtStatus::value3},
                                                  {105, 128, &DmrUdtStatus::address},
                                                  {129, 136, &DmrUdtStatus::status}};
constexpr BitMember<DmrUdtVersion> versionBits[] = {{102, 104, &DmrUdtVersion::identity},
                                                    {105, 112, &DmrUdtVersion::versionA},
                                                    {113, 120, &DmrUdtVersion::versionB},
                                                    {121, 128, &DmrUdtVersion::versionC},
                                                    {129, 131, &DmrUdtVersion::position},
                                                    {132, &DmrUdtVersion::hasAlias},
                                                    {133, &DmrUdtVersion::hasDataAddress},
                                                    {134, 136, &DmrUdtVersion::unknown},
                                                    {137, 140, &DmrUdtVersion::valueD},
                                                    {141, 143, &DmrUdtVersion::valueE},
                                                    {144, &DmrUdtVersion::last}};
constexpr BitMember<DmrUdtRfStatus> rfStatusBits[] = {
    {103, 112, &DmrUdtRfStatus::rateA}, {113, 118, &DmrUdtRfStatus::levelA},
    {119, 128, &DmrUdtRfStatus::rateB}, {129, 140, &DmrUdtRfStatus::channel},
    {141, &DmrUdtRfStatus::slot},       {142, 147, &DmrUdtRfStatus::levelB},
    {148, 160, &DmrUdtRfStatus::age},   {161, 176, &DmrUdtRfStatus::count}};

constexpr BitMember<DmrPosReport> requestPointBits[] = {{103, &DmrPosReport::north},
                                                        {104, &DmrPosReport::east},
                                                        {105, 111, &DmrPosReport::latDegrees},
                                                        {112, 117, &DmrPosReport::latMinutes},
                                                        {118, 128, &DmrPosReport::latFraction},
                                                        {129, 136, &DmrPosReport::lonDegrees},
                                                        {137, 142, &DmrPosReport::lonMinutes},
                                                        {143, 153, &DmrPosReport::lonFraction}};
constexpr BitMember<DmrLocationRequest> requestBits[] = {{102, &DmrLocationRequest::flag},
                                                         {154, 160, &DmrLocationRequest::radiusKm},
                                                         {161, 170, &DmrLocationRequest::value},
                                                         {171, &DmrLocationRequest::immediate}};

constexpr BitField addressFlag{103, 1};
constexpr BitField addressCount{98, 6};
constexpr size_t FIRST_ADDRESS = DATA_START + 1;
constexpr size_t ADDRESS_SIZE = 3;
constexpr size_t NAMED_TEXT = FIRST_ADDRESS + ADDRESS_SIZE;

BitField addressBits(size_t index) {
    return {static_cast<uint16_t>(8 * (FIRST_ADDRESS + index * ADDRESS_SIZE)), 8 * ADDRESS_SIZE};
}
BitField characterBits(size_t index, uint16_t width) {
    return {static_cast<uint16_t>(8 * DATA_START + index * width), width};
}

using Blocks = std::span<const uint8_t>;

// --- Received data

// Half octets that the padding leaves; a wrong header can pad more than there is.
size_t nibblesOf(const DmrUdt& udt) {
    const size_t nibbles = 2 * dataSize(udt.appendedBlocks);
    return nibbles > udt.padNibbles ? nibbles - udt.padNibbles : 0;
}
size_t octetsOf(const DmrUdt& udt) { return (nibblesOf(udt) + 1) / 2; }

void copyOctets(Blocks blocks, size_t length, DmrUdt* udt) {
    udt->payloadLength = static_cast<uint8_t>(std::min(length, sizeof udt->octets));
    std::copy_n(&blocks[DATA_START], udt->payloadLength, udt->octets);
}

// The end is marked by a 0 and 1s up to the octet's end; octets of 1s follow.
void readBits(Blocks blocks, DmrUdt* udt) {
    copyOctets(blocks, dataSize(udt->appendedBlocks), udt);
    uint8_t& length = udt->payloadLength;
    while (length > 0 && udt->octets[length - 1] == FILL) udt->octets[--length] = 0;
    if (length == 0) return;
    uint8_t& last = udt->octets[length - 1];
    const int ones = std::countr_one(last);
    last = static_cast<uint8_t>(last & ~((2u << ones) - 1));
    if (ones == 7) {
        length--;
    } else {
        udt->lastOctetBits = static_cast<uint8_t>(7 - ones);
    }
}

void readAddresses(Blocks blocks, DmrUdt* udt) {
    DmrUdtAddresses& addresses = udt->addresses;
    if (dmrSys_ProtocolLevel() > 2) {
        addresses.flag = baseLib_BitFieldRead(addressFlag, blocks);
    } else {
        addresses.count6 = static_cast<uint8_t>(baseLib_BitFieldRead(addressCount, blocks));
    }
    udt->payloadLength = static_cast<uint8_t>(dataSize(udt->appendedBlocks));
    for (size_t i = 0; i < udt->payloadLength / ADDRESS_SIZE; i++) {
        addresses.list[i] = static_cast<uint32_t>(baseLib_BitFieldRead(addressBits(i), blocks));
    }
}

template <class Character, size_t Most>
void readCharacters(Blocks blocks, size_t count, uint16_t width, Character (&characters)[Most]) {
    for (size_t i = 0; i < std::min(count, Most); i++) {
        characters[i] =
            static_cast<Character>(baseLib_BitFieldRead(characterBits(i, width), blocks));
    }
}

void readPosition(Blocks blocks, DmrUdt* udt) {
    DmrPosReport* position = &udt->position;
    const uint32_t level = dmrSys_ProtocolLevel();
    position->format = DMR_POS_NMEA;
    baseLib_BitRecordRead(nmeaBits, blocks, position);
    udt->payloadLength = 24;
    if (udt->appendedBlocks == 1) return baseLib_BitRecordRead(nmeaShortBits, blocks, position);
    baseLib_BitRecordRead(nmeaLongBits, blocks, position);
    if (level == 1) baseLib_BitRecordRead(nmeaSpeedBits, blocks, position);
    if (level >= 1) baseLib_BitRecordRead(nmeaCourseBits, blocks, position);
}

void readOwnPosition(Blocks blocks, DmrPosFormat format, DmrPosReport* position) {
    position->format = format;
    baseLib_BitRecordRead(ownBits, blocks, position);
    if (format == DMR_POS_FINE) return baseLib_BitRecordRead(fineBits, blocks, position);
    baseLib_BitRecordRead(ownFractionBits, blocks, position);
    if (format == DMR_POS_COARSE) return baseLib_BitRecordRead(coarseBits, blocks, position);
    baseLib_BitRecordRead(altitudeBits, blocks, position);
}

void readLocationRequest(Blocks blocks, DmrLocationRequest* request) {
    DmrPosReport point{};
    baseLib_BitRecordRead(requestPointBits, blocks, &point);
    baseLib_BitRecordRead(requestBits, blocks, request);
    request->latitude = {point.latDegrees, point.latMinutes,
                         static_cast<uint16_t>(point.latFraction * 5),
                         point.north ? HEMISPHERE_NORTH : HEMISPHERE_SOUTH};
    request->longitude = {point.lonDegrees, point.lonMinutes,
                          static_cast<uint16_t>(point.lonFraction * 5),
                          point.east ? HEMISPHERE_EAST : HEMISPHERE_WEST};
}

// The text's length stands before it. The record's octets stay ended by a 0.
constexpr size_t TEXT_HEADER = 2;
void readText(Blocks blocks, DmrUdt* udt) {
    const size_t room = dataSize(udt->appendedBlocks) - TEXT_HEADER;
    const size_t length = std::min<size_t>(blocks[DATA_START + 1], room);
    std::copy_n(&blocks[DATA_START + TEXT_HEADER], length, udt->octets);
    udt->payloadLength = static_cast<uint8_t>(length + TEXT_HEADER);
}

void readOwnFormat(Blocks blocks, DmrUdt* udt) {
    udt->subFormat = static_cast<uint8_t>(baseLib_BitFieldRead(subFormat, blocks));
    switch (udt->subFormat) {
        case DMR_OWN_POSITION_COARSE:
            return readOwnPosition(blocks, DMR_POS_COARSE, &udt->position);
        case DMR_OWN_POSITION_ALTITUDE:
            return readOwnPosition(blocks, DMR_POS_ALTITUDE, &udt->position);
        case DMR_OWN_POSITION_FINE:
            return readOwnPosition(blocks, DMR_POS_FINE, &udt->position);
        case DMR_OWN_STATUS:
            return baseLib_BitRecordRead(statusBits, blocks, &udt->status);
        case DMR_OWN_VERSION:
            return baseLib_BitRecordRead(versionBits, blocks, &udt->version);
        case DMR_OWN_RF_STATUS:
            return baseLib_BitRecordRead(rfStatusBits, blocks, &udt->rfStatus);
        case DMR_OWN_LOCATION_REQUEST:
            return readLocationRequest(blocks, &udt->locationRequest);
    }
    if (udt->subFormat >= DMR_OWN_FIRST_TEXT && udt->subFormat <= DMR_OWN_LAST_TEXT) {
        readText(blocks, udt);
    }
}

void readNamedAddress(Blocks blocks, DmrUdt* udt) {
    DmrUdtNamedAddress& named = udt->named;
    named.flag = baseLib_BitFieldRead(addressFlag, blocks);
    named.address = static_cast<uint32_t>(baseLib_BitFieldRead(addressBits(0), blocks));
    const size_t octets = (octetsOf(*udt) + 1) / 2 * 2;  // characters of 16 bits
    const size_t header = NAMED_TEXT - DATA_START;
    const size_t length = octets > header ? octets - header : 0;
    std::copy_n(&blocks[NAMED_TEXT], length, named.text);
    udt->payloadLength = static_cast<uint8_t>(length + header);
}

void readPayload(Blocks blocks, DmrUdt* udt) {
    udt->lastOctetBits = 8;
    switch (udt->format) {
        case DMR_UDT_BITS:
            return readBits(blocks, udt);
        case DMR_UDT_ADDRESSES:
            return readAddresses(blocks, udt);
        case DMR_UDT_DIGITS:
            std::fill(std::begin(udt->octets), std::end(udt->octets), FILL);
            if (udt->padNibbles % 2) udt->lastOctetBits = 4;
            return copyOctets(blocks, octetsOf(*udt), udt);
        case DMR_UDT_TEXT_7:
            udt->payloadLength = static_cast<uint8_t>(nibblesOf(*udt) * 4 / 7);
            return readCharacters(blocks, udt->payloadLength, 7, udt->octets);
        case DMR_UDT_TEXT_8:
            return copyOctets(blocks, octetsOf(*udt), udt);
        case DMR_UDT_POSITION:
            return readPosition(blocks, udt);
        case DMR_UDT_IP_ADDRESS:
            if (udt->appendedBlocks > 2) {
                sysErr_Record(325, udt->appendedBlocks);
                return;
            }
            return copyOctets(blocks, udt->appendedBlocks == 1 ? 4 : 16, udt);
        case DMR_UDT_TEXT_16:
            udt->payloadLength = static_cast<uint8_t>(octetsOf(*udt));
            return readCharacters(blocks, udt->payloadLength / 2, 16, udt->characters);
        case DMR_UDT_SUPPLEMENTARY:
            return copyOctets(blocks, octetsOf(*udt), udt);
        case DMR_UDT_OWN:
            return readOwnFormat(blocks, udt);
        case DMR_UDT_ADDRESS_AND_TEXT:
            return readNamedAddress(blocks, udt);
        case DMR_UDT_LOCATION:
            return copyOctets(blocks, dataSize(udt->appendedBlocks), udt);
    }
}

bool finishUdt(Blocks blocks, DmrUdt* udt, DmrMsg* message) {
    udt->appendedBlocks++;
    readPayload(blocks, udt);
    const DmrAddressKind kind = udt->isGroup ? DMR_ADDRESS_GROUP : DMR_ADDRESS_UNIT;
    message->destMatch =
        dmrMsg_FilterAddress({.address = udt->destination, .kind = kind, .isDestination = true});
    message->srcMatch = dmrMsg_FilterAddress({.address = udt->source, .kind = DMR_ADDRESS_UNIT});
    return true;
}

// --- Data to be sent

// Each writes a payload and gives the number of bits that it takes.
using Data = std::span<uint8_t>;
constexpr size_t REFUSED = ~size_t{0};

size_t writeOctets(Data blocks, const DmrUdt& udt) {
    std::copy_n(udt.octets, udt.payloadLength, &blocks[DATA_START]);
    return udt.payloadLength * size_t{8};
}

size_t writeBits(Data blocks, const DmrUdt& udt) {
    const unsigned bits = udt.lastOctetBits;
    if (udt.payloadLength == 0 || bits < 1 || bits > 8) return REFUSED;
    writeOctets(blocks, udt);
    uint8_t* marker = &blocks[DATA_START + udt.payloadLength - (bits < 8 ? 1 : 0)];
    const unsigned kept = bits % 8;
    *marker = static_cast<uint8_t>((*marker & ~(0xFFu >> kept)) | 0x7Fu >> kept);
    return (udt.payloadLength + (bits < 8 ? size_t{0} : size_t{1})) * 8;
}

size_t writeAddresses(Data blocks, const DmrUdt& udt) {
    if (dmrSys_ProtocolLevel() > 2) {
        baseLib_BitFieldWrite(addressFlag, udt.addresses.flag, blocks);
    } else {
        baseLib_BitFieldWrite(addressCount, udt.addresses.count6, blocks);
    }
    for (size_t i = 0; i < udt.payloadLength / ADDRESS_SIZE; i++) {
        baseLib_BitFieldWrite(addressBits(i), udt.addresses.list[i], blocks);
    }
    return udt.payloadLength * size_t{8};
}

size_t writeDigits(Data blocks, const DmrUdt& udt) {
    const size_t bits = writeOctets(blocks, udt);
    if (udt.lastOctetBits != 4 || bits == 0) return bits;
    blocks[DATA_START + udt.payloadLength - 1] |= 0x0F;
    return bits - 4;
}

template <class Character>
size_t writeCharacters(Data blocks, size_t count, uint16_t width, const Character* characters) {
    for (size_t i = 0; i < count; i++) {
        baseLib_BitFieldWrite(characterBits(i, width), characters[i], blocks);
    }
    return count * width;
}

template <class Record, size_t Count>
size_t writeRecord(const BitMember<Record> (&layout)[Count], const Record& record, Data blocks) {
    baseLib_BitRecordWrite(layout, record, blocks);
    return layout[Count - 1].last - 8 * DATA_START;
}

size_t writePosition(Data blocks, const DmrUdt& udt) {
    constexpr uint8_t LONGEST_SHORT = 10;
    const uint32_t level = dmrSys_ProtocolLevel();
    baseLib_BitRecordWrite(nmeaBits, udt.position, blocks);
    if (udt.payloadLength <= LONGEST_SHORT) return writeRecord(nmeaShortBits, udt.position, blocks);
    writeRecord(nmeaLongBits, udt.position, blocks);
    if (level == 1) writeRecord(nmeaSpeedBits, udt.position, blocks);
    if (level >= 1) writeRecord(nmeaCourseBits, udt.position, blocks);
    constexpr size_t BLOCKS = 2, USED = nmeaCourseBits[0].last / 8;
    std::fill(&blocks[USED], &blocks[DATA_START + dataSize(BLOCKS)], FILL);
    return dataSize(BLOCKS) * 8;  // they are the format's own, and no padding
}

size_t writeOwnFormat(Data blocks, const DmrUdt& udt) {
    baseLib_BitFieldWrite(subFormat, udt.subFormat, blocks);
    switch (udt.subFormat) {
        case DMR_OWN_POSITION_COARSE:
            writeRecord(ownBits, udt.position, blocks);
            writeRecord(ownFractionBits, udt.position, blocks);
            return writeRecord(coarseBits, udt.position, blocks);
        case DMR_OWN_POSITION_ALTITUDE:
            writeRecord(ownBits, udt.position, blocks);
            writeRecord(ownFractionBits, udt.position, blocks);
            return writeRecord(altitudeBits, udt.position, blocks);
        case DMR_OWN_POSITION_FINE:
            writeRecord(ownBits, udt.position, blocks);
            return writeRecord(fineBits, udt.position, blocks);
        case DMR_OWN_STATUS:
            return writeRecord(statusBits, udt.status, blocks);
        case DMR_OWN_VERSION:
            return writeRecord(versionBits, udt.version, blocks);
        case DMR_OWN_RF_STATUS:
            return writeRecord(rfStatusBits, udt.rfStatus, blocks);
    }
    const bool isText = udt.subFormat >= DMR_OWN_FIRST_TEXT && udt.subFormat <= DMR_OWN_LAST_TEXT;
    if (!isText || udt.payloadLength < TEXT_HEADER) {
        sysErr_Record(ERROR_SUB_FORMAT, udt.subFormat);
        return REFUSED;
    }
    const size_t length = udt.payloadLength - TEXT_HEADER;
    blocks[DATA_START + 1] = static_cast<uint8_t>(length);
    std::copy_n(udt.octets, length, &blocks[DATA_START + TEXT_HEADER]);
    return udt.payloadLength * size_t{8};
}

size_t writeNamedAddress(Data blocks, const DmrUdt& udt) {
    constexpr size_t HEADER = NAMED_TEXT - DATA_START;
    if (udt.payloadLength < HEADER) return REFUSED;
    baseLib_BitFieldWrite(addressFlag, udt.named.flag, blocks);
    baseLib_BitFieldWrite(addressBits(0), udt.named.address, blocks);
    std::copy_n(udt.named.text, udt.payloadLength - HEADER, &blocks[NAMED_TEXT]);
    return udt.payloadLength * size_t{8};
}

size_t writePayload(Data blocks, const DmrUdt& udt) {
    constexpr size_t MOST_OCTETS = dataSize(DMR_MOST_BLOCKS - 1);
    constexpr size_t MOST_CHARACTERS_7 = MOST_OCTETS * 8 / 7;
    constexpr size_t IPV6 = 16;
    const size_t length = udt.payloadLength;
    if (udt.format == DMR_UDT_TEXT_7) {
        if (length > MOST_CHARACTERS_7) return REFUSED;
        return writeCharacters(blocks, length, 7, udt.octets);
    }
    if (length > MOST_OCTETS) return REFUSED;
    switch (udt.format) {
        case DMR_UDT_BITS:
            return writeBits(blocks, udt);
        case DMR_UDT_ADDRESSES:
            return writeAddresses(blocks, udt);
        case DMR_UDT_DIGITS:
            return writeDigits(blocks, udt);
        case DMR_UDT_POSITION:
            return writePosition(blocks, udt);
        case DMR_UDT_IP_ADDRESS:
            return length > IPV6 ? REFUSED : writeOctets(blocks, udt);
        case DMR_UDT_TEXT_16:
            return writeCharacters(blocks, length / 2, 16, udt.characters);
        case DMR_UDT_TEXT_8:
        case DMR_UDT_SUPPLEMENTARY:
        case DMR_UDT_LOCATION:
            return writeOctets(blocks, udt);
        case DMR_UDT_OWN:
            return writeOwnFormat(blocks, udt);
        case DMR_UDT_ADDRESS_AND_TEXT:
            return writeNamedAddress(blocks, udt);
    }
    return REFUSED;
}

size_t encodeUdt(const DmrMsgRow& row, const void* record, Data blocks) {
    DmrUdt udt = *static_cast<const DmrUdt*>(record);
    const size_t bits = writePayload(blocks, udt);
    const size_t octets = bits / 8 + (bits % 8 != 0);
    if (octets > dataSize(DMR_MOST_BLOCKS - 1)) {
        sysErr_Record(ERROR_NOT_SENDABLE, udt.format, udt.payloadLength);
        return 0;
    }
    size_t count = 1;
    while (octets > dataSize(count)) count++;
    std::fill(&blocks[DATA_START + octets], &blocks[DATA_START + dataSize(count)], FILL);

    udt.padNibbles = static_cast<uint8_t>((dataSize(count) * 8 - bits) / 4);
    udt.appendedBlocks = static_cast<uint8_t>(count - 1);
    udt.emergency = udt.protect = false;
    if (dmrSys_ProtocolLevel() <= 1) udt.bit4 = false;
    udt.sap = 0;
    udt.opcode = row.opcode;
    baseLib_BitRecordWrite(headerBits, udt, blocks);
    return 1 + count;
}

// --- A single block

constexpr BitMember<DmrUsbd> usbdBits[] = {{1, 4, &DmrUsbd::service},
                                           {5, 6, &DmrUsbd::field2},
                                           {7, &DmrUsbd::flag},
                                           {57, 80, &DmrUsbd::address}};
constexpr BitMember<DmrUsbd> usbdSentBits[] = {
    {1, 4, &DmrUsbd::service},         {5, 6, &DmrUsbd::field2},
    {7, 31, &DmrUsbd::longitude25},    {32, 55, &DmrUsbd::latitude24},
    {56, 58, &DmrUsbd::positionError}, {59, 65, &DmrUsbd::speed},
    {66, 69, &DmrUsbd::direction},     {70, 72, &DmrUsbd::value3},
    {73, 80, &DmrUsbd::value8}};

bool finishUsbd(Blocks blocks, DmrUsbd* usbd, DmrMsg* message) {
    if (usbd->flag) std::copy_n(&blocks[1], sizeof usbd->octets, usbd->octets);
    message->destMatch = dmrMsg_FilterAddress(
        {.address = usbd->address, .kind = DMR_ADDRESS_UNIT, .isDestination = true});
    return true;
}

size_t encodeUsbd(const DmrMsgRow&, const void* record, Data blocks) {
    const DmrUsbd& usbd = *static_cast<const DmrUsbd*>(record);
    if (usbd.service != 0) return 0;
    baseLib_BitRecordWrite(usbdSentBits, usbd, blocks);
    return 1;
}

constexpr DmrCodec udtReceived{sizeof(DmrUdt), dmrMsg_Decode<DmrUdt, finishUdt, headerBits>,
                               nullptr};
constexpr DmrCodec udtSent{sizeof(DmrUdt), nullptr, encodeUdt};
constexpr DmrBitCheck UDT{5, 4, 0};

constexpr DmrMsgRow rows[] = {
    {DMR_C_UDTHD, DMR_PDU_UDT, 0x1A, 0, DMR_ON_CONTROL, udtReceived, UDT},
    {DMR_C_DGNAHD, DMR_PDU_UDT, 0x24, 0, DMR_ON_CONTROL, udtReceived, UDT},
    {DMR_C_UDTHU, DMR_PDU_UDT, 0x1B, 0, DMR_ON_CONTROL, udtSent},
    {DMR_C_DGNAHU, DMR_PDU_UDT, 0x25, 0, DMR_ON_CONTROL, udtSent},
    {DMR_USBD,
     DMR_PDU_USBD,
     0,
     0,
     DMR_ON_CONTROL | DMR_ON_SECOND_SLOT,
     {sizeof(DmrUsbd), dmrMsg_Decode<DmrUsbd, finishUsbd, usbdBits>, encodeUsbd}},
};

// --- How much fits

constexpr int16_t ANY = 0x7FFF;
struct BlockRow {
    uint8_t dataKind;
    int16_t most[4];  // in one block, in two...
    int error;        // of more; it counts as one block then
};
constexpr BlockRow blockRows[] = {
    {TRUNK_DATA_BITS, {79, 175, 271, 367}, 0},
    {TRUNK_DATA_DIGITS, {20, 44, 68, ANY}, 0},
    {TRUNK_DATA_TEXT_7, {11, 25, 38, ANY}, 0},
    {TRUNK_DATA_TEXT_8, {10, 22, 34, ANY}, 0},
    {TRUNK_DATA_TEXT_16, {10, 22, 34, ANY}, 0},
    {TRUNK_DATA_BINARY, {79, 175, 271, 367}, 0},
    {TRUNK_DATA_NMEA, {10, ANY}, 0},
    {TRUNK_DATA_GROUP_LIST, {10, 22, 34, 46}, 1475},
    {TRUNK_DATA_IP_ADDRESS, {15, ANY}, 0},
    {TRUNK_DATA_ADDRESSES, {10, 22, 34, 46}, 1506},
    {TRUNK_DATA_POSITION_COARSE, {ANY}, 0},
    {TRUNK_DATA_POSITION_ALTITUDE, {-1, ANY}, 0},
    {19, {ANY}, 0},
    {TRUNK_DATA_BOARD_NAME, {10, 22, 34, 46}, 1506},
    {TRUNK_DATA_VERSION_TEXT, {10, 22, 34, 46}, 1506},
    {TRUNK_DATA_DATABASE_NUMBER, {10, 22, 34, 46}, 1506},
    {TRUNK_DATA_ALIAS, {10, 22, 34, 46}, 1506},
    {TRUNK_DATA_VERSION, {10, 22, 34, 46}, 1506},
    {26, {6, 18, 30, ANY}, 0},
    {TRUNK_DATA_LOCATION, {10, 22, 34, ANY}, 0},
    {TRUNK_DATA_POSITION_FINE, {-1, ANY}, 0},
};

}  // namespace

uint8_t dmrUdt_BlockCount(uint32_t dataKind, int count, int extra) {
    for (const BlockRow& row : blockRows) {
        if (row.dataKind != dataKind) continue;
        if (dataKind == TRUNK_DATA_BITS || dataKind == TRUNK_DATA_BINARY)
            count = (count - 1) * 8 + extra;
        if (dataKind == TRUNK_DATA_DIGITS) count = (count - 1) * 2 + extra / 4;
        for (uint8_t blocks = 1; blocks <= std::size(row.most); blocks++) {
            if (count <= row.most[blocks - 1]) return blocks;
        }
        if (row.error != 0) sysErr_Record(row.error, count);
        return 1;
    }
    sysErr_Record(1528, dataKind);
    return 1;
}

constinit const std::span<const DmrMsgRow> dmrUdt_rows = rows;
