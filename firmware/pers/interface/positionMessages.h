// Messages of PERS: the radio's position (GNSS).
#pragma once
#include "pers/interface/persMessage.h"

struct PositionUpdates : PersMessage {
    static constexpr uint16_t ID = 0x1C73;
    uint32_t subject;
    uint32_t on;
};
struct PositionRequest : PersMessage {
    static constexpr uint16_t ID = 0x1CFD;
    uint32_t subject;
    uint32_t value;
};
