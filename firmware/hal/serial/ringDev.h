// Byte streams without hardware: ends of a software cable, and one that swallows everything.
#pragma once
#include <cstdint>

#include "hal/serial/device.h"

// What one member of a group (dev_SetGroup) writes, all the others receive.
DeviceObject* ringDev_Create(uintptr_t context);
DeviceObject* nullDev_Create(uintptr_t context);
