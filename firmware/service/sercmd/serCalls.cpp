#include "service/sercmd/serCalls.h"

#include "pers/channel/posDial.h"
#include "pers/channel/userChannel.h"
#include "pers/emergency/emergency.h"
#include "platform/BaseLibrary/numbers.h"
#include "storage/config/dbGet.h"

namespace {

constexpr Requester SERIAL_PORT = {0, 1};

bool parse(std::string_view digits, uint32_t* value) {
    return baseLib_ParseDecimal(value, digits.size(), digits.data());
}

SerResult dialWithinZone(uint32_t number) {
    const uint16_t entry = pers_GetUserChannel();
    if (!pers_IsChannelIndexValid(entry)) return SER_BAD_VALUE;
    const uint16_t zone = dbGet_Field0700(entry);
    return posDial_Dial(zone, number, SERIAL_PORT) ? SER_DONE : SER_BAD_VALUE;
}

}  // namespace

// A channel of the present zone, or with two digits more one of another zone.
SerResult serCmd_CmdGoChannel(SerCmdLink& link, std::string_view payload) {
    constexpr size_t ZONE_DIGITS = 2, WITH_ZONE = 6;
    if (!link.normalOperation) return SER_NOT_AVAILABLE;
    if (payload.size() == WITH_ZONE - 1) return SER_BAD_VALUE;
    if (pers_AreBothFlagsSet()) return SER_NOT_NOW;
    uint32_t zone, number;
    if (payload.size() != WITH_ZONE) {
        return parse(payload, &number) ? dialWithinZone(number) : SER_BAD_VALUE;
    }
    if (!parse(payload.substr(0, ZONE_DIGITS), &zone) ||
        !parse(payload.substr(ZONE_DIGITS), &number) || !posDial_Exists(zone, number)) {
        return SER_BAD_VALUE;
    }
    pers_PostFor({3, 1}, ChannelDial{.zone = zone, .channel = number});
    return SER_DONE;
}

void serCmd_OnChannelDialAnswer(const ChannelDialAnswer& answer) {
    const bool found = posDial_Dial(answer.zone, answer.channel, SERIAL_PORT);
    pers_Post(ChannelDialResult{.found = found});
}
