#include "dmr/conventional/dmrConvIp.h"

#include <algorithm>
#include <cstring>

#include "cp/scan/convScan.h"
#include "data/ipPacket.h"
#include "dmr/conventional/dmrConvConfig.h"
#include "dmr/conventional/dmrConvData.h"
#include "dmr/conventional/dmrMessages.h"
#include "dmr/mac/dmrMacRx.h"

namespace {

constexpr uint8_t SHORT_DATA_PORT = 3;
constexpr uint8_t HOPS = 15;
constexpr size_t LONGEST_TO_GROUP = 1266;

constexpr uint8_t ADDRESS_OF_UNIT = 0, ADDRESS_OF_GROUP = 2;  // as the data header has it
constexpr uint8_t PORT_FOLLOWS = 0;
constexpr uint16_t standardPorts[] = {0, 5016, 5017};
constexpr uint8_t FIRST_OWN_PORT_ID = 95, LAST_OWN_PORT_ID = 127;

struct Compressed {  // behind it: each port that has no identifier
    uint16_t identification;
    uint8_t sourceKind, destinationKind;
    uint8_t sourcePortId, destinationPortId;
};
constexpr size_t COMPRESSED_SIZE = 5;
constexpr BitMember<Compressed> compressedBits[] = {{1, 16, &Compressed::identification},
                                                    {17, 20, &Compressed::sourceKind},
                                                    {21, 24, &Compressed::destinationKind},
                                                    {26, 32, &Compressed::sourcePortId},
                                                    {34, 40, &Compressed::destinationPortId}};

constexpr BitField netOfAddress{0, 8}, unitOfAddress{8, 24};

constinit struct {
    uint16_t identification;
    void (*receive)(const DmrIpDatagram& datagram);
    DmrIpDatagram datagram;
} self{};

// --- Sending. The builders give null for what has no header.

BufChainElement* dmrData_BuildCompressedUdpHeader(bool group, DmrIpPort port) {
    const bool isOwnId = port.id >= FIRST_OWN_PORT_ID && port.id <= LAST_OWN_PORT_ID;
    if (port.id >= std::size(standardPorts) && !isOwnId) return nullptr;
    struct {
        uint8_t octets[COMPRESSED_SIZE];
        Be16 ports[2];
    } header{{}, {port.port, port.port}};
    baseLib_BitRecordWrite(compressedBits,
                           {self.identification, ADDRESS_OF_UNIT,
                            group ? ADDRESS_OF_GROUP : ADDRESS_OF_UNIT, port.id, port.id},
                           header.octets);
    return baseLib_BufChainNewCopy(&header,
                                   port.id == PORT_FOLLOWS ? sizeof header : COMPRESSED_SIZE);
}

Be32 addressOf(uint8_t net, uint32_t unit) {
    Be32 address = unit;
    baseLib_BitFieldWrite(netOfAddress, net, address.bytes);
    return address;
}

BufChainElement* dmrData_BuildUdpIpHeader(Be32 destination, uint16_t port, size_t length) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    struct {
        IpHeader ip;
        UdpHeader udp;
    } header{{.length = static_cast<uint16_t>(sizeof header + length),
              .identification = self.identification,
              .hopsLeft = HOPS,
              .protocol = IP_UDP,
              .source = addressOf(config.ipNetIndividual, config.ownAddress),
              .destination = destination},
             {port, port, static_cast<uint16_t>(sizeof header.udp + length), 0}};
    header.ip.checksum = ipPacket_Checksum(&header.ip, sizeof header.ip);
    return baseLib_BufChainNewCopy(&header, sizeof header);
}

BufChainElement* buildPdu(const DataSendBlock& request, uint32_t destination) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    const uint8_t net = request.group ? config.ipNetGroup : config.ipNetIndividual;
    const bool isNetRight = request.group ? net >= 225 && net <= 239 : net >= 1 && net <= 125;
    if (!isNetRight) return nullptr;
    const DmrIpPort port =
        request.dataKind == DATA_DATAGRAM_A ? config.ipTexts : config.ipLocations;
    BufChainElement* pdu =
        config.ipCompressHeader
            ? dmrData_BuildCompressedUdpHeader(request.group, port)
            : dmrData_BuildUdpIpHeader(addressOf(net, destination), port.port, request.size);
    size_t longest = config.ipMaxDatagram;
    if (request.group) longest = std::min(longest, LONGEST_TO_GROUP);
    if (pdu && size_t{pdu->length} + request.size <= longest) {
        return baseLib_BufChainConcat(pdu, baseLib_BufChainNewCopy(request.bytes, request.size));
    }
    baseLib_BufChainFreeAll(pdu);
    return nullptr;
}

// --- Receiving. The parsers fill in the addresses.

struct Parsed {
    uint16_t port;  // 0: it is dropped
    size_t headerSize;
};

template <class Record>
Record recordAt(std::span<const uint8_t> octets, size_t place) {
    Record record;
    memcpy(&record, &octets[place], sizeof record);
    return record;
}

// Also where the settings give a standard identifier another port.
uint16_t portOfId(uint8_t id) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    if (id == config.ipLocations.id) return config.ipLocations.port;
    if (id == config.ipTexts.id) return config.ipTexts.port;
    return id < std::size(standardPorts) ? standardPorts[id] : 0;
}

