#include "dmr/calls/dmrAppended.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "dmr/calls/dmrCall.h"
#include "dmr/calls/dmrRequests.h"
#include "dmr/calls/dmrUdtRecords.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "pers/interface/callMessages.h"
#include "platform/BaseLibrary/textCodec.h"
#include "platform/osVersion.h"
#include "storage/config/paramEdit.h"
#include "storage/flash/flash.h"
#include "trunking/hunting/huntQuality.h"
#include "trunking/system/huntFlags.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr uint8_t MOST_OCTETS = 46;  // of four blocks
constexpr uint8_t OCTETS_OF_FIRST_BLOCK = 10;
constexpr uint8_t IPV4 = 4, IPV6 = 16;
constexpr uint8_t RECORD_LENGTH = 5;  // of a status, a version and an RF status

DmrUdt newItem(DmrUdtFormat format, uint32_t destination, bool isGroup = false) {
    DmrUdt item{};
    item.format = format;
    item.destination = destination;
    item.isGroup = isGroup;
    item.source = dmrCall_OwnUnit();
    item.lastOctetBits = 8;
    return item;
}

// What is too long keeps its length, so that the codec refuses it: half a message is none.
void setOctets(DmrUdt* item, const uint8_t* octets, size_t length) {
    item->payloadLength = static_cast<uint8_t>(std::min<size_t>(length, UINT8_MAX));
    std::copy_n(octets, std::min(length, sizeof item->octets), item->octets);
}

void countBlocks(DmrUdt* item, uint32_t dataType) {
    item->appendedBlocks =
        dmrUdt_BlockCount(dataType, item->payloadLength, item->lastOctetBits) - 1;
}

// --- Parties

uint8_t droppedDigits(const TrunkAddressBlock& party) {
    const bool drops = dmrTrunkCfg_DigitsMayBeLeftOut() && party.digitFormat % 2 == 0;
    return drops ? std::min(party.digitFormat, party.digitCount) : 0;
}

DmrUdt digitsItem(const TrunkAddressBlock& party) {
    if (dmrTrunkCfg_DigitsMayBeLeftOut() && party.digitFormat % 2)
        sysErr_Record(122, party.digitFormat);
    DmrUdt item = newItem(DMR_UDT_DIGITS, dmrReq_GatewayTarget(party.form, 0));
    const uint8_t count = dmrItem_SentDigits(party);
    const std::span<const uint8_t> digits =
        std::span(party.digits).subspan(droppedDigits(party) / 2);
    setOctets(&item, digits.data(), std::min<size_t>((count + 1) / 2, digits.size()));
    if (count % 2) item.lastOctetBits = 4;
    return item;
}

DmrUdt addressItem(uint32_t address, bool isGroup) {
    DmrUdt item =
        newItem(DMR_UDT_ADDRESSES, isGroup ? dmrReq_AllUnits() : DMR_GATEWAY_UNIT, isGroup);
    item.addresses = {.list = {address}};
    item.payloadLength = OCTETS_OF_FIRST_BLOCK;
    return item;
}

// --- Short data

void dmrAddr_PackDigits(DmrUdt* item, std::span<const uint8_t> digits) {
    constexpr uint8_t FILLER = 0xF;
    digits = digits.first(std::min<size_t>(digits.size(), 2 * sizeof item->octets));
    for (size_t i = 0; i < digits.size(); i += 2) {
        const uint8_t low = i + 1 < digits.size() ? digits[i + 1] & 0xF : FILLER;
        item->octets[item->payloadLength++] = static_cast<uint8_t>(digits[i] << 4 | low);
    }
    if (digits.size() % 2) item->lastOctetBits = 4;
}

void setCharacters(DmrUdt* item, std::span<const uint8_t> octets) {
    item->payloadLength = static_cast<uint8_t>(octets.size());
    for (size_t i = 0; i < std::min(octets.size() / 2, std::size(item->characters)); i++) {
        item->characters[i] = static_cast<uint16_t>(octets[2 * i] << 8 | octets[2 * i + 1]);
    }
}

