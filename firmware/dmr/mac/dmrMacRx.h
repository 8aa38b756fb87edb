// Received DMR bursts on their way to whoever asked for them: a service for each kind of PDU. In
// the CP task.
#pragma once
#include "dmr/mac/dmrMac.h"

struct DmrReceivedPdu {
    DmrPduKind kind;
    uint8_t flags;  // DmrDataFlags; these three of packets only
    uint32_t source;
    uint32_t destination;
    std::span<const uint8_t> octets;  // gone after the call
    uint16_t channelWord;
    DmrTiming timing;
    DmrTxParams params;
};
// False: there is no room for it, which the sender of a confirmed packet is told.
using DmrService = bool (*)(const DmrReceivedPdu& pdu);

// Voice headers and preambles, whoever else takes them: for those who listen for their own echo.
constexpr DmrPduKind DMR_PDU_HEADERS = DMR_PDU_RAW_BURST;

void dmrMacRx_Register(DmrPduKind kind, DmrService service);
void dmrMacRx_Unregister(DmrPduKind kind);
void dmrMacRx_RegisterControl(DmrService service);  // for all kinds of signalling
void dmrMacRx_UnregisterControl();
bool dmrMacRx_HasService(DmrPduKind kind);  // somebody takes these

// PERS may have a say in whether there is room for a text or a status. Any task; null: no longer.
using DmrRoomQuery = bool (*)(size_t octets);
void dmrMacRx_SetServiceValue(DmrPduKind kind, DmrRoomQuery hasRoom);
bool dmrMacRx_IsEnabled(DmrPduKind kind);  // it has
bool dmrMacRx_QueryService(DmrPduKind kind, size_t octets);
inline bool dmrMacRx_HasRoom(DmrPduKind kind, size_t octets) {
    return !dmrMacRx_IsEnabled(kind) || dmrMacRx_QueryService(kind, octets);
}

struct DmrSpeechSignal {  // what tells whose speech it is
    bool ended;
    std::span<const uint8_t> octets;  // checked; gone after the call
    uint16_t channelWord;
    DmrBurstType type;  // DMR_BURST_NONE: only the sync has changed
};
void dmrMacRx_SetRaw(void (*receive)(const DmrSpeechSignal& signal));
void dmrMacRx_ClearRaw();

struct DmrDataActivity {  // a packet begins or has ended, for whomever
    bool ended;
    DmrPduKind kind;  // DMR_PDU_NOT_SUPPORTED: its header wasn't heard
    uint32_t source;
    uint32_t destination;
    bool group;
    uint16_t channelWord;
};
void dmrMacRx_SetSecond(void (*notice)(const DmrDataActivity& activity));
void dmrMacRx_ClearSecond();

// Once, when the moment has come or has been missed.
void dmrMacRx_SetTimingCheck(DmrTiming moment, void (*due)(bool missed));
void dmrMacRx_ClearTimingCheck();

// --- For the MACs

void dmrMacRx_InitServices();
void dmrMacRx_ReleaseServices();
bool dmrMacRx_ServicesReady();

struct DmrReceivedBurst {
    DmrBurst burst;
    uint16_t channelWord;
    DmrTiming timing;
};
void dmrMacRx_Dispatch(const DmrReceivedBurst& received);
bool dmrMacRx_HasActiveHandler();  // something of several bursts is being received
void dmrMacRx_EndReception();      // its rest won't come

bool dmrMacRx_Deliver(const DmrReceivedPdu& pdu);  // false: as a service says it
void dmrMacRx_DeliverRaw(const DmrSpeechSignal& signal);
void dmrMacRx_CallSecond(const DmrDataActivity& activity);
void dmrMacRx_RunTimingCheck();
