#include "trunking/mptLink/mptPaiAir.h"

#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/bitRecord.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/sysErr.h"
#include "trunking/codewords/mptTemplates.h"

namespace {

constexpr int ERROR_BAD_MESSAGE = 1, ERROR_NO_ROOM = 2;
constexpr int ERROR_NO_BEGINNING = 1472, ERROR_TOO_MANY_OVERLAYS = 1473;
constexpr size_t SLOTS = 4;

enum MessageType : uint8_t { CHANNEL_DEFINITION = 2, SEQUENCE = 3 };

struct Head {  // of a terminal's message
    uint8_t type;
    bool carrier, isOverlay, hasWords, resets;
    uint16_t channel;
    bool withErrors;
    uint8_t level;  // dB above -120 dBm
    uint8_t lastSegment, segment, count;
    uint8_t hidden;  // an overlay that is never presented
    uint16_t syncWord;
};
constexpr BitMember<Head> definitionBits[] = {
    {1, 8, &Head::type},          {14, &Head::resets},      {15, 24, &Head::channel},
    {25, 26, &Head::lastSegment}, {27, 28, &Head::segment}, {29, 32, &Head::count},
};
constexpr BitMember<Head> sequenceBits[] = {
    {1, 8, &Head::type},    {9, &Head::carrier},          {11, &Head::isOverlay},
    {13, &Head::hasWords},  {15, 24, &Head::channel},     {25, &Head::withErrors},
    {27, 32, &Head::level}, {33, 34, &Head::lastSegment}, {35, 36, &Head::segment},
    {37, 40, &Head::count}, {41, 48, &Head::hidden},      {81, 96, &Head::syncWord},
};
struct Layout {
    std::span<const BitMember<Head>> bits;
    size_t leastSize, headSize;
    size_t inSegment;  // codewords
};
constexpr Layout definition{definitionBits, 4, 4, 13}, sequence{sequenceBits, 5, 12, 12};

// A cycle is its first codeword, a CCSC, before each address codeword of the others.
enum Beat : uint8_t { BEAT_NOT_BEGUN, BEAT_FIRST_CODEWORD, BEAT_OF_CYCLE };

struct Record {
    Head head;
    BoundedList<MptCodeword, 52> codewords;
    size_t index;
    Beat beat;

    const MptCodeword& ofCycle() const {
        return codewords[std::min(index + 1, codewords.size() - 1)];
    }
};
using Records = BoundedList<Record, SLOTS>;

constinit struct {
    Records channels;
    Records overlays;
    Records downlink;
    Head downlinkHead;
    Record assembled;
    size_t room;  // for its codewords; 0: none is being assembled
} self{};

Record* find(Records& records, uint16_t channel) {
    const auto found = std::ranges::find_if(
        records, [channel](const Record& record) { return record.head.channel == channel; });
    return found == records.end() ? nullptr : found;
}
void remove(Records& records, Record* record) {
    std::shift_left(record, records.end(), 1);
    records.count--;
}
void removeChannel(uint16_t channel) {
    for (Records* records : {&self.channels, &self.overlays}) {
        while (Record* record = find(*records, channel)) remove(*records, record);
    }
}

// --- The terminal's messages

// Null: more segments follow, or it is refused.
const Record* assemble(const Head& head, const Layout& layout, std::span<const uint8_t> message) {
    Record& record = self.assembled;
    if (head.segment == 0) {
        record = {.head = head};
        self.room = head.lastSegment != 0 ? (head.lastSegment + 1) * layout.inSegment : head.count;
    } else if (self.room == 0 || record.head.type != head.type ||
               record.head.channel != head.channel) {
        sysErr_Record(ERROR_NO_BEGINNING, head.channel);
        return nullptr;
    }
    const std::span bytes = message.subspan(std::min(layout.headSize, message.size()));
    const size_t count = bytes.size() / sizeof(MptCodeword);
    if (count == 0 || bytes.size() % sizeof(MptCodeword) != 0 ||
        record.codewords.size() + count > self.room) {
        sysErr_Record(ERROR_BAD_MESSAGE, head.type, message.size());
        self.room = 0;
        return nullptr;
    }
    memcpy(record.codewords.end(), bytes.data(), bytes.size());
    record.codewords.count += count;
    if (head.segment != head.lastSegment) return nullptr;
    self.room = 0;
    return &record;
}

// A new channel is silent until a sequence gives it a carrier; a known one keeps its own.
void define(const Head& head, std::span<const uint8_t> message) {
    const Record* record = assemble(head, definition, message);
    if (!record) return;
    self.downlink.dropFirst();
    self.downlinkHead = {};
    if (Record* known = find(self.channels, head.channel)) {
        *known = {.head = known->head, .codewords = record->codewords};
    } else if (!self.channels.add(*record)) {
        sysErr_Record(ERROR_NO_ROOM, head.channel);
    }
}

void overlay(const Head& head, std::span<const uint8_t> message) {
    if (head.segment == 0) {
        Record* channel = find(self.channels, head.channel);
        if (!channel) return;
        channel->head = head;
        channel->head.carrier |= head.count != 0;
        channel->head.hasWords = head.count != 0 || (head.hasWords && head.carrier);
    }
    if (head.count == 0) return;
    const Record* record = assemble(head, sequence, message);
    if (record && !self.overlays.add(*record)) sysErr_Record(ERROR_TOO_MANY_OVERLAYS, head.channel);
}

void queueDownlink(const Head& head, std::span<const uint8_t> message) {
    const Record* record = head.count != 0 ? assemble(head, sequence, message) : nullptr;
    if (head.count != 0 && !record) return;
    if (head.channel != self.downlinkHead.channel) self.downlink.count = 0;
    self.downlinkHead = head;
    self.downlinkHead.hasWords = record != nullptr;
    if (!record) return;
    self.downlinkHead.carrier = true;
    removeChannel(head.channel);
    if (!self.downlink.add(*record)) sysErr_Record(ERROR_NO_ROOM, head.channel);
}

// --- Ticks

// Null: the cycle's own codeword is next. Only data codewords take the place of a CCSC.
Record* overlayFor(const Record& channel) {
    Record* overlay = find(self.overlays, channel.head.channel);
    if (!overlay || overlay->head.hidden != 0) return nullptr;
    const bool isAddress = mpt_IsAddressCodeword(overlay->codewords[overlay->index]);
    return channel.beat == BEAT_OF_CYCLE || !isAddress ? overlay : nullptr;
}

void step(Records& records, Record* record) {
    if (++record->index == record->codewords.size()) remove(records, record);
}

void advance(Record& channel) {
    if (channel.beat != BEAT_NOT_BEGUN) {
        if (Record* overlay = overlayFor(channel)) step(self.overlays, overlay);
    }
    if (channel.beat == BEAT_FIRST_CODEWORD) {
        channel.beat = BEAT_OF_CYCLE;
        return;
    }
    if (channel.beat == BEAT_OF_CYCLE && ++channel.index + 1 >= channel.codewords.size()) {
        channel.index = 0;
    }
    channel.beat = mpt_IsAddressCodeword(channel.ofCycle()) ? BEAT_FIRST_CODEWORD : BEAT_OF_CYCLE;
}

}  // namespace

