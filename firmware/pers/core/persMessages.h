// Messages between PERS and those who ask it: user interface, API, keys and ports.
#pragma once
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
    osMsg_Send(TASK_ID_PERS, message);
}

// To the user interface: the radio starts, after a crash.
struct StartNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C00;
    uint32_t code;
    uint8_t unused[11];
    uint8_t hardwareVariant;
};
static_assert(sizeof(StartNotice) == 28);

struct PowerDownRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C66;
    uint32_t reason;
};
constexpr uint32_t POWER_DOWN_IGNITION_OFF = 1;

struct RestartRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C67;
    uint32_t reason;
};

// A unit has finished what it does before the power goes.
struct PowerDownReady : PersMessage {
    static constexpr uint16_t ID = 0x1C69;
    uint8_t confirmed;
    uint8_t unused[3];
};

struct UserInterfaceStarted : PersMessage {
    static constexpr uint16_t ID = 0x1C6D;
    uint32_t result;  // 0: ready
};

struct VolumeRequest : PersMessage {  // the level that is to be heard
    static constexpr uint16_t ID = 0x1CBF;
    uint32_t kind;  // 0
    uint8_t unit;
    uint8_t level;
    uint8_t unused[2];
};

struct KeyPress : PersMessage {
    static constexpr uint16_t ID = 0x1CCF;
    uint32_t key;
    uint8_t pressed;
    uint8_t unused[3];
};

struct AvailabilityNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D09;
    uint32_t firstWord;
    uint32_t available;
    uint32_t defaultMode;
};

struct VolumeNotice : PersMessage {  // to those who watch the volume
    static constexpr uint16_t ID = 0x1D12;
    uint32_t level;
};

enum TalkSource : uint32_t { TALK_SOURCE_ACCESSORY = 1, TALK_SOURCE_HEADSET = 2 };
struct TalkRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D5D;
    uint32_t released;
    TalkSource source;
};

// To FS_CLIENT: activates or rolls back what came over the air.
struct OtapOperation : TaskMessageBody {
    static constexpr uint16_t ID = 0x1D14;
    uint32_t code;
};
static_assert(sizeof(OtapOperation) == 12);
