#include "dmr/mac/dmrMacRx.h"

#include <utility>

#include "dmr/data/dmrPktRx.h"
#include "dmr/data/dmrPos.h"
#include "dmr/mac/dmrBurstRx.h"
#include "dmr/mac/dmrMacDsp.h"
#include "platform/osMsg.h"

namespace {

constexpr size_t SERVICES = 20;

constexpr BitField opcode{2, 6};  // of a CSBK and of a link control alike
constexpr uint8_t PREAMBLE = 0x3D;
constexpr uint8_t DATA_TERMINATOR = 0x30;

// True: it waits for more bursts.
using Handler = bool (*)(const DmrReceivedBurst& received);

struct Service {
    DmrService receive;
    DmrRoomQuery hasRoom;
};

constinit struct {
    bool ready;
    Service services[SERVICES];
    void (*raw)(const DmrSpeechSignal& signal);
    void (*second)(const DmrDataActivity& activity);
    Handler active;
    DmrTiming moment;
    void (*due)(bool missed);
} self{};

constexpr DmrPduKind controlKinds[] = {
    DMR_PDU_CSBK,           DMR_PDU_MBC,      DMR_PDU_UDT,
    DMR_PDU_USBD,           DMR_PDU_SHORT_LC, DMR_PDU_EMBEDDED_LC,
    DMR_PDU_REVERSE_CHANNEL};

struct HandlerRow {
    DmrBurstType type;
    Handler handler;
};
constexpr HandlerRow handlers[] = {
    {DMR_BURST_PRIVACY_HEADER, dmrBurst_RxLc},
    {DMR_BURST_VOICE_HEADER, dmrBurst_RxLc},
    {DMR_BURST_TERMINATOR, dmrBurst_RxLc},
    {DMR_BURST_CSBK, dmrBurst_RxCsbk},
    {DMR_BURST_MBC_HEADER, dmrBurst_RxMbc},
    {DMR_BURST_MBC_BLOCK, dmrBurst_RxMbc},
    {DMR_BURST_DATA_HEADER, dmrPkt_RxBurst},
    {DMR_BURST_RATE_1_2, dmrPkt_RxBurst},
    {DMR_BURST_RATE_3_4, dmrPkt_RxBurst},
    {DMR_BURST_IDLE, dmrBurst_RxIdle},
    {DMR_BURST_RATE_1, dmrPkt_RxBurst},
    {DMR_BURST_USBD, dmrBurst_RxCsbk},
    {DMR_BURST_EMBEDDED_LC, dmrBurst_RxLc},
    {DMR_BURST_SHORT_LC, dmrBurst_RxShortLc},
    {DMR_BURST_EMB, nullptr},
    {DMR_BURST_REVERSE_CHANNEL, dmrBurst_RxReverseChannel},
    {DMR_BURST_VOICE, nullptr},
};
static_assert(table_IsIndexedBy(&HandlerRow::type, handlers));

uint64_t opcodeOf(const DmrBurst& burst) { return baseLib_BitFieldRead(opcode, burst.content); }

Handler handlerFor(const DmrBurst& burst) {
    if (burst.type != DMR_BURST_TERMINATOR) return handlers[burst.type].handler;
    if (self.active) return self.active;
    return opcodeOf(burst) == DATA_TERMINATOR ? dmrPkt_RxBurst : dmrBurst_RxLc;
}

void offerHeader(const DmrReceivedBurst& received) {
    const DmrBurst& burst = received.burst;
    const bool isVoiceHeader = burst.type == DMR_BURST_VOICE_HEADER;
    const bool isPreamble = burst.type == DMR_BURST_CSBK && opcodeOf(burst) == PREAMBLE;
    if (!dmrMacRx_HasService(DMR_PDU_HEADERS) || (!isVoiceHeader && !isPreamble)) return;
    dmrMacRx_Deliver({.kind = DMR_PDU_HEADERS,
                      .octets = {burst.content, DMR_BLOCK_SIZE},
                      .channelWord = received.channelWord,
                      .timing = received.timing,
                      .params = {.isVoiceHeader = isVoiceHeader}});
}

bool exists(DmrPduKind kind) { return self.ready && kind < SERVICES; }

// What PERS has set outlives the channel.
void clearServices() {
    for (Service& service : self.services) service.receive = nullptr;
    self.raw = nullptr;
    self.second = nullptr;
    self.active = nullptr;
}

void setRoomQuery(DmrPduKind kind, DmrRoomQuery hasRoom) {
    if (kind >= SERVICES) sysErr_FatalStop(kind, SERVICES);
    self.services[kind].hasRoom = hasRoom;
}

}  // namespace

