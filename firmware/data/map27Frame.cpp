#include "data/map27Frame.h"

#include <algorithm>
#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osHeap.h"
#include "trunking/codewords/mptCodeword.h"

namespace {

constexpr uint8_t STX = 0x02, ETX = 0x03, DLE = 0x10, SYN = 0x16;
constexpr uint8_t OPENING[] = {SYN, DLE, STX};
constexpr uint8_t CLOSING[] = {DLE, ETX};

Map27ParserState anew(uint8_t byte) { return byte == SYN ? MAP27_WANTS_DLE : MAP27_WANTS_SYN; }

Map27ParserState takeHeader(Map27Parser& parser, uint8_t byte) {
    parser.checked[parser.size++] = byte;
    const uint8_t type = parser.checked[0];
    if (type != MAP27_LINK_REQUEST && type != MAP27_ACKNOWLEDGE && type != MAP27_TRANSFER) {
        return anew(byte);
    }
    return parser.size < sizeof(Map27Header) ? MAP27_IN_HEADER : MAP27_IN_PAYLOAD;
}

Map27ParserState takePayload(Map27Parser& parser, uint8_t byte, bool behindDle) {
    if (behindDle && byte == ETX) {
        std::ranges::copy(CLOSING, parser.checked + parser.size);
        parser.check = mpt_Crc16Swapped(parser.checked, parser.size + sizeof CLOSING);
        return MAP27_WANTS_CHECK_LOW;
    }
    const bool hasRoom = parser.checked[0] == MAP27_TRANSFER &&
                         parser.size < sizeof(Map27Header) + MAP27_LONGEST_PAYLOAD;
    if (!hasRoom || (behindDle && byte != DLE)) return anew(byte);
    parser.checked[parser.size++] = byte;
    return MAP27_IN_PAYLOAD;
}

Map27ParserState take(Map27Parser& parser, uint8_t byte) {
    switch (parser.state) {
        case MAP27_WANTS_SYN:
            break;
        case MAP27_WANTS_DLE:
            return byte == DLE ? MAP27_WANTS_STX : anew(byte);
        case MAP27_WANTS_STX:
            parser.size = 0;
            parser.behindDle = false;
            return byte == STX ? MAP27_IN_HEADER : anew(byte);
        case MAP27_IN_HEADER:
        case MAP27_IN_PAYLOAD: {
            const bool behindDle = parser.behindDle;
            parser.behindDle = byte == DLE && !behindDle;
            if (parser.behindDle) return parser.state;
            return parser.state == MAP27_IN_HEADER ? takeHeader(parser, byte)
                                                   : takePayload(parser, byte, behindDle);
        }
        case MAP27_WANTS_CHECK_LOW:
            return byte == parser.check >> 8 ? MAP27_WANTS_CHECK_HIGH : anew(byte);
        case MAP27_WANTS_CHECK_HIGH:
            break;
    }
    return anew(byte);
}

}  // namespace

std::span<uint8_t> map27_BuildFrame(Map27Header header, std::span<const uint8_t> payload) {
    const size_t size = sizeof header + payload.size();
    auto* const checked = static_cast<uint8_t*>(osHeap_Alloc(size + sizeof CLOSING));
    memcpy(checked, &header, sizeof header);
    std::ranges::copy(CLOSING, std::ranges::copy(payload, checked + sizeof header).out);
    const Be16 check = mpt_Crc16Swapped(checked, size + sizeof CLOSING);

    auto* const frame = static_cast<uint8_t*>(
        osHeap_Alloc(sizeof OPENING + 2 * size + sizeof CLOSING + sizeof check));
    uint8_t* end = std::ranges::copy(OPENING, frame).out;
    for (const uint8_t byte : std::span(checked, size))
        end = std::fill_n(end, byte == DLE ? 2 : 1, byte);
    end = std::ranges::copy(CLOSING, end).out;
    end = std::ranges::copy(check.bytes, end).out;
    osHeap_Free(checked);
    return {frame, end};
}

Map27Header Map27Parser::header() const {
    return {static_cast<Map27FrameType>(checked[0]), {checked[1], checked[2], checked[3]}};
}

std::span<const uint8_t> Map27Parser::payload() const {
    return {checked + sizeof(Map27Header), checked + size};
}

bool map27_Parse(Map27Parser* parser, uint8_t byte) {
    const bool isWhole = parser->state == MAP27_WANTS_CHECK_HIGH && byte == (parser->check & 0xFF);
    parser->state = take(*parser, byte);
    return isWhole;
}
