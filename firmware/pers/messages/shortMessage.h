// A short data message (SDM) as it travels: in one frame of the data link, in several, or by DMR.
#pragma once
#include <span>
#include <string_view>

#include "cp/signalling/convData.h"

constexpr size_t SDM_USUAL_BYTES = 32;
constexpr size_t SDM_MOST_BYTES = 128;
constexpr uint8_t SDM_LETTER = 's';
constexpr uint16_t SDM_LEAD_IN_UNIT_MS = 20;
constexpr DataAddress SDM_ALL = {'*', '*', '*', '*', '*', '*', '*', '*'};
constexpr uint32_t SDM_DMR_ALL = 0xFFFFFF;

// A message's code says how its bytes are to be read, and what they are.
enum SdmFormat : uint8_t { SDM_PLAIN, SDM_BINARY, SDM_TEXT };
enum SdmType : uint8_t {
    SDM_UNTYPED,  // a message or a position, as the radio is set
    SDM_POSITION,
    SDM_MESSAGE,
    SDM_LONG = 4,
    SDM_CONTINUED,  // the later frames of a long one
    SDM_SENTENCE,   // of NMEA
};
struct SdmCode {
    static constexpr uint8_t TYPES = 32;
    uint8_t value;

    constexpr SdmFormat format() const { return static_cast<SdmFormat>(value / TYPES); }
    constexpr SdmType type() const { return static_cast<SdmType>(value % TYPES); }
};
constexpr SdmCode sdm_Code(SdmFormat format, SdmType type) {
    return {static_cast<uint8_t>(format * SdmCode::TYPES + type)};
}

struct SdmHead {
    uint8_t letter = SDM_LETTER;
    SdmCode code;
    uint8_t size;  // of head and payload
    uint8_t zero;
    uint8_t leadIn;
    DataAddress address;
};
static_assert(sizeof(SdmHead) == 13);

struct ShortMessage {
    SdmHead head;
    uint8_t payload[SDM_MOST_BYTES];

    std::string_view text() const {
        const size_t size = head.size > sizeof head ? head.size - sizeof head : 0;
        return {reinterpret_cast<const char*>(payload), size};
    }
};
static_assert(sizeof(ShortMessage) == sizeof(SdmHead) + SDM_MOST_BYTES);

// The first byte of a payload that has to do with positions.
enum : uint8_t {
    SDM_POSITION_IN_EMERGENCY = 0x04,
    SDM_POSITION_PERIODIC = 0x08,
    SDM_POSITION_WITH_HEADER = 0x08,  // of a question: eight bytes follow
    SDM_POSITION_IS_REPORT = 0x80,
};
// Its first byte is no character then.
constexpr bool sdm_ConcernsPositions(std::string_view payload) {
    constexpr uint8_t IN_CHARACTERS = 0x60;
    return !payload.empty() && !(payload[0] & IN_CHARACTERS);
}

struct MessageOrigin {
    bool byDmr;
    bool toGroup;  // by DMR
};

// Filled up with zeros, or cut.
inline DataAddress sdm_AddressOf(std::string_view text) {
    DataAddress address{};
    text.copy(address.data(), address.size());
    return address;
}