Parsed dmrData_ParseCompressedUdpHeader(const DmrReceivedPdu& pdu, DmrIpDatagram* datagram) {
    if (pdu.octets.size() <= COMPRESSED_SIZE) return {};
    Compressed header;
    baseLib_BitRecordRead(compressedBits, pdu.octets, &header);
    if (header.sourcePortId >= std::size(standardPorts) &&
        header.sourcePortId < FIRST_OWN_PORT_ID) {
        return {};
    }
    const bool portFollows = header.destinationPortId == PORT_FOLLOWS;
    const size_t size =
        COMPRESSED_SIZE + sizeof(Be16) * ((header.sourcePortId == PORT_FOLLOWS) + portFollows);
    if (pdu.octets.size() <= size) return {};
    datagram->group = header.destinationKind == ADDRESS_OF_GROUP;
    datagram->source = header.sourceKind == ADDRESS_OF_UNIT ? pdu.source : 0;
    datagram->destination =
        datagram->group || header.destinationKind == ADDRESS_OF_UNIT ? pdu.destination : 0;
    if (portFollows) return {recordAt<Be16>(pdu.octets, size - sizeof(Be16)), size};
    return {portOfId(header.destinationPortId), size};
}

Parsed dmrData_ParseUdpIpHeader(const DmrReceivedPdu& pdu, DmrIpDatagram* datagram) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    if (pdu.octets.size() < sizeof(IpHeader)) return {};
    const auto ip = recordAt<IpHeader>(pdu.octets, 0);
    const size_t size = ip.size() + sizeof(UdpHeader);
    if (ip.size() < sizeof ip || pdu.octets.size() <= size) return {};
    const auto unitOf = [](const Be32& address) {
        return static_cast<uint32_t>(baseLib_BitFieldRead(unitOfAddress, address.bytes));
    };
    const uint64_t net = baseLib_BitFieldRead(netOfAddress, ip.destination.bytes);
    datagram->group = net == config.ipNetGroup;
    datagram->source = unitOf(ip.source);
    datagram->destination =
        datagram->group || net == config.ipNetIndividual ? unitOf(ip.destination) : 0;
    return {recordAt<UdpHeader>(pdu.octets, ip.size()).destinationPort, size};
}

bool dmrConv_ReceiveDatagram(const DmrReceivedPdu& pdu) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    const bool isWanted = dmrConv_IsDataForThisRadio(pdu);
    if (!self.receive || !isWanted || pdu.source == config.ownAddress) return true;
    DmrIpDatagram& datagram = self.datagram;
    const Parsed parsed = pdu.flags & DMR_DATA_COMPRESSED
                              ? dmrData_ParseCompressedUdpHeader(pdu, &datagram)
                              : dmrData_ParseUdpIpHeader(pdu, &datagram);
    const bool isText = parsed.port == config.ipTexts.port;
    if (parsed.port == 0 || (!isText && parsed.port != config.ipLocations.port)) return true;
    const std::span<const uint8_t> payload = pdu.octets.subspan(parsed.headerSize);
    datagram.channel = config.channel;
    datagram.service = isText ? DMR_IP_TEXT : DMR_IP_LOCATION;
    datagram.length = static_cast<uint16_t>(std::min(payload.size(), DMR_LONGEST_DATAGRAM));
    std::copy_n(payload.begin(), datagram.length, datagram.payload);
    const bool hasRoom = !isText || dmrMacRx_HasRoom(DMR_PDU_IP, datagram.length);
    self.receive(datagram);
    return hasRoom;
}

void setReceiver(void (*receive)(const DmrIpDatagram& datagram)) { self.receive = receive; }

}  // namespace

std::optional<DmrConvTransmission> dmrConv_BuildDatagram(const DataSendBlock& request) {
    const DmrConvChannelConfig& config = dmrConv_GetConfig();
    if (request.size == 0) {
        sysErr_Record(239);
        return {};
    }
    const uint32_t destination =
        request.destination != 0 ? request.destination : config.txDestination;
    BufChainElement* pdu =
        config.ipEnabled && destination != 0 ? buildPdu(request, destination) : nullptr;
    if (!pdu) return {};
    // A scan would hear nobody elsewhere while it awaits an answer.
    const bool hurries = request.isSentOnce && !request.isForHelp && convScan_IsNotIdle();
    uint8_t flags = hurries ? DMR_DATA_RATE_1_2 : DMR_DATA_CONFIRMED | DMR_DATA_RATE_3_4;
    if (request.group) flags = DMR_DATA_GROUP | DMR_DATA_RATE_1_2;
    if (config.ipCompressHeader) flags |= DMR_DATA_COMPRESSED;
    const DmrPreambleMode preambles = request.altPreamble ? DMR_PREAMBLES_ALT : DMR_PREAMBLES_USUAL;
    return DmrConvTransmission{
        .kind = DMR_PDU_IP,
        .flags = flags,
        .destination = destination,
        .pdu = pdu,
        .force = request.isAnswer,
        .preambles = request.isAnswer ? DMR_PREAMBLES_NONE : preambles,
        .params = {
            .sourcePort = SHORT_DATA_PORT, .destinationPort = SHORT_DATA_PORT, .lastOctetBits = 8}};
}
void dmrConv_OnDatagramSent() { self.identification++; }

void dmrConv_EnableDatagramReceive() { dmrMacRx_Register(DMR_PDU_IP, dmrConv_ReceiveDatagram); }
void dmrConv_DisableDatagramReceive() { dmrMacRx_Unregister(DMR_PDU_IP); }

void dmrConv_SetDatagramReceiver(void (*receive)(const DmrIpDatagram& datagram)) {
    osMsg_Call<setReceiver>(TASK_ID_CP, receive);
}
