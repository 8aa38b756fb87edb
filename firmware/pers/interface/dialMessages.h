// Messages of PERS: dialling, the ways to send that a channel offers, and numbers as tones (DTMF).
#pragma once
#include "pers/interface/persMessage.h"
#include "storage/config/channelNumbers.h"

// A way to send on a channel, or to dial in a system.
struct DialRequest;
struct DialLimits {
    uint8_t longestText;
    uint32_t target;
    uint32_t listKind;
    uint8_t options[7];
    char text[64];
};
enum DialServiceKind : uint32_t {  // what the user dials
    DIAL_ADDRESS = 1,              // of a radio or a group
    DIAL_TONES,                    // a number that goes out as DTMF
    DIAL_PHONE,                    // a telephone's, behind the gateway of a DMR channel
};
struct DialService {
    uint32_t service;  // DialServiceKind
    uint32_t method;
    uint32_t (*dial)(const DialRequest& request);  // null: it only tells what is possible
    DialLimits limits;
};
struct DialRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C3C;
    ChannelEntry channel;
    uint32_t method;
    uint8_t tag;  // comes back in the answer
    uint16_t textLength;
    uint8_t option;
    uint16_t options[3];
    char text[137];
};
struct DialAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C3D;
    static constexpr uint8_t HOW_IT_ENDED = 255;    // as tag: of a request that had been accepted
    static constexpr uint8_t HOST_OF_MESSAGES = 6;  // an application's, for texts and statuses
    uint8_t tag;
    bool isOfMessage;  // which had been accepted: a text or a status
    uint32_t result;
};
constexpr auto pers_PostRequest1c3d = pers_PostFor<DialAnswer>;

struct DialServiceQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C3E;
    ChannelEntry channel;
    uint32_t service;  // DialServiceKind
    uint32_t target;
};
struct DialServiceAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C3F;
    uint8_t target;
    uint8_t method;
    DialLimits limits;
};
constexpr auto pers_PostRequest1c3f = pers_Post<DialServiceAnswer>;

constexpr size_t DIAL_MOST_SERVICES = 11;
constexpr uint8_t DIAL_NO_METHOD = 11;
struct DialServices : PersMessage {
    static constexpr uint16_t ID = 0x1C40;
    uint8_t count;
    struct {
        uint32_t method;
        uint32_t service;
    } services[DIAL_MOST_SERVICES];
};
void pers_PostRequest1c40(const DialService* services, size_t count);

struct ToneKey : PersMessage {
    static constexpr uint16_t ID = 0x1C43;
    uint32_t released;
    uint8_t character;
    uint32_t mode;
    uint8_t option;
    ChannelEntry channel;
};
struct DialRefusal : PersMessage {
    static constexpr uint16_t ID = 0x1C4A;
    uint32_t code;  // TrunkOutcome; 0: there was no call to end
};
constexpr auto pers_PostRequest1c4a = pers_Post<DialRefusal>;

struct ToneSendState : PersMessage {
    static constexpr uint16_t ID = 0x1C4B;
    uint32_t state;
};
constexpr auto pers_PostRequest1c4b = pers_Post<ToneSendState>;

struct ToneSendNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C4C;
    ChannelEntry channel;
    uint32_t state;
    uint32_t word;
    uint8_t flag;
};
constexpr auto pers_PostRequest1c4c = pers_PostFor<ToneSendNotice>;

struct ToneSendRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C4D;
    uint32_t target;
    uint32_t subject;  // 1 and 2: a stored number
    uint32_t value;
};
struct DialEnded : PersMessage {  // by its code
    static constexpr uint16_t ID = 0x1C85;
};
constexpr auto pers_PostRequest1c85 = pers_Post<DialEnded>;

// Finds the way to dial that a request asks for, and answers it.
void pers_DispatchRecord(const DialService* services, size_t count, uint32_t service,
                         uint8_t target, bool always);
void pers_AnswerHandler(const DialRequest& request, const DialService* services, size_t count);
void pers_PostAnswer(Requester requester, uint32_t result);
