// Messages of PERS: the accessory lines (GPIO), and what a line can be for. The numbers of the
// functions are those of ioLine_function.
#pragma once
#include "pers/interface/persMessage.h"

enum InputFunction : uint32_t {
    INPUT_FN_NONE = 0,
    INPUT_FN_PRESENCE_1 = 1,   // while one of the two is active, the radio stays on
    INPUT_FN_PRESENCE_2 = 2,   // this one also silences horn and lights: the driver is there
    INPUT_FN_STORED_CALL = 3,  // the line's parameter says which
    INPUT_FN_EMERGENCY = 4,
    INPUT_FN_CALL_KEY = 5,    // the same; on a trunked system it dials the first stored text
    INPUT_FN_OUTPUT_OFF = 6,  // the first audio output, and the microphone on the air
    INPUT_FN_SILENCE = 7,
    INPUT_FN_LISTEN = 8,
    INPUT_FN_TALK_1 = 18,  // PTT of the accessory
    INPUT_FN_TALK_2 = 19,  // PTT of the headset
    INPUT_FN_OWN_SPEAKER = 20,
    INPUT_FN_CHANNEL_DOWN = 21,
    INPUT_FN_CHANNEL_UP = 22,
    INPUT_FN_CONVENTIONAL = 23,  // while it is active; the parameter is the channel
    INPUT_FN_CHANNEL_RECALL = 24,
    INPUT_FN_SELECTOR_FIRST = 25,  // five of them
    INPUT_FN_KEYS_BARRED = 30,
    INPUT_FN_SPEAKER_ON = 31,
    INPUT_FN_SPEAKER_OFF = 32,
    INPUT_FN_CTS = 33,
    INPUT_FN_POSITION_UPDATES = 34,
    INPUT_FN_SECOND_SPEAKER = 37,
    INPUT_FN_LINK_CHANNEL = 41,  // a data connection takes the channel
    INPUT_FN_LINK_KEY = 43,      // and transmits its block
    INPUT_FN_STATUS_FIRST = 51,
    INPUT_FN_COUNT = 64,
};

enum OutputFunction : uint32_t {
    OUTPUT_FN_NONE = 0,
    OUTPUT_FN_CHANNEL_BUSY = 1,
    OUTPUT_FN_DISABLED = 3,  // stunned or killed
    OUTPUT_FN_HEARD = 5,
    OUTPUT_FN_OUT_OF_LOCK = 6,
    OUTPUT_FN_TONE_BURST = 8,
    OUTPUT_FN_MONITOR = 9,
    OUTPUT_FN_DATA_ARRIVES = 10,
    OUTPUT_FN_ON_HOOK = 11,
    OUTPUT_FN_TALK_KEY = 12,
    OUTPUT_FN_IN_CALL = 21,
    OUTPUT_FN_RTS = 22,
    OUTPUT_FN_PUBLIC_ADDRESS = 23,
    OUTPUT_FN_TRANSMITS = 24,
    OUTPUT_FN_HORN = 25,
    OUTPUT_FN_LIGHTS = 29,
    OUTPUT_FN_KEYS_BLOCKED = 30,
    OUTPUT_FN_RADIO_ON = 43,  // it has its channel
    OUTPUT_FN_SPEAKER = 50,
    OUTPUT_FN_AUTO_ZONE = 51,
    OUTPUT_FN_DATA_TERMINAL = 52,  // goes off for a while when its connection has been idle
    OUTPUT_FN_TRUNKED_CALL = 53,   // with a delay at its end
    OUTPUT_FN_COUNT = 66,
};

// Those that the user and location zones switch: the first one is output 1, and so on.
constexpr uint32_t SWITCHED_OUTPUTS[] = {13, 14, 15, 16, 48, 49};

// Switches the line that follows a function. All of this radio's modules leave kind, origin and
// flag as they are; what else they may be, outputFunctions.cpp knows.
struct OutputRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C9C;
    uint8_t requestKind = 1;
    uint32_t function;  // OutputFunction
    uint8_t active;
    uint32_t origin = 3;
    uint8_t flag;
};
constexpr auto pers_PostRequest1c9c = pers_Post<OutputRequest>;

struct OutputReport : PersMessage {  // of the outputs that the user switches
    static constexpr uint16_t ID = 0x1C9B;
    uint32_t function;
    bool hasChanged;  // else it is an answer
    bool isOn;
    bool isPress;
    bool followsPress;
    bool isToBeShown;
    CountedText<33> name;
};
struct InputNotice : PersMessage {  // of the inputs that are the user interface's
    static constexpr uint16_t ID = 0x1C9E;
    uint32_t function;
    bool active;
    uint16_t parameter;
};
struct SpeakerLineNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CC2;
    uint32_t forcesOn;  // else off
    bool active;
};
struct OutputPairNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CCA;
    uint32_t subject;  // 1
    bool isOn;
    uint8_t argument;
};

// --- Lines 36 to 39, which another unit of the radio carries

struct RemoteLineSetting : PersMessage {
    static constexpr uint16_t ID = 0x1C9A;
    uint32_t line;
    uint32_t activeLevel;
    uint8_t debounceMs;
    uint32_t isOutput;
};
struct RemoteOutputState : PersMessage {
    static constexpr uint16_t ID = 0x1C9D;
    uint32_t line;
    bool active;
};
struct RemoteInputChange : PersMessage {
    static constexpr uint16_t ID = 0x1C9F;
    uint32_t line;
    uint32_t state;  // 1: active
};
