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

enum AlertAction : uint32_t { ALERT_START, ALERT_STOP, ALERT_STOP_ALL };
struct AlertRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CA0;
    uint32_t requestKind;  // 1: an event of the user interface; 2: a record
    uint32_t recordType;
    uint16_t event;
    uint16_t subEvent;
    AlertAction action;
};
enum AlertLoudness : uint32_t {
    KEYS_ON = 6,
    KEYS_OFF,
    KEYS_LOW,
    KEYS_HIGH,
    ALERTS_LOW,
    ALERTS_HIGH
};
struct AlertCommand : PersMessage {
    static constexpr uint16_t ID = 0x1CA1;
    uint32_t command;  // from 6 on, an AlertLoudness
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