bool mptPaiAir_Take(std::span<const uint8_t> message) {
    const uint8_t type = message.empty() ? 0 : message[0];
    const Layout& layout = type == CHANNEL_DEFINITION ? definition : sequence;
    if ((type != CHANNEL_DEFINITION && type != SEQUENCE) || message.size() < layout.leastSize) {
        sysErr_Record(ERROR_BAD_MESSAGE, type, message.size());
        return false;
    }
    uint8_t bytes[sequence.headSize] = {};
    std::copy_n(message.begin(), std::min(message.size(), layout.headSize), bytes);
    Head head{};
    baseLib_BitRecordRead(layout.bits, bytes, &head);

    if (type == SEQUENCE) {
        if (head.isOverlay) {
            overlay(head, message);
        } else {
            queueDownlink(head, message);
        }
    } else if (head.count != 0) {
        define(head, message);
    } else if (head.resets) {
        mptPaiAir_Reset();
        return true;
    } else {
        self.room = 0;
        removeChannel(head.channel);
    }
    return false;
}

void mptPaiAir_Reset() { self = {}; }

MptPaiStatus mptPaiAir_StatusOf(uint16_t channel) {
    const Record* record = find(self.channels, channel);
    const Head& head = record ? record->head : self.downlinkHead;
    if (channel == 0 || head.channel != channel) return {};
    return {.carrier = head.carrier,
            .hasWords = head.hasWords,
            .withErrors = head.withErrors,
            .level = static_cast<int16_t>(MPT_PAI_NO_LEVEL + 10 * head.level)};
}

std::optional<MptPaiBlock> mptPaiAir_BlockOn(uint16_t channel) {
    const Record* record = find(self.channels, channel);
    if (!record) {
        if (self.downlink.empty()) return std::nullopt;
        const Record& first = self.downlink[0];
        return MptPaiBlock{first.codewords[first.index], first.head.syncWord};
    }
    if (record->beat == BEAT_NOT_BEGUN) return std::nullopt;
    if (const Record* overlay = overlayFor(*record)) {
        return MptPaiBlock{overlay->codewords[overlay->index]};
    }
    return MptPaiBlock{record->beat == BEAT_FIRST_CODEWORD ? record->codewords[0]
                                                           : record->ofCycle()};
}

uint8_t mptPaiAir_IndexOn(uint16_t channel) {
    const Record* record = find(self.channels, channel);
    return record ? static_cast<uint8_t>(record->index) : 0;
}

bool mptPaiAir_Advance() {
    for (Record& channel : self.channels) advance(channel);
    if (self.downlink.empty()) return false;
    step(self.downlink, self.downlink.begin());
    return self.downlink.empty();
}

void mptPaiAir_EndDownlink() {
    if (self.downlink.empty()) self.downlinkHead.carrier = self.downlinkHead.hasWords = false;
}
