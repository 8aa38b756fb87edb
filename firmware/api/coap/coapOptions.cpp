#include "api/coap/coapOptions.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/BaseLibrary/bigEndian.h"

namespace {

// Options hold numbers without leading zeros; none that is read here has more than three bytes.
constexpr size_t LONGEST_NUMBER = 3;

uint32_t numberOf(CoapBytes value) {
    Be32 number = 0;
    std::copy(value.begin(), value.end(), number.bytes + sizeof number - value.size());
    return number;
}

// A block option: its number, whether more follow, and the power of two that tells the size.
constexpr unsigned SIZE_BITS = 3;
constexpr uint32_t SIZE_MASK = 7, SIZE_RESERVED = 7, MORE = 1 << SIZE_BITS;
constexpr unsigned NUMBER_SHIFT = SIZE_BITS + 1;
constexpr uint16_t SMALLEST_BLOCK = 16;

CoapBytes bytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

void addParts(CoapDatagram* datagram, uint16_t number, std::string_view text,
              std::string_view separators) {
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of(separators), text.size());
        if (end > 0) coap_AddOption(datagram, number, bytesOf(text.substr(0, end)));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
}

}  // namespace

bool coap_FindOption(const CoapMessage& message, uint16_t number, CoapBytes* value) {
    for (const CoapOption& option : coap_Options(message)) {
        if (option.number != number) continue;
        *value = option.value;
        return true;
    }
    return false;
}

bool coap_HasOption(const CoapMessage& message, uint16_t number) {
    CoapBytes value;
    return coap_FindOption(message, number, &value);
}

CoapObserve coap_GetObserve(const CoapMessage& message) {
    CoapBytes value;
    if (!coap_FindOption(message, COAP_OBSERVE, &value)) return OBSERVE_NOTHING;
    if (value.size() > LONGEST_NUMBER) return OBSERVE_MALFORMED;
    const uint32_t number = numberOf(value);
    return number == 0 ? OBSERVE_START : number == 1 ? OBSERVE_END : OBSERVE_MALFORMED;
}

std::string_view coap_GetUriQueryValue(const CoapMessage& message, std::string_view key) {
    constexpr size_t LONGEST_QUERY = 255;
    for (const CoapOption& option : coap_Options(message)) {
        const std::string_view text = option.text();
        if (option.number == COAP_URI_QUERY && text.size() > key.size() &&
            text.size() <= LONGEST_QUERY && text.starts_with(key)) {
            return text.substr(key.size());
        }
    }
    return {};
}

uint8_t coap_CountUriQuery(const CoapMessage& message) {
    unsigned count = 0;
    for (const CoapOption& option : coap_Options(message)) count += option.number == COAP_URI_QUERY;
    return static_cast<uint8_t>(std::min(count, 255u));
}

CoapPath coap_PathOf(const CoapMessage& message) {
    CoapPath path;
    path.count = 0;
    for (const CoapOption& option : coap_Options(message)) {
        if (option.number != COAP_URI_PATH) continue;
        if (path.count < CoapPath::LONGEST) path.segments[path.count] = option.text();
        if (path.count <= CoapPath::LONGEST) path.count++;
    }
    return path;
}

bool coap_MatchUriPath(const CoapMessage& a, const CoapMessage& b) {
    const CoapPath pathA = coap_PathOf(a), pathB = coap_PathOf(b);
    return pathA.count == pathB.count && pathA.count <= CoapPath::LONGEST &&
           std::equal(pathA.segments, pathA.segments + pathA.count, pathB.segments);
}

bool coap_FitsPattern(const CoapPath& path, std::string_view pattern, std::string_view* member) {
    *member = {};
    if (path.count > CoapPath::LONGEST) return false;
    for (uint8_t i = 0; i < path.count; i++) {
        if (pattern.empty()) return false;
        const size_t end = std::min(pattern.find('/'), pattern.size());
        const std::string_view part = pattern.substr(0, end);
        if (part == "*") {
            *member = path.segments[i];
        } else if (part != path.segments[i]) {
            return false;
        }
        pattern.remove_prefix(std::min(end + 1, pattern.size()));
    }
    return pattern.empty();
}

void coap_AddPath(CoapDatagram* datagram, uint16_t number, std::string_view text) {
    addParts(datagram, number, text.substr(0, text.find('?')), "/ ");
}

void coap_AddQuery(CoapDatagram* datagram, uint16_t number, std::string_view text) {
    const size_t mark = text.find('?');
    if (mark != text.npos) addParts(datagram, number, text.substr(mark + 1), "&");
}

CoapBlockResult coap_GetBlock(const CoapMessage& message, uint16_t number, CoapBlock* block) {
    CoapBytes value;
    if (!coap_FindOption(message, number, &value)) return BLOCK_NONE;
    if (value.size() > LONGEST_NUMBER) return BLOCK_MALFORMED;
    const uint32_t bits = numberOf(value);
    const uint32_t size = bits & SIZE_MASK;
    if (size == SIZE_RESERVED) return BLOCK_MALFORMED;
    *block = {.number = bits >> NUMBER_SHIFT,
              .more = (bits & MORE) != 0,
              .size = static_cast<uint16_t>(SMALLEST_BLOCK << size)};
    return BLOCK_FOUND;
}

void coap_AddBlock(CoapDatagram* datagram, uint16_t number, const CoapBlock& block) {
    const uint32_t size = std::countr_zero(block.size) - std::countr_zero(SMALLEST_BLOCK);
    coap_AddNumber(datagram, number, block.number << NUMBER_SHIFT | (block.more ? MORE : 0) | size);
}
