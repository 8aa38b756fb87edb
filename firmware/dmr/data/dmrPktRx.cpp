#include "dmr/data/dmrPktRx.h"

#include <algorithm>
#include <utility>

#include "dmr/data/dmrPktTx.h"
#include "dmr/mac/dmrBurstRx.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t SILENCE_MS = 130;
constexpr uint32_t UDT_SILENCE_MS = 70;
constexpr uint32_t BLOCK_WAIT_MS = 300;
constexpr uint32_t RETRY_WAIT_MS = 4000;  // longer than a sender waits in all his tries
constexpr size_t LARGEST_BLOCK = 24;
constexpr size_t CRC32_SIZE = 4;

enum State : uint8_t {
    IDLE,
    COLLECTS,
    AWAITS_TERMINATOR,  // to answer behind it
    AWAITS_RETRY,       // with the missing blocks
};

struct Packet {
    DmrPduKind kind;
    DmrDataHeader header;  // the first one
    uint16_t channelWord;
    DmrTiming timing;
    bool confirmedBlocks;
    BufChainElement* buffer;
    BufChainElement* bitmap;
    DmrBurstType rate = DMR_BURST_RATE_1_2;
    size_t blockSize;  // of the data in each
    size_t length;     // once it is whole
    bool delivered;

    // Of this pass.
    unsigned expected;
    unsigned received;
    bool terminated;
    DmrResponseClass verdict;
};

struct Identity {
    uint8_t sendSequence;
    bool group;
    uint8_t sap;
    uint32_t source;
    uint32_t destination;
    // A sender who has heard no answer gives his next packet the same number.
    uint32_t crc;
    bool operator==(const Identity&) const = default;
};

struct Delivered {
    Identity packet;
    uint64_t ms;
};

using Receiver = bool (*)(const DmrReceivedBurst& received);

void onSilence(TimeoutHolder*);
void onWaitOver(TimeoutHolder*);

constinit struct {
    Receiver receiver;
    TimeoutHolder silence{.callback = onSilence};

    State state;
    Packet packet;
    TimeoutHolder wait{.callback = onWaitOver};
    Delivered delivered[8];  // the latest packet of each of the latest senders
} self{};

bool isBlock(const DmrBurst& burst) {
    return burst.type == DMR_BURST_RATE_1_2 || burst.type == DMR_BURST_RATE_3_4 ||
           burst.type == DMR_BURST_RATE_1;
}

bool wantsAnswer() {
    const DmrDataHeader& header = self.packet.header;
    if (header.format == DPF_UNCONFIRMED) return false;
    return header.format == DPF_CONFIRMED || header.response;
}
bool isForThisUnit() {
    const DmrDataHeader& header = self.packet.header;
    return !header.group && header.destination == dmrMac_Owner();
}
bool needsTerminator() { return wantsAnswer() && dmrMac_TerminatorMode() != DMR_LINK_NONE; }

void tellActivity(bool ended) {
    const Packet& packet = self.packet;
    dmrMacRx_CallSecond({ended, packet.kind, packet.header.source, packet.header.destination,
                         packet.header.group, packet.channelWord});
}

void dmrPkt_RxReset() {
    baseLib_TimeoutCancel(&self.wait);
    baseLib_BufChainFreeAll(self.packet.buffer);
    baseLib_BufChainFreeAll(self.packet.bitmap);
    self.packet = {};
    self.state = IDLE;
}

bool isOnAir() { return self.state == COLLECTS || self.state == AWAITS_TERMINATOR; }

void close() {
    if (isOnAir()) tellActivity(true);
    dmrPkt_RxReset();
}

// What has come is kept only if the sender will be told what is missing.
void awaitRetry() {
    if (!self.packet.bitmap || !isForThisUnit()) return close();
    tellActivity(true);
    self.state = AWAITS_RETRY;
    baseLib_TimeoutArm(&self.wait, RETRY_WAIT_MS);
}

// --- The answer

