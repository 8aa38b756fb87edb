// Received short data (persSdm_): passes the frames of the data link on, and knows from whom a
// message came, once it is complete. In the task PERS.
#pragma once
#include "cp/task/cpEvents.h"
#include "pers/messages/shortMessage.h"
#include "storage/config/channelNumbers.h"

void persSdm_OnDataEvent(const DataReceived& event);

struct DmrShortMessage {
    std::span<const uint8_t> bytes;  // from its letter on
    uint32_t source;
    uint32_t destination;
    bool toGroup;
    uint16_t profile;
    ChannelEntry channel;
};
void persSdm_OnDmrMessage(const DmrShortMessage& message);

// For the link, once a message is complete. False: nobody has got it.
bool persSdm_OnMessage(const ShortMessage& message, MessageOrigin origin);
void persSdm_ForgetSource();
ChannelEntry persSdm_Channel();  // on which it came
