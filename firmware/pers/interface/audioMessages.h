// Messages of PERS: volume, audio sources and alert tones.
#pragma once
#include "pers/interface/persMessage.h"

struct SpeakerTakenNotice : PersMessage {  // by somebody who plays through the radio's speaker
    static constexpr uint16_t ID = 0x1CC6;
    uint32_t unused;
    uint8_t taken;
};

struct VolumeRequest : PersMessage {  // the level that is to be heard
    static constexpr uint16_t ID = 0x1CBF;
    uint32_t subject;  // 0
    uint8_t unit;
    uint8_t level;
    uint8_t unused[2];
};
struct VolumeState : PersMessage {
    static constexpr uint16_t ID = 0x1CC0;
    uint8_t level;
    uint32_t code;  // 0: taken; 1: from now on by remote control; 3: refused
};
struct AudioSetting : PersMessage {
    static constexpr uint16_t ID = 0x1CC1;
    uint32_t source;  // AudioSource
    uint32_t on;
};
struct VolumeNotice : PersMessage {  // to those who watch the volume
    static constexpr uint16_t ID = 0x1D12;
    uint32_t level;
};

enum AlertKind : uint32_t {
    ALERT_TONE = 1,  // of table alertTone, by its number
    ALERT_SPOKEN,    // a voice slot
};
enum SpokenSubject : uint32_t {  // what an announcement names, by a record of the personality
    SPOKEN_NOTHING,
    SPOKEN_CHANNEL,  // or a scan list
    SPOKEN_NUMBER,
    SPOKEN_POSITION,  // of the channel selector
    SPOKEN_TRUNK_ZONE,
    SPOKEN_TRUNK_GROUP,
    SPOKEN_STORED_NUMBER,
    SPOKEN_SYSTEM,
    SPOKEN_STATE,
    SPOKEN_ON,
    SPOKEN_FIXED,
    SPOKEN_OFF,
    SPOKEN_ALERT,
};
enum AlertAction : uint32_t { ALERT_START, ALERT_STOP, ALERT_STOP_ALL };
struct AlertRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CA0;
    uint32_t requestKind;  // ALERT_TONE: the tone of an event of the user interface
    SpokenSubject recordType;
    uint16_t event;  // or the record's number
    uint16_t subEvent;
    AlertAction action;
};
enum AlertSwitch : uint32_t {
    ALERTS_RESTRICTED,  // only those sound that the personality allows then; likewise alternate
    ALERTS_UNRESTRICTED,
    ALERTS_ALTERNATE,
    ALERTS_NOT_ALTERNATE,
    ALERTS_ON,
    ALERTS_OFF,
    KEYS_ON,
    KEYS_OFF,
    KEYS_LOW,
    KEYS_HIGH,
    ALERTS_LOW,
    ALERTS_HIGH,
};
struct AlertCommand : PersMessage {
    static constexpr uint16_t ID = 0x1CA1;
    AlertSwitch command;
};
constexpr uint32_t ALERT_DONE_FOR_REQUESTER = 8;
struct AlertDone : PersMessage {
    static constexpr uint16_t ID = 0x1CA2;
    uint16_t event;
    uint32_t code;
    uint32_t requestKind;
};
struct AlertSuppress : PersMessage {
    static constexpr uint16_t ID = 0x1CC5;
    uint8_t suppress;
};
struct AlertSettings : PersMessage {
    static constexpr uint16_t ID = 0x1C6E;
    uint32_t enabled;
    uint32_t levelSelector;
    uint32_t keysEnabled;
    uint32_t keysMode;
    uint8_t alternate;
    uint8_t restricted;
    uint8_t onHook;  // the microphone
};
