// Joins two serial channels: what comes in on one goes out on the other. The bytes are carried in
// PERS.
#pragma once
#include <cstdint>

#include "hal/serial/device.h"

struct SerialBridge {
    DeviceObject* first;  // null: closed
    DeviceObject* second;
    uint8_t roundsLeft;
    bool firstToSecondBlocked;
    bool secondToFirstBlocked;
};

// For SerialOwnerOps. The first channel takes the second one's configuration.
int periph_BridgeOpen(SerialBridge* bridge, DeviceObject* first, DeviceObject* second);
void periph_BridgeClose(SerialBridge* bridge, DeviceObject* first, DeviceObject* second);
