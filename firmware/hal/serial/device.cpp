#include "hal/serial/device.h"

#include "platform/sysErr.h"

namespace {

constexpr uint16_t TAG = 0xAB1E;
constexpr uint16_t MOST_RX_COUNT = 600;
constexpr uint16_t MOST_TX_LEVEL = 1200;

// What has lost its tag has lost its table of operations too: calling it would run anything.
const DeviceOps* opsOf(const DeviceObject* device, const void* caller) {
    if (device == nullptr) sysErr_FatalStopAt(caller, 0, TAG);
    if (device->tag != TAG) sysErr_FatalStopAt(caller, device->tag, TAG);
    return device->ops;
}

// An operation whose result the caller needs: a driver without it was opened by mistake.
template <class Operation>
Operation required(const DeviceObject* device, Operation DeviceOps::*slot, const void* caller) {
    const Operation operation = opsOf(device, caller)->*slot;
    if (operation == nullptr) sysErr_FatalStopAt(caller, 0, 0);
    return operation;
}

}  // namespace

void dev_Init(DeviceObject* device, uintptr_t context, const DeviceOps* ops) {
    device->tag = TAG;
    device->context = context;
    device->ops = ops;
}

uint16_t dev_RxAvailable(DeviceObject* device) {
    return required(device, &DeviceOps::rxAvailable, __builtin_return_address(0))(device);
}

uint16_t dev_TxFree(DeviceObject* device) {
    return required(device, &DeviceOps::txFree, __builtin_return_address(0))(device);
}

uint16_t dev_Read(DeviceObject* device, void* buffer, uint32_t length) {
    return required(device, &DeviceOps::read, __builtin_return_address(0))(device, buffer, length);
}

uint16_t dev_Write(DeviceObject* device, const void* data, uint32_t length) {
    return required(device, &DeviceOps::write, __builtin_return_address(0))(device, data, length);
}

uint32_t dev_FlushRx(DeviceObject* device) {
    return required(device, &DeviceOps::flushRx, __builtin_return_address(0))(device);
}

uint16_t dev_ReadBlocking(DeviceObject* device, void* buffer, uint32_t length) {
    return required(device, &DeviceOps::readBlocking, __builtin_return_address(0))(device, buffer,
                                                                                   length);
}

uint16_t dev_WriteBlocking(DeviceObject* device, const void* data, uint32_t length) {
    const void* caller = __builtin_return_address(0);
    const bool waits = opsOf(device, caller)->writeBlocking != nullptr;
    const auto slot = waits ? &DeviceOps::writeBlocking : &DeviceOps::write;
    return required(device, slot, caller)(device, data, length);
}

void dev_CancelWaits(DeviceObject* device) {
    required(device, &DeviceOps::cancelWaits, __builtin_return_address(0))(device);
}

void dev_SetRxCallback(DeviceObject* device, uint16_t count, uint16_t timeoutMs,
                       DeviceCallback callback) {
    const void* caller = __builtin_return_address(0);
    if (count > MOST_RX_COUNT) sysErr_FatalStopAt(caller, count, MOST_RX_COUNT);
    const auto operation = required(device, &DeviceOps::setRxCallback, caller);
    if (callback == nullptr) sysErr_RecordAt(caller, 224, 0, 0);
    operation(device, count, timeoutMs, callback);
}

void dev_CancelRxCallback(DeviceObject* device) {
    required(device, &DeviceOps::cancelRxCallback, __builtin_return_address(0))(device);
}

void dev_SetTxCallback(DeviceObject* device, uint16_t level, DeviceCallback callback) {
    const void* caller = __builtin_return_address(0);
    const auto operation = required(device, &DeviceOps::setTxCallback, caller);
    if (callback == nullptr) sysErr_RecordAt(caller, 241, 0, 0);
    if (level > MOST_TX_LEVEL && level != DEVICE_WHEN_ALL_SENT) {
        sysErr_FatalStopAt(caller, level, MOST_TX_LEVEL);
    }
    operation(device, level, callback);
}

void dev_GetConfig(DeviceObject* device, UartConfig* config) {
    const auto operation = opsOf(device, __builtin_return_address(0))->getConfig;
    if (operation != nullptr) {
        operation(device, config);
    } else {
        *config = UartConfig{};
    }
}

void dev_SetConfig(DeviceObject* device, const UartConfig& config) {
    const auto operation = opsOf(device, __builtin_return_address(0))->setConfig;
    if (operation != nullptr) operation(device, config);
}

void dev_SetTxDelay(DeviceObject* device, uint16_t ms) {
    const auto operation = opsOf(device, __builtin_return_address(0))->setTxDelay;
    if (operation != nullptr) operation(device, ms);
}

void dev_SetNotify(DeviceObject* device, DeviceCallback function) {
    const void* caller = __builtin_return_address(0);
    const auto operation = opsOf(device, caller)->setNotify;
    if (function == nullptr) sysErr_RecordAt(caller, 323, 0, 0);
    if (operation != nullptr) operation(device, function);
}

uintptr_t dev_Context(DeviceObject* device) {
    const auto operation = opsOf(device, __builtin_return_address(0))->context;
    return operation != nullptr ? operation(device) : device->context;
}

void dev_SetGroup(DeviceObject* const* members, uint8_t count) {
    const void* caller = __builtin_return_address(0);
    if (count == 0) {
        sysErr_RecordAt(caller, 378, 0, 0);
        return;
    }
    for (uint8_t i = 0; i < count; i++) opsOf(members[i], caller);
    const auto operation = members[0]->ops->setGroup;
    if (operation != nullptr) operation(members[0], members, count);
}
