// The messages of an external DMR modem, and the second MAP27 port (map27Ch_), which carries them
// as lines of hex digits. In the CP task.
#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "hal/serial/serialChannels.h"
#include "platform/BaseLibrary/boundedList.h"

enum ModemMessageType : uint8_t {
    MODEM_START_CHANNEL = 1,
    MODEM_STOP_CHANNEL = 2,
    MODEM_EVENT = 3,  // from the modem, as are 6, 7 and 9
    MODEM_START_VOICE = 4,
    MODEM_END_VOICE = 5,
    MODEM_VOICE_HEADER = 6,
    MODEM_TERMINATOR = 7,
    MODEM_BLOCK = 8,
    MODEM_BURST = 9,
};

constexpr size_t MODEM_LC_SIZE = 9;
constexpr size_t MODEM_MOST_DATA = 24;

struct ModemMessage {  // its type says which members count
    ModemMessageType type;
    uint32_t timeMs;  // of what the radio sends; 24 bits
    uint16_t channelWord;

    uint8_t startCode;
    uint8_t colourCode;

    uint8_t eventCode;
    uint16_t level;  // dBm without the sign

    bool hasLinkControl;  // in data
    bool hasPrivacyHeader;
    uint8_t privacyHeader[MODEM_LC_SIZE];

    uint8_t typeCode;
    uint8_t service;  // 2, but 0 for embedded link control
    uint8_t rate;
    bool compressed;
    bool confirmed;
    bool group;
    bool urgent;
    uint8_t filler;  // 0xFF
    uint32_t destination;
    bool moreFollows;
    bool bad;

    uint8_t size;
    uint8_t data[MODEM_MOST_DATA];
};

using ModemOctets = BoundedList<uint8_t, 13 + MODEM_MOST_DATA>;
ModemOctets map27_EncodeMessage(const ModemMessage& message);  // empty: its data are too long
std::optional<ModemMessage> map27_DecodeMessage(std::span<const uint8_t> octets);

extern const SerialOwnerOps map27Ch_portOps;

void map27Ch_Start(void (*receive)(const ModemMessage& message));
void map27Ch_Stop();
void map27Ch_Send(const ModemMessage& message);  // dropped without a port that has room for it
