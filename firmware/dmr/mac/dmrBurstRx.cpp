#include "dmr/mac/dmrBurstRx.h"

#include <algorithm>
#include <utility>

#include "dmr/mac/dmrMacCh.h"

namespace {

constexpr size_t MOST_MBC_BLOCKS = 4;  // with the header

constexpr BitField lastBlock{0, 1};
constexpr BitField udtBlocks{70, 2};  // behind the header, less one
constexpr BitField embeddedSum{75, 5};

struct Collection {
    uint8_t octets[DMR_MOST_BLOCKS * DMR_BLOCK_SIZE];
    size_t blocks;  // 0: none is under way
    DmrBurstType header;
};

constinit struct {
    bool speech;
    Collection collection;
} self{};

void deliver(DmrPduKind kind, std::span<const uint8_t> octets, const DmrReceivedBurst& received) {
    dmrMacRx_Deliver({.kind = kind,
                      .octets = octets,
                      .channelWord = received.channelWord,
                      .timing = received.timing});
}

bool passes(bool checked, const DmrReceivedBurst& received) {
    if (!checked) dmrMac_ReportChannelEvent(received.channelWord, DMR_CH_BAD_BURST);
    return checked;
}

// --- Speech

bool repairLc(DmrBurst* burst) {
    const std::span<uint8_t, DMR_BURST_SIZE> content(burst->content);
    if (burst->type == DMR_BURST_PRIVACY_HEADER) return dmrBurst_CrcOk(*burst);
    if (burst->type == DMR_BURST_EMBEDDED_LC) {
        return dmrBurst_EmbeddedLcSum(content.first<DMR_LC_SIZE>()) ==
               baseLib_BitFieldRead(embeddedSum, content);
    }
    const bool isHeader = burst->type == DMR_BURST_VOICE_HEADER;
    return dmrRs_Check1299(content.first<DMR_RS_SIZE>(),
                           isHeader ? DMR_RS_VOICE_HEADER : DMR_RS_TERMINATOR);
}

// --- A header and its blocks

void append(const DmrBurst& burst) {
    Collection& collection = self.collection;
    std::copy_n(burst.content, DMR_BLOCK_SIZE,
                &collection.octets[collection.blocks++ * DMR_BLOCK_SIZE]);
}

bool collects(DmrBurstType header) {
    return self.collection.blocks != 0 && self.collection.header == header;
}

bool begin(const DmrReceivedBurst& received) {
    self.collection.blocks = 0;
    if (!passes(dmrBurst_CrcOk(received.burst), received)) return false;
    self.collection.header = received.burst.type;
    append(received.burst);
    return true;
}

void finish(DmrPduKind kind, const DmrReceivedBurst& received) {
    Collection& collection = self.collection;
    const std::span<const uint8_t> octets(collection.octets,
                                          std::exchange(collection.blocks, 0) * DMR_BLOCK_SIZE);
    if (passes(dmrBurst_BlocksOk(collection.header, octets), received)) {
        deliver(kind, octets, received);
    }
}

// --- The reverse channel: four bits, and seven that check them

constexpr BitField reverseData{0, 4};
constexpr BitField reverseCheck{4, 7};

uint64_t reverseCheckOf(uint64_t data) {
    constexpr uint64_t GENERATOR = 0xA7, MASK = 0x7A;
    uint64_t rest = data << reverseCheck.width;
    for (int bit = reverseData.width - 1; bit >= 0; bit--) {
        if (rest >> (reverseCheck.width + bit) & 1) rest ^= GENERATOR << bit;
    }
    return rest ^ MASK;
}

}  // namespace

bool dmrBurst_RxLc(const DmrReceivedBurst& received) {
    DmrBurst burst = received.burst;
    if (!passes(repairLc(&burst), received)) return self.speech;
    const bool ends = burst.type == DMR_BURST_TERMINATOR;
    const bool isEmbedded = burst.type == DMR_BURST_EMBEDDED_LC;
    const std::span<const uint8_t> octets(burst.content, isEmbedded ? DMR_LC_SIZE : DMR_BLOCK_SIZE);
    dmrBurst_SetVoiceRx(!ends, received.channelWord);
    dmrMacRx_DeliverRaw({ends, octets, received.channelWord, burst.type});
    if (isEmbedded) deliver(DMR_PDU_EMBEDDED_LC, octets, received);
    return self.speech;
}

bool dmrBurst_RxCsbk(const DmrReceivedBurst& received) {
    const DmrBurst& burst = received.burst;
    if (passes(dmrBurst_CrcOk(burst), received)) {
        deliver(burst.type == DMR_BURST_CSBK ? DMR_PDU_CSBK : DMR_PDU_USBD,
                {burst.content, DMR_BLOCK_SIZE}, received);
    }
    return false;
}

bool dmrBurst_RxMbc(const DmrReceivedBurst& received) {
    const DmrBurst& burst = received.burst;
    if (burst.type == DMR_BURST_MBC_HEADER) return begin(received);
    if (!collects(DMR_BURST_MBC_HEADER)) return passes(false, received);
    if (burst.type != DMR_BURST_MBC_BLOCK) return true;
    append(burst);
    if (baseLib_BitFieldRead(lastBlock, burst.content)) {
        finish(DMR_PDU_MBC, received);
    } else if (!passes(self.collection.blocks < MOST_MBC_BLOCKS, received)) {
        self.collection.blocks = 0;
    }
    return self.collection.blocks != 0;
}

bool dmrBurst_RxUdt(const DmrReceivedBurst& received) {
    if (received.burst.type == DMR_BURST_DATA_HEADER) return begin(received);
    if (!collects(DMR_BURST_DATA_HEADER)) return false;
    if (received.burst.type != DMR_BURST_RATE_1_2) return true;
    append(received.burst);
    const Collection& collection = self.collection;
    if (collection.blocks < baseLib_BitFieldRead(udtBlocks, collection.octets) + 2) return true;
    finish(DMR_PDU_UDT, received);
    return false;
}

bool dmrBurst_RxIdle(const DmrReceivedBurst& received) {
    constexpr uint8_t nothing[1]{};
    if (passes(dmrBurst_IsIdle(received.burst), received)) deliver(DMR_PDU_IDLE, nothing, received);
    return false;
}

bool dmrBurst_RxShortLc(const DmrReceivedBurst& received) {
    uint8_t octets[DMR_SHORT_LC_SIZE];
    const auto packed = std::span(received.burst.content).first<DMR_SHORT_LC_SIZE>();
    if (passes(dmrBurst_UnpackShortLc(packed, octets), received)) {
        deliver(DMR_PDU_SHORT_LC, octets, received);
    }
    return false;
}

bool dmrBurst_RxReverseChannel(const DmrReceivedBurst& received) {
    const auto& content = received.burst.content;
    if (reverseCheckOf(baseLib_BitFieldRead(reverseData, content)) ==
        baseLib_BitFieldRead(reverseCheck, content)) {
        deliver(DMR_PDU_REVERSE_CHANNEL, {content, 1}, received);
    }
    return false;
}

bool dmrBurst_SetVoiceRx(bool on, uint16_t channelWord) {
    if (std::exchange(self.speech, on) == on) return false;
    dmrMac_ReportChannelEvent(channelWord, on ? DMR_CH_VOICE_BEGINS : DMR_CH_VOICE_ENDS,
                              on ? DMR_SYNC_VOICE : DMR_SYNC_NONE);
    return true;
}

void dmrBurst_RxReset() { self = {}; }
