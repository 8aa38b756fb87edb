// Messages of PERS: functions that are switched on and off, and timers that the user sees.
#pragma once
#include "pers/interface/persMessage.h"

enum RadioFunction : uint32_t {
    FUNCTION_OUTSIDE_ALERT = 0,  // horn and lights
    FUNCTION_PUBLIC_ADDRESS = 1,
    FUNCTION_TALK_AROUND = 2,
    FUNCTION_TALK_AROUND_KEPT = 3,  // over changes of channel
    FUNCTION_CALL_FLAG = 4,         // of channels with tone sequences
    FUNCTION_DO_NOT_DISTURB = 5,    // of a trunked system
    FUNCTION_8 = 8,                 // told to the lines, which ignore it
    FUNCTION_MONITOR_HELD = 9,
    FUNCTION_MONITOR_TIMED = 10,
    FUNCTION_LOW_POWER = 11,
    FUNCTION_SCRAMBLER = 12,
    FUNCTION_PRIVACY = 13,  // of DMR
    FUNCTION_CALL_QUEUING = 15,
    FUNCTION_ACCESSORY_ROUTE = 17,
    FUNCTION_ALL_GROUPS = 18,
    FUNCTION_AUTO_ZONE = 20,
    FUNCTION_LOUDEST = 21,
    FUNCTION_LAUNCHERS = 22,
    FUNCTION_BEARER_PREFERRED = 23,
    FUNCTION_BEARER_CHOSEN = 24,
    FUNCTION_ACCESSORY_AUDIO = 27,
};
enum FunctionSetting : uint32_t { FUNCTION_IS_ON, FUNCTION_IS_OFF, FUNCTION_IS_REFUSED = 4 };

enum FunctionAction : uint32_t {
    FUNCTION_ON,
    FUNCTION_OFF,
    FUNCTION_ON_AGAIN = 3,
    FUNCTION_TOGGLE = 5
};
struct FunctionQuery : PersMessage {
    static constexpr uint16_t ID = 0x1C59;
    uint32_t function;
};
struct FunctionAnswer : PersMessage {
    static constexpr uint16_t ID = 0x1C5A;
    uint32_t function;
    uint32_t state;  // FunctionSetting
};
struct FunctionRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C5B;
    uint32_t function;
    FunctionAction action;
    uint8_t parameter;
};
struct FunctionIndication : PersMessage {
    static constexpr uint16_t ID = 0x1C5C;
    uint32_t function;
    uint32_t state;  // 0: on
    uint8_t value;
    uint8_t flag;
};
struct FunctionState : PersMessage {  // the API's functions
    static constexpr uint16_t ID = 0x1C08;
    uint8_t state;
};
struct FunctionKeyRequest : PersMessage {  // does what a programmable key with that function does
    static constexpr uint16_t ID = 0x1D21;
    uint32_t keyFunction;
};
enum DetectorOperation : uint32_t {
    DETECTOR_ASK_LEVEL,
    DETECTOR_SET_LEVEL,
    DETECTOR_ASK_ENABLED,
    DETECTOR_SWITCH,
};
struct DetectorRequest : PersMessage {  // of those who talk hands-free (VOX)
    static constexpr uint16_t ID = 0x1CD1;
    DetectorOperation operation;
    uint16_t value;
};
struct DetectorNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CD2;
    DetectorOperation operation;
    bool flag;  // it is on; of a level: it is known
    uint16_t sensitivity;
    uint16_t lowest;
    uint16_t highest;
    uint16_t step;
};

// A status or a call asks for one of the radio's programmed actions.
struct RemoteAction : PersMessage {
    static constexpr uint16_t ID = 0x1D65;
    uint32_t action;  // 1 to 13
};

struct OutputActionDelayed : PersMessage {
    static constexpr uint16_t ID = 0x1C23;
};
constexpr auto pers_PostRequest1c23 = pers_PostFor<OutputActionDelayed>;

struct PausableTimerNotice : PersMessage {
    static constexpr uint16_t ID = 0x1D7F;
    uint32_t timer;
    uint8_t runs;
};
struct PausableTimerStatus : PersMessage {
    static constexpr uint16_t ID = 0x1D80;
    uint8_t count;
    struct {
        uint32_t timer;
        uint32_t durationMs;
        uint32_t remainingMs;
    } timers[6];
};
enum PausableTimerOperation : uint32_t { PTMR_START, PTMR_STOP, PTMR_RESTART, PTMR_PAUSE };
struct PausableTimerRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D81;
    uint32_t timer;
    PausableTimerOperation operation;
};
