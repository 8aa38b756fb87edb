#include "dmr/calls/dmrOutgoingStart.h"

#include <algorithm>

#include "dmr/calls/dmrOutgoing.h"
#include "dmr/calls/dmrRequests.h"
#include "platform/sysErr.h"

namespace {

// The service option that announces supplementary data.
constexpr uint8_t WITH_POSITION = 0x10, STATUS_WITH_POSITION = 0x20;

void submit(const DmrOutgoingRequest& outgoing, int errorWhenBusy) {
    if (dmrOutgoing_IsIdle()) return dmrOutgoing_Submit(outgoing);
    sysErr_Record(errorWhenBusy);
}

// An extension's number goes to the exchange as four digits, counted from 1000.
TrunkAddressBlock dmrOutgoing_NumberToDigits(const TrunkAddressBlock& party) {
    if (party.form != TRUNK_FORM_EXTENSION) return party;
    const auto number = static_cast<uint16_t>(party.extension + 1000);
    const auto packed = [](unsigned two) { return static_cast<uint8_t>(two / 10 << 4 | two % 10); };
    return {.form = TRUNK_FORM_PABX,
            .digitCount = 4,
            .digits = {packed(number / 100 % 100), packed(number % 100)}};
}

void appendParty(DmrOutgoingRequest* outgoing, const TrunkAddressBlock& party, uint16_t callFlags) {
    if (party.form == TRUNK_FORM_ADDRESS) return;
    outgoing->items[DMR_ITEM_PARTY] = dmrItem_BuildAddress(party, callFlags);
}

void appendData(DmrOutgoingRequest* outgoing, DmrOutgoingItem which, const DmrUdt& item) {
    outgoing->items[which] = item;
    outgoing->request.appendedBlocks = item.appendedBlocks;
}

// Two of the formats have four bits for a status.
void dmrOutgoing_AppendPosition(DmrOutgoingRequest* outgoing, uint8_t option,
                                uint16_t callFlags = 0, uint8_t status = UINT8_MAX) {
    DmrPosReport report = dmrPos_BuildReport(DMR_POS_DEFAULT, callFlags & TRUNK_FLAG_EMERGENCY);
    if (status <= 0x0F) report.valueC = status;
    const DmrUdt item = dmrItem_BuildPosition(report, false, DMR_GATEWAY_SUPPLEMENTARY, true);
    outgoing->items[DMR_ITEM_POSITION] = item;
    outgoing->request.reserved = item.appendedBlocks;
    outgoing->request.serviceOptions |= option;
}

DmrOutgoingRequest callRequest(CallSetupRequest call, bool isData) {
    call.calledAddress = dmrOutgoing_NumberToDigits(call.calledAddress);
    DmrOutgoingRequest outgoing{isData ? dmrReq_BuildPacketData(call) : dmrReq_BuildVoice(call)};
    if (!isData || call.calledAddress.form != TRUNK_FORM_IP) {
        appendParty(&outgoing, call.calledAddress, call.callFlags);
    }
    if (call.priorityIndicator)
        dmrOutgoing_AppendPosition(&outgoing, WITH_POSITION, call.callFlags);
    return outgoing;
}

// --- Groups

constexpr uint32_t ATTACHES_GROUP = 5, ATTACHES_LIST = 6;  // beside the kinds of GasKind

// An encoded list has the addresses behind its first octet. Gives their number.
size_t readGroups(const TrunkDataBlock& list, DmrOutgoingRequest* outgoing) {
    constexpr uint16_t ADDRESS_BITS = 24;
    const size_t count = (list.dataLength + 1u) / 3;
    outgoing->groupCount = static_cast<uint8_t>(std::min(count, DMR_MOST_ATTACHED_GROUPS));
    for (uint16_t i = 0; i < outgoing->groupCount; i++) {
        const BitField group{static_cast<uint16_t>(8 + i * ADDRESS_BITS), ADDRESS_BITS};
        outgoing->groups[i] = static_cast<uint32_t>(baseLib_BitFieldRead(group, list.data));
    }
    return count;
}

DmrOutgoingRequest attachment(const ValueDataRequest& groups, uint32_t address) {
    DmrOutgoingRequest outgoing{};
    if (groups.priorityIndicator) sysErr_Record(433);
    if (groups.dataWord == ATTACHES_LIST) {
        const size_t count = readGroups(groups.dataBlock, &outgoing);
        if (count > outgoing.groupCount) sysErr_Record(519, count);
        outgoing.request = dmrReq_BuildKind14(true, address);
        appendData(&outgoing, DMR_ITEM_GROUPS,
                   dmrItem_BuildAddressList({outgoing.groups, outgoing.groupCount},
                                            DMR_GATEWAY_ATTACHMENT));
        return outgoing;
    }
    if (dmrSys_ProtocolLevel() > 2) {
        const size_t count = readGroups(groups.dataBlock, &outgoing);
        if (count != 1) sysErr_Record(496, count);
        outgoing.groupCount = 1;
        address = outgoing.groups[0];
    }
    outgoing.request = dmrReq_BuildKind14(false, address);
    return outgoing;
}

DmrOutgoingRequest makerFunction(const ValueDataRequest& groups, uint32_t address) {
    DmrOutgoingRequest outgoing{dmrReq_BuildMakerFunction(groups.dataWord, address)};
    if (groups.dataWord <= GAS_NAMED_GROUP && groups.dataWord != GAS_ASKS_LIST) {
        appendData(&outgoing, DMR_ITEM_GROUPS,
                   dmrItem_BuildSupplementary(groups.dataBlock, address));
    }
    return outgoing;
}

}  // namespace

