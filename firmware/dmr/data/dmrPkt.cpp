#include "dmr/data/dmrPkt.h"

#include <algorithm>
#include <cstring>

#include "dmr/mac/dmrMacRx.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/checksum.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

// --- Headers

constexpr uint8_t LAST_FRAGMENT = 8;

constexpr BitMember<DmrDataHeader> headerBits[] = {{1, &DmrDataHeader::group},
                                                   {2, &DmrDataHeader::response},
                                                   {3, 4, &DmrDataHeader::countHigh},
                                                   {5, 8, &DmrDataHeader::format},
                                                   {9, 12, &DmrDataHeader::sap},
                                                   {13, 16, &DmrDataHeader::countLow},
                                                   {17, 40, &DmrDataHeader::destination},
                                                   {41, 64, &DmrDataHeader::source}};
constexpr BitMember<DmrDataHeader> packetBits[] = {{65, &DmrDataHeader::full},
                                                   {66, 72, &DmrDataHeader::blocksToFollow},
                                                   {73, &DmrDataHeader::synchronise},
                                                   {74, 76, &DmrDataHeader::sendSequence},
                                                   {77, 80, &DmrDataHeader::fragment}};
constexpr BitMember<DmrDataHeader> definedBits[] = {{65, 70, &DmrDataHeader::definedFormat}};
constexpr BitMember<DmrDataHeader> portBits[] = {{65, 67, &DmrDataHeader::sourcePort},
                                                 {68, 70, &DmrDataHeader::destinationPort}};
constexpr BitMember<DmrDataHeader> shortBits[] = {{71, &DmrDataHeader::synchronise},
                                                  {72, &DmrDataHeader::full},
                                                  {73, 80, &DmrDataHeader::padBits}};
constexpr BitMember<DmrDataHeader> statusBits[] = {{71, 80, &DmrDataHeader::status}};
constexpr BitMember<DmrDataHeader> responseBits[] = {{66, 72, &DmrDataHeader::blocksToFollow},
                                                     {73, 77, &DmrDataHeader::responseClass},
                                                     {78, 80, &DmrDataHeader::responseStatus}};

void setCount(size_t count, DmrDataHeader* header) {
    header->countHigh = static_cast<uint8_t>(count >> 4);
    header->countLow = count & 0x0F;
}

// --- Blocks

constexpr size_t CONFIRMED_PREFIX = 2;  // serial number and CRC
constexpr size_t CRC32_SIZE = 4;

struct BlockRate {
    DmrBurstType type;
    uint8_t size;
    uint16_t crcMask;
};
constexpr BlockRate blockRates[] = {{DMR_BURST_RATE_1_2, 12, 0x0F0},
                                    {DMR_BURST_RATE_3_4, 18, 0x1FF},
                                    {DMR_BURST_RATE_1, 24, 0x10F}};
const BlockRate& rateOf(DmrBurstType type) {
    for (const BlockRate& rate : blockRates) {
        if (rate.type == type) return rate;
    }
    sysErr_FatalStop(type);
}

constexpr BitField serialNumber{0, 7};
constexpr BitField crc9{7, 9};

// The octets of each pair are exchanged, and so are all of the result.
uint32_t continueCrc32(const uint8_t* octets, size_t length, uint32_t running) {
    uint8_t swapped[DMR_BURST_SIZE];
    for (size_t i = 0; i < length; i++) swapped[i] = octets[(i ^ 1) < length ? i ^ 1 : i];
    return __builtin_bswap32(baseLib_Crc32Msb(swapped, length, __builtin_bswap32(running), 0));
}

// copy(out, count, offset) leaves zeros where nothing is.
template <class Copy>
uint32_t crc32Of(size_t length, uint32_t running, Copy copy) {
    for (size_t done = 0; done < length;) {
        uint8_t octets[24]{};
        const size_t piece = std::min(length - done, sizeof octets);
        copy(octets, piece, done);
        running = continueCrc32(octets, piece, running);
        done += piece;
    }
    return running;
}

size_t copyOut(const BufChainElement* chain, void* out, size_t count, size_t offset) {
    return chain && count > 0 ? baseLib_BufChainCopyOut(chain, out, count, offset) : 0;
}

// What goes on air of a payload: of short data, the last octet's invalid bits are 0.
size_t copyPayload(const DmrDataJob& job, uint8_t* out, size_t count, size_t offset) {
    const size_t copied = copyOut(job.payload, out, count, offset);
    const bool hasEnd = copied > 0 && offset + copied == dmrPkt_PayloadLength(job);
    if (hasEnd && dmrPkt_IsShortData(job)) {
        out[copied - 1] = baseLib_HighBitsMask(out[copied - 1], job.lastOctetBits);
    }
    return copied;
}

