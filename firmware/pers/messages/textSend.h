// Sends a text (textMsg_), as a short message or as a datagram of DMR, and tells who asked how it
// went. In the task PERS.
#pragma once
#include <string_view>

#include "pers/core/persEvents.h"
#include "storage/config/channelNumbers.h"

struct OutgoingText {
    ChannelEntry channel;
    Requester requester;
    std::string_view text;  // UTF-8
    uint32_t number;
    std::string_view address;  // counts without a number
    bool toGroup;
    void (*completed)();  // however it ends; may be null
};
void textMsg_Submit(const OutgoingText& text);
void textMsg_OnSendRequest(const TextSendRequest& request);

// What goes to the address that a channel's profile names may leave on another channel. The address
// is the number, or without one the first eight characters of the text (null: none).
ChannelEntry textMsg_ResolveChannel(uint32_t number, const char* text, ChannelEntry channel);
