// Messages of PERS: what a control head, which has no console of its own, shows on the radio's.
#pragma once
#include "pers/interface/persMessage.h"

struct HeadErrorDump : PersMessage {
    static constexpr uint16_t ID = 0x1CF1;
    uint32_t error;  // 0: it has none
    uint8_t unused;
    char file[51];
    uint32_t values[2];
    uint16_t line;
    uint8_t task;
    uint8_t unusedToo;
    char taskName[32];
};
static_assert(sizeof(HeadErrorDump) == 112);

struct HeadTestValue : PersMessage {
    static constexpr uint16_t ID = 0x1CF3;
    uint32_t unused;
    uint8_t value;
};
