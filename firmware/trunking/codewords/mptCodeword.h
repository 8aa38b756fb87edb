// The codewords of MPT1327: 48 bits of information, a check word that also corrects, and the table
// that tells which message a codeword is. In the caller's task.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/BaseLibrary/bigEndian.h"

constexpr size_t MPT_INFO_SIZE = 6;

struct MptCodeword {  // on air; its first bit has number 1
    uint8_t info[MPT_INFO_SIZE];
    Be16 check;
};
static_assert(sizeof(MptCodeword) == 8);

uint16_t mpt_ComputeCheckWord(const uint8_t (&info)[MPT_INFO_SIZE]);
uint16_t mpt_ComputeCodewordChecksum(const uint16_t* words, size_t count);  // the same, of words

enum MptCheckResult : uint8_t { MPT_CW_BAD = 0, MPT_CW_OK = 1, MPT_CW_CORRECTED = 3 };

// Corrects one wrong bit, or two neighbouring ones. A codeword with two or three wrong bits
// elsewhere is bad, and stays as it is.
[[nodiscard]] MptCheckResult mpt_CheckCodeword(MptCodeword* codeword);

enum MptMessageKind : uint32_t {  // by their names in MPT1327
    MPT_KIND_NONE = 0,            // nothing that the radio acts on
    MPT_KIND_CCSC = 1,            // control channel system codeword
    MPT_KIND_GTC = 2,             // go to channel
    MPT_KIND_ALH = 3,             // Aloha
    MPT_KIND_ACK = 4,
    MPT_KIND_AHY = 5,  // is the called party there?
    MPT_KIND_AHYI = 6,
    MPT_KIND_AHYK = 7,
    MPT_KIND_AHYL = 8,
    MPT_KIND_AHYX = 9,    // no longer waits for the radio
    MPT_KIND_AHYQ = 10,   // status
    MPT_KIND_AHYC = 11,   // invites short data
    MPT_KIND_MARK = 12,   // of a control channel
    MPT_KIND_MAINT = 13,  // call maintenance
    MPT_KIND_CLEAR = 14,
    MPT_KIND_MOVE = 15,  // to another control channel
    MPT_KIND_BCAST_ANN = 16,
    MPT_KIND_BCAST_WITHD = 17,
    MPT_KIND_BCAST_CALL_PARS = 18,
    MPT_KIND_BCAST_REG_PARS = 19,
    MPT_KIND_BCAST_ADJ_SITE = 20,
    MPT_KIND_BCAST_VOTE_NOW = 21,
    MPT_KIND_HEAD = 24,  // of short data
    MPT_KIND_BCAST_SYS16 = 25,
    MPT_KIND_BCAST_SYS24 = 26,
    MPT_KIND_SITHN = 27,
    MPT_KIND_DATA_TC = 28,
    MPT_KIND_DACKDN = 29,
    MPT_KIND_SACKDN = 30,
    MPT_KIND_AHYP = 31,
    MPT_KIND_RQS = 32,         // requests: a call,
    MPT_KIND_RQX = 33,         // its end,
    MPT_KIND_RQT = 34,         // a diversion,
    MPT_KIND_RQE = 35,         // an emergency call,
    MPT_KIND_RQR = 36,         // registration,
    MPT_KIND_RQQ = 37,         // a status,
    MPT_KIND_RQC = 38,         // short data
    MPT_KIND_SAMIS_ADDR = 39,  // single address messages
    MPT_KIND_SAMIS_PSTN = 40,
    MPT_KIND_SAMIS_PABX = 41,
    MPT_KIND_SAMIS_PABX_EXT = 42,
    MPT_KIND_SAMIS_SERNO = 43,
    MPT_KIND_DATA_CC = 44,
};

enum MptRowFlags : uint8_t {
    MPT_ROW_RX = 0x01,        // is understood
    MPT_ROW_TX = 0x02,        // may be sent
    MPT_ROW_CC = 0x04,        // on a control channel
    MPT_ROW_TC = 0x08,        // on a traffic channel
    MPT_ROW_FILTERED = 0x10,  // also while the traffic channel's filter is on
    MPT_ROW_HUNTING = 0x20,   // also while the radio looks for a system
};

// A message has the value in the bits of the mask. What is only sent has no mask.
struct MptMessageRow {
    MptMessageKind kind;
    uint8_t flags;
    uint64_t mask;
    uint64_t value;
};
constexpr size_t MPT_MESSAGE_ROWS = 45;
extern const MptMessageRow mpt_messageRows[MPT_MESSAGE_ROWS];

// What the radio does as it receives a codeword.
struct MptReception {
    bool onTrafficChannel;
    bool filtered;  // on a traffic channel: only what belongs to the call
    bool hunting;   // on a control channel: only the system's identity
};
// Null: nothing that the radio acts on now.
const MptMessageRow* mpt_ClassifyCodeword(const uint8_t (&info)[MPT_INFO_SIZE],
                                          MptReception reception);

uint16_t mpt_Crc16Swapped(const void* bytes, size_t length);

// Each scrambles a word with the next of 147 fixed ones, and has its own place among them.
uint16_t mpt_XorSequenceA(uint16_t word);
uint16_t mpt_XorSequenceB(uint16_t word);
void mpt_ResetXorSequenceA();
void mpt_ResetXorSequenceB();