bool isPacket(DmrPduKind kind) { return kind == DMR_PDU_IP || kind == DMR_PDU_SHORT_DATA; }

// --- How long a message may be

size_t longestMessage(const DmrDataJob& job) {
    const DmrBurstType rate = dmrPkt_BlockRate(job);
    const bool confirmed = dmrPkt_UsesConfirmedBlocks(job);
    if (!dmrPkt_IsShortData(job) && job.kind != DMR_PDU_SHORT_DATA) {
        return confirmed && rate == DMR_BURST_RATE_1_2 ? 1266 : 1500;
    }
    if (!confirmed) return rate == DMR_BURST_RATE_3_4 ? 1130 : 1508;
    if (rate == DMR_BURST_RATE_1_2) return 626;
    return rate == DMR_BURST_RATE_3_4 ? 1004 : 1382;
}

}  // namespace

// --- Received headers

DmrDataHeader dmrPkt_ReadHeader(const DmrBurst& burst) {
    DmrDataHeader header{};
    baseLib_BitRecordRead(headerBits, burst.content, &header);
    const auto appendedBlocks = static_cast<uint8_t>(header.countHigh << 4 | header.countLow);
    if (header.format == DPF_RESPONSE) {
        baseLib_BitRecordRead(responseBits, burst.content, &header);
    } else if (header.format == DPF_UNCONFIRMED || header.format == DPF_CONFIRMED) {
        constexpr uint8_t MOST_PAD_OCTETS = 31;
        baseLib_BitRecordRead(packetBits, burst.content, &header);
        header.padBits = static_cast<uint8_t>((appendedBlocks & MOST_PAD_OCTETS) * 8);
    } else if (header.format == DPF_DEFINED) {
        baseLib_BitRecordRead(definedBits, burst.content, &header);
        baseLib_BitRecordRead(shortBits, burst.content, &header);
        header.blocksToFollow = appendedBlocks;
    } else if (header.format == DPF_RAW) {
        baseLib_BitRecordRead(portBits, burst.content, &header);
        if (appendedBlocks == 0) {
            baseLib_BitRecordRead(statusBits, burst.content, &header);
        } else {
            baseLib_BitRecordRead(shortBits, burst.content, &header);
        }
        header.blocksToFollow = appendedBlocks;
    }
    return header;
}

DmrPduKind dmrPkt_ClassifyHeader(const DmrBurst& burst) {
    const DmrDataHeader header = dmrPkt_ReadHeader(burst);
    switch (header.format) {
        case DPF_UNCONFIRMED:
        case DPF_CONFIRMED:
            if (header.sap == SAP_COMPRESSED || header.sap == SAP_IP) return DMR_PDU_IP;
            return header.sap == SAP_SHORT_DATA ? DMR_PDU_SHORT_DATA : DMR_PDU_NOT_SUPPORTED;
        case DPF_DEFINED:
            return DMR_PDU_DEFINED_DATA;
        case DPF_RAW:
            if (header.blocksToFollow == 0) return DMR_PDU_STATUS;
            return header.destinationPort == 0 && dmrMacRx_HasService(DMR_PDU_RAW_NO_PORT)
                       ? DMR_PDU_RAW_NO_PORT
                       : DMR_PDU_RAW_DATA;
    }
    return DMR_PDU_NOT_SUPPORTED;
}

bool dmrPkt_HeaderIsConfirmed(const DmrBurst& burst) {
    const DmrDataHeader header = dmrPkt_ReadHeader(burst);
    const DmrPduKind kind = dmrPkt_ClassifyHeader(burst);
    if (isPacket(kind)) return header.response;
    return (kind == DMR_PDU_DEFINED_DATA || kind == DMR_PDU_RAW_DATA) && header.response &&
           header.synchronise;
}

bool dmrPkt_HeaderIsFull(const DmrBurst& burst) {
    const DmrPduKind kind = dmrPkt_ClassifyHeader(burst);
    return kind == DMR_PDU_STATUS || kind == DMR_PDU_NOT_SUPPORTED || dmrPkt_ReadHeader(burst).full;
}

bool dmrPkt_HeaderCrcOk(const DmrBurst& header) {
    return header.type == DMR_BURST_DATA_HEADER && dmrBurst_CrcOk(header);
}

// --- Blocks

