// All signalling and data of a conventional DMR channel (dmrConv_) goes out here. What the radio
// sends by itself does so one at a time: if the channel allows it, behind a probe and preambles.
// What it answers to others goes out at once, or not at all. In the CP task.
#pragma once
#include "dmr/conventional/dmrConvExchange.h"
#include "dmr/data/dmrPkt.h"
#include "dmr/formats/dmrCsbk.h"
#include "dmr/mac/dmrMac.h"

enum DmrPreambleMode : uint8_t { DMR_PREAMBLES_USUAL, DMR_PREAMBLES_NONE, DMR_PREAMBLES_ALT };

struct DmrConvTransmission {
    DmrPduKind kind = DMR_PDU_CSBK;
    uint8_t flags = DMR_DATA_RATE_1_2;  // DmrDataFlags
    uint32_t destination;
    BufChainElement* pdu;  // freed here, whatever becomes of it
    bool force;            // whoever has the channel
    DmrPreambleMode preambles;
    DmrTxParams params;
    void (*done)(DmrJobResult result);  // may be null
    DmrExchange* exchange;              // hears of its latest transmission; may be null
};
// False: the channel is busy, or another one is under way, and done isn't called.
[[nodiscard]] bool dmrConv_Transmit(const DmrConvTransmission& transmission);

void dmrConv_Withdraw(const DmrExchange& exchange);  // what it has under way

// For what can't wait: whatever is under way ends as busy.
void dmrConv_MakeWay();

void dmrConv_SchedulerStart();
void dmrConv_SchedulerStop();

// --- CSBKs

enum DmrOpcode : uint8_t {  // as acknowledgements and refusals name them
    DMR_OPCODE_VOICE_REQUEST = 0x04,
    DMR_OPCODE_REMOTE_MONITOR = 0x1D,
    DMR_OPCODE_CALL_ALERT = 0x1F,
    DMR_OPCODE_EXT_FUNCTION = 0x24,
    DMR_OPCODE_EMERGENCY_ALARM = 0x27,
    DMR_OPCODE_DIGITS = 0x2D,
};

DmrBlock dmrConv_BuildFrom(DmrMsgKind kind, const void* fields, size_t size);
template <class Fields>
DmrBlock dmrConv_Build(DmrMsgKind kind, const Fields& fields) {
    return dmrConv_BuildFrom(kind, &fields, sizeof fields);
}
DmrAddressed dmrConv_AddressedTo(uint32_t target);  // from this radio

// A request, behind preambles.
[[nodiscard]] bool dmrConv_Ask(const DmrBlock& csbk, uint32_t target, bool force,
                               DmrExchange& exchange);
// At once, while the other one listens. While a request of this radio is under way nobody gets an
// answer: it would meet the one that this radio waits for, and who hears none asks again.
void dmrConv_Answer(const DmrBlock& csbk, uint32_t target, DmrJobDone done = nullptr);
