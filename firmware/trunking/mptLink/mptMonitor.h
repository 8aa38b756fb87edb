// The receiving edge of MPT1327, towards the modem or a terminal that stands in for it: which sync
// words are looked for, what was found, and the codeword monitor on the data terminal.
#pragma once
#include <span>

#include "trunking/codewords/mptCodeword.h"
#include "trunking/mpt1327/mptMessages.h"

enum MptReceiveMode : uint8_t {
    MPT_RECEIVE_OFF = 0x01,
    MPT_RECEIVE_CONTROL = 0x0E,       // SYNC
    MPT_RECEIVE_TRAFFIC = 0x16,       // SYNT
    MPT_RECEIVE_TRAFFIC_DATA = 0x36,  // and the sync word of data
};
void mpt_SetReceiveMode(MptReceiveMode mode);  // in the MPT task

// Both become a message to the MPT task, from any task.
void mpt_ReportSync(uint16_t word, int16_t level);
void mpt_ReportCodeword(MptCodeword codeword,
                        std::span<const int16_t, MPT_WORDS_PER_CODEWORD> levels);

// The same bits are an ahoy from the site and a request from the radio. Empty: it has no name.
const char* mpt_CodewordName(const MptCodeword& codeword, bool sent);
void mpt_FormatCodewordMonitor(const MptCodeword& codeword, bool sent, bool checkFailed);