DmrBlockContent dmrPkt_BlockContent(const DmrBurst& block, bool confirmed) {
    const std::span<const uint8_t> octets(block.content, rateOf(block.type).size);
    if (!confirmed) return {.data = octets};
    return {.serialNumber = static_cast<uint8_t>(baseLib_BitFieldRead(serialNumber, octets)),
            .data = octets.subspan(CONFIRMED_PREFIX)};
}

uint16_t dmrPkt_BlockCrc9(const DmrBurst& block) {
    const BlockRate& rate = rateOf(block.type);
    const size_t data = rate.size - CONFIRMED_PREFIX;
    uint8_t input[DMR_BURST_SIZE]{};  // a zero bit, the data, the serial number
    std::copy_n(&block.content[CONFIRMED_PREFIX], data, input);
    baseLib_BitsShiftRight({input, data + 1}, 1);
    input[data] |= static_cast<uint8_t>(baseLib_BitFieldRead(serialNumber, block.content));
    return baseLib_Crc9(input, data + 1, 0x1FF) ^ rate.crcMask;
}
bool dmrPkt_BlockCrc9Ok(const DmrBurst& block) {
    return baseLib_BitFieldRead(crc9, block.content) == dmrPkt_BlockCrc9(block);
}

uint32_t dmrPkt_MessageCrc32(const BufChainElement* chain, size_t length, uint32_t running) {
    return crc32Of(length, running, [chain](uint8_t* out, size_t count, size_t offset) {
        copyOut(chain, out, count, offset);
    });
}
uint32_t dmrPkt_BlockCrc32(const DmrBurst& block, bool last, uint32_t running) {
    const size_t size = rateOf(block.type).size - (last ? CRC32_SIZE : 0);
    return continueCrc32(block.content, size, running);
}
uint32_t dmrPkt_ReadU32(const BufChainElement* chain, size_t offset) {
    Be32 value = 0;
    const size_t count = copyOut(chain, &value, sizeof value, offset);
    if (count < sizeof value) sysErr_Record(116, offset, count);
    return value;
}

DmrBurstType dmrPkt_BlockRate(const DmrDataJob& job) {
    if (job.flags & DMR_DATA_RATE_1_2) return DMR_BURST_RATE_1_2;
    return job.flags & DMR_DATA_RATE_3_4 ? DMR_BURST_RATE_3_4 : DMR_BURST_RATE_1;
}
bool dmrPkt_UsesConfirmedBlocks(const DmrDataJob& job) {
    return job.kind != DMR_PDU_RAW_NO_PORT && (job.flags & DMR_DATA_CONFIRMED);
}
bool dmrPkt_IsShortData(const DmrDataJob& job) {
    return job.kind == DMR_PDU_DEFINED_DATA || job.kind == DMR_PDU_RAW_DATA ||
           job.kind == DMR_PDU_STATUS || job.kind == DMR_PDU_RAW_NO_PORT;
}

// --- Sizes

size_t dmrPkt_BlockPayload(const DmrDataJob& job) {
    const size_t size = rateOf(dmrPkt_BlockRate(job)).size;
    return dmrPkt_UsesConfirmedBlocks(job) ? size - CONFIRMED_PREFIX : size;
}
size_t dmrPkt_PayloadLength(const DmrDataJob& job) {
    return job.payload ? baseLib_BufChainTotalLength(job.payload) : 0;
}
size_t dmrPkt_BlockCount(const DmrDataJob& job) {
    if (job.kind == DMR_PDU_STATUS) return 0;
    const size_t each = dmrPkt_BlockPayload(job);
    return (dmrPkt_PayloadLength(job) + CRC32_SIZE + each - 1) / each;
}
size_t dmrPkt_PadOctets(const DmrDataJob& job) {
    const size_t blocks = dmrPkt_BlockCount(job);
    if (blocks == 0) return 0;
    return blocks * dmrPkt_BlockPayload(job) - dmrPkt_PayloadLength(job) - CRC32_SIZE;
}
uint32_t dmrPkt_PayloadCrc32(const DmrDataJob& job) {
    const size_t length = dmrPkt_PayloadLength(job) + dmrPkt_PadOctets(job);
    return crc32Of(length, 0, [&job](uint8_t* out, size_t count, size_t offset) {
        copyPayload(job, out, count, offset);
    });
}

