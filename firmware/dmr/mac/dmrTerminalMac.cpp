#include "dmr/mac/dmrTerminalMac.h"

#include <algorithm>
#include <utility>

#include "data/map27Codec.h"
#include "dmr/data/dmrPkt.h"
#include "dmr/mac/dmrMacDsp.h"
#include "dmr/mac/dmrMacRx.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osMsg.h"
#include "trunking/system/huntFlags.h"

namespace {

constexpr uint32_t SLOT_MS = 30, BLOCK_MS = 60, ANSWER_MS = 100;
constexpr uint32_t TIME_STAMPS = 9'999'999;
constexpr int16_t FIRST_LEVEL = -1200;
constexpr size_t LONGEST_PDU = 1536;
constexpr uint8_t SERVICE_USUAL = 2, FILLER = 0xFF;

struct TypeRow {
    uint8_t code;
    DmrPduKind kind;
    enum : uint8_t { WHOLE, SIGNALLING, PACKET } form;  // the last two may come in pieces
    uint8_t leastSize;
};
constexpr TypeRow types[] = {
    {1, DMR_PDU_CSBK, TypeRow::SIGNALLING},
    {2, DMR_PDU_MBC, TypeRow::SIGNALLING},
    {3, DMR_PDU_UDT, TypeRow::SIGNALLING},
    {6, DMR_PDU_IP, TypeRow::PACKET},
    {7, DMR_PDU_SHORT_DATA, TypeRow::PACKET},
    {7, DMR_PDU_RAW_DATA, TypeRow::PACKET},  // only sent as such
    {8, DMR_PDU_SHORT_LC, TypeRow::WHOLE, DMR_SLC_SIZE},
    {11, DMR_PDU_IDLE, TypeRow::WHOLE},
    {12, DMR_PDU_EMBEDDED_LC, TypeRow::WHOLE, DMR_LC_SIZE},
    {13, DMR_PDU_REVERSE_CHANNEL, TypeRow::WHOLE, 1},
    {14, DMR_PDU_USBD, TypeRow::SIGNALLING},
    {15, DMR_PDU_RAW_BURST, TypeRow::SIGNALLING},
};
template <class Member, class Value>
const TypeRow* typeBy(Member TypeRow::*member, Value value) {
    const TypeRow* row = std::ranges::find(types, value, member);
    return row != std::end(types) ? row : nullptr;
}

constexpr DmrChannelEvent events[] = {  // by the modem's code
    DMR_CH_STOPPED,   DMR_CH_BUSY,         DMR_CH_FREE,       DMR_CH_UNUSABLE,
    DMR_CH_DATA_SYNC, DMR_CH_NO_SYNC,      DMR_CH_BURST,      DMR_CH_BAD_BURST,
    DMR_CH_FAILED,    DMR_CH_VOICE_BEGINS, DMR_CH_VOICE_ENDS, DMR_CH_NO_TIMESLOT};

enum Awaited : uint8_t { NOTHING, START, STOP };

struct Transmission {
    DmrSendRequest request;
    uint16_t id;  // 0: none
    size_t sent;  // octets
};

void dmrMacB_OnWaitTimeout(TimeoutHolder*);
void dmrMacB_SendNextBlock(TimeoutHolder*);
void dmrMacB_SlotTick(TimeoutHolder*);

constinit struct {
    uint16_t channelWord;  // 0: none
    uint16_t colourCode;
    void (*report)(const DmrChannelReport& report);
    uint16_t linkId;
    Awaited awaited;
    TimeoutHolder answer{.callback = dmrMacB_OnWaitTimeout};

    uint16_t slotCounter;
    TimeoutHolder slot{.callback = dmrMacB_SlotTick};
    BufChainElement* pieces[2];  // of each timeslot

    bool talks;
    Transmission data;
    uint16_t lastId = 1;
    TimeoutHolder block{.callback = dmrMacB_SendNextBlock};
} self{};

bool transmits() { return self.talks || self.data.id != 0; }

void dmrMacB_SendRecord(ModemMessage message) {
    message.timeMs = static_cast<uint32_t>(osClock_Milliseconds() % TIME_STAMPS);
    if (message.channelWord == 0) message.channelWord = self.channelWord;
    map27Ch_Send(message);
}

// The user may close the MAC when he hears of the event.
void dmrMacB_Report(DmrChannelEvent event, int16_t level, uint16_t channelWord) {
    hunt_SetReferenceLevel(level);
    DmrChannelReport report{.channelWord = channelWord,
                            .linkId = self.linkId,
                            .event = event,
                            .colourCode = self.colourCode};
    if (self.report) self.report(report);
    report.event = DMR_CH_SIGNAL;
    report.signal.level = level;
    if (self.report) self.report(report);
}
void reportOwn(DmrChannelEvent event) {
    dmrMacB_Report(event, hunt_GetReferenceLevel(), self.channelWord);
}
void reportHeard(DmrChannelEvent event, const ModemMessage& message) {
    dmrMacB_Report(event, static_cast<int16_t>(message.level * -10), message.channelWord);
}

// --- Sending

void tell(DmrJobDone done, DmrJobEnd end) {
    if (done) done(end);
    if (!transmits() && self.channelWord != 0) reportOwn(DMR_CH_TRANSMISSION_OVER);
}

void endData(DmrJobResult result) {
    const Transmission data = std::exchange(self.data, {});
    if (data.id == 0) return;
    baseLib_TimeoutCancel(&self.block);
    baseLib_BufChainFreeAll(data.request.payload);
    osMsg_Call<tell>(TASK_ID_CP, data.request.done,
                     DmrJobEnd{data.request.channelWord, data.request.kind, data.id, result});
}

void dmrMacB_SendNextBlock(TimeoutHolder*) {
    const DmrSendRequest& request = self.data.request;
    ModemMessage block{.type = MODEM_BLOCK,
                       .channelWord = request.channelWord,
                       .typeCode = typeBy(&TypeRow::kind, request.kind)->code,
                       .service = SERVICE_USUAL,
                       .compressed = (request.flags & DMR_DATA_COMPRESSED) != 0,
                       .confirmed = (request.flags & DMR_DATA_CONFIRMED) != 0,
                       .group = (request.flags & DMR_DATA_GROUP) != 0,
                       .urgent = request.confirmationMode == 1,
                       .filler = FILLER,
                       .destination = request.destination};
    constexpr uint8_t sizes[] = {24, 18, 12};  // by the rate: 1, 3/4, 1/2
    if (request.flags & DMR_DATA_RATE_3_4) block.rate = 1;
    if (request.flags & DMR_DATA_RATE_1_2) block.rate = 2;
    block.size = sizes[block.rate];
    const size_t total = baseLib_BufChainTotalLength(request.payload);
    const size_t count = std::min<size_t>(block.size, total - self.data.sent);
    self.data.sent += baseLib_BufChainCopyOut(request.payload, block.data, count, self.data.sent);
    dmrMacB_SendRecord(block);
    if (self.data.sent < total) return baseLib_TimeoutArm(&self.block, BLOCK_MS);
    endData(DMR_JOB_DONE);
}

uint16_t dmrMacB_SendData(const DmrSendRequest& request) {
    const TypeRow* type = typeBy(&TypeRow::kind, request.kind);
    const bool isCarried = type && type->form != TypeRow::WHOLE;
    if (!request.payload) sysErr_Record(434, request.kind);
    if (!isCarried) sysErr_Record(440, request.kind);
    if (!request.payload || !isCarried || self.data.id != 0 || self.channelWord == 0) {
        baseLib_BufChainFreeAll(request.payload);
        return 0;
    }
    if (++self.lastId == DMR_ALL_JOBS) self.lastId++;
    self.data = {request, self.lastId, 0};
    baseLib_TimeoutArm(&self.block, BLOCK_MS);
    reportOwn(DMR_CH_SENT);
    return self.lastId;
}

bool dmrMacB_CancelData(uint16_t id, DmrCancelReason reason) {
    if (id != DMR_ALL_JOBS && id != self.data.id) return false;
    endData(reason == DMR_CANCEL_WITHDRAWN ? DMR_JOB_WITHDRAWN : DMR_JOB_CANCELLED);
    return true;
}

void dmrMacB_StartVoiceTransmit(const DmrSpeechRequest& request) {
    ModemMessage start{.type = MODEM_START_VOICE,
                       .hasLinkControl = request.linkControl.has_value(),
                       .hasPrivacyHeader = request.privacyHeader.has_value(),
                       .service = SERVICE_USUAL,
                       .filler = FILLER};
    if (request.linkControl) std::ranges::copy(*request.linkControl, start.data);
    if (request.privacyHeader)
        std::copy_n(request.privacyHeader->begin(), MODEM_LC_SIZE, start.privacyHeader);
    self.talks = true;
    dmrMacB_SendRecord(start);
    reportOwn(DMR_CH_SENT);
    if (request.started) request.started({.channelWord = self.channelWord});
}

void dmrMacB_EndVoiceTransmit(DmrJobDone ended) {
    dmrMacB_SendRecord({.type = MODEM_END_VOICE});
    self.talks = false;
    tell(ended, {.channelWord = self.channelWord});
}

void dmrMacB_LoadEntries(std::span<const DmrLcOctets> entries) {
    for (const DmrLcOctets& entry : entries) {
        ModemMessage block{.type = MODEM_BLOCK,
                           .typeCode = typeBy(&TypeRow::kind, DMR_PDU_EMBEDDED_LC)->code,
                           .filler = FILLER,
                           .size = DMR_LC_SIZE};
        std::ranges::copy(entry, block.data);
        dmrMacB_SendRecord(block);
    }
}

// --- The channel

void dmrMacB_StartWait(Awaited awaited) {
    self.awaited = awaited;
    baseLib_TimeoutArm(&self.answer, awaited != NOTHING ? ANSWER_MS : 0);
}

void forgetTraffic() {
    endData(DMR_JOB_CANCELLED);
    self.talks = false;
    for (BufChainElement*& chain : self.pieces)
        baseLib_BufChainFreeAll(std::exchange(chain, nullptr));
}

// A modem that says nothing has found the channel free, or has stopped.
void dmrMacB_OnWaitTimeout(TimeoutHolder*) {
    if (std::exchange(self.awaited, NOTHING) == START)
        return dmrMacB_Report(DMR_CH_FREE, 0, self.channelWord);
    dmrMacB_Report(DMR_CH_STOPPED, 0, std::exchange(self.channelWord, 0));
}

void sendStart(uint8_t startCode) {
    dmrMacB_SendRecord({.type = MODEM_START_CHANNEL,
                        .startCode = startCode,
                        .colourCode = static_cast<uint8_t>(self.colourCode)});
}

void dmrMacB_StartChannel(const DmrChannelParams& params) {
    constexpr uint8_t startCodes[] = {7, 7, 8, 14, 14};  // by the mode
    forgetTraffic();
    if ((params.channelWord ^ self.channelWord) & DMR_CHANNEL_NUMBER) self.slotCounter = 0;
    self.channelWord = params.channelWord;
    self.colourCode = params.colourCode;
    self.report = params.report;
    self.linkId++;
    sendStart(startCodes[params.mode < std::size(startCodes) ? params.mode : 0]);
    dmrMacB_StartWait(START);
}

void dmrMacB_StopChannel() {
    if (self.channelWord == 0) return;
    forgetTraffic();
    dmrMacB_SendRecord({.type = MODEM_STOP_CHANNEL});
    dmrMacB_StartWait(STOP);
}

void changeSlots(uint16_t channelWord) {
    self.channelWord = channelWord;
    sendStart(0);
}
void dmrMacB_AddTimeslot(uint16_t slots) { changeSlots(self.channelWord | (slots & DMR_SLOTS)); }
void dmrMacB_RemoveTimeslot(uint16_t slots) {
    changeSlots(self.channelWord & ~(slots & DMR_SLOTS));
}

// --- Receiving

void dmrMacB_SlotTick(TimeoutHolder*) { dmrMacDsp_SetFrame(++self.slotCounter); }

bool hasOwnNumber(const ModemMessage& message) {
    return ((message.channelWord ^ self.channelWord) & DMR_CHANNEL_NUMBER) == 0;
}
bool hasOwnSlot(const ModemMessage& message) {
    return message.channelWord & self.channelWord & DMR_SLOTS;
}

// What happens on a channel says nothing of how it is: that answer is still awaited.
void onEvent(const ModemMessage& message) {
    if (!hasOwnNumber(message) || !hasOwnSlot(message)) return;
    const DmrChannelEvent event =
        events[message.eventCode < std::size(events) ? message.eventCode : 0];
    const bool isPassing =
        event == DMR_CH_BURST || event == DMR_CH_BAD_BURST || event == DMR_CH_VOICE_ENDS;
    if (self.awaited == STOP && event == DMR_CH_STOPPED) {
        dmrMacB_StartWait(NOTHING);
        self.channelWord = 0;
    } else if (self.awaited == START && event != DMR_CH_STOPPED && !isPassing) {
        dmrMacB_StartWait(NOTHING);
    }
    reportHeard(event, message);
}

void onLinkControl(const ModemMessage& message) {
    if (message.channelWord != self.channelWord) return;
    const bool ends = message.type == MODEM_TERMINATOR;
    if (!ends) reportHeard(DMR_CH_VOICE_BEGINS, message);
    dmrMacRx_DeliverRaw({.ended = ends,
                         .octets = {message.data, DMR_LC_SIZE},
                         .channelWord = message.channelWord,
                         .type = ends ? DMR_BURST_TERMINATOR : DMR_BURST_VOICE_HEADER});
    if (ends) reportHeard(DMR_CH_VOICE_ENDS, message);
}

void deliverPieces(BufChainElement* chain, DmrReceivedPdu pdu, const TypeRow& type, uint8_t rate) {
    constexpr uint8_t rateFlags[] = {DMR_DATA_RATE_1_2, DMR_DATA_RATE_3_4, 0, 0};
    constexpr BitField opcode{2, 6};
    constexpr uint8_t PREAMBLE = 0x3D, NO_RATE = 3;
    if (rate == NO_RATE) sysErr_Record(1281, type.code);
    const size_t total = baseLib_BufChainTotalLength(chain);
    const size_t size = type.form == TypeRow::SIGNALLING ? std::max(total, DMR_BLOCK_SIZE) : total;
    auto* octets = static_cast<uint8_t*>(osHeap_Calloc(size, 1));
    baseLib_BufChainCopyOut(chain, octets, total, 0);
    baseLib_BufChainFreeAll(chain);
    pdu.flags = rateFlags[rate];
    pdu.destination = dmrMac_Owner();
    pdu.octets = {octets, size};
    pdu.params.lastOctetBits = 8;
    pdu.params.isVoiceHeader =
        pdu.kind == DMR_PDU_RAW_BURST && baseLib_BitFieldRead(opcode, pdu.octets) != PREAMBLE;
    dmrMacRx_Deliver(pdu);
    osHeap_Free(octets);
}

void collect(const ModemMessage& message, const DmrReceivedPdu& pdu, const TypeRow& type) {
    BufChainElement*& chain = self.pieces[message.channelWord & DMR_SLOT_1 ? 0 : 1];
    if (message.size != 0) {
        BufChainElement* piece = baseLib_BufChainNewCopy(message.data, message.size);
        chain = chain ? baseLib_BufChainConcat(chain, piece) : piece;
    }
    if (!chain) return;
    if (baseLib_BufChainTotalLength(chain) > LONGEST_PDU)
        return baseLib_BufChainFreeAll(std::exchange(chain, nullptr));
    if (!message.moreFollows) deliverPieces(std::exchange(chain, nullptr), pdu, type, message.rate);
}

void onBurst(const ModemMessage& message, const TypeRow& type) {
    const bool isOfCarrier = type.kind == DMR_PDU_SHORT_LC || type.kind == DMR_PDU_REVERSE_CHANNEL;
    if (!hasOwnNumber(message) || (!isOfCarrier && !hasOwnSlot(message))) return;
    if (type.form == TypeRow::SIGNALLING)
        reportHeard(message.bad ? DMR_CH_BAD_BURST : DMR_CH_BURST, message);
    if (message.bad || message.size < type.leastSize || !dmrMacRx_ServicesReady()) return;
    const auto number = static_cast<uint16_t>(self.slotCounter + 1);
    const DmrReceivedPdu pdu{
        .kind = type.kind,
        .flags = type.kind == DMR_PDU_IDLE ? uint8_t{DMR_DATA_RATE_1_2} : uint8_t{0},
        .octets = {message.data, message.size},
        .channelWord = message.channelWord,
        .timing = {static_cast<uint16_t>(number / 2), number % 2u}};
    if (type.form != TypeRow::WHOLE) return collect(message, pdu, type);
    dmrMacRx_Deliver(pdu);
}

// While the radio transmits it hears the reverse channel alone, and else all but that.
void dmrMacB_HandleRecord(const ModemMessage& message) {
    const TypeRow* type =
        message.type == MODEM_BURST ? typeBy(&TypeRow::code, message.typeCode) : nullptr;
    const bool isReverseChannel = type && type->kind == DMR_PDU_REVERSE_CHANNEL;
    if (message.type == MODEM_BURST && !isReverseChannel) {
        baseLib_TimeoutArm(&self.slot, SLOT_MS);
        dmrMacB_SlotTick(nullptr);
    }
    if (self.channelWord == 0 || isReverseChannel != transmits()) return;
    if (message.type == MODEM_EVENT) return onEvent(message);
    if (message.type != MODEM_BURST) return onLinkControl(message);
    if (type) return onBurst(message, *type);
    sysErr_Record(1250, message.typeCode);
}

void dmrMacB_Open(DmrMacUse, const DmrMacConfig&) {
    dmrMacRx_InitServices();
    dmrMacRx_ClearTimingCheck();
    map27Ch_Start(dmrMacB_HandleRecord);
    hunt_SetReferenceLevel(FIRST_LEVEL);
}

void dmrMacB_Close(void (*closed)()) {
    if (self.awaited != STOP) dmrMacB_StopChannel();
    dmrMacB_StartWait(NOTHING);
    baseLib_TimeoutCancel(&self.slot);
    self.channelWord = 0;
    self.report = nullptr;
    map27Ch_Stop();
    dmrMacRx_ClearTimingCheck();
    dmrMacRx_ReleaseServices();
    if (closed) osMsg_PostCall(TASK_ID_CP, closed);
}

}  // namespace

constexpr DmrMacOps dmrMacB_ops{
    .open = dmrMacB_Open,
    .close = dmrMacB_Close,
    .startChannel = dmrMacB_StartChannel,
    .stopChannel = dmrMacB_StopChannel,
    .addTimeslot = dmrMacB_AddTimeslot,
    .removeTimeslot = dmrMacB_RemoveTimeslot,
    .startVoiceTransmit = dmrMacB_StartVoiceTransmit,
    .endVoiceTransmit = dmrMacB_EndVoiceTransmit,
    .sendData = dmrMacB_SendData,
    .cancelData = dmrMacB_CancelData,
    .loadEntries = dmrMacB_LoadEntries,
    .clearEntries = [] {},  // the modem keeps no link controls, and wakes repeaters by itself
    .setPreamble = [](const DmrBlock*, uint16_t, uint16_t) {},
    .setEntryList = [](std::span<const DmrLcOctets>) {},
};
