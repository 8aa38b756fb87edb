#include "sim/air/airMessage.h"

#include <iterator>

#include "sim/air/air.h"
#include "sim/dsp/earAndMouth.h"

namespace {

constexpr uint16_t contentLengths[] = {0,
                                       sizeof(AirMessage::carrier),
                                       sizeof(AirMessage::tone),
                                       sizeof(AirMessage::word),
                                       sizeof(AirMessage::burst),
                                       sizeof(AirMessage::time)};
static_assert(std::size(contentLengths) == AIR_TIME + 1);

bool hasKnownValues(const AirMessage& message) {
    constexpr uint16_t LAST_COLOUR_CODE = 15;
    switch (static_cast<AirMessageType>(message.type)) {
        case AIR_CARRIER:
            return message.carrier.modulation <= AIR_DMR &&
                   message.carrier.subAudible <= SUB_AUDIBLE_CODE;
        case AIR_TONE:
            return message.tone.kind >= TONE_SELCALL && message.tone.kind <= TONE_GENERATOR;
        case AIR_BURST:
            return message.burst.slot <= 1 && message.burst.type <= BURST_SPEECH &&
                   message.burst.sync <= SYNC_DATA &&
                   message.burst.syncParameter <= AIR_FROM_MOBILE &&
                   message.burst.colourCode <= LAST_COLOUR_CODE;
        case AIR_WORD:
        case AIR_TIME:
            return true;
    }
    return false;
}

}  // namespace

AirMessage air_Message(AirMessageType type) {
    AirMessage message{.type = type, .length = contentLengths[type]};
    message.burst = {};
    message.sender = air_Sender();
    return message;
}

bool air_IsWellFormed(const AirMessage& message, size_t size) {
    constexpr size_t HEADER = offsetof(AirMessage, carrier);
    const AirMessage own{};
    return size >= HEADER && size <= sizeof message && size == HEADER + message.length &&
           message.magic == own.magic && message.version == own.version &&
           message.type < std::size(contentLengths) &&
           message.length >= contentLengths[message.type] && hasKnownValues(message);
}