bool dmrPkt_JobIsSendable(const DmrDataJob& job) {
    constexpr size_t MOST_BLOCKS = 63, MOST_IP_BLOCKS = 127;
    const size_t length = dmrPkt_PayloadLength(job);
    if ((length == 0) != (job.kind == DMR_PDU_STATUS)) return false;
    if (length > longestMessage(job)) return false;
    if (dmrPkt_BlockCount(job) > (job.kind == DMR_PDU_IP ? MOST_IP_BLOCKS : MOST_BLOCKS)) {
        return false;
    }
    const bool hasBits = dmrPkt_IsShortData(job) && job.kind != DMR_PDU_STATUS;
    if (hasBits && (job.lastOctetBits < 1 || job.lastOctetBits > 8)) return false;
    constexpr uint8_t CONFIRMED_BY_ALL = DMR_DATA_CONFIRMED | DMR_DATA_GROUP;
    return (job.flags & CONFIRMED_BY_ALL) != CONFIRMED_BY_ALL;
}

// --- Sending

void dmrPkt_TxProgressInit(DmrPktTxProgress* progress) {
    progress->totalBlocks = 0;
    progress->nextBlock = 0;
    progress->first = true;
    progress->bitmap = nullptr;
    progress->synchronises = false;
}
void dmrPkt_TxProgressRestart(DmrPktTxProgress* progress) {
    progress->passBlocks = 0;
    progress->nextBlock = 0;
    progress->first = true;
}

size_t dmrPkt_BlocksToSend(const DmrDataJob& job, const DmrPktTxProgress& progress) {
    const size_t blocks = dmrPkt_BlockCount(job);
    return progress.bitmap ? dmrPkt_BitmapCountMissing(progress.bitmap, blocks) : blocks;
}

unsigned dmrPkt_NextBlock(DmrPktTxProgress* progress) {
    if (progress->nextBlock == DMR_PKT_NO_BLOCK) return DMR_PKT_NO_BLOCK;
    unsigned block = progress->nextBlock + (progress->first ? 0 : 1);
    progress->first = false;
    while (progress->bitmap && block < progress->totalBlocks &&
           dmrPkt_BitmapTest(progress->bitmap, block)) {
        block++;
    }
    return block < progress->totalBlocks ? block : DMR_PKT_NO_BLOCK;
}

void dmrPkt_NextSendSeq(DmrPktTxProgress* progress) {
    progress->sendSequence = (progress->sendSequence + 1) % 8;
}
void dmrPkt_ResetSendSeq(DmrPktTxProgress* progress) { progress->sendSequence = 0; }

DmrPktResult dmrPkt_BuildHeader(const DmrDataJob& job, DmrPktTxProgress* progress,
                                DmrBurst* burst) {
    *burst = {.type = DMR_BURST_DATA_HEADER, .content = {}};
    progress->passBlocks = static_cast<unsigned>(dmrPkt_BlocksToSend(job, *progress));
    if (!progress->bitmap) progress->totalBlocks = progress->passBlocks;
    if (!isPacket(job.kind) && !dmrPkt_IsShortData(job)) {
        sysErr_Record(235, job.kind);
        return DMR_PKT_FAILED;
    }
    const bool confirmed = job.flags & DMR_DATA_CONFIRMED;
    DmrDataHeader header{.group = (job.flags & DMR_DATA_GROUP) != 0,
                         .response = confirmed,
                         .sap = SAP_SHORT_DATA,
                         .destination = job.destination,
                         .source = job.source,
                         .full = progress->passBlocks == progress->totalBlocks};
    if (isPacket(job.kind)) {
        header.format = confirmed ? DPF_CONFIRMED : DPF_UNCONFIRMED;
        if (job.kind == DMR_PDU_IP) {
            header.sap = job.flags & DMR_DATA_COMPRESSED ? SAP_COMPRESSED : SAP_IP;
        }
        if (header.full) setCount(dmrPkt_PadOctets(job), &header);
        header.blocksToFollow = static_cast<uint8_t>(progress->passBlocks);
        if (confirmed) {
            header.synchronise = progress->synchronises;
            header.sendSequence = progress->sendSequence;
            header.fragment = LAST_FRAGMENT;
        }
        baseLib_BitRecordWrite(packetBits, header, burst->content);
    } else {
        header.format = job.kind == DMR_PDU_DEFINED_DATA ? DPF_DEFINED : DPF_RAW;
        setCount(progress->passBlocks, &header);
        header.definedFormat = job.definedFormat;
        header.sourcePort = job.sourcePort;
        header.destinationPort = job.destinationPort;
        header.status = job.status;
        header.synchronise =
            job.kind != DMR_PDU_RAW_NO_PORT && confirmed && dmrPkt_PayloadLength(job) > 1;
        header.padBits = static_cast<uint8_t>(dmrPkt_PadOctets(job) * 8 + 8 - job.lastOctetBits);
        if (job.kind == DMR_PDU_DEFINED_DATA) {
            baseLib_BitRecordWrite(definedBits, header, burst->content);
        } else {
            baseLib_BitRecordWrite(portBits, header, burst->content);
        }
        if (job.kind == DMR_PDU_STATUS) {
            baseLib_BitRecordWrite(statusBits, header, burst->content);
        } else {
            baseLib_BitRecordWrite(shortBits, header, burst->content);
        }
    }
    baseLib_BitRecordWrite(headerBits, header, burst->content);
    dmrBurst_SetCrc(burst);
    return DMR_PKT_BUILT;
}

