#include "api/coap/coapMessage.h"

#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/sysErr.h"

namespace {

constinit struct {
    CoapDatagram datagram;
    bool started;
    uint16_t lastId;
    uint64_t lastToken;
} self{};

struct Header {
    uint8_t versionTypeToken;  // 2, 2 and 4 bits
    uint8_t code;
    Be16 id;
};
static_assert(sizeof(Header) == 4);

constexpr uint8_t VERSION = 1;
constexpr uint8_t PAYLOAD_MARKER = 0xFF;

// An option's header has 4 bits each for the step from the option before and for the length. Two of
// their values say that the number follows, less what the shorter forms can tell.
constexpr uint8_t ONE_BYTE = 13;
constexpr uint8_t TWO_BYTES = 14;
constexpr uint8_t RESERVED = 15;
constexpr uint16_t ONE_BYTE_BASE = 13;
constexpr uint16_t TWO_BYTES_BASE = 269;

constexpr size_t extensionSize(uint8_t nibble) {
    return nibble == TWO_BYTES ? 2 : nibble == ONE_BYTE ? 1 : 0;
}
uint32_t extended(uint8_t nibble, const uint8_t* extension) {
    if (nibble == ONE_BYTE) return extension[0] + ONE_BYTE_BASE;
    if (nibble != TWO_BYTES) return nibble;
    Be16 rest;
    memcpy(&rest, extension, sizeof rest);
    return rest + TWO_BYTES_BASE;
}

struct OptionPlace {
    uint32_t delta;
    uint32_t length;
    size_t valueAt;
};

// Of an option whose header bytes are all there.
OptionPlace placeOf(const uint8_t* header) {
    const uint8_t delta = header[0] >> 4, length = header[0] & 0x0F;
    const size_t lengthAt = 1 + extensionSize(delta);
    return {extended(delta, header + 1), extended(length, header + lengthAt),
            lengthAt + extensionSize(length)};
}

// Finds where the options end.
CoapParseResult checkOptions(CoapBytes bytes, size_t* end) {
    size_t at = 0;
    while (at < bytes.size() && bytes[at] != PAYLOAD_MARKER) {
        const uint8_t delta = bytes[at] >> 4, length = bytes[at] & 0x0F;
        const size_t headerSize = 1 + extensionSize(delta) + extensionSize(length);
        if (delta == RESERVED || length == RESERVED || headerSize > bytes.size() - at) {
            return COAP_PARSE_MESSAGE_FORMAT_ERROR;
        }
        const OptionPlace place = placeOf(&bytes[at]);
        if (place.length > COAP_LONGEST_OPTION) return COAP_PARSE_TOO_LONG_OPTION;
        if (place.length > bytes.size() - at - headerSize) return COAP_PARSE_DATAGRAM_TOO_SHORT;
        at += headerSize + place.length;
    }
    *end = at;
    return COAP_PARSE_SUCCESS;
}

uint8_t* append(CoapDatagram* datagram, size_t size) {
    if (size > sizeof datagram->bytes - datagram->size) sysErr_FatalStop(datagram->size, size);
    uint8_t* place = datagram->bytes + datagram->size;
    datagram->size += static_cast<uint16_t>(size);
    return place;
}

void appendBytes(CoapDatagram* datagram, CoapBytes bytes) {
    if (!bytes.empty()) memcpy(append(datagram, bytes.size()), bytes.data(), bytes.size());
}

uint8_t nibbleOf(size_t number) {
    if (number < ONE_BYTE_BASE) return static_cast<uint8_t>(number);
    return number < TWO_BYTES_BASE ? ONE_BYTE : TWO_BYTES;
}
void appendExtension(CoapDatagram* datagram, size_t number) {
    if (number >= TWO_BYTES_BASE) {
        const Be16 rest = static_cast<uint16_t>(number - TWO_BYTES_BASE);
        appendBytes(datagram, rest.bytes);
    } else if (number >= ONE_BYTE_BASE) {
        *append(datagram, 1) = static_cast<uint8_t>(number - ONE_BYTE_BASE);
    }
}

void startNumbers() {
    if (self.started) return;
    self.started = true;
    self.lastId = static_cast<uint16_t>(baseLib_Random(0x10000));
    self.lastToken = baseLib_Random(0x7FFFFFFF);
}

}  // namespace