void dmrPkt_RxAnswer(DmrResponseClass response) {
    if (!wantsAnswer() || !isForThisUnit()) return;
    const Packet& packet = self.packet;
    if (response == DMR_RESPONSE_SELECTIVE && !packet.bitmap) response = DMR_RESPONSE_CRC_ERROR;
    DmrTxJob job{{.kind = DMR_PDU_RESPONSE,
                  .channelWord = packet.channelWord,
                  .destination = packet.header.source,
                  .flags = DMR_DATA_RATE_1_2,
                  .responseClass = response,
                  .responseStatus = packet.header.sendSequence,
                  .sap = packet.header.sap}};
    if (response == DMR_RESPONSE_SELECTIVE) {
        job.payload = baseLib_BufChainNewCopy(packet.bitmap->data, packet.bitmap->length);
    }
    // A channel that stops takes no answer; the sender will miss it.
    static_cast<void>(dmrMacTx_Queue(job));
}

uint8_t flagsOfPacket() {
    const Packet& packet = self.packet;
    const bool isCompressed = packet.kind == DMR_PDU_IP && packet.header.sap == SAP_COMPRESSED;
    return (packet.header.group ? DMR_DATA_GROUP : 0) | (wantsAnswer() ? DMR_DATA_CONFIRMED : 0) |
           (packet.rate == DMR_BURST_RATE_1_2 ? DMR_DATA_RATE_1_2 : 0) |
           (packet.rate == DMR_BURST_RATE_3_4 ? DMR_DATA_RATE_3_4 : 0) |
           (isCompressed ? DMR_DATA_COMPRESSED : 0);
}

uint8_t lastOctetBits() { return 8 - self.packet.header.padBits % 8; }
size_t paddedLength() {
    return self.packet.header.blocksToFollow * self.packet.blockSize - CRC32_SIZE;
}

std::optional<Identity> identityOfPacket() {
    const DmrDataHeader& header = self.packet.header;
    if (header.format != DPF_CONFIRMED) return {};
    return Identity{header.sendSequence, header.group,
                    header.sap,          header.source,
                    header.destination,  dmrPkt_ReadU32(self.packet.buffer, paddedLength())};
}

Delivered& latestOf(uint32_t source) {
    const auto sourceOf = [](const Delivered& latest) { return latest.packet.source; };
    Delivered* known = std::ranges::find(self.delivered, source, sourceOf);
    if (known != std::end(self.delivered)) return *known;
    return *std::ranges::min_element(self.delivered, {}, &Delivered::ms);
}

// A sender that has restarted numbers its packets anew, so a repetition must also come soon.
bool isRepetition(const Identity& packet) {
    Delivered& latest = latestOf(packet.source);
    const uint64_t nowMs = osClock_Milliseconds();
    if (latest.packet != packet || nowMs - latest.ms >= DMR_PKT_REPEAT_MS) return false;
    latest.ms = nowMs;
    return true;
}

DmrResponseClass deliver() {
    const Packet& packet = self.packet;
    const DmrDataHeader& header = packet.header;
    const std::optional<Identity> identity = identityOfPacket();
    if (identity && isRepetition(*identity)) return DMR_RESPONSE_ACK;
    const bool taken = dmrMacRx_Deliver({
        .kind = packet.kind,
        .flags = flagsOfPacket(),
        .source = header.source,
        .destination = header.destination,
        .octets = {packet.buffer ? packet.buffer->data : nullptr, packet.length},
        .channelWord = packet.channelWord,
        .timing = packet.timing,
        .params = {.sourcePort = header.sourcePort,
                   .destinationPort = header.destinationPort,
                   .ddFormat = header.definedFormat,
                   .statusValue = header.status,
                   .lastOctetBits = lastOctetBits()},
    });
    if (taken && identity) latestOf(header.source) = {*identity, osClock_Milliseconds()};
    return taken ? DMR_RESPONSE_ACK : DMR_RESPONSE_MEMORY_FULL;
}

void finish(DmrResponseClass verdict) {
    const Packet& packet = self.packet;
    const bool isOwn = packet.header.source == dmrMac_Owner();
    if (!packet.header.group && (!isForThisUnit() || isOwn)) return close();
    if (!dmrMacRx_HasService(packet.kind)) verdict = DMR_RESPONSE_UNDELIVERABLE;
    if (packet.delivered) {
        verdict = DMR_RESPONSE_ACK;  // whatever has been lost this time
    } else if (verdict == DMR_RESPONSE_ACK) {
        verdict = deliver();
    }
    self.packet.delivered = verdict == DMR_RESPONSE_ACK;
    dmrPkt_RxAnswer(verdict);
    // Who doesn't hear that this was all sends the blocks that were missing once more.
    if (verdict == DMR_RESPONSE_SELECTIVE || packet.delivered) {
        awaitRetry();
    } else {
        close();
    }
}

