// A terminal's data during a call: sets of 47-bit blocks behind a SITHN. Two units take turns, and
// acknowledge each set whole (DACKDN) or ask for some blocks again (SACKDN); to a group a set just
// goes out. In the MPT task.
#pragma once
#include "trunking/mpt1327/mptMessages.h"
#include "trunking/system/signallingOps.h"

enum MptTcRole : uint8_t {
    MPT_TC_CALLER,
    MPT_TC_CALLED,
    MPT_TC_GROUP_CALLER,
    MPT_TC_GROUP_MEMBER,
    MPT_TC_BROADCASTER,  // sends each set twice, and listens to nobody
};
// Nothing unless data calls are switched on. The called ident marks the call's codewords.
void mpt_StartTcData(MptTcRole role, uint16_t calledIdent);
void mpt_EndTcData();

// Frees the data. A result follows, unless the call ends first.
void mpt_SendPayloadData(const TerminalDataRequest& request);
void mpt_TcDataReceive();  // each codeword
void mpt_TcDataTimer(MptTimer timer);
