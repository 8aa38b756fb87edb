// Messages between the MAP27 task and those whose messages its link carries: PERS and MPT_PAI.
#pragma once
#include <cstdint>

#include "platform/osMsg.h"

constexpr uint16_t MAP27_LONGEST_PAYLOAD = 2048;

template <uint16_t Id>
struct Map27Payload : TaskMessageBody {
    static constexpr uint16_t ID = Id;
    uint8_t* bytes;  // from osHeap_; the receiver frees them
    uint32_t size;
};

// --- To the MAP27 task

enum Map27Mode : uint32_t {
    MAP27_MODE_LINK,
    MAP27_MODE_RAW,         // lines of hex digits
    MAP27_MODE_LINK_RESET,  // a request on a link that stands begins from idle
};
struct Map27Start : TaskMessageBody {
    static constexpr uint16_t ID = 0x3001;
    Map27Mode mode;
    // Raw lines are read in PERS, which takes each at once: there may be more than its mailbox
    // holds.
    void (*onRawData)(const Map27Payload<0x6000>& message);
};
using Map27Send = Map27Payload<0x3000>;     // from PERS
using Map27Trace = Map27Payload<0x3800>;    // a line of the trunking trace
using Map27PaiSend = Map27Payload<0x6800>;  // from MPT_PAI
constexpr uint16_t MAP27_POLL = 0x6400;

// --- From it

using Map27Received = Map27Payload<0x6000>;     // to PERS
using Map27PaiReceived = Map27Payload<0x7000>;  // to MPT_PAI: those that begin with 2 or 3

struct Map27LinkState : TaskMessageBody {
    static constexpr uint16_t ID = 0x6001;
    bool isUp;
    uint16_t longestPayload;
};

enum Map27Error : uint32_t {
    MAP27_ERROR_REFUSED,  // too long, or too many wait
    MAP27_ERROR_LINK,
    MAP27_ERROR_BAD_LINE = 3,  // what was typed is no message
};
struct Map27LinkError : TaskMessageBody {
    static constexpr uint16_t ID = 0x6002;
    Map27Error error;
};