struct PositionLayout {
    TrunkDataType dataType;
    DmrPosFormat report;
    DmrUdtFormat format;
    uint8_t subFormat;
    uint8_t length;
};
constexpr PositionLayout positionLayouts[] = {  // in the order of the setting
    {TRUNK_DATA_NMEA, DMR_POS_NMEA, DMR_UDT_POSITION, 0, 11},
    {TRUNK_DATA_POSITION_COARSE, DMR_POS_COARSE, DMR_UDT_OWN, DMR_OWN_POSITION_COARSE, 10},
    {TRUNK_DATA_POSITION_ALTITUDE, DMR_POS_ALTITUDE, DMR_UDT_OWN, DMR_OWN_POSITION_ALTITUDE, 16},
    {TRUNK_DATA_LOCATION, DMR_POS_LOCATION, DMR_UDT_LOCATION, 0, 10},
    {TRUNK_DATA_POSITION_FINE, DMR_POS_FINE, DMR_UDT_OWN, DMR_OWN_POSITION_FINE, 19}};

const PositionLayout& layoutOf(uint32_t dataType) {
    for (const PositionLayout& layout : positionLayouts) {
        if (layout.dataType == dataType) return layout;
    }
    const uint8_t setting = dmrTrunkCfg_UdtFormatSelect();
    if (setting < std::size(positionLayouts)) return positionLayouts[setting];
    sysErr_Record(678, setting);
    return positionLayouts[0];
}

DmrUdt terminalPosition(uint32_t destination, bool isGroup, const TrunkDataBlock& block) {
    constexpr uint16_t NMEA_WITH_COURSE = 24;
    const DmrPosReport report = dmrUdtRec_ReadPosition(layoutOf(block.dataType).report, block);
    return dmrItem_BuildPosition(report, isGroup, destination,
                                 block.dataLength == NMEA_WITH_COURSE);
}

DmrUdt plainData(DmrUdtFormat format, uint32_t destination, bool isGroup,
                 const TrunkDataBlock& block) {
    DmrUdt item = newItem(format, destination, isGroup);
    const std::span data(block.data, std::min<size_t>(block.dataLength, sizeof block.data));
    if (format == DMR_UDT_DIGITS) {
        dmrAddr_PackDigits(&item, data);
    } else if (format == DMR_UDT_TEXT_16) {
        setCharacters(&item, data);
    } else {
        setOctets(&item, data.data(), data.size());
        if (format != DMR_UDT_LOCATION) item.lastOctetBits = block.dataLastBits;
    }
    countBlocks(&item, block.dataType);
    return item;
}

DmrUdt dataItem(uint32_t destination, bool isGroup, const TrunkDataBlock& block) {
    const uint32_t type = block.dataType;
    switch (type) {
        case TRUNK_DATA_BITS:
        case TRUNK_DATA_BINARY:
            return plainData(DMR_UDT_BITS, destination, isGroup, block);
        case TRUNK_DATA_DIGITS:
            return plainData(DMR_UDT_DIGITS, destination, isGroup, block);
        case TRUNK_DATA_TEXT_7:
            return plainData(DMR_UDT_TEXT_7, destination, isGroup, block);
        case TRUNK_DATA_TEXT_8:
            return plainData(DMR_UDT_TEXT_8, destination, isGroup, block);
        case TRUNK_DATA_TEXT_16:
            return plainData(DMR_UDT_TEXT_16, destination, isGroup, block);
        case TRUNK_DATA_LOCATION:
            return plainData(DMR_UDT_LOCATION, destination, isGroup, block);
        case TRUNK_DATA_NMEA:
        case TRUNK_DATA_POSITION_COARSE:
        case TRUNK_DATA_POSITION_ALTITUDE:
        case TRUNK_DATA_POSITION_FINE:
            return terminalPosition(destination, isGroup, block);
    }
    if (type < TRUNK_DATA_BOARD_NAME || type > TRUNK_DATA_RF_STATUS) {
        sysErr_Record(462, type);
        return {};
    }
    if (destination == 0) {
        destination = type == TRUNK_DATA_RF_STATUS ? DMR_GATEWAY_RF_STATUS : DMR_GATEWAY_IDENTITY;
    }
    return dmrItem_BuildIdentity(block.dataType, destination, isGroup);
}

