// Messages of PERS: Bluetooth devices.
#pragma once
#include "pers/interface/persMessage.h"

struct BluetoothRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D23;
    uint32_t operation;
    uint32_t device;
    CountedText<33> text;
};
