// Messages of PERS: Bluetooth devices.
#pragma once
#include "pers/interface/persMessage.h"

struct BluetoothRequest : PersMessage {
    static constexpr uint16_t ID = 0x1D23;
    uint32_t operation;
    uint32_t device;
    CountedText<33> text;
};

struct BluetoothStatus : PersMessage {
    static constexpr uint16_t ID = 0x1D22;
    uint32_t status;
    uint32_t report;     // what it is at; 14: a device waits for the user's answer
    uint32_t detail;     // what has just happened, as the code of a BluetoothEvent; 0: nothing
    uint32_t linkState;  // 2: a device is connected
    uint32_t value;
    char name[33];
    uint8_t nameLength;
    uint32_t mode;
    bool hasCompanion;
};
static_assert(sizeof(BluetoothStatus) == 76);

struct BluetoothEvent : PersMessage {
    static constexpr uint16_t ID = 0x1D61;
    uint32_t code;
    uint32_t value;
    char name[33];
    uint8_t nameLength;
};
static_assert(sizeof(BluetoothEvent) == 56);
