// DMR unified data transport (UDT, ETSI TS 102 361-4): short data on a trunked system: a header and
// up to four blocks of data, or a single block. In the CP task.
#pragma once
#include "dmr/formats/dmrMsg.h"
#include "dmr/formats/dmrPosFormats.h"

enum DmrUdtFormat : uint8_t {
    DMR_UDT_BITS = 0,
    DMR_UDT_ADDRESSES = 1,
    DMR_UDT_DIGITS = 2,  // two in an octet
    DMR_UDT_TEXT_7 = 3,  // bits of a character, each in an octet of the record
    DMR_UDT_TEXT_8 = 4,
    DMR_UDT_POSITION = 5,  // DMR_POS_NMEA
    DMR_UDT_IP_ADDRESS = 6,
    DMR_UDT_TEXT_16 = 7,
    DMR_UDT_SUPPLEMENTARY = 8,
    DMR_UDT_OWN = 9,  // with a sub-format
    DMR_UDT_ADDRESS_AND_TEXT = 10,
    DMR_UDT_LOCATION = 11,  // a report of the location protocol
};
enum DmrUdtSubFormat : uint8_t {
    DMR_OWN_POSITION_COARSE = 1,
    DMR_OWN_POSITION_ALTITUDE = 2,
    DMR_OWN_STATUS = 3,
    DMR_OWN_FIRST_TEXT = 4,
    DMR_OWN_LAST_TEXT = 7,
    DMR_OWN_VERSION = 8,
    DMR_OWN_RF_STATUS = 9,
    DMR_OWN_LOCATION_REQUEST = 11,  // only received
    DMR_OWN_POSITION_FINE = 12,
};

constexpr size_t DMR_UDT_MOST_ADDRESSES = 15;
struct DmrUdtAddresses {
    bool flag;
    uint8_t count6;  // up to protocol level 2, in place of the flag
    uint32_t list[DMR_UDT_MOST_ADDRESSES];

    bool operator==(const DmrUdtAddresses&) const = default;
};
struct DmrUdtNamedAddress {
    bool flag;
    uint32_t address;
    uint8_t text[42];

    bool operator==(const DmrUdtNamedAddress&) const = default;
};
struct DmrUdtStatus {
    uint8_t value3;
    uint32_t address;
    uint8_t status;

    bool operator==(const DmrUdtStatus&) const = default;
};
struct DmrUdtVersion {
    uint8_t identity;
    uint8_t versionA, versionB, versionC;
    uint8_t position;
    bool hasAlias;
    bool hasDataAddress;
    uint8_t unknown;
    uint8_t valueD, valueE;
    bool last;

    bool operator==(const DmrUdtVersion&) const = default;
};
struct DmrUdtRfStatus {
    uint16_t rateA;
    uint8_t levelA;
    uint16_t rateB;
    uint16_t channel;
    bool slot;
    uint8_t levelB;
    uint16_t age;
    uint16_t count;

    bool operator==(const DmrUdtRfStatus&) const = default;
};
struct DmrLocationRequest {  // a report is wanted within the radius of a point
    bool flag;
    GeoPosPart latitude;
    GeoPosPart longitude;
    uint8_t radiusKm;
    uint16_t value;
    bool immediate;
};

struct DmrUdt {
    bool isGroup;
    bool ackRequested;
    bool emergency;
    bool bit4;
    uint8_t sap;
    uint8_t format;  // DmrUdtFormat
    uint32_t destination;
    uint32_t source;
    uint8_t padNibbles;
    uint8_t appendedBlocks;
    bool supplementary;
    bool protect;
    uint8_t opcode;

    uint8_t subFormat;      // DmrUdtSubFormat
    uint8_t payloadLength;  // octets or characters; of a text in a sub-format 2 more
    uint8_t lastOctetBits;
    union {
        uint8_t octets[52];
        uint16_t characters[23];
        DmrUdtAddresses addresses;
        DmrUdtNamedAddress named;
        DmrPosReport position;
        DmrUdtStatus status;
        DmrUdtVersion version;
        DmrUdtRfStatus rfStatus;
        DmrLocationRequest locationRequest;
    };
};

struct DmrUsbd {
    uint8_t service;  // only 0 can be sent
    uint8_t field2;

    // Received
    bool flag;
    uint32_t address;
    uint8_t octets[6];  // of the block, when the flag is set

    // Sent: where the radio is
    uint32_t longitude25, latitude24;
    uint8_t positionError, speed, direction;
    uint8_t value3, value8;
};

// How many blocks some data take. The count's unit, and what extra says, depend on the kind that
// the call manager gives the data.
uint8_t dmrUdt_BlockCount(uint32_t dataKind, int count, int extra = 0);

extern const std::span<const DmrMsgRow> dmrUdt_rows;
