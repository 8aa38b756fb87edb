// What byte streams that end in software have in common: their callbacks follow how many bytes wait
// to be read, and how much room there is to write.
#pragma once
#include "hal/serial/timedCall.h"

struct SoftDevice : DeviceObject {
    TimedCallback received;  // level: bytes that wait
    TimedCallback roomMade;  // level: free room
};

void softDev_Init(SoftDevice* device, uintptr_t context, const DeviceOps* ops, uint16_t room);
void softDev_DeleteCallbacks(SoftDevice* device);

// For the device's own table, which also needs rxAvailable and txFree.
void softDev_CancelRxCallback(DeviceObject* device);
void softDev_SetRxCallback(DeviceObject* device, uint16_t count, uint16_t timeoutMs,
                           DeviceCallback callback);
void softDev_SetTxCallback(DeviceObject* device, uint16_t level, DeviceCallback callback);
