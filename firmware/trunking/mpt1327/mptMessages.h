// What the MPT task is told by its receiver, by its timers and by the CP task. The call manager's
// requests stand in mptOps.h.
#pragma once
#include "platform/osMsg.h"

enum MptMessage : uint16_t {       // without fields, or with the one byte of a TaskEvent
    MPT_MSG_SET_OPTION1 = 0x1035,  // 1: the user takes part in the call
    MPT_MSG_SET_OPTION0 = 0x1036,  // a TrunkKey
    MPT_MSG_REQUEST_D = 0x1038,    // diversions of these kinds to the radio are to end
    MPT_MSG_CLEAR_DOWN = 0x1039,
    MPT_MSG_SET_HUNT_MODE = 0x1042,
    MPT_MSG_SET_HUNT_FLAGS = 0x1043,
    MPT_MSG_MODEM_REQUEST = 0x1048,
    MPT_MSG_RX_ENABLE = 0x104A,  // 1: there is a carrier
    MPT_MSG_SYNTH_UNLOCKED = 0x104C,
    MPT_MSG_AIR_RESET = 0x6C00,  // a terminal that stands in for the air has dropped all channels

    MPT_PAI_MSG_START = 0x7400,  // to the MPT_PAI task
};

// To PERS: what has become of the modem that a data-link port has asked for.
constexpr uint16_t CP_MODEM_LOAN = 0x0C39;
enum ModemLoan : uint8_t {
    MODEM_LENT = 1,
    MODEM_RETURNED,
    MODEM_LENT_ALREADY,
    MODEM_NOT_LENT,
    MODEM_TAKEN_BACK,  // it wasn't returned in time
};

constexpr uint16_t MPT_MSG_SYNTH_LOCKED = 0x102E;
struct MptTuned : TaskMessageBody {
    static constexpr uint16_t ID = MPT_MSG_SYNTH_LOCKED;
    bool carrier;
    int16_t level;  // 0.1 dBm
};

enum MptTimer : uint32_t {
    MPT_TIMER_BLOCK,  // of a party that has told the radio to wait
    MPT_TIMER_CALL_TICK,
    MPT_TIMER_REQUEST,
    MPT_TIMER_SETUP,
    MPT_TIMER_CANCEL,
    MPT_TIMER_INCOMING,
    MPT_TIMER_STATUS,
    MPT_TIMER_REG_ANSWER,
    MPT_TIMER_REG_AGEING,
    MPT_TIMER_REG_REQUEST,
    MPT_TIMER_DATA_A,  // short data for the radio alone
    MPT_TIMER_DATA_B,  // for a group
    MPT_TIMER_DATA_GAP,
    MPT_TIMER_TC_WINDOW,
    MPT_TIMER_TC_TURN,
    MPT_TIMER_TC_GROUP,
    MPT_TIMER_TC_SUPERVISION,
    MPT_TIMER_TC_GUARD,
    MPT_TIMER_CHANNEL_STATUS,
    MPT_TIMER_LEFT_GROUP,
    MPT_TIMER_LATE_GRANT,
    MPT_TIMER_RELEASE_DELAY,
    MPT_TIMER_PROGRESS,
    MPT_TIMERS,
};
constexpr uint16_t MPT_MSG_TIMER = 0x1045;
struct MptTimerEvent : TaskMessageBody {
    static constexpr uint16_t ID = MPT_MSG_TIMER;
    MptTimer timer;
    uint32_t start;  // tells it from a later one of the same timer
};

enum MptRxFlag : uint8_t {
    MPT_RX_SYNT = 0x01,  // or the sync word of data
    MPT_RX_SYNC = 0x02,
    MPT_RX_CODEWORD = 0x04,
    MPT_RX_FAILED = 0x08,  // its check
};
constexpr size_t MPT_WORDS_PER_CODEWORD = 4;
constexpr uint16_t MPT_MSG_RX_CODEWORD = 0x1046;
struct MptRxEvent : TaskMessageBody {
    static constexpr uint16_t ID = MPT_MSG_RX_CODEWORD;
    uint8_t flags;
    int16_t levels[MPT_WORDS_PER_CODEWORD];  // 0.1 dBm; a sync word has only the first
    uint8_t codeword[8];
};

constexpr uint16_t MPT_MSG_RX_REPORT = 0x1047;
struct MptRxWord : TaskMessageBody {
    static constexpr uint16_t ID = MPT_MSG_RX_REPORT;
    uint16_t word;
    int16_t level;
    bool lateEnd;  // of the band plan
};
