// The control messages of DMR as plain records: finds out what a received block says and whom it
// means, and makes blocks of records to be sent. dmrCsbk.h and dmrUdt.h have the records. In the CP
// task.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/BaseLibrary/bitRecord.h"

constexpr size_t DMR_BLOCK_SIZE = 12;  // with the two octets of its CRC
constexpr size_t DMR_MOST_BLOCKS = 5;

enum DmrPduKind : uint32_t {
    DMR_PDU_VOICE = 0,
    DMR_PDU_CSBK = 1,
    DMR_PDU_MBC = 2,  // several blocks
    DMR_PDU_UDT = 3,  // a header, and data of up to four blocks
    DMR_PDU_IP = 6,
    DMR_PDU_DEFINED_DATA = 7,
    DMR_PDU_RAW_DATA = 8,
    DMR_PDU_STATUS = 9,
    DMR_PDU_SHORT_LC = 10,
    DMR_PDU_IDLE = 11,
    DMR_PDU_RESPONSE = 12,
    DMR_PDU_EMBEDDED_LC = 13,
    DMR_PDU_PREAMBLES = 14,
    DMR_PDU_SHORT_DATA = 15,  // as a packet
    DMR_PDU_REVERSE_CHANNEL = 16,
    DMR_PDU_RAW_NO_PORT = 17,
    DMR_PDU_USBD = 18,  // data of a single block
    DMR_PDU_RAW_BURST = 19,
    DMR_PDU_NOT_SUPPORTED = 255,
};

enum DmrMsgKind : uint32_t {  // most by their names in ETSI TS 102 361
    DMR_UU_ANS_RSP = 1,
    DMR_C_ALOHA = 2,
    DMR_C_UDTHD = 3,   // data for the radio
    DMR_C_DGNAHD = 4,  // the same, which assigns talk groups
    DMR_C_AHOY = 5,
    DMR_NACK_RSP = 6,
    DMR_C_BCAST = 7,
    DMR_P_MAINT = 8,
    DMR_P_CLEAR = 9,
    DMR_P_PROTECT = 10,
    DMR_GRANT_VOICE = 11,
    DMR_GRANT_GROUP_VOICE = 12,
    DMR_GRANT_BROADCAST = 13,
    DMR_GRANT_DATA = 14,
    DMR_GRANT_GROUP_DATA = 15,
    DMR_GRANT_DATA_ITEMS = 16,
    DMR_GRANT_GROUP_DATA_ITEMS = 17,
    DMR_C_MOVE = 18,
    DMR_C_MOVE_MBC = 19,
    DMR_PREAMBLE = 20,
    DMR_UU_V_REQ = 21,
    DMR_C_UDTHU = 22,  // data of the radio
    DMR_C_DGNAHU = 23,
    DMR_C_ACKVIT = 24,
    DMR_C_RAND = 25,
    DMR_C_ACKD = 26,
    DMR_P_ACKD = 27,
    DMR_C_ACKU = 28,
    DMR_P_ACKU = 29,
    DMR_BS_DWN_ACT = 30,
    DMR_GRANT_VOICE_MBC = 31,
    DMR_GRANT_GROUP_VOICE_MBC = 32,
    DMR_GRANT_BROADCAST_MBC = 33,
    DMR_GRANT_DATA_MBC = 34,
    DMR_GRANT_GROUP_DATA_MBC = 35,
    DMR_GRANT_DATA_ITEMS_MBC = 36,
    DMR_GRANT_GROUP_DATA_ITEMS_MBC = 37,
    DMR_CALL_ALERT = 39,
    DMR_ACK_RSP = 40,
    DMR_EMERGENCY_ALARM = 41,
    DMR_REMOTE_MONITOR = 42,
    DMR_EXT_FNCT = 43,  // radio check, inhibit, uninhibit
    DMR_CT_CSBK = 44,   // channel timing
    DMR_USBD = 45,
};

enum DmrChannelClass : uint8_t {  // where a message means something, added up
    DMR_ON_CONTROL = 1,
    DMR_ON_PAYLOAD = 2,
    DMR_ON_CONVENTIONAL = 4,
    DMR_ON_SECOND_SLOT = 8,  // of the control channel's carrier
};

enum DmrMatch : uint8_t {  // what an address is to this radio, added up
    DMR_MATCH_UNIT = 1,
    DMR_MATCH_GROUP = 2,
    DMR_MATCH_LISTENS_TO_ALL = 4,
    DMR_MATCH_EVERY_RADIO = 8,
    DMR_MATCH_SPECIAL = 16,  // all units, or a gateway
    DMR_MATCH_SECOND_UNIT = 32,
};

