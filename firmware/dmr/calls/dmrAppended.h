// What a request's 24 bits can't hold travels as appended data (dmrItem_, dmrAddr_): digits, texts,
// lists, positions, and what the radio tells about itself. In the CP task.
#pragma once
#include <span>

#include "dmr/formats/dmrUdt.h"
#include "trunking/system/signallingOps.h"

// --- Parties

TrunkAddressBlock dmrAddr_FromTrunkAddress(TrunkAddress address);
bool dmrAddr_IsGateway(uint32_t address);       // any of the system's own
bool dmrAddr_IsPlainAddress(uint32_t address);  // no telephone, and no IP host
// The party that a gateway names in a diversion. False: this is no such message.
[[nodiscard]] bool dmrAddr_FromGatewayUdt(const DmrUdt& udt, TrunkAddressBlock* party);

// --- Items. Their appendedBlocks is what a request announces: the blocks that they take, less one.

DmrUdt dmrItem_BuildAddress(const TrunkAddressBlock& party, uint16_t callFlags);
uint8_t dmrItem_SentDigits(const TrunkAddressBlock& party);

// Long: an NMEA position takes a second block, for its seconds and its course.
DmrUdt dmrItem_BuildPosition(const DmrPosReport& report, bool isGroup, uint32_t destination,
                             bool isLong);
DmrUdt dmrItem_BuildData(uint32_t destination, bool isGroup, const TrunkDataBlock& block);
DmrUdt dmrItem_BuildPositionData(const GasCallRequest& request);
constexpr size_t DMR_MOST_ATTACHED_GROUPS = 7;  // of a registration
DmrUdt dmrItem_BuildAddressList(std::span<const uint32_t> addresses, uint32_t destination);
DmrUdt dmrItem_BuildSupplementary(const TrunkDataBlock& block, uint32_t destination);
DmrUdt dmrItem_BuildStatus(const TwoPartyRequest& request);

// The radio's own TRUNK_DATA_BOARD_NAME to TRUNK_DATA_RF_STATUS.
DmrUdt dmrItem_BuildIdentity(TrunkDataType what, uint32_t destination, bool isGroup);
