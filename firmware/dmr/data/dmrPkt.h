// DMR packet data (ETSI TS 102 361-1 and -3): headers, blocks, and which blocks are still missing
// at the other end. In the CP task.
#pragma once
#include "dmr/formats/dmrMsg.h"
#include "dmr/mac/dmrBurst.h"
#include "platform/BaseLibrary/bufChain.h"

enum DmrDataFlags : uint8_t {  // added up
    DMR_DATA_GROUP = 0x01,
    DMR_DATA_CONFIRMED = 0x02,  // the receiver answers
    DMR_DATA_RATE_3_4 = 0x04,   // neither rate: 1
    DMR_DATA_RATE_1_2 = 0x08,
    DMR_DATA_COMPRESSED = 0x10,  // UDP and IP headers
};

struct DmrDataJob {
    DmrPduKind kind;
    uint16_t channelWord;
    BufChainElement* payload;
    uint32_t source;
    uint32_t destination;
    uint8_t flags;  // DmrDataFlags
    uint8_t sourcePort, destinationPort;
    uint8_t definedFormat;
    uint16_t status;
    uint8_t lastOctetBits;  // valid ones, from the top; of short data
    uint8_t responseClass, responseStatus;
    uint8_t sap;
};

enum DmrResponseClass : uint8_t {  // with its type
    DMR_RESPONSE_ACK = 1,
    DMR_RESPONSE_ILLEGAL_FORMAT = 8,
    DMR_RESPONSE_CRC_ERROR = 9,
    DMR_RESPONSE_MEMORY_FULL = 10,
    DMR_RESPONSE_UNDELIVERABLE = 12,
    DMR_RESPONSE_OUT_OF_SEQUENCE = 13,
    DMR_RESPONSE_SELECTIVE = 16,  // with a bitmap of the blocks that have come
};

// --- Received headers

enum DmrPacketFormat : uint8_t {
    DPF_UDT = 0,
    DPF_RESPONSE = 1,
    DPF_UNCONFIRMED = 2,
    DPF_CONFIRMED = 3,
    DPF_DEFINED = 13,
    DPF_RAW = 14,
    DPF_PROPRIETARY = 15,
};
enum DmrAccessPoint : uint8_t { SAP_COMPRESSED = 3, SAP_IP = 4, SAP_SHORT_DATA = 10 };

struct DmrDataHeader {  // what its format doesn't have is 0
    bool group;
    bool response;
    uint8_t countHigh;  // of pad octets, or of appended blocks
    uint8_t format;     // DmrPacketFormat
    uint8_t sap;
    uint8_t countLow;
    uint32_t destination;
    uint32_t source;

    bool full;
    uint8_t blocksToFollow;
    uint8_t sendSequence;
    uint8_t fragment;

    uint8_t definedFormat;
    uint8_t sourcePort, destinationPort;
    bool synchronise;
    uint8_t padBits;
    uint16_t status;

    uint8_t responseClass, responseStatus;
};
DmrDataHeader dmrPkt_ReadHeader(const DmrBurst& header);
DmrPduKind dmrPkt_ClassifyHeader(const DmrBurst& header);
bool dmrPkt_HeaderIsConfirmed(const DmrBurst& header);
bool dmrPkt_HeaderIsFull(const DmrBurst& header);  // not only what was missing
[[nodiscard]] bool dmrPkt_HeaderCrcOk(const DmrBurst& header);

// --- Blocks

struct DmrBlockContent {
    uint8_t serialNumber;  // of a confirmed one
    std::span<const uint8_t> data;
};
DmrBlockContent dmrPkt_BlockContent(const DmrBurst& block, bool confirmed);

uint16_t dmrPkt_BlockCrc9(const DmrBurst& block);  // of one that is confirmed
[[nodiscard]] bool dmrPkt_BlockCrc9Ok(const DmrBurst& block);

// Of a message; the running value continues it. Behind the payload's end it counts zeros.
uint32_t dmrPkt_MessageCrc32(const BufChainElement* chain, size_t length, uint32_t running);
uint32_t dmrPkt_BlockCrc32(const DmrBurst& block, bool last, uint32_t running);
uint32_t dmrPkt_ReadU32(const BufChainElement* chain, size_t offset);

DmrBurstType dmrPkt_BlockRate(const DmrDataJob& job);
bool dmrPkt_UsesConfirmedBlocks(const DmrDataJob& job);
bool dmrPkt_IsShortData(const DmrDataJob& job);

// --- Sizes

size_t dmrPkt_BlockPayload(const DmrDataJob& job);
size_t dmrPkt_PayloadLength(const DmrDataJob& job);
size_t dmrPkt_BlockCount(const DmrDataJob& job);
size_t dmrPkt_PadOctets(const DmrDataJob& job);
uint32_t dmrPkt_PayloadCrc32(const DmrDataJob& job);
bool dmrPkt_JobIsSendable(const DmrDataJob& job);

// --- Sending

constexpr uint64_t DMR_PKT_REPEAT_MS = 30'000;  // the same packet is a new one after that

constexpr unsigned DMR_PKT_NO_BLOCK = 255;
struct DmrPktTxProgress {
    unsigned totalBlocks;
    unsigned passBlocks;  // that this transmission carries
    unsigned nextBlock;   // or DMR_PKT_NO_BLOCK
    bool first;
    BufChainElement* bitmap;  // what the receiver has; null: nothing
    uint8_t sendSequence;     // 3 bits
    bool synchronises;        // the receiver is to forget the sequence that it knows
};
void dmrPkt_TxProgressInit(DmrPktTxProgress* progress);
void dmrPkt_TxProgressRestart(DmrPktTxProgress* progress);
size_t dmrPkt_BlocksToSend(const DmrDataJob& job, const DmrPktTxProgress& progress);
unsigned dmrPkt_NextBlock(DmrPktTxProgress* progress);
void dmrPkt_NextSendSeq(DmrPktTxProgress* progress);
void dmrPkt_ResetSendSeq(DmrPktTxProgress* progress);

enum DmrPktResult : uint8_t {
    DMR_PKT_BUILT = 0,
    DMR_PKT_ALL_SENT = 1,
    DMR_PKT_FAILED = 2,
};
[[nodiscard]] DmrPktResult dmrPkt_BuildHeader(const DmrDataJob& job, DmrPktTxProgress* progress,
                                              DmrBurst* header);
[[nodiscard]] DmrPktResult dmrPkt_BuildBlock(const DmrDataJob& job, DmrPktTxProgress* progress,
                                             DmrBurst* block);
DmrBurst dmrPkt_BuildResponseHeader(const DmrDataJob& job, size_t blocks);

// --- The receiver's bitmap, from the lowest bit of the first octet on

BufChainElement* dmrPkt_BitmapNew(size_t blocks);  // there are no more: those count as received
void dmrPkt_BitmapSet(BufChainElement* bitmap, size_t block);
bool dmrPkt_BitmapTest(const BufChainElement* bitmap, size_t block);
size_t dmrPkt_BitmapCountMissing(const BufChainElement* bitmap, size_t blocks);
