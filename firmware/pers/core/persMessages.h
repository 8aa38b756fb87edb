// Messages between PERS and those who ask it: user interface, API, keys and ports.
#pragma once
#include "platform/osMsg.h"

// To the user interface: the radio starts, after a crash.
struct StartNotice : TaskMessageBody {
    static constexpr uint16_t ID = 0x1C00;
    uint8_t senderUnit;
    uint8_t senderHost;
    uint8_t receiverUnit;
    uint8_t receiverHost;
    uint32_t code;
    uint8_t unused[11];
    uint8_t hardwareVariant;
};
static_assert(sizeof(StartNotice) == 28);

// To FS_CLIENT: activates or rolls back what came over the air.
struct OtapOperation : TaskMessageBody {
    static constexpr uint16_t ID = 0x1D14;
    uint32_t code;
};
static_assert(sizeof(OtapOperation) == 12);