// --- What the radio tells about itself

constexpr size_t IDENTITY_TEXT_SIZE = 45;  // with its end mark
using IdentityText = char[IDENTITY_TEXT_SIZE];

void dmrItem_AliasText(IdentityText& text) {
    if (!dmrTrunkCfg_AliasPresent()) return;
    char alias[DMR_ALIAS_SIZE];
    dmrTrunkCfg_CopyAlias(alias);
    const TextStatus status =
        baseLib_TextConvertFill({text, sizeof text}, TEXT_CODEC_UTF8, TEXT_CODEC_CODEPAGE, alias);
    if (status != TEXT_OK) sysErr_Record(89, status);
}

void setIdentityText(DmrUdt* item, TrunkDataType what) {
    constexpr size_t BEFORE_TEXT = 2;
    IdentityText text{};
    if (what == TRUNK_DATA_BOARD_NAME) {
        baseLib_StrlcpyUtf8(text, flash_BoardName(), sizeof text);
    } else if (what == TRUNK_DATA_VERSION_TEXT) {
        baseLib_StrlcpyUtf8(text, baseLib_VersionString(), sizeof text);
    } else if (what == TRUNK_DATA_DATABASE_NUMBER) {
        snprintf(text, sizeof text, "%" PRIu32, paramDb_Db3Value());
    } else {
        dmrItem_AliasText(text);
    }
    std::ranges::copy(text, item->octets);
    item->payloadLength = static_cast<uint8_t>(strlen(text) + BEFORE_TEXT);
    countBlocks(item, what);
}

void setVersionNumbers(DmrUdtVersion* record) {
    ParsedVersion version;
    if (!baseLib_VersionParse(&version)) return;
    const auto set = [record](uint32_t a, uint32_t b, uint32_t c) {
        record->versionA = static_cast<uint8_t>(a);
        record->versionB = static_cast<uint8_t>(b);
        record->versionC = static_cast<uint8_t>(c);
    };
    switch (version.scheme) {
        case VERSION_DOTTED:
            return set(version.major, version.minor, version.patch);
        case VERSION_YEAR:
            return set(version.major / 100, version.major % 100, version.patch);
        case VERSION_TEXT:
            return set(99, version.build / 100, version.build % 100);
    }
    sysErr_FatalStop(version.scheme);
}

DmrUdtVersion dmrItem_VersionRecord() {
    constexpr uint8_t HAS_POSITION = 2;
    const DmrPosMeasurement measurement = dmrPos_CopyStoredMeasurement();
    DmrUdtVersion record{.position = dmrPos_IsAvailable() ? HAS_POSITION : uint8_t{0},
                         .hasAlias = dmrTrunkCfg_AliasPresent(),
                         .hasDataAddress = dmrTrunkCfg_HasDataAddress(),
                         .unknown = 1,
                         .valueD = static_cast<uint8_t>(measurement.valueD),
                         .valueE = measurement.valueE,
                         .last = true};
    if (dmrTrunkCfg_IdentityOption()) record.identity = hunt_IsGroupsFormOne() ? 2 : 1;
    setVersionNumbers(&record);
    return record;
}

uint8_t levelCode(int16_t level) {
    const int dbm = level / 10;
    return dbm == 0 ? 0 : static_cast<uint8_t>(std::clamp(dbm + 120, 0, 63));
}
uint16_t perMille(uint16_t figure) { return figure == HUNT_NO_FIGURE ? 1001 : figure / 10; }

DmrUdtRfStatus dmrItem_RfStatusRecord() {
    constexpr uint16_t OLDEST_S = 8191;
    int16_t payloadLevel = 0;
    uint16_t payloadChannel = 0;
    const uint16_t ageS = hunt_GetTrafficSnapshot(&payloadLevel, &payloadChannel);
    return {.rateA = perMille(hunt_GetErrorRate()),
            .levelA = levelCode(hunt_GetSignalLevel()),
            .rateB = perMille(hunt_GetAverageB(0)),
            .channel = hunt_ChannelOf(payloadChannel),
            .slot = (payloadChannel & HUNT_KEY_SLOTS) != HUNT_KEY_SLOT_1,
            .levelB = levelCode(payloadLevel),
            .age = std::min(ageS, OLDEST_S),
            .count = pers_ReadRequestCount(true)};
}

}  // namespace

