// Frames of the MAP27 data link: SYN DLE STX, header, payload, DLE ETX and a CRC-16, low byte
// first. A DLE in header or payload is sent twice.
#pragma once
#include <cstdint>
#include <span>

#include "data/map27Messages.h"

enum Map27FrameType : uint8_t {
    MAP27_LINK_REQUEST = 1,  // size code, window, version
    MAP27_ACKNOWLEDGE = 2,   // the next number expected, credit
    MAP27_TRANSFER = 4,      // its number, 1: asks for an acknowledge; the only one with a payload
};

struct Map27Header {
    Map27FrameType type;
    uint8_t parameters[3];
};
static_assert(sizeof(Map27Header) == 4);

// From osHeap_.
std::span<uint8_t> map27_BuildFrame(Map27Header header, std::span<const uint8_t> payload);

enum Map27ParserState : uint8_t {
    MAP27_WANTS_SYN,
    MAP27_WANTS_DLE,
    MAP27_WANTS_STX,
    MAP27_IN_HEADER,
    MAP27_IN_PAYLOAD,
    MAP27_WANTS_CHECK_LOW,
    MAP27_WANTS_CHECK_HIGH,
};

struct Map27Parser {
    Map27ParserState state;
    bool behindDle;
    uint16_t size;
    uint16_t check;  // as it must come
    uint8_t checked[sizeof(Map27Header) + MAP27_LONGEST_PAYLOAD + 2];

    // Of the frame that has just become whole.
    Map27Header header() const;
    std::span<const uint8_t> payload() const;
};
// True: this byte ends a sound frame. All others are dropped without a word.
bool map27_Parse(Map27Parser* parser, uint8_t byte);