DmrPktResult dmrPkt_BuildBlock(const DmrDataJob& job, DmrPktTxProgress* progress, DmrBurst* burst) {
    *burst = {.type = dmrPkt_BlockRate(job), .content = {}};
    progress->nextBlock = dmrPkt_NextBlock(progress);
    if (progress->nextBlock == DMR_PKT_NO_BLOCK) return DMR_PKT_ALL_SENT;

    const bool confirmed = dmrPkt_UsesConfirmedBlocks(job);
    const size_t each = dmrPkt_BlockPayload(job);
    const size_t length = dmrPkt_PayloadLength(job);
    const size_t offset = progress->nextBlock * each;
    const size_t count = offset < length ? std::min(each, length - offset) : 0;
    uint8_t* data = &burst->content[confirmed ? CONFIRMED_PREFIX : 0];
    if (copyPayload(job, data, count, offset) != count) {
        sysErr_Record(363, offset, count);
        return DMR_PKT_FAILED;
    }
    if (progress->nextBlock + 1 == progress->totalBlocks) {
        const Be32 crc = dmrPkt_PayloadCrc32(job);
        memcpy(data + each - CRC32_SIZE, &crc, sizeof crc);
    }
    if (confirmed) {
        baseLib_BitFieldWrite(serialNumber, progress->nextBlock, burst->content);
        baseLib_BitFieldWrite(crc9, dmrPkt_BlockCrc9(*burst), burst->content);
    }
    return DMR_PKT_BUILT;
}

DmrBurst dmrPkt_BuildResponseHeader(const DmrDataJob& job, size_t blocks) {
    const DmrDataHeader header{.format = DPF_RESPONSE,
                               .sap = job.sap,
                               .destination = job.destination,
                               .source = job.source,
                               .blocksToFollow = static_cast<uint8_t>(blocks),
                               .responseClass = job.responseClass,
                               .responseStatus = job.responseStatus};
    DmrBurst burst{.type = DMR_BURST_DATA_HEADER, .content = {}};
    baseLib_BitRecordWrite(headerBits, header, burst.content);
    baseLib_BitRecordWrite(responseBits, header, burst.content);
    dmrBurst_SetCrc(&burst);
    return burst;
}

// --- The receiver's bitmap

BufChainElement* dmrPkt_BitmapNew(size_t blocks) {
    constexpr size_t BLOCK =
        12;  // it travels in blocks of rate 1/2, whose last one ends with a CRC
    const size_t size = ((blocks + 7) / 8 + CRC32_SIZE + BLOCK - 1) / BLOCK * BLOCK - CRC32_SIZE;
    uint8_t* bits = static_cast<uint8_t*>(osHeap_Calloc(1, size));
    BufChainElement* bitmap = baseLib_BufChainNewRef(bits, size, BUF_OWNED);
    for (size_t block = blocks; block < size * 8; block++) dmrPkt_BitmapSet(bitmap, block);
    return bitmap;
}

void dmrPkt_BitmapSet(BufChainElement* bitmap, size_t block) {
    uint8_t octet = 0;
    if (copyOut(bitmap, &octet, 1, block / 8) != 1) {
        sysErr_Record(55, block);
        return;
    }
    octet |= static_cast<uint8_t>(1u << block % 8);
    baseLib_BufChainCopyIn(bitmap, &octet, 1, block / 8);
}

bool dmrPkt_BitmapTest(const BufChainElement* bitmap, size_t block) {
    uint8_t octet = 0;
    if (copyOut(bitmap, &octet, 1, block / 8) != 1) sysErr_Record(55, block);
    return octet >> block % 8 & 1;
}

size_t dmrPkt_BitmapCountMissing(const BufChainElement* bitmap, size_t blocks) {
    size_t missing = 0;
    for (size_t block = 0; block < blocks; block++) missing += !dmrPkt_BitmapTest(bitmap, block);
    return missing;
}