TrunkAddressBlock dmrAddr_FromTrunkAddress(TrunkAddress address) {
    switch (address.value) {
        case DMR_GATEWAY_PSTN:
        case DMR_GATEWAY_PSTN_OFFSET:
            return {.form = TRUNK_FORM_PSTN, .address = dmrCall_Address(0)};
        case DMR_GATEWAY_PABX:
        case DMR_GATEWAY_PABX_OFFSET:
            return {.form = TRUNK_FORM_PABX, .address = dmrCall_Address(0)};
    }
    return trunkAddr_Block(address);
}

bool dmrAddr_IsGateway(uint32_t address) { return address >= DMR_GATEWAY_PSTN; }

bool dmrAddr_IsPlainAddress(uint32_t address) {
    return address != DMR_GATEWAY_PSTN && address != DMR_GATEWAY_PABX && address != DMR_GATEWAY_IP;
}

// A payload is only read in the format that it has.
bool dmrAddr_FromGatewayUdt(const DmrUdt& udt, TrunkAddressBlock* party) {
    *party = {};
    switch (udt.source) {
        case DMR_GATEWAY_PSTN:
        case DMR_GATEWAY_PABX:
            if (udt.format != DMR_UDT_DIGITS) return false;
            party->form = udt.source == DMR_GATEWAY_PSTN ? TRUNK_FORM_PSTN : TRUNK_FORM_PABX;
            party->digitCount = dmrUdtRec_DigitCount(udt);
            std::copy_n(udt.octets, std::min(udt.payloadLength, MOST_OCTETS), party->digits);
            return true;
        case DMR_GATEWAY_IP:
            if (udt.format != DMR_UDT_IP_ADDRESS) return false;
            if (udt.payloadLength != IPV4 && udt.payloadLength != IPV6) return false;
            party->form = TRUNK_FORM_IP;
            party->ip.isV6 = udt.payloadLength == IPV6;
            std::copy_n(udt.octets, udt.payloadLength, party->ip.octets);
            return true;
        case DMR_GATEWAY_UNIT:
        case DMR_GATEWAY_OLD_GROUP:
        case DMR_GATEWAY_GROUP:
        case DMR_GATEWAY_DIVERSION:
            if (udt.format != DMR_UDT_ADDRESSES) return false;
            *party = trunkAddr_Block(dmrCall_Address(udt.addresses.list[0]));
            return true;
    }
    return false;
}

uint8_t dmrItem_SentDigits(const TrunkAddressBlock& party) {
    return party.digitCount - droppedDigits(party);
}

DmrUdt dmrItem_BuildAddress(const TrunkAddressBlock& party, uint16_t callFlags) {
    DmrUdt item{};
    switch (party.form) {
        case TRUNK_FORM_ADDRESS:
            item = addressItem(party.address.value, callFlags & TRUNK_FLAG_GROUP);
            break;
        case TRUNK_FORM_PSTN:
        case TRUNK_FORM_PABX:
            item = digitsItem(party);
            break;
        case TRUNK_FORM_IP:
            item = newItem(DMR_UDT_IP_ADDRESS, DMR_GATEWAY_IP);
            setOctets(&item, party.ip.octets, party.ip.isV6 ? IPV6 : IPV4);
            break;
        case TRUNK_FORM_NONE:
        case TRUNK_FORM_UNNAMED:
        case TRUNK_FORM_EXTENSION:
        case TRUNK_FORM_ANONYMOUS:
            sysErr_Record(182, party.form);
            return item;
    }
    item.supplementary = true;
    return item;
}