// --- Header and blocks

DmrResponseClass judge() {
    Packet& packet = self.packet;
    const size_t blocks = packet.header.blocksToFollow;
    if (packet.kind == DMR_PDU_STATUS) return DMR_RESPONSE_ACK;
    if (packet.bitmap && dmrPkt_BitmapCountMissing(packet.bitmap, blocks) != 0) {
        return DMR_RESPONSE_SELECTIVE;
    }
    const size_t padOctets = packet.header.padBits / 8;
    if (blocks == 0 || packet.blockSize == 0 || padOctets >= paddedLength()) {
        return DMR_RESPONSE_CRC_ERROR;
    }
    packet.length = paddedLength() - padOctets;
    uint8_t& last = packet.buffer->data[packet.length - 1];
    last = baseLib_HighBitsMask(last, lastOctetBits());
    const bool isWhole = dmrPkt_MessageCrc32(packet.buffer, paddedLength(), 0) ==
                         dmrPkt_ReadU32(packet.buffer, paddedLength());
    return isWhole ? DMR_RESPONSE_ACK : DMR_RESPONSE_CRC_ERROR;
}

void endPassIfComplete() {
    Packet& packet = self.packet;
    if (packet.received < packet.expected) return baseLib_TimeoutArm(&self.wait, BLOCK_WAIT_MS);
    baseLib_TimeoutCancel(&self.wait);
    packet.verdict = judge();
    if (needsTerminator()) {
        self.state = AWAITS_TERMINATOR;
    } else {
        finish(packet.verdict);
    }
}

void beginPass(const DmrDataHeader& header) {
    const bool wasOnAir = isOnAir();
    self.state = COLLECTS;
    self.packet.expected = header.blocksToFollow;
    self.packet.received = 0;
    self.packet.terminated = false;
    if (!wasOnAir) tellActivity(false);
    endPassIfComplete();
}

void beginPacket(const DmrReceivedBurst& received, const DmrDataHeader& header) {
    close();
    const DmrPduKind kind = dmrPkt_ClassifyHeader(received.burst);
    const bool isFragment = header.format == DPF_UNCONFIRMED && header.fragment != 0;
    if (kind == DMR_PDU_NOT_SUPPORTED || isFragment) return;
    const bool confirmed =
        header.format == DPF_CONFIRMED ||
        (header.format != DPF_UNCONFIRMED && dmrPkt_HeaderIsConfirmed(received.burst));
    self.packet = {kind, header, received.channelWord, received.timing, confirmed};
    if (const size_t size = header.blocksToFollow * LARGEST_BLOCK) {
        self.packet.buffer = baseLib_BufChainNewRef(osHeap_Calloc(1, size), size, BUF_OWNED);
    }
    if (confirmed) self.packet.bitmap = dmrPkt_BitmapNew(header.blocksToFollow);
    // At once: the packet may need another try, which doesn't say so again.
    const bool synchronises = header.format == DPF_CONFIRMED && header.synchronise;
    if (synchronises && isForThisUnit()) latestOf(header.source) = {};
    beginPass(header);
}

void takeHeader(const DmrReceivedBurst& received) {
    const DmrDataHeader header = dmrPkt_ReadHeader(received.burst);
    if (dmrPkt_HeaderIsFull(received.burst)) return beginPacket(received, header);
    const DmrDataHeader& first = self.packet.header;
    const bool continues = self.packet.bitmap && header.source == first.source &&
                           header.destination == first.destination && header.format == first.format;
    if (continues) {
        beginPass(header);
    } else if (isOnAir()) {
        close();
    }
}

