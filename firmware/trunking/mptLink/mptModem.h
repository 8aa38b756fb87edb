// The FFSK modem of MPT1327. The CP task keys the transmitter for a frame, in step with the site's
// slots, feeds the modem, and passes on the words that it receives; the MPT task makes codewords of
// them.
#pragma once
#include "platform/BaseLibrary/boundedList.h"
#include "trunking/mpt1327/mptMessages.h"

// --- In the MPT task

using MptFrameWords = BoundedList<uint16_t, 202>;
constexpr uint32_t mpt_FrameDurationMs(size_t words) {  // at most
    return static_cast<uint32_t>(14 * words + 30);
}

struct MptFrameOptions {
    bool alignToSlot;
    bool releaseAfter;  // else the transmitter stays on, for speech
};
enum MptTransmitEvent : uint8_t {
    MPT_TX_SENT = 0x01,
    MPT_TX_LATE = 0x02,  // for its slot: nothing was sent
    MPT_TX_INTERRUPTED = 0x04,
    MPT_TX_STOPPED = 0x08,
    MPT_TX_FAILED = 0x10,  // refused, or a step took too long
};
using MptTransmitDone = void (*)(uint8_t events);  // once, in the CP task

// One at a time.
void mpt_SendFrame(MptFrameOptions options, const MptFrameWords& words, MptTransmitDone done);
void mpt_SendRequestOnly(bool hold, MptTransmitDone done);  // keys or releases

void mpt_SetModemSync(uint16_t syncA, uint16_t syncB);  // may be the same
void mpt_StopModemSync();
void mpt_AssembleRxWords(const MptRxWord& received);

// --- In the CP task

void mpt_InitModemPath();   // takes the modem
void mpt_StopModemPath();   // and gives it back
void mpt_OnReceiving();     // the receiver is on again
void mpt_OnChannelEvent();  // the transmitter has come or gone
void mpt_StopTransmitCycle();
bool mptModem_HandleMessage(const TaskMessageBody& body);