// One block of the heap. The kind is a DmrMsgKind, for link control a DmrLcKind.
struct DmrMsg {
    uint32_t kind;
    uint8_t destMatch;
    uint8_t srcMatch;
    void* fields;  // the record of that kind
};
template <class Fields>
const Fields& dmrMsg_Fields(const DmrMsg& message) {
    return *static_cast<const Fields*>(message.fields);
}

// Blocks that are too short are read as if zeros followed. False: no message that means anything on
// the given classes of channels.
[[nodiscard]] bool dmrMsg_Parse(std::span<const uint8_t> blocks, uint8_t channelClasses,
                                DmrPduKind pduKind, DmrMsg** out);
void dmrMsg_Free(DmrMsg* message);

// Gives the number of blocks and a buffer from osHeap_ with them, without their CRCs; 0 and null
// when the record can't be sent.
[[nodiscard]] size_t dmrMsg_BuildFrom(DmrMsgKind kind, const void* fields, size_t fieldsSize,
                                      uint8_t** out);
template <class Fields>
[[nodiscard]] size_t dmrMsg_Build(DmrMsgKind kind, const Fields& fields, uint8_t** out) {
    return dmrMsg_BuildFrom(kind, &fields, sizeof fields, out);
}

// --- Whom an address means

enum DmrAddressKind : uint32_t { DMR_ADDRESS_ANY, DMR_ADDRESS_UNIT, DMR_ADDRESS_GROUP };

struct DmrAddressQuery {
    uint32_t address;  // 24 bits
    DmrAddressKind kind;
    bool isDestination;
    uint8_t significantBits = 24;  // the lowest ones
};
// Gives DmrMatch bits, and the radio's own address that was meant.
using DmrAddressFilter = uint8_t (*)(const DmrAddressQuery& query, uint32_t* matched);
uint8_t dmrMsg_FilterTrunked(const DmrAddressQuery& query, uint32_t* matched);
uint8_t dmrMsg_FilterConventional(const DmrAddressQuery& query, uint32_t* matched);

void dmrMsg_SetAddressFilter(DmrAddressFilter filter);
uint8_t dmrMsg_FilterAddress(const DmrAddressQuery& query, uint32_t* matched = nullptr);

constexpr size_t DMR_MOST_RECEIVE_GROUPS = 32;
struct DmrReceiveGroups {
    uint32_t addresses[DMR_MOST_RECEIVE_GROUPS];
    uint8_t count;
};
struct DmrIdentity {  // on a conventional channel
    uint32_t ownAddress;
    uint32_t groupAddress;
    DmrReceiveGroups groups;
    bool listensToAll;
    uint32_t secondAddress;
};
using DmrGroupCheck = bool (*)(uint32_t address, const DmrReceiveGroups& groups);
void dmrMsg_SetConventionalIdentity(const DmrIdentity& identity, DmrGroupCheck isReceiveGroup);
const DmrIdentity& dmrMsg_ConventionalIdentity();

// --- The system's protocol level: what some bits mean depends on it

uint32_t dmrSys_ProtocolLevel();
void dmrSys_SetDefaultProtocolLevel(uint32_t level);
void dmrSys_SetProtocolLevelFromVersion(uint8_t version);  // of a C_ALOHA

// --- For the tables of the formats

enum DmrFeatures : uint8_t { DMR_FID_00 = 1, DMR_FID_58 = 2, DMR_FID_10 = 4 };
DmrFeatures dmrMsg_FeaturesOf(uint8_t fid);  // 0: an unknown one

struct DmrBitCheck {  // bits that must have a value; width 0: none
    uint8_t first;
    uint8_t width;
    uint16_t value;
};
bool dmrMsg_CheckField(std::span<const uint8_t> blocks, DmrBitCheck check);

struct DmrMsgRow;
struct DmrCodec {
    size_t fieldsSize;
    bool (*decode)(std::span<const uint8_t> blocks, DmrMsg* message);  // null: never received
    // Null: never sent. Gives the number of blocks.
    size_t (*encode)(const DmrMsgRow& row, const void* fields, std::span<uint8_t> blocks);
};
struct DmrMsgRow {
    DmrMsgKind kind;
    DmrPduKind pduKind;
    uint8_t opcode;
    uint8_t features;  // DmrFeatures; 0: any
    uint8_t channelClasses;
    DmrCodec codec;
    DmrBitCheck check;
};

DmrMsg* dmrMsg_New(uint32_t kind, size_t fieldsSize);

// A decoder: reads the members, then lets finish say whom the message means, and whether it is one.
template <class Fields, auto Finish, const auto&... Layouts>
bool dmrMsg_Decode(std::span<const uint8_t> blocks, DmrMsg* message) {
    Fields* fields = static_cast<Fields*>(message->fields);
    (baseLib_BitRecordRead(Layouts, blocks, fields), ...);
    return Finish(blocks, fields, message);
}