DmrUdt dmrItem_BuildPosition(const DmrPosReport& report, bool isGroup, uint32_t destination,
                             bool isLong) {
    constexpr uint8_t SHORT_NMEA = 9;
    DmrUdt item = newItem(DMR_UDT_BITS, destination, isGroup);
    item.supplementary = destination == DMR_GATEWAY_SUPPLEMENTARY;
    const auto* layout = std::ranges::find(positionLayouts, report.format, &PositionLayout::report);
    if (layout == std::end(positionLayouts)) {
        sysErr_Record(590, report.format);
        return item;
    }
    item.format = layout->format;
    item.subFormat = layout->subFormat;
    item.payloadLength = report.format == DMR_POS_NMEA && !isLong ? SHORT_NMEA : layout->length;
    item.appendedBlocks = item.payloadLength > OCTETS_OF_FIRST_BLOCK;
    if (report.format == DMR_POS_LOCATION) {
        std::ranges::copy(report.locationReport, item.octets);
    } else {
        item.position = report;
    }
    return item;
}

DmrUdt dmrItem_BuildData(uint32_t destination, bool isGroup, const TrunkDataBlock& block) {
    DmrUdt item = dataItem(destination, isGroup, block);
    item.ackRequested = true;
    item.supplementary = false;
    return item;
}

DmrUdt dmrItem_BuildPositionData(const GasCallRequest& request) {
    const TrunkReport& source = request.report;
    const DmrPosMeasurement measurement = dmrPos_MeasurementOf(source.reportSnapshot);
    const DmrPosReport report =
        dmrPos_FormatReport(layoutOf(source.reportKind).report, {.position = source.reportSummary},
                            &measurement, source.alarm, false, source.reportTime);
    DmrUdt item = dmrItem_BuildPosition(report, request.callFlags & TRUNK_FLAG_GROUP,
                                        request.calledAddress.address.value, true);
    item.ackRequested = true;
    item.supplementary = false;
    return item;
}

DmrUdt dmrItem_BuildAddressList(std::span<const uint32_t> addresses, uint32_t destination) {
    if (addresses.size() > DMR_UDT_MOST_ADDRESSES) sysErr_FatalStop(addresses.size());
    if (addresses.size() > DMR_MOST_ATTACHED_GROUPS) sysErr_Record(198, addresses.size());
    DmrUdt item = newItem(DMR_UDT_ADDRESSES, destination);
    item.supplementary = true;
    item.addresses = {};
    std::ranges::copy(addresses, item.addresses.list);
    item.payloadLength = static_cast<uint8_t>(3 * addresses.size() + 1);
    item.appendedBlocks = item.payloadLength > OCTETS_OF_FIRST_BLOCK;
    return item;
}

DmrUdt dmrItem_BuildSupplementary(const TrunkDataBlock& block, uint32_t destination) {
    DmrUdt item = newItem(DMR_UDT_SUPPLEMENTARY, destination);
    item.ackRequested = true;
    setOctets(&item, block.data, block.dataLength);
    countBlocks(&item, block.dataType);
    return item;
}

DmrUdt dmrItem_BuildStatus(const TwoPartyRequest& request) {
    DmrUdt item = newItem(DMR_UDT_OWN, request.calledAddress.address.value,
                          request.callFlags & TRUNK_FLAG_GROUP);
    item.ackRequested = true;
    item.subFormat = DMR_OWN_STATUS;
    item.status = {.value3 = request.secondAddressTag,
                   .address = request.secondAddress.address.value,
                   .status = static_cast<uint8_t>(request.secondAddressValid)};
    item.payloadLength = RECORD_LENGTH;
    return item;
}

DmrUdt dmrItem_BuildIdentity(TrunkDataType what, uint32_t destination, bool isGroup) {
    DmrUdt item = newItem(DMR_UDT_OWN, destination, isGroup);
    item.subFormat = static_cast<uint8_t>(what - TRUNK_DATA_BOARD_NAME + DMR_OWN_FIRST_TEXT);
    item.payloadLength = RECORD_LENGTH;
    if (what == TRUNK_DATA_VERSION) {
        item.version = dmrItem_VersionRecord();
    } else if (what == TRUNK_DATA_RF_STATUS) {
        item.rfStatus = dmrItem_RfStatusRecord();
    } else {
        setIdentityText(&item, what);
    }
    return item;
}
