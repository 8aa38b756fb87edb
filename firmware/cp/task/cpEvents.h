// Messages of the radio's transmitter, receiver and sensors to PERS.
#pragma once
#include "platform/osMsg.h"

enum MotionState : uint32_t {
    MOTION_UNKNOWN,
    MOTION_ALIVE,     // the radio moves, or stands upright
    MOTION_MAN_DOWN,  // it lies still, or has tipped over
};

struct MotionReport : TaskMessageBody {
    static constexpr uint16_t ID = 0x0C4B;
    MotionState state;
};
static_assert(sizeof(MotionReport) == 12);
