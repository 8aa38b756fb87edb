// What all messages between PERS and those who ask it (user interface, API, keys, ports) begin
// with, and how they are sent. The messages stand beside this header, one header a subject; a
// pers_PostRequest... sends the one with its number.
#pragma once
#include <cstring>

#include "platform/BaseLibrary/textCodec.h"
#include "platform/osMsg.h"
#include "platform/osVersion.h"

struct PersMessage : TaskMessageBody {  // units of the radio, and the host that each belongs to
    uint8_t senderUnit;
    uint8_t senderHost;
    uint8_t receiverUnit;
    uint8_t receiverHost;
};
static_assert(sizeof(PersMessage) == 12);

// Sends a message to PERS in the name of the radio's own unit.
template <class M>
[[gnu::always_inline]] inline void pers_Post(M message) {
    message.senderUnit = message.receiverUnit = baseLib_OwnUnitAddress();
    message.senderHost = message.receiverHost = baseLib_HostUnitAddress();
    osMsg_Send(TASK_ID_PERS, message);
}

// On whose behalf a module acts: the first two bytes of the request that made it act.
struct Requester {
    uint8_t unit;
    uint8_t host;
};
constexpr Requester REQUESTER_UI = {4, 2};
inline Requester pers_OwnRequester() {
    return {baseLib_OwnUnitAddress(), baseLib_HostUnitAddress()};
}
constexpr Requester pers_RequesterOf(const PersMessage& message) {
    return {message.senderUnit, message.senderHost};
}

template <class M>
[[gnu::always_inline]] inline void pers_PostFor(Requester requester, M message) {
    message.senderUnit = requester.unit;
    message.senderHost = requester.host;
    message.receiverUnit = baseLib_OwnUnitAddress();
    message.receiverHost = baseLib_HostUnitAddress();
    osMsg_Send(TASK_ID_PERS, message);
}

template <size_t Size>
struct CountedText {
    uint8_t length;
    char text[Size];

    void set(const char* from) { length = baseLib_StrlcpyUtf8(text, from, Size); }
    void count() { length = static_cast<uint8_t>(strlen(text)); }  // after the text was written
};
template <size_t Size>
struct PaddedText {  // zeros behind it
    uint16_t length;
    char text[Size];
};

struct NameRecord {
    CountedText<99> name;
    uint32_t number;
    CountedText<35> shortName;
};
