// Messages of PERS: emergency, man-down and lone-worker alarms.
#pragma once
#include "pers/interface/persMessage.h"

struct MotionConfig : PersMessage {
    static constexpr uint16_t ID = 0x2843;
    uint32_t detector;  // 0: motion; 1: tilt
    uint8_t firstAngle;
    uint8_t secondAngle;
};

enum EmergencyRequestCode : uint32_t {
    EMERGENCY_TOGGLE,
    EMERGENCY_SILENT,
    EMERGENCY_CANCEL,
    EMERGENCY_START,
};
struct EmergencyRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C88;
    EmergencyRequestCode code;
};
struct EmergencyChannelNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C87;
    uint32_t code;
};
struct EmergencyNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C89;
    uint32_t code;
    uint16_t value;
    uint8_t flag;
    uint32_t word;
};
struct AlarmState : PersMessage {
    static constexpr uint16_t ID = 0x1C5D;
    uint32_t code;
};
struct AlarmEnable : PersMessage {
    static constexpr uint16_t ID = 0x1C5E;
    uint8_t enabled;
    uint32_t code;
};
struct AlarmRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D8F;
    uint32_t requestKind;
    uint32_t subKind;
    uint32_t words[2];
    uint32_t address;
    uint16_t values[2];
    uint16_t channel;
};
