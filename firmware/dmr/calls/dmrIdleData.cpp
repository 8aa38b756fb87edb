#include "dmr/calls/dmrIdleData.h"

#include <algorithm>

#include "cp/task/stunKill.h"
#include "dmr/calls/dmrIdle.h"
#include "dmr/calls/dmrRequests.h"
#include "dmr/calls/dmrUdtRecords.h"
#include "dmr/control/dmrRx.h"
#include "dmr/control/dmrTrunkCfg.h"
#include "dmr/control/dmrUplink.h"
#include "dmr/data/dmrLoc.h"
#include "platform/BaseLibrary/textCodec.h"
#include "platform/osClock.h"
#include "trunking/system/huntCallEvents.h"
#include "trunking/system/huntRecord.h"

namespace {

constexpr int ERROR_TEXT = 1;

constexpr uint32_t ASKS_AGAIN_MS = 1000;

constinit struct {
    bool (*filter)(const DmrUdt& udt);
    DmrUdt taken;  // the latest one
    uint64_t mayRepeatUntilMs;
} self{};

uint16_t flagsOf(const DmrUdt& udt) { return udt.isGroup ? TRUNK_FLAG_GROUP : 0; }
TrunkAddressBlock senderOf(const DmrUdt& udt) {
    return trunkAddr_Block(dmrCall_Address(udt.source));
}

// --- For the data terminal

bool hasTerminal() { return hunt_IsTraceEnabled(); }
bool isLong(const DmrUdt& udt) { return udt.payloadLength > 25; }

DmrReason forward(const DmrUdt& udt, const TrunkDataBlock& block, bool asLong) {
    hunt_SendCallMgrBlocks(senderOf(udt), flagsOf(udt), block, asLong);
    return DMR_REASON_ACCEPTED;
}

DmrReason takeData(const DmrUdt& udt, const TrunkDataBlock& block, bool asLong) {
    if (!hasTerminal()) return DMR_REASON_NOT_SUPPORTED;
    if (hunt_GetStatusBit0()) return DMR_REASON_REFUSED;
    return forward(udt, block, asLong);
}

DmrReason takeOwnFormat(const DmrUdt& udt) {
    if (udt.subFormat == DMR_OWN_LOCATION_REQUEST) {
        dmrLoc_OnRequest(udt);
        return DMR_REASON_ACCEPTED;
    }
    const TrunkDataBlock block = dmrUdtRec_OwnFormat(udt);
    if (block.dataType == TRUNK_DATA_UNKNOWN) return DMR_REASON_NOT_SUPPORTED;
    const bool canBeFiltered =
        udt.subFormat == DMR_OWN_POSITION_ALTITUDE || udt.subFormat == DMR_OWN_POSITION_FINE;
    const bool isFiltered = canBeFiltered && self.filter && self.filter(udt);
    if (hasTerminal() || udt.subFormat == DMR_OWN_VERSION || udt.subFormat == DMR_OWN_RF_STATUS) {
        return forward(udt, block, isLong(udt));
    }
    return isFiltered ? DMR_REASON_ACCEPTED : DMR_REASON_NOT_SUPPORTED;
}

// --- Texts

// True: the radio could take texts, and doesn't want this one.
bool dmrIdle_RefuseTest() {
    return hasTerminal() || (!hunt_IsServiceLevel2() && !hunt_GetServiceBit2());
}
// True: it goes to the user. The call log itself finds room for a group's, or says that it has
// none.
bool dmrIdle_TextForwardTest(bool isGroup) {
    return !hunt_IsServiceLevel2() && !hunt_GetServiceBit2() && (isGroup || !hunt_GetServiceBit1());
}

size_t convert(TextBuffer utf8, TextCodec codec, TextSource text) {
    size_t length = 0;
    const TextStatus status = baseLib_TextConvert(utf8, &length, codec, TEXT_CODEC_UTF8, text);
    if (status != TEXT_OK && text.size != 0) sysErr_Record(ERROR_TEXT, status, codec);
    return length;
}

DmrReason takeText(const DmrUdt& udt, const TrunkDataBlock& block, TextCodec codec) {
    const bool isShown = dmrIdle_TextForwardTest(udt.isGroup) &&
                         (codec != TEXT_CODEC_UTF16BE || hunt_TransferOption());
    if (hunt_GetStatusBit0() || (!isShown && !hasTerminal())) {
        return dmrIdle_RefuseTest() ? DMR_REASON_REFUSED : DMR_REASON_NOT_SUPPORTED;
    }
    if (isShown) {
        ReceivedContent text{};
        text.dataLength = static_cast<uint16_t>(
            convert({text.data, sizeof text.data}, codec, {block.data, block.dataLength}));
        hunt_SendCallMgrBlock(INBOX_ADDS, RECEIVED_TEXT, text, flagsOf(udt),
                              dmrCall_Address(udt.source),
                              udt.isGroup ? dmrCall_Address(udt.destination) : TrunkAddress{});
    }
    return forward(udt, block, isLong(udt));
}

// --- Groups that the system assigns

bool dmrIdle_IsInRange(uint32_t address) {
    constexpr uint32_t LAST_OF_MPT = 0xFFFFF;
    const TrunkScheme scheme = hunt_GetNumberingScheme();
    if (scheme == TRUNK_SCHEME_NONE || address == 0) return false;
    return address <= (scheme == TRUNK_SCHEME_MPT ? LAST_OF_MPT : DMR_LAST_UNIT);
}

bool takesGroups() { return hunt_TakesGroupLists() != 0; }
bool assignsGroups(const DmrUdt& udt) {
    constexpr uint8_t OPCODE_OF_ASSIGNMENT = 0x24;
    return udt.opcode == OPCODE_OF_ASSIGNMENT && takesGroups() && !udt.isGroup;
}
bool fits(size_t groups, int room) {
    return !hunt_CountsDerivedGroups() || static_cast<int>(groups) <= std::max(room, 0);
}

DmrReason takeGroupSet(const DmrUdt& udt) {
    if (!assignsGroups(udt)) return DMR_REASON_NOT_SUPPORTED;
    size_t count = 0;
    for (const uint32_t group : udt.addresses.list) {
        if (group == 0) continue;
        if (!dmrIdle_IsInRange(group)) return DMR_REASON_REFUSED;
        count++;
    }
    // The named group keeps its place.
    if (!fits(count, hunt_GetSelectionFreeCount() - dmrPos_AddressListLastSet())) {
        return DMR_REASON_BUSY;
    }
    GasResultRecord groups{.select = udt.addresses.flag};
    std::ranges::copy(udt.addresses.list, groups.addresses);
    hunt_SendGroupServiceRecord(groups);
    return DMR_REASON_ACCEPTED;
}

DmrReason takeNamedGroup(const DmrUdt& udt) {
    constexpr size_t BEFORE_NAME = 4, LONGEST_NAME = 22;
    if (!assignsGroups(udt)) return DMR_REASON_NOT_SUPPORTED;
    const uint32_t group = udt.named.address;
    if (group != 0 && !dmrIdle_IsInRange(group)) return DMR_REASON_REFUSED;
    const bool hasPlace =
        group == 0 || dmrPos_AddressListLastSet() || dmrPos_IsInAddressList(group);
    if (!hasPlace && !fits(dmrPos_AddressListCount() + 1, hunt_GetSelectionFreeCount())) {
        return DMR_REASON_BUSY;
    }
    GasResultRecord named{
        .mode = GAS_RESULT_NAMED_GROUP, .select = udt.named.flag, .addresses = {group}};
    convert({named.name, sizeof named.name - 1}, TEXT_CODEC_UTF16BE,
            {udt.named.text, std::min(udt.payloadLength - BEFORE_NAME, LONGEST_NAME)});
    hunt_SendGroupServiceRecord(named);
    return DMR_REASON_ACCEPTED;
}

// The groups that a list of the maker's adds to the radio's. False: one of them is no address.
bool countListedGroups(const TrunkDataBlock& list, size_t* count) {
    constexpr size_t ADDRESS_SIZE = 3;
    constexpr BitField namedGroup{8, 28};
    *count = 0;
    const uint8_t function = dmrReq_ListFunction(list.data[0]);
    if (function == DMR_MAKER_NAMES_GROUP && list.dataLength > 4) {
        *count = 1;
        return dmrIdle_IsInRange(
            static_cast<uint32_t>(baseLib_BitFieldRead(namedGroup, list.data)));
    }
    if (function != DMR_MAKER_SETS_GROUPS) return true;
    if (list.dataLength % ADDRESS_SIZE != 1) return false;
    for (uint16_t octet = 1; octet < list.dataLength; octet += ADDRESS_SIZE) {
        const BitField group{static_cast<uint16_t>(8 * octet), 8 * ADDRESS_SIZE};
        if (!dmrIdle_IsInRange(static_cast<uint32_t>(baseLib_BitFieldRead(group, list.data)))) {
            return false;
        }
        ++*count;
    }
    return true;
}

DmrReason takeGroupList(const DmrUdt& udt) {
    constexpr uint8_t REPLACES = 0x80;
    if (!takesGroups()) return DMR_REASON_NOT_SUPPORTED;
    const TrunkDataBlock list = dmrUdtRec_Octets(TRUNK_DATA_GROUP_LIST, udt);
    size_t count;
    if (!countListedGroups(list, &count)) return DMR_REASON_REFUSED;
    const int kept = list.data[0] & REPLACES ? 0 : hunt_CountAddressKind(GROUP_OF_SYSTEM);
    if (!fits(count, hunt_GetSelectionFreeCount() - kept)) return DMR_REASON_BUSY;
    hunt_SendCallMgrBlocksKind7(senderOf(udt), list);
    return DMR_REASON_ACCEPTED;
}

// --- By format

DmrReason take(const DmrUdt& udt) {
    constexpr uint8_t LOCATION_PROTOCOL = 3;  // the setting of how positions travel
    constexpr uint8_t MOST_SHORT_DIGITS = 44;
    switch (udt.format) {
        case DMR_UDT_BITS:
            return takeData(udt, dmrUdtRec_Octets(TRUNK_DATA_BINARY, udt), false);
        case DMR_UDT_ADDRESSES:
            return takeGroupSet(udt);
        case DMR_UDT_DIGITS:
            return takeData(udt, dmrUdtRec_Digits(udt),
                            dmrUdtRec_DigitCount(udt) > MOST_SHORT_DIGITS);
        case DMR_UDT_TEXT_7:
            return takeText(udt, dmrUdtRec_Octets(TRUNK_DATA_TEXT_7, udt), TEXT_CODEC_ASCII);
        case DMR_UDT_TEXT_8:
            return takeText(udt, dmrUdtRec_Octets(TRUNK_DATA_TEXT_8, udt), TEXT_CODEC_CODEPAGE);
        case DMR_UDT_POSITION:
            if (!hasTerminal()) break;
            return forward(udt, dmrUdtRec_Nmea(udt.position), false);
        case DMR_UDT_TEXT_16:
            return takeText(udt, dmrUdtRec_Characters(udt), TEXT_CODEC_UTF16BE);
        case DMR_UDT_SUPPLEMENTARY:
            return takeGroupList(udt);
        case DMR_UDT_OWN:
            return takeOwnFormat(udt);
        case DMR_UDT_ADDRESS_AND_TEXT:
            return takeNamedGroup(udt);
        case DMR_UDT_LOCATION:
            if (dmrTrunkCfg_UdtFormatSelect() != LOCATION_PROTOCOL) break;
            return forward(udt, dmrUdtRec_Octets(TRUNK_DATA_LOCATION, udt), isLong(udt));
    }
    return DMR_REASON_NOT_SUPPORTED;
}

// A site that hasn't heard the answer sends the same again. It announces a new one.
bool isRepeated(const DmrUdt& udt) {
    return osClock_Milliseconds() < self.mayRepeatUntilMs && udt.source == self.taken.source &&
           udt.destination == self.taken.destination && udt.format == self.taken.format &&
           std::ranges::equal(udt.octets, self.taken.octets);
}

DmrReason takeOnce(const DmrUdt& udt) {
    const DmrReason reason = isRepeated(udt) ? DMR_REASON_ACCEPTED : take(udt);
    if (reason != DMR_REASON_ACCEPTED) return reason;
    self.taken = udt;
    self.mayRepeatUntilMs = osClock_Milliseconds() + ASKS_AGAIN_MS;
    return reason;
}

// A call that brings data along is announced by their header.
DmrAhoy callOf(const DmrUdt& udt) {
    DmrAhoy call{};
    call.fid = udt.isGroup;  // no service has this one: a group's members don't answer
    call.target = udt.destination;
    call.source = udt.source;
    call.serviceOptions = udt.emergency ? DMR_REQUEST_EMERGENCY : 0;
    call.serviceKindFlag = udt.bit4;
    call.isGroup = udt.isGroup;
    call.serviceKind = udt.isGroup ? DMR_SERVICE_GROUP_VOICE : DMR_SERVICE_VOICE;
    return call;
}

// --- A poll for the position

constexpr BitMember<DmrUsbd> locationReportBits[] = {
    {3, 4, &DmrUsbd::field2},       {5, 29, &DmrUsbd::longitude25},
    {30, 53, &DmrUsbd::latitude24}, {54, 56, &DmrUsbd::positionError},
    {57, 63, &DmrUsbd::speed},      {64, 67, &DmrUsbd::direction}};

DmrUsbd ownLocation() {
    DmrUsbd location{.value8 = dmrAddr_Hash8(dmrCall_OwnUnit())};
    baseLib_BitRecordRead(locationReportBits,
                          dmrPos_BuildReport(DMR_POS_LOCATION, false).locationReport, &location);
    return location;
}

}  // namespace