CoapParseResult coap_ParseMessage(CoapBytes datagram, CoapMessage* message) {
    if (datagram.size() < sizeof(Header)) return COAP_PARSE_DATAGRAM_TOO_SHORT;
    Header header;
    memcpy(&header, datagram.data(), sizeof header);
    if (header.versionTypeToken >> 6 != VERSION) return COAP_PARSE_UNKOWN_COAP_VERSION;
    size_t tokenLength = header.versionTypeToken & 0x0F;
    if (tokenLength > sizeof message->token.bytes) return COAP_PARSE_MESSAGE_FORMAT_ERROR;
    const uint8_t codeClass = header.code >> 5;
    if (codeClass == 1 || codeClass >= 6) return COAP_PARSE_MESSAGE_FORMAT_ERROR;

    CoapBytes rest = datagram.subspan(sizeof header);
    if (rest.empty()) tokenLength = 0;
    if (tokenLength > rest.size()) return COAP_PARSE_MESSAGE_FORMAT_ERROR;
    *message = {.type = static_cast<CoapType>(header.versionTypeToken >> 4 & 3),
                .code = static_cast<CoapCode>(header.code),
                .id = header.id,
                .token = {.length = static_cast<uint8_t>(tokenLength)},
                .datagram = datagram};
    if (tokenLength > 0) memcpy(message->token.bytes, rest.data(), tokenLength);
    rest = rest.subspan(tokenLength);

    size_t end;
    if (CoapParseResult result = checkOptions(rest, &end); result != COAP_PARSE_SUCCESS) {
        return result;
    }
    message->options = rest.first(end);
    if (end == rest.size()) return COAP_PARSE_SUCCESS;
    message->payload = rest.subspan(end + 1);
    if (message->payload.empty()) return COAP_PARSE_MESSAGE_FORMAT_ERROR;
    if (message->payload.size() > COAP_LONGEST_PAYLOAD) return COAP_PARSE_TOO_MUCH_PAYLOAD;
    return COAP_PARSE_SUCCESS;
}

void CoapOptionWalk::operator++() {
    ended = rest.empty();
    if (ended) return;
    const OptionPlace place = placeOf(rest.data());
    option.number += static_cast<uint16_t>(place.delta);
    option.value = rest.subspan(place.valueAt, place.length);
    rest = rest.subspan(place.valueAt + place.length);
}

CoapOptionWalk coap_Options(const CoapMessage& message) {
    CoapOptionWalk walk{.rest = message.options};
    ++walk;
    return walk;
}

CoapDatagram* coap_BeginMessage(CoapType type, CoapCode code, uint16_t id, const CoapToken& token) {
    CoapDatagram* datagram = &self.datagram;
    datagram->code = code;
    datagram->size = datagram->lastOption = 0;
    const uint8_t tokenLength = code == COAP_EMPTY ? 0 : token.length;
    const Header header = {static_cast<uint8_t>(VERSION << 6 | type << 4 | tokenLength), code, id};
    memcpy(append(datagram, sizeof header), &header, sizeof header);
    appendBytes(datagram, {token.bytes, tokenLength});
    return datagram;
}

void coap_AddOption(CoapDatagram* datagram, uint16_t number, CoapBytes value) {
    if (number < datagram->lastOption) sysErr_FatalStop(number, datagram->lastOption);
    const size_t delta = number - datagram->lastOption;
    datagram->lastOption = number;
    *append(datagram, 1) = static_cast<uint8_t>(nibbleOf(delta) << 4 | nibbleOf(value.size()));
    appendExtension(datagram, delta);
    appendExtension(datagram, value.size());
    appendBytes(datagram, value);
}

void coap_AddNumber(CoapDatagram* datagram, uint16_t number, uint32_t value) {
    const Be32 bytes = value;
    size_t zeros = 0;
    while (zeros < sizeof bytes && bytes.bytes[zeros] == 0) zeros++;
    coap_AddOption(datagram, number, CoapBytes(bytes.bytes).subspan(zeros));
}

void coap_AddPayload(CoapDatagram* datagram, CoapBytes payload) {
    if (payload.empty()) return;
    *append(datagram, 1) = PAYLOAD_MARKER;
    appendBytes(datagram, payload);
}

uint16_t coap_NewMessageId() {
    startNumbers();
    return ++self.lastId;
}

CoapToken coap_NewToken() {
    startNumbers();
    CoapToken token{};
    for (uint64_t rest = ++self.lastToken; rest != 0; rest >>= 8) {
        token.bytes[token.length++] = static_cast<uint8_t>(rest);
    }
    return token;
}