void dmrOutgoing_StartVoiceCall(const CallSetupRequest& call) {
    submit(callRequest(call, false), 77);
}
void dmrOutgoing_StartPacketData(const CallSetupRequest& call) {
    submit(callRequest(call, true), 126);
}

void dmrOutgoing_StartDiversion(const ServiceRequest& dialled) {
    ServiceRequest diversion = dialled;
    diversion.calledAddress = dmrOutgoing_NumberToDigits(dialled.calledAddress);
    DmrOutgoingRequest outgoing{dmrReq_BuildDiversion(diversion)};
    if (!diversion.noAddress) {
        DmrUdt party = dmrItem_BuildAddress(diversion.calledAddress, diversion.callFlags);
        if (party.isGroup) party.destination = DMR_GATEWAY_GROUP;
        party.isGroup = false;
        outgoing.items[DMR_ITEM_PARTY] = party;
        outgoing.divertedTo = diversion.calledAddress.address.value;
    }
    submit(outgoing, 176);
}

void dmrOutgoing_StartDiversionCancel(uint8_t diversionOptions) {
    submit({dmrReq_BuildDiversionCancel(diversionOptions)}, 213);
}

void dmrOutgoing_StartShortData(const ShortDataRequest& message) {
    const TrunkAddressBlock& party = message.calledAddress;
    const TrunkDataBlock& block = message.dataBlock;
    DmrOutgoingRequest outgoing{dmrReq_BuildShortData(party, message.callFlags, block.dataType)};
    appendParty(&outgoing, party, message.callFlags);
    appendData(
        &outgoing, DMR_ITEM_DATA,
        dmrItem_BuildData(outgoing.request.target,
                          outgoing.request.serviceKind == DMR_SERVICE_GROUP_SHORT_DATA, block));
    if (message.priorityIndicator && block.dataType != TRUNK_DATA_NMEA) {
        dmrOutgoing_AppendPosition(&outgoing, WITH_POSITION, message.callFlags);
    }
    submit(outgoing, 232);
}

void dmrOutgoing_StartStatusData(const TwoPartyRequest& message) {
    DmrOutgoingRequest outgoing{dmrReq_BuildStatusData(message.calledAddress, message.callFlags)};
    appendParty(&outgoing, message.calledAddress, message.callFlags);
    DmrUdt status = dmrItem_BuildStatus(message);
    status.destination = outgoing.request.target;
    appendData(&outgoing, DMR_ITEM_STATUS, status);
    submit(outgoing, 275);
}

void dmrOutgoing_StartPolling(const AddressedDataRequest& poll) {
    DmrOutgoingRequest outgoing{dmrReq_BuildPolling(poll)};
    if (poll.priorityIndicator) dmrOutgoing_AppendPosition(&outgoing, WITH_POSITION);
    submit(outgoing, 310);
}

void dmrOutgoing_StartStatusTransport(const StatusRequest& status) {
    DmrOutgoingRequest outgoing{
        dmrReq_BuildStatusTransport(status.calledAddress, status.callFlags, status.statusNumber)};
    appendParty(&outgoing, status.calledAddress, status.callFlags);
    if (status.priorityIndicator) {
        dmrOutgoing_AppendPosition(&outgoing, STATUS_WITH_POSITION, status.callFlags,
                                   status.statusNumber);
    }
    submit(outgoing, 334);
}

void dmrOutgoing_StartConfiguredStatus(const StoredAddressRequest& callBack) {
    DmrOutgoingRequest outgoing{dmrReq_BuildConfiguredStatus(callBack)};
    if (callBack.priorityIndicator) dmrOutgoing_AppendPosition(&outgoing, STATUS_WITH_POSITION);
    submit(outgoing, 369);
}

void dmrOutgoing_StartSupplementary(const ValueDataRequest& groups) {
    uint32_t address = groups.calledAddress.address.value;
    if (address == 0) {
        address =
            dmrSys_ProtocolLevel() > 1 ? DMR_GATEWAY_GROUP_LISTS : DMR_GATEWAY_OLD_GROUP_LISTS;
    }
    const bool attaches = groups.dataWord == ATTACHES_GROUP || groups.dataWord == ATTACHES_LIST;
    DmrOutgoingRequest outgoing =
        attaches ? attachment(groups, address) : makerFunction(groups, address);
    if (groups.priorityIndicator) dmrOutgoing_AppendPosition(&outgoing, WITH_POSITION);
    submit(outgoing, 397);
}

void dmrOutgoing_StartAppendedData(const GasCallRequest& report) {
    const TrunkAddressBlock& party = report.calledAddress;
    DmrOutgoingRequest outgoing{
        dmrReq_BuildShortData(party, report.callFlags, report.report.reportKind)};
    appendParty(&outgoing, party, report.callFlags);
    DmrUdt position = dmrItem_BuildPositionData(report);
    position.destination = outgoing.request.target;
    appendData(&outgoing, DMR_ITEM_DATA, position);
    submit(outgoing, 528);
}

void dmrOutgoing_StartSystemRequest(const BlockRequest& binding) {
    DmrOutgoingRequest outgoing{dmrReq_BuildSystemRequest(binding.option)};
    outgoing.items[DMR_ITEM_IP_ADDRESS] =
        dmrItem_BuildAddress({.form = TRUNK_FORM_IP, .ip = binding.ip}, 0);
    submit(outgoing, 751);
}
