#include "dmr/control/dmrRx.h"

#include <algorithm>

#include "dmr/calls/dmrCall.h"
#include "dmr/control/dmrBcast.h"
#include "dmr/control/dmrControl.h"
#include "dmr/control/dmrLink.h"
#include "dmr/control/dmrProcedures.h"
#include "dmr/data/dmrPos.h"
#include "dmr/formats/dmrTrace.h"
#include "trunking/hunting/huntChannel.h"
#include "trunking/hunting/syscheck.h"

namespace {

constexpr BitField reverseCommand{0, 4};

struct Received {
    DmrPduKind kind;
    uint16_t channelWord;
    DmrTiming reference;
    uint8_t size;
    uint8_t octets[DMR_MOST_BLOCKS * DMR_BLOCK_SIZE];  // zeros behind a piece that is too short
};

struct GrantInLc {
    DmrLcKind lcKind;
    DmrMsgKind kind;
    uint8_t opcode;
};
constexpr GrantInLc grantsInLc[] = {
    {DMR_LC_GRANT_GROUP_VOICE, DMR_GRANT_GROUP_VOICE, 0x31},
    {DMR_LC_GRANT_BROADCAST, DMR_GRANT_BROADCAST, 0x32},
    {DMR_LC_GRANT_GROUP_DATA, DMR_GRANT_GROUP_DATA, 0x34},
};

constinit struct {
    DmrTiming lastReference;
    std::optional<DmrGrant> handOver;
    bool handOverWanted;
} self{};

// The radio bears with a site that has become another system's for a while, but doesn't obey it.
bool isObeyed(const DmrMsg& message) {
    const bool saysWhose = message.kind == DMR_C_ALOHA || message.kind == DMR_C_BCAST;
    return saysWhose || !syscheck_HearsAnother();
}

void takeMessage(const Received& received, DmrSlotRole role, const DmrMsg& message) {
    if (role == DMR_ROLE_SECOND_SLOT) {
        return dmrCtl_OnSecondSlotMessage(received.channelWord, received.kind, message);
    }
    dmrCtl_OnControlMessage(received.channelWord, received.kind, message);
    dmrCall_Route(received.channelWord, message);
}

void dispatchMessage(const Received& received) {
    const uint16_t channelWord = received.channelWord;
    const DmrSlotRole role = dmrCtl_SlotStatus(channelWord);
    self.lastReference = received.reference;
    DmrMsg* message = nullptr;
    if (role == DMR_ROLE_NONE || !dmrMsg_Parse(received.octets, role, received.kind, &message))
        return;
    if (isObeyed(*message)) takeMessage(received, role, *message);
    dmrMsg_Free(message);
}

void dispatchShortLc(const Received& received) {
    uint8_t octets[DMR_SLC_SIZE];
    std::copy_n(received.octets, sizeof octets, octets);
    dmr_CsbkTraceName(DMR_PDU_SHORT_LC, received.channelWord, octets, DMR_TRACE_RECEIVED);
    DmrShortLc parameters{};
    const bool isCurrent = hunt_ChannelOf(received.channelWord) == hunt_GetCurrentChannelNumber();
    if (isCurrent && dmrSlc_Parse(octets, &parameters)) dmrBcast_OnSysParms(parameters);
}

// A site tells those who listen to one call of others that they may prefer.
void routeGrant(uint16_t channelWord, const GrantInLc& row, const DmrMsg& linkControl) {
    const DmrLcGrant& lc = dmrMsg_Fields<DmrLcGrant>(linkControl);
    if (!lc.emergency && !hunt_HasKind1Address(lc.talkgroup)) return;
    const bool isData = row.kind == DMR_GRANT_GROUP_DATA;
    const bool takesBothSlots = isData && lc.hiRate;  // of speech the bit says that it has begun
    uint16_t slots = lc.logicalSlot ? DMR_SLOT_2 : DMR_SLOT_1;
    if (takesBothSlots) slots = DMR_SLOTS;
    DmrGrant grant{};
    grant.protectFlag = lc.protectFlag;
    grant.opcode = row.opcode;
    grant.fid = lc.fid;
    grant.target = lc.talkgroup;
    grant.channel = lc.channel;
    grant.channelHandle = lc.channel | slots;
    grant.logicalSlot = lc.logicalSlot;
    grant.lateEntry = !isData && lc.lateEntry;
    grant.hiRate = takesBothSlots;
    grant.emergency = lc.emergency;
    grant.offset = lc.offset;
    grant.isGroupCall = true;
    grant.isBroadcast = row.kind == DMR_GRANT_BROADCAST;
    grant.isData = isData;
    grant.fromLc = true;
    dmrCall_Route(channelWord,
                  {.kind = row.kind, .destMatch = linkControl.destMatch, .fields = &grant});
}

void dispatchEmbeddedLc(const Received& received) {
    const auto octets = std::span(received.octets).first<DMR_LC_SIZE>();
    dmr_CsbkTraceName(DMR_PDU_EMBEDDED_LC, received.channelWord, octets, DMR_TRACE_RECEIVED);
    dmrPos_ForwardLcText(octets);
    DmrMsg* message = nullptr;
    if (!dmrLc_Parse(octets, &message)) return;
    const GrantInLc* row = std::ranges::find(grantsInLc, message->kind, &GrantInLc::lcKind);
    if (row != std::end(grantsInLc)) {
        routeGrant(received.channelWord, *row, *message);
    } else {
        dmrCall_DeliverLc(*message);
    }
    dmrMsg_Free(message);
}

void dispatchReverseChannel(const Received& received) {
    const auto command =
        static_cast<uint8_t>(baseLib_BitFieldRead(reverseCommand, received.octets));
    dmrTrace_ReverseChannel(command);
    if (dmrSys_ProtocolLevel() > 2) dmrCall_DeliverRcCommand(command);
}

void dmrRx_Run(const Received& received) {
    for (size_t at = 0; at + DMR_BLOCK_SIZE <= received.size; at += DMR_BLOCK_SIZE) {
        dmr_CsbkTraceName(received.kind, received.channelWord,
                          {&received.octets[at], DMR_BLOCK_SIZE}, DMR_TRACE_RECEIVED);
    }
    switch (static_cast<uint32_t>(received.kind)) {
        case DMR_PDU_CSBK:
        case DMR_PDU_MBC:
        case DMR_PDU_UDT:
        case DMR_PDU_USBD:
            return dispatchMessage(received);
        case DMR_PDU_SHORT_LC:
            return dispatchShortLc(received);
        case DMR_PDU_EMBEDDED_LC:
            return dispatchEmbeddedLc(received);
        case DMR_PDU_REVERSE_CHANNEL:
            return dispatchReverseChannel(received);
    }
    sysErr_Record(161, received.kind);
}

}  // namespace

bool dmrRx_OnPdu(const DmrReceivedPdu& pdu) {
    Received received{pdu.kind, pdu.channelWord, pdu.timing};
    received.size = static_cast<uint8_t>(std::min(pdu.octets.size(), sizeof received.octets));
    std::copy_n(pdu.octets.begin(), received.size, received.octets);
    dmrProc_Submit<dmrRx_Run>(DMR_PROC_RECEIVED, pdu.channelWord, received);
    return true;
}

DmrTiming dmrRx_LastReference(uint16_t framesLater) {
    return {static_cast<uint16_t>(self.lastReference.frame + framesLater), self.lastReference.half};
}

void dmrRx_PutHandOver(const DmrGrant& grant) { self.handOver = grant; }
void dmrRx_WantHandOver() { self.handOverWanted = true; }
bool dmrRx_TakeHandOver(DmrGrant* out) {
    if (!self.handOverWanted || !self.handOver) return false;
    *out = *self.handOver;
    self.handOver.reset();
    self.handOverWanted = false;
    return true;
}
