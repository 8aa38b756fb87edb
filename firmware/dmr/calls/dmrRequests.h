// The service requests (C_RAND) that trunked DMR makes of the call manager's records (dmrReq_), and
// the call flags as requests, grants and link control have them. In the CP task.
#pragma once
#include "dmr/formats/dmrCodes.h"
#include "dmr/formats/dmrCsbk.h"
#include "trunking/system/signallingOps.h"
#include "trunking/system/terminalEvents.h"

// Where a request carries appended data, its start fills in how many blocks they take.
DmrRandRequest dmrReq_BuildVoice(const CallSetupRequest& call);
DmrRandRequest dmrReq_BuildPacketData(const CallSetupRequest& call);
DmrRandRequest dmrReq_BuildDiversion(const ServiceRequest& diversion);
DmrRandRequest dmrReq_BuildDiversionCancel(uint8_t diversionOptions);
DmrRandRequest dmrReq_BuildShortData(const TrunkAddressBlock& party, uint16_t callFlags,
                                     uint32_t dataType);
DmrRandRequest dmrReq_BuildStatusData(const TrunkAddressBlock& party, uint16_t callFlags);
DmrRandRequest dmrReq_BuildPolling(const AddressedDataRequest& poll);
DmrRandRequest dmrReq_BuildStatusTransport(const TrunkAddressBlock& party, uint16_t callFlags,
                                           uint8_t status);
DmrRandRequest dmrReq_BuildConfiguredStatus(const StoredAddressRequest& callBack);
DmrRandRequest dmrReq_BuildMakerFunction(uint32_t function, uint32_t address);
DmrRandRequest dmrReq_BuildKind14(bool withList, uint32_t group);  // attaches groups
DmrRandRequest dmrReq_BuildSystemRequest(bool option);             // for an IP address
DmrRandRequest dmrReq_BuildAnswer(bool declines, uint32_t caller);
DmrRandRequest dmrReq_BuildCancel(uint32_t address);

constexpr uint8_t DMR_DIVERSION_SET = 0x10;  // among a diversion's service options

// The maker's functions, among the service options of a DMR_SERVICE_MAKER.
constexpr uint8_t DMR_MAKER_FUNCTION = 0x1C;
enum DmrMakerFunction : uint8_t {
    DMR_MAKER_SETS_GROUPS = 4,
    DMR_MAKER_ASKS_GROUPS = 5,
    DMR_MAKER_TELLS_GROUPS = 6,
    DMR_MAKER_NAMES_GROUP = 7,
};
constexpr uint8_t dmrReq_MakerFunction(uint8_t serviceOptions) {
    return (serviceOptions & DMR_MAKER_FUNCTION) >> 2;
}
// The same numbers begin the list that goes with them.
constexpr uint8_t dmrReq_ListFunction(uint8_t firstOctet) { return firstOctet >> 4 & 7; }

uint32_t dmrReq_AllUnits();  // in this system's protocol level
// For a party that takes more than the request's 24 bits, or is only named in what follows it.
uint32_t dmrReq_GatewayTarget(TrunkForm form, uint16_t callFlags);

// --- Call flags (TrunkFlags)

uint8_t dmrReq_LcOptions(uint16_t callFlags);
uint16_t dmrReq_OptionsFromAhoy(const DmrAhoy& ahoy);
uint16_t dmrReq_OptionsFromGrant(const DmrGrant& grant);
uint16_t dmrReq_OptionsFromLc(uint8_t serviceOptions);
uint16_t dmrReq_OptionsFromDataOptions(uint8_t serviceOptions);

TermRequestClass dmrReq_ServiceCode(uint8_t serviceKind);

// --- Grants

bool dmrReq_IsChannelUsable(const DmrGrant& grant);  // the radio knows its frequencies
// As an incoming call. Joined: the radio had asked for a call to that group itself.
void dmrCall_ReportGrantedCall(const DmrGrant& grant, bool joined);