void dmrIdle_OnUdtHeader(const DmrUdt& udt) {
    const bool isStunned = radioSvc_IsStunnedOrKilled();
    if (udt.supplementary && !isStunned) return dmrIdle_OnAhoy(callOf(udt));
    const DmrReason reason = isStunned ? DMR_REASON_REFUSED : takeOnce(udt);
    // What is for many is for nobody to answer, also where the site doesn't call them a group.
    const bool isForThisUnit = !udt.isGroup && udt.destination == dmrCall_OwnUnit();
    if (isForThisUnit) dmrRaReq_AnswerWithSystem(reason, udt.source);
}

void dmrIdle_OnDataAnnounced() { self.mayRepeatUntilMs = 0; }

void dmrIdle_OnUsbd(const DmrUsbd& request, uint16_t channelWord) {
    const uint8_t delay = request.field2;
    const DmrTiming moment = dmrRx_LastReference(delay + 1);
    if (request.service == 0 && dmrPos_IsAvailable()) {
        if (delay == 0) return dmrRaReq_SendKind45(ownLocation(), channelWord);
        return dmrSig_ArmAnswer(ownLocation(), channelWord, moment);
    }
    if (delay == 0) {
        return dmrRaReq_AnswerOnChannel(DMR_REASON_NOT_SUPPORTED, DMR_GATEWAY_SITE, channelWord);
    }
    dmrSig_ArmAnswer(dmrRaReq_Answer(DMR_REASON_NOT_SUPPORTED, DMR_GATEWAY_SITE), channelWord,
                     moment);
}

void dmrIdle_SetUdtFilter(bool (*filter)(const DmrUdt& udt)) { self.filter = filter; }
