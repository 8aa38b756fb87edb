// Messages of PERS: the privacy of DMR speech.
#pragma once
#include "pers/interface/persMessage.h"
#include "storage/config/channelNumbers.h"

struct PrivacyOfChannel : PersMessage {
    static constexpr uint16_t ID = 0x1CBA;
    bool available;
    bool on;
};

struct PrivacyIndication : PersMessage {
    static constexpr uint16_t ID = 0x1CBB;
    bool keyMissing;  // for the radio's own speech
    bool cannotDecrypt;
    bool on;
    ChannelEntry channel;
};

enum PrivacyEventCode : uint32_t {
    PRIVACY_KEY_ERASED = 3,
    PRIVACY_ALL_KEYS_ERASED = 4,
    PRIVACY_CLEAR_SPEECH = 9,  // is sent or received, though privacy is on
};
struct PrivacyEvent : PersMessage {
    static constexpr uint16_t ID = 0x1CBD;
    PrivacyEventCode code;
};
