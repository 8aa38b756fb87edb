// CoAP's messages (RFC 7252). A received one names the places of its datagram, which must outlive
// it; a new one is written front to back.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

enum CoapType : uint8_t { COAP_CON, COAP_NON, COAP_ACK, COAP_RST };

enum CoapCode : uint8_t {
    COAP_EMPTY = 0x00,
    COAP_GET = 0x01,
    COAP_POST = 0x02,
    COAP_PUT = 0x03,
    COAP_DELETE = 0x04,
    COAP_CREATED = 0x41,
    COAP_DELETED = 0x42,
    COAP_CHANGED = 0x44,
    COAP_CONTENT = 0x45,
    COAP_BAD_REQUEST = 0x80,
    COAP_BAD_OPTION = 0x82,
    COAP_FORBIDDEN = 0x83,
    COAP_NOT_FOUND = 0x84,
    COAP_NOT_ALLOWED = 0x85,
    COAP_PRECONDITION_FAILED = 0x8C,
    COAP_INCOMPLETE = 0x8D,  // 4.13: the request comes in several blocks
    COAP_INTERNAL_ERROR = 0xA0,
    COAP_UNAVAILABLE = 0xA3,
    COAP_NO_RESPONSE = 0xA9,  // never sent: what a client gets when no response came
};
constexpr uint8_t coap_ClassOf(CoapCode code) { return code >> 5; }

enum CoapOptionNumber : uint16_t {
    COAP_URI_HOST = 3,
    COAP_ETAG = 4,
    COAP_OBSERVE = 6,
    COAP_URI_PORT = 7,
    COAP_LOCATION_PATH = 8,
    COAP_URI_PATH = 11,
    COAP_CONTENT_FORMAT = 12,
    COAP_URI_QUERY = 15,
    COAP_LOCATION_QUERY = 20,
    COAP_BLOCK2 = 23,
    COAP_BLOCK1 = 27,
};

constexpr size_t COAP_LONGEST_PAYLOAD = 1024;
constexpr size_t COAP_LONGEST_OPTION = 1034;

struct CoapPeer {
    uint32_t address;  // IPv4, the first byte highest
    uint16_t port;
    bool operator==(const CoapPeer&) const = default;
};

struct CoapToken {
    uint8_t length;
    uint8_t bytes[8];  // zeros behind it
    bool operator==(const CoapToken&) const = default;
};

using CoapBytes = std::span<const uint8_t>;

struct CoapOption {
    uint16_t number;
    CoapBytes value;

    std::string_view text() const {
        return {reinterpret_cast<const char*>(value.data()), value.size()};
    }
};

struct CoapMessage {
    CoapType type;
    CoapCode code;
    uint16_t id;
    CoapToken token;
    CoapBytes datagram;
    CoapBytes options;  // as they were sent: for (const CoapOption option : coap_Options(message))
    CoapBytes payload;
};

enum CoapParseResult : uint32_t {
    COAP_PARSE_SUCCESS = 0,
    COAP_PARSE_DATAGRAM_TOO_SHORT = 1,
    COAP_PARSE_UNKOWN_COAP_VERSION = 2,
    COAP_PARSE_MESSAGE_FORMAT_ERROR = 3,
    COAP_PARSE_TOO_LONG_OPTION = 5,
    COAP_PARSE_TOO_MUCH_PAYLOAD = 6,
};
[[nodiscard]] CoapParseResult coap_ParseMessage(CoapBytes datagram, CoapMessage* message);

constexpr bool coap_IsRequest(const CoapMessage& message) {
    return message.code != COAP_EMPTY && coap_ClassOf(message.code) == 0;
}

// Walks over options that coap_ParseMessage has found in order.
struct CoapOptionWalk {
    CoapBytes rest;
    CoapOption option;  // the current one
    bool ended;

    void operator++();
    const CoapOption& operator*() const { return option; }
    bool operator!=(const CoapOptionWalk&) const { return !ended; }
    CoapOptionWalk begin() const { return *this; }
    CoapOptionWalk end() const { return *this; }
};
CoapOptionWalk coap_Options(const CoapMessage& message);

// --- New messages: one at a time is written, and whoever sends it or keeps it does so at once.

struct CoapDatagram {
    CoapCode code;
    uint16_t size;
    uint16_t lastOption;
    uint8_t bytes[2048];  // the longest payload, and any path that the radio makes

    operator CoapBytes() const { return {bytes, size}; }
};

// Options follow in the order of their numbers, then the payload.
CoapDatagram* coap_BeginMessage(CoapType type, CoapCode code, uint16_t id,
                                const CoapToken& token = {});
void coap_AddOption(CoapDatagram* datagram, uint16_t number, CoapBytes value);
void coap_AddNumber(CoapDatagram* datagram, uint16_t number, uint32_t value);  // as few bytes as do
void coap_AddPayload(CoapDatagram* datagram, CoapBytes payload);

// Both begin at random: peers remember those of the start before.
uint16_t coap_NewMessageId();
CoapToken coap_NewToken();
