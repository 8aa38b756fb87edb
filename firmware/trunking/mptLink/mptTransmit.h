// The sending edge of MPT1327: codewords are queued, and go out as one frame with preamble and sync
// word. In the MPT task, which waits until the frame is over.
#pragma once
#include "trunking/codewords/mptTemplates.h"

enum MptTransmitFlag : uint8_t {
    MPT_TX_CONTROL = 0x01,  // with SYNC; else each codeword has a SYNT
    MPT_TX_AT_ONCE = 0x02,  // else in the slot behind the last codeword that was received
    MPT_TX_DATA = 0x04,     // with the preamble, sync word and hang-over of data
    MPT_TX_STAY_KEYED = 0x08,
};
constexpr size_t MPT_LONGEST_FRAME = 48;  // codewords

void mpt_InitTransmit();
void mpt_QueueCodeword(const MptCodeword& codeword);
void mpt_QueueMessage(MptMessageKind message, const MptFields& fields, uint8_t repeats = 1);
size_t mpt_TxQueueCount();
void mpt_TransmitQueued(uint8_t flags);  // the receiver no longer looks for a sync word
void mpt_SendMessage(uint8_t flags, MptMessageKind message, const MptFields& fields);
void mpt_AbortTransmit();  // drops what is queued, and stops the receiver

void mpt_SetKeying(bool on);  // for speech, without a codeword

void mpt_SignalTxDone();  // from the task that has sent the frame
