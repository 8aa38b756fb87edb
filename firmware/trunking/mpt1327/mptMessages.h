// What others tell the MPT task.
#pragma once
#include "platform/osMsg.h"

enum MptMessage : uint16_t {  // without fields, or with the one byte of a TaskEvent
    MPT_MSG_SYNTH_UNLOCKED = 0x104C,
};
