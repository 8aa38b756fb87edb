// Messages of PERS: the keypad and the PTT keys.
#pragma once
#include "pers/interface/persMessage.h"

struct KeyPress : PersMessage {
    static constexpr uint16_t ID = 0x1CCF;
    uint32_t key;
    uint8_t pressed;
    uint8_t unused[3];
};
struct KeyPressRecord : PersMessage {  // for the event records
    static constexpr uint16_t ID = 0x1CD0;
    uint32_t pressKind;
    uint32_t key;
};

enum TalkAudio : uint32_t {  // whose microphone and loudspeaker the user has
    AUDIO_OF_RADIO = 1,
    AUDIO_OF_ACCESSORY = 2,
    AUDIO_OF_HEADSET = 5,  // over Bluetooth
    AUDIO_OF_OTHER = 6,
    AUDIO_AUTOMATIC = 9,
};

enum TalkKey : uint32_t {  // PTT
    TALK_KEY_MICROPHONE,
    TALK_KEY_ACCESSORY,
    TALK_KEY_HEADSET,
    TALK_KEY_NONE,
    TALK_KEYS = TALK_KEY_NONE,
};
// Who sends a TalkRequest, but for the keys themselves. Several may hold one key: it is up when the
// last has let go.
enum TalkHost : uint8_t {
    TALK_HOST_APPLICATION = 1,
    TALK_HOST_FOOT_SWITCH = 5,
    TALK_HOST_TERMINAL = 7,
    TALK_HOST_REMOTE_MONITOR = 8,
};
struct TalkRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D5D;
    uint32_t released;
    TalkKey source;
    bool isCutOff;  // the key is still held, but its time is over
};

enum TransmitKeyKind : uint32_t {
    TRANSMIT_KEY_PRESS,  // or release
    TRANSMIT_KEYS_BARRED,
    TRANSMIT_KEY_AUDIO,  // the radio's own speaker plays, whatever is plugged in
    TRANSMIT_KEYS_ON_HOOK = 4,
    TRANSMIT_KEYS_DEFERRED = 5,  // what is pressed meanwhile counts afterwards, with a unit
};
struct TransmitKey : PersMessage {
    static constexpr uint16_t ID = 0x1C71;
    TransmitKeyKind keyKind;
    uint8_t pressed;
    uint32_t source;
    uint8_t unit;          // 0: any; else only this one's presses count
    uint8_t secondSwitch;  // either holds the key down; the headset's is its user's voice
};
constexpr auto pers_PostRequest1c71 = pers_Post<TransmitKey>;

enum KeyUse : uint32_t { KEY_NOT_GRANTED = 1, KEY_IN_USE, KEY_FREE };
enum KeyEnd : uint32_t {  // why a pressed key doesn't transmit, or no longer
    KEY_NO_OBJECTION = 0,
    KEY_REFUSED = 1,
    KEY_CHANNEL_BUSY = 2,
    KEY_CHANNEL_NOT_CHECKED = 4,  // in time; on a DMR channel no repeater has answered
    KEY_UNIT_NOT_REACHED = 5,     // on a DMR channel that asks before it calls
    KEY_REFUSED_FOR_EMERGENCY = 6,
};
struct TransmitKeyState : PersMessage {
    static constexpr uint16_t ID = 0x1C70;
    uint32_t source;
    KeyEnd value;
    uint8_t flag;
    KeyUse state;
};
void pers_PostRequest1c70(Requester requester, TransmitKeyState message);

enum TransmitState : uint32_t {
    TRANSMIT_OFF,
    TRANSMIT_ON,
    TRANSMIT_ABORTED,
    TRANSMIT_TIME_NEARLY_OVER,
    TRANSMIT_OVER = 5
};
struct TransmitNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C72;
    uint8_t profile;
    uint32_t on;  // TransmitState
    uint8_t value;
};
constexpr auto pers_PostRequest1c72 = pers_PostFor<TransmitNotice>;

struct TalkRouteNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CCB;
    uint32_t source;  // TalkKey
    uint32_t route;   // TalkAudio
};
void pers_PostRequest1ccb(TalkRouteNotice message);

struct ActivityNotice : PersMessage {  // somebody uses the radio
    static constexpr uint16_t ID = 0x1C04;
    uint32_t value;
};
struct CallControlBlock : PersMessage {
    static constexpr uint16_t ID = 0x1D60;
    uint32_t words[2];
    uint8_t blocked;
};