void dmrMacRx_Register(DmrPduKind kind, DmrService service) {
    if (!exists(kind)) {
        sysErr_Record(134, kind);
        return;
    }
    const DmrService former = std::exchange(self.services[kind].receive, service);
    if (former && former != service) sysErr_Record(140, kind);
}
void dmrMacRx_Unregister(DmrPduKind kind) {
    if (!exists(kind)) sysErr_Record(155, kind);
    if (kind < SERVICES) self.services[kind].receive = nullptr;
}
void dmrMacRx_RegisterControl(DmrService service) {
    for (DmrPduKind kind : controlKinds) dmrMacRx_Register(kind, service);
}
void dmrMacRx_UnregisterControl() {
    for (DmrPduKind kind : controlKinds) dmrMacRx_Unregister(kind);
}
bool dmrMacRx_HasService(DmrPduKind kind) { return exists(kind) && self.services[kind].receive; }

void dmrMacRx_SetServiceValue(DmrPduKind kind, DmrRoomQuery hasRoom) {
    osMsg_Call<setRoomQuery>(TASK_ID_CP, kind, hasRoom);
}
bool dmrMacRx_IsEnabled(DmrPduKind kind) { return kind < SERVICES && self.services[kind].hasRoom; }
bool dmrMacRx_QueryService(DmrPduKind kind, size_t octets) {
    const bool mayAsk = kind == DMR_PDU_IP || kind == DMR_PDU_STATUS || kind == DMR_PDU_RAW_NO_PORT;
    return mayAsk && dmrMacRx_IsEnabled(kind) && self.services[kind].hasRoom(octets);
}

void dmrMacRx_SetRaw(void (*receive)(const DmrSpeechSignal& signal)) {
    if (!self.ready) sysErr_Record(225);
    if (self.raw && self.raw != receive) sysErr_Record(231);
    self.raw = receive;
}
void dmrMacRx_ClearRaw() {
    if (!self.ready) sysErr_Record(245);
    self.raw = nullptr;
}

void dmrMacRx_SetSecond(void (*notice)(const DmrDataActivity& activity)) { self.second = notice; }
void dmrMacRx_ClearSecond() { self.second = nullptr; }

void dmrMacRx_SetTimingCheck(DmrTiming moment, void (*due)(bool missed)) {
    self.moment = moment;
    self.due = due;
}
void dmrMacRx_ClearTimingCheck() { self.due = nullptr; }

void dmrMacRx_InitServices() {
    if (self.ready) sysErr_Record(88);
    clearServices();
    self.ready = true;
}
void dmrMacRx_ReleaseServices() {
    clearServices();
    self.ready = false;
}
bool dmrMacRx_ServicesReady() { return self.ready; }

void dmrMacRx_Dispatch(const DmrReceivedBurst& received) {
    const DmrBurst& burst = received.burst;
    if (burst.type >= std::size(handlers)) return;
    const Handler handler = handlerFor(burst);
    offerHeader(received);
    const bool goesOn = handler && handler(received);
    // A short link control comes between the bursts of others.
    if (burst.type != DMR_BURST_SHORT_LC) self.active = goesOn ? handler : nullptr;
}
bool dmrMacRx_HasActiveHandler() { return self.active; }
void dmrMacRx_EndReception() { self.active = nullptr; }

bool dmrMacRx_Deliver(const DmrReceivedPdu& pdu) {
    if (!self.ready) sysErr_Record(291, pdu.kind);
    if (pdu.kind >= SERVICES) sysErr_Record(292, pdu.kind);
    return !dmrMacRx_HasService(pdu.kind) || self.services[pdu.kind].receive(pdu);
}
void dmrMacRx_DeliverRaw(const DmrSpeechSignal& signal) {
    dmrPos_OnSpeech(signal);
    if (self.raw) self.raw(signal);
}
void dmrMacRx_CallSecond(const DmrDataActivity& activity) {
    if (self.second) self.second(activity);
}

void dmrMacRx_RunTimingCheck() {
    if (!self.due) return;
    const DmrFrameDistance distance = dmrMacDsp_FrameDistance(self.moment);
    if (distance != DMR_FRAME_SOON) std::exchange(self.due, nullptr)(distance == DMR_FRAME_MISSED);
}
