// Sends the signalling of trunked DMR, one message at a time, with retries and repeats; and keeps
// one answer until its moment has come. In the CP task.
#pragma once
#include "dmr/formats/dmrUdt.h"
#include "dmr/mac/dmrMac.h"

constexpr auto DMR_SIG_VOICE_HEADER = static_cast<DmrMsgKind>(46);  // of a DmrLcVoiceUser

enum DmrSigResult : uint32_t {  // also of a random access
    DMR_SIG_DONE = 1,           // sent; a random access: answered
    DMR_SIG_FAILED = 2,         // all tries are used up
    DMR_SIG_NOT_BUILT = 3,
    DMR_SIG_BUSY = 6,
    DMR_RA_STARTED = 7,
    DMR_RA_NO_RESPONSE = 8,
    DMR_RA_NO_TIME = 9,
    DMR_RA_NOT_REGISTERED = 10,
    DMR_RA_TIME_OVER = 11,  // while the radio waited for its turn
    DMR_RA_BUSY = 12,
    DMR_UPLINK_BUSY = 13,
};
using DmrSigDone = void (*)(DmrSigResult result);
inline void dmrSig_IgnoreResult(DmrSigResult) {}  // of an answer: the site asks again if need be

struct DmrSigOptions {
    uint8_t sendCount = 1;
    bool noRetry = false;      // one try, at the reference: for an answer
    bool atOnce = false;       // or not at all, when the MAC is busy with a packet
    DmrTiming reference = {};  // from dmrRx_LastReference
    uint8_t linkOption = 2;
};
DmrSigOptions dmrSig_AsAnswer();  // in the burst that follows the last received one

// done comes later in any case.
void dmrSig_SendFrom(uint16_t channelWord, DmrMsgKind kind, const void* fields, size_t fieldsSize,
                     const DmrSigOptions& options, DmrSigDone done);
template <class Fields>
void dmrSig_Send(uint16_t channelWord, DmrMsgKind kind, const Fields& fields,
                 const DmrSigOptions& options, DmrSigDone done) {
    dmrSig_SendFrom(channelWord, kind, &fields, sizeof fields, options, done);
}

// Goes out at that moment, unless something else is sent first or the radio changes its channel.
struct DmrAck;
void dmrSig_ArmAnswer(const DmrAck& ack, uint16_t channelWord, DmrTiming moment);
void dmrSig_ArmAnswer(const DmrUsbd& data, uint16_t channelWord, DmrTiming moment);
void dmrSig_CancelAnswer();

// --- For the control channel's own modules

struct DmrSigBlocks {
    DmrMsgKind kind;
    uint8_t count;  // 0: the message couldn't be built
    uint8_t octets[DMR_MOST_BLOCKS * DMR_BLOCK_SIZE];
};
DmrSigBlocks dmrSig_Build(DmrMsgKind kind, const void* fields, size_t fieldsSize);

// One transmission, in its turn.
void dmrSig_SendBlocks(uint16_t channelWord, const DmrSigBlocks& blocks,
                       const DmrSigOptions& options, void (*done)(bool sent));

// An uplink acknowledgement from this radio, in the burst that follows the last received one.
void dmrSig_Acknowledge(DmrMsgKind kind, uint8_t reason, uint32_t target, DmrSigDone done);
void dmrSig_Reset();  // forgets all without a word
