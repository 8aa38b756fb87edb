// What the options of a message say: paths, queries, observations, blocks.
#pragma once
#include "api/coap/coapMessage.h"

// The first option with the number; false: there is none.
[[nodiscard]] bool coap_FindOption(const CoapMessage& message, uint16_t number, CoapBytes* value);
bool coap_HasOption(const CoapMessage& message, uint16_t number);

enum CoapObserve : uint8_t { OBSERVE_NOTHING, OBSERVE_START, OBSERVE_END, OBSERVE_MALFORMED };
CoapObserve coap_GetObserve(const CoapMessage& message);

// What follows the key ("pin=") in the first query that begins with it; empty: there is none.
std::string_view coap_GetUriQueryValue(const CoapMessage& message, std::string_view key);
uint8_t coap_CountUriQuery(const CoapMessage& message);

struct CoapPath {
    static constexpr uint8_t LONGEST = 8;
    std::string_view segments[LONGEST];
    uint8_t count;  // LONGEST + 1: there are more, and no resource has so many
};
CoapPath coap_PathOf(const CoapMessage& message);
bool coap_MatchUriPath(const CoapMessage& a, const CoapMessage& b);
// A '*' in the pattern stands for any one segment, which becomes the member.
bool coap_FitsPattern(const CoapPath& path, std::string_view pattern, std::string_view* member);

// A text like "launchers/v0/map?index=3" as options: a path, and what comes behind the '?'.
void coap_AddPath(CoapDatagram* datagram, uint16_t number, std::string_view text);
void coap_AddQuery(CoapDatagram* datagram, uint16_t number, std::string_view text);

struct CoapBlock {
    uint32_t number;
    bool more;
    uint16_t size;  // bytes of a block: 16 to 1024
};
enum CoapBlockResult : uint8_t { BLOCK_NONE, BLOCK_FOUND, BLOCK_MALFORMED };
[[nodiscard]] CoapBlockResult coap_GetBlock(const CoapMessage& message, uint16_t number,
                                            CoapBlock* block);
void coap_AddBlock(CoapDatagram* datagram, uint16_t number, const CoapBlock& block);
