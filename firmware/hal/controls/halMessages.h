// Messages to HAL and IO_HI.
#pragma once
#include "platform/osMsg.h"

// Events of one byte or none: osMsg_SendEvent.
enum HalEvent : uint16_t {
    HAL_TICK = 0x7807,
    IO_HI_ARM_SUPPLY_CHECK = 0x9001,
};

struct HalVolumeConfig : TaskMessageBody {
    static constexpr uint16_t ID = 0x8805;
    uint8_t minimum;
    uint8_t second;
    uint8_t unused[2];
};
static_assert(sizeof(HalVolumeConfig) == 12);

enum MotionMode : uint32_t {  // what the man-down detector looks for
    MOTION_MODE_STILLNESS,
    MOTION_MODE_TILT,
};
struct IoHiMotionConfig : TaskMessageBody {
    static constexpr uint16_t ID = 0x9002;
    MotionMode mode;
    uint16_t reportId;
    uint8_t angleA;
    uint8_t angleB;
};
static_assert(sizeof(IoHiMotionConfig) == 16);
