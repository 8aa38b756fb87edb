// Messages of PERS: the network or bearer that carries calls, its signal (RSSI), and IP links.
#pragma once
#include "pers/interface/persMessage.h"

struct DataLinkNotice : PersMessage {  // IP over a serial port
    static constexpr uint16_t ID = 0x1CF7;
    uint32_t up;
    uint32_t kind;  // 1
    uint32_t peerAddress;
};
static_assert(sizeof(DataLinkNotice) == 24);

enum NetworkCondition : uint32_t {
    NETWORK_SYNTH_LOCKED = 1,  // these two: the transmitter's synthesizer
    NETWORK_SYNTH_OUT_OF_LOCK = 2,
    NETWORK_IN_SERVICE = 3,
    NETWORK_NO_SERVICE = 4,
    NETWORK_CUT_OFF = 5,  // in service, but the site doesn't reach its network
    NETWORK_GROUPS_ATTACHED = 7,
    NETWORK_GROUPS_FAILED = 8,
    NETWORK_UNREGISTERED = 9,
    NETWORK_UNREGISTERED_CUT_OFF = 10,
};
struct NetworkState : PersMessage {
    static constexpr uint16_t ID = 0x1C86;
    uint32_t bearer;
    uint8_t bearerActive;
    NetworkCondition state;
};
void pers_PostRequest1c86(NetworkState message);

struct NetworkDetails : PersMessage {
    static constexpr uint16_t ID = 0x1C82;
    uint32_t bearer;
    uint32_t networkKind;
    uint16_t number;
    uint8_t flag;
    uint32_t status;
    NameRecord network;
    uint16_t value;
    uint32_t modeWord;
    uint8_t mode;
    uint8_t option;
    uint8_t bearerActive;
    CountedText<51> name;
    uint16_t lastValue;
};
void pers_PostRequest1c82(NetworkDetails message);

enum BearerEvent : uint32_t {
    BEARER_AVAILABLE = 1,
    BEARER_GONE,
    BEARER_IN_USE,  // from now on, or what is told of it has changed
    BEARER_SWITCH_FAILED,
    BEARER_SWITCH_BEGINS,
    BEARER_CHOICE_AUTOMATIC,
    BEARER_CHOICE_BY_USER,
};
enum BearerChooser : uint32_t {  // `status` of a notice
    BEARER_BY_NONE_YET,
    BEARER_BY_USER,
    BEARER_BY_RESUMING,  // only as a request: it counts as the user's
    BEARER_BY_ZONE,
    BEARER_BY_NOBODY,  // or by a passing wish
};
struct BearerNotice : PersMessage {  // who carries calls, or could
    static constexpr uint16_t ID = 0x1D5F;
    BearerEvent event;
    uint32_t value;
    uint32_t bearer;  // 0: the radio itself
    uint32_t status;
    char name[51];
    uint8_t nameLength;
    uint32_t networkKind;
};
void pers_SetActiveBearer(uint32_t bearer);  // by whoever switches bearers
uint32_t pers_ActiveBearer();

struct RadioStatus : PersMessage {  // the signal
    static constexpr uint16_t ID = 0x1C83;
    uint32_t bearer;
    uint32_t mode;
    uint8_t rssiValid;
    uint8_t option;
    int16_t rssi;  // dBm
    CountedText<11> label;
    uint16_t quality;
    uint8_t qualityValid;
    uint8_t flags;
    uint32_t frequency;
    uint8_t recording;
    uint8_t lastOption;
};
void pers_PostRequest1c83(RadioStatus message);

struct GroupScanStatus : PersMessage {
    static constexpr uint16_t ID = 0x1C26;
    uint32_t status;
    uint32_t partyKind;  // of the party to which calls are diverted
    uint32_t words[2];
    uint8_t flag;
    uint8_t textLength;
    char text[38];
};
constexpr auto pers_PostRequest1c26 = pers_Post<GroupScanStatus>;

struct NetworkTexts : PersMessage {  // what the user interface needs to know of a system
    static constexpr uint16_t ID = 0x1C46;
    uint8_t flags[4];
    uint32_t word;
    uint16_t number;
    CountedText<11> name;
    PaddedText<31> ownNumber;
    PaddedText<31> groupNumber;
    CountedText<33> prefixes[2];
    uint16_t numbers[4];
    uint8_t options[2];
    uint16_t lastNumber;
};
constexpr auto pers_PostRequest1c46 = pers_Post<NetworkTexts>;

enum DmrRequestKind : uint32_t { DMR_REQUEST_ERASE_KEY = 2, DMR_REQUEST_ERASE_ALL_KEYS = 7 };
struct DmrRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CBE;
    uint32_t operation;  // DmrRequestKind
};
