// Messages of PERS: texts and statuses.
#pragma once
#include "pers/interface/callMessages.h"
#include "storage/config/channelNumbers.h"

struct TextSettings : PersMessage {
    static constexpr uint16_t ID = 0x1C18;
    uint32_t words[3];
    uint16_t maxTextLength;
    uint32_t statusEncoding;
    uint32_t textEncoding;
    NameRecord own;
    uint8_t options[2];
    uint32_t features;  // 0x10: emergency calls
    uint32_t moreWords[2];
    CountedText<4> prefix;
    CountedText<32> alias;
    uint8_t flags[3];
    uint16_t value;
    uint8_t flag;
    uint32_t lastWord;
};
constexpr auto pers_PostRequest1c18 = pers_Post<TextSettings>;

constexpr uint32_t FEATURE_EMERGENCY = 0x10;
struct AliasNotice : PersMessage {  // what the radio's user is called
    static constexpr uint16_t ID = 0x1D4B;
    uint8_t flag;  // one of the first two is set: there is an alias
    uint8_t options[2];
    CountedText<32> alias;
    uint32_t aliasKind;
};
struct StatusAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C19;
    uint32_t words[2];
    ChannelEntry channel;
};
struct StatusReceived : PersMessage {
    static constexpr uint16_t ID = 0x1C42;
    uint32_t statusKind;  // StatusKind
    uint16_t status;
    NameRecord text;
    NameRecord sender;
    NameRecord receiver;
    uint8_t flag;
    uint32_t signalling;  // CallSignalling
    uint8_t option;
};
constexpr auto pers_PostRequest1c42 = pers_Post<StatusReceived>;

enum StatusAddressType : uint32_t { STATUS_TO_UNIT = 1, STATUS_TO_GROUP, STATUS_TO_ALL };
struct StatusMessage : PersMessage {  // a received status, for the API's list
    static constexpr uint16_t ID = 0x1D5E;
    uint8_t status;
    uint32_t radioId;
    CountedText<15> sender;
    CountedText<15> addressee;
    StatusAddressType addressType;
    ChannelEntry channel;
    uint32_t origin;
};

struct TextNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C47;
    uint32_t textKind;
    uint32_t word;
    uint8_t option;
    PaddedText<160> text;
    CountedText<33> address;
    uint16_t value;
    uint8_t flag;
};
constexpr auto pers_PostTextRequest1c47 = pers_PostFor<TextNotice>;

enum TextTarget : uint32_t {
    TEXT_TARGET_ALL = 1,
    TEXT_TARGET_OF_PROFILE = 2,
    TEXT_TARGET_UNIT = 3,
    TEXT_TARGET_NUMBER = 4,
    TEXT_TARGET_GROUP = 5,
    TEXT_TARGET_NUMBER_OR_ALL = 6,  // all for number 0
    TEXT_TARGET_OTHER_NUMBER = 7,
};
struct TextRequest : PersMessage {  // a text that somebody outside PERS wants to send
    static constexpr uint16_t ID = 0x1D54;
    ChannelEntry channel;
    TextTarget target;
    uint32_t number;
    uint16_t textLength;
    uint16_t addressLength;  // not 0: the address counts, not the target
    char text[160];
    char address[9];
};
enum TextOutcome : uint32_t {
    TEXT_ACCEPTED = 1,
    TEXT_SENT = 3,
    TEXT_DELIVERED = 4,
    TEXT_REFUSED = 5,
    TEXT_HAS_COME = 6,
};
enum TextRefusal : uint32_t {
    TEXT_NO_ANSWER = 2,
    TEXT_NOT_OFFERED = 3,  // on this channel
    TEXT_BUSY = 6,
    TEXT_NO_CHANNEL = 7,
    TEXT_FAILED = 8,
    TEXT_FORBIDDEN = 9,
    TEXT_NO_ADDRESS = 10,  // or nothing that can be sent
    TEXT_TIMED_OUT = 11,
};
enum TextNoticeKind : uint32_t {
    TEXT_WAS_TO_BE_SENT = 1,
    TEXT_CAME_FOR_RADIO,
    TEXT_CAME_FOR_GROUP,
};
struct TextResult : PersMessage {
    static constexpr uint16_t ID = 0x1C48;
    TextNoticeKind noticeKind;
    TextOutcome outcome;
    TextRefusal reason;  // 0: it isn't refused
    NameRecord receiver;
};

enum TextAddressee : uint32_t { TEXT_CAME_TO_UNIT = 1, TEXT_CAME_TO_GROUP, TEXT_CAME_TO_ALL };
struct TextReceived : PersMessage {
    static constexpr uint16_t ID = 0x1D5C;
    TextAddressee addressee;
    PaddedText<160> text;  // UTF-8
    NameRecord sender;
    NameRecord receiver;
    ChannelEntry channel;  // 0xFFFF: none; 0xFFFE: a trunked system
};