void dmrPkt_RxBlock(const DmrBurst& block) {
    Packet& packet = self.packet;
    const DmrBlockContent content = dmrPkt_BlockContent(block, packet.confirmedBlocks);
    const size_t place = packet.confirmedBlocks ? content.serialNumber : packet.received;
    packet.received++;
    if (packet.confirmedBlocks && !dmrPkt_BlockCrc9Ok(block)) return;
    if (place >= packet.header.blocksToFollow) {
        sysErr_Record(675, place, packet.header.blocksToFollow);
        return;
    }
    packet.rate = block.type;
    packet.blockSize = content.data.size();
    baseLib_BufChainCopyIn(packet.buffer, content.data.data(), packet.blockSize,
                           place * packet.blockSize);
    if (packet.bitmap) dmrPkt_BitmapSet(packet.bitmap, place);
}

bool dmrPkt_RxPacket(const DmrReceivedBurst& received) {
    const DmrBurst& burst = received.burst;
    if (burst.type == DMR_BURST_DATA_HEADER) {
        takeHeader(received);
    } else if (burst.type == DMR_BURST_TERMINATOR) {
        self.packet.terminated = true;
        if (self.state == AWAITS_TERMINATOR) finish(self.packet.verdict);
    } else if (self.state == COLLECTS) {
        dmrPkt_RxBlock(burst);
        endPassIfComplete();
    }
    return isOnAir();
}

// Blocks were lost. Without his terminator the sender may still be on the air, and hears nothing.
void onWaitOver(TimeoutHolder*) {
    if (self.state == AWAITS_RETRY) return dmrPkt_RxReset();
    if (needsTerminator() && !self.packet.terminated) return awaitRetry();
    finish(DMR_RESPONSE_SELECTIVE);
}

void onSilence(TimeoutHolder*) {
    self.receiver = nullptr;
    dmrMacRx_EndReception();
    if (self.state == AWAITS_TERMINATOR) awaitRetry();
    if (self.state == COLLECTS && !wantsAnswer()) close();
}

// --- Whose burst it is

Receiver receiverFor(const DmrBurst& header) {
    switch (dmrPkt_ReadHeader(header).format) {
        case DPF_UDT:
            return dmrBurst_RxUdt;
        case DPF_RESPONSE:
            return dmrPkt_RxResponse;
        case DPF_UNCONFIRMED:
        case DPF_CONFIRMED:
        case DPF_DEFINED:
        case DPF_RAW:
        case DPF_PROPRIETARY:
            return dmrPkt_RxPacket;
    }
    return nullptr;
}

// Of a packet whose header the radio has missed.
void noteStrayBurst(const DmrReceivedBurst& received) {
    DmrDataActivity activity{.kind = DMR_PDU_NOT_SUPPORTED, .channelWord = received.channelWord};
    if (isBlock(received.burst)) {
        if (dmrPkt_BlockCrc9Ok(received.burst)) dmrMacRx_CallSecond(activity);
    } else if (dmrPkt_ParseDataTerminatorLc(received.burst, &activity)) {
        activity.ended = true;
        dmrMacRx_CallSecond(activity);
    }
}

}  // namespace

bool dmrPkt_RxBurst(const DmrReceivedBurst& received) {
    const DmrBurst& burst = received.burst;
    const bool isHeader = burst.type == DMR_BURST_DATA_HEADER;
    if (isHeader) {
        if (!dmrPkt_HeaderCrcOk(burst)) return self.receiver;
        self.receiver = receiverFor(burst);
    } else if (!self.receiver && self.state == COLLECTS && self.packet.confirmedBlocks) {
        self.receiver = dmrPkt_RxPacket;  // they have their numbers: a gap does no harm
    } else if (!self.receiver) {
        noteStrayBurst(received);
    }
    if (self.receiver && !self.receiver(received)) self.receiver = nullptr;
    if (self.receiver) {
        const bool beginsUdt = isHeader && self.receiver == dmrBurst_RxUdt;
        baseLib_TimeoutArm(&self.silence, beginsUdt ? UDT_SILENCE_MS : SILENCE_MS);
    } else if (!isOnAir()) {
        baseLib_TimeoutCancel(&self.silence);
    }
    return self.receiver;
}

bool dmrPkt_IsReceiving() { return self.receiver; }

void dmrPkt_RxResetAll() {
    self.receiver = nullptr;
    baseLib_TimeoutCancel(&self.silence);
    dmrPkt_RxReset();
}

void dmrPkt_ForgetLastHeader() {
    std::ranges::fill(self.delivered, Delivered{});
    dmrPkt_TxResetSendSeq();
}
