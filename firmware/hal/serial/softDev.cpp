#include "hal/serial/softDev.h"

namespace {

SoftDevice& softOf(DeviceObject* device) { return static_cast<SoftDevice&>(*device); }

}  // namespace

void softDev_Init(SoftDevice* device, uintptr_t context, const DeviceOps* ops, uint16_t room) {
    dev_Init(device, context, ops);
    dev_TimedCallbackInit(&device->received, 0);
    dev_TimedCallbackInit(&device->roomMade, room);
}

void softDev_DeleteCallbacks(SoftDevice* device) {
    dev_TimedCallbackDelete(&device->received);
    dev_TimedCallbackDelete(&device->roomMade);
}

void softDev_CancelRxCallback(DeviceObject* device) {
    dev_TimedCallbackCancel(&softOf(device).received);
}

void softDev_SetRxCallback(DeviceObject* device, uint16_t count, uint16_t timeoutMs,
                           DeviceCallback callback) {
    dev_TimedCallbackRestart(&softOf(device).received, device->ops->rxAvailable(device), callback,
                             timeoutMs, count, device->context);
}

void softDev_SetTxCallback(DeviceObject* device, uint16_t level, DeviceCallback callback) {
    dev_TimedCallbackRestart(&softOf(device).roomMade, device->ops->txFree(device), callback, 0,
                             level, device->context);
}
