// The handle of every byte stream: serial ports, sockets, ends for software. A driver's own record
// begins with a DeviceObject and names the driver's table of operations.
#pragma once
#include <cstdint>

enum SerialSpeed : uint32_t {  // as the ports' configuration registers take it
    SERIAL_SPEED_1200 = 0,
    SERIAL_SPEED_2400 = 1,
    SERIAL_SPEED_4800 = 2,
    SERIAL_SPEED_9600 = 3,
    SERIAL_SPEED_14400 = 4,
    SERIAL_SPEED_19200 = 5,
    SERIAL_SPEED_28800 = 6,
    SERIAL_SPEED_115200 = 7,
    SERIAL_SPEED_38400 = 8,
    SERIAL_SPEED_460800 = 11,
};

enum FlowControl : uint32_t { FLOW_CONTROL_NONE, FLOW_CONTROL_XON_XOFF, FLOW_CONTROL_RTS_CTS };

struct UartConfig {
    SerialSpeed speed = SERIAL_SPEED_19200;
    FlowControl flowControl = FLOW_CONTROL_NONE;
    uint8_t xon = 0x11;
    uint8_t xoff = 0x13;
    uint16_t txDelayMs = 0;
};

struct DeviceObject;

// Runs once, in whatever context the driver notices the condition: it may only post.
using DeviceCallback = void (*)(uintptr_t context);

constexpr uint16_t DEVICE_WHEN_ALL_SENT = 0xFFFF;  // as the level of a transmit callback

struct DeviceOps {  // what a driver can't do stays null
    void (*getConfig)(DeviceObject* device, UartConfig* config);
    void (*setConfig)(DeviceObject* device, const UartConfig& config);
    uint16_t (*rxAvailable)(DeviceObject* device);
    uint16_t (*txFree)(DeviceObject* device);
    uint32_t (*flushRx)(DeviceObject* device);
    uint16_t (*read)(DeviceObject* device, void* buffer, uint32_t length);
    uint16_t (*write)(DeviceObject* device, const void* data, uint32_t length);
    void (*cancelRxCallback)(DeviceObject* device);
    void (*setRxCallback)(DeviceObject* device, uint16_t count, uint16_t timeoutMs,
                          DeviceCallback callback);
    void (*setTxCallback)(DeviceObject* device, uint16_t level, DeviceCallback callback);
    uintptr_t (*context)(DeviceObject* device);
    void (*setNotify)(DeviceObject* device, DeviceCallback function);
    void (*close)(DeviceObject* device);  // frees the record
    void (*setTxDelay)(DeviceObject* device, uint16_t ms);
    uint16_t (*readBlocking)(DeviceObject* device, void* buffer, uint32_t length);
    uint16_t (*writeBlocking)(DeviceObject* device, const void* data, uint32_t length);
    void (*cancelWaits)(DeviceObject* device);
    void (*setGroup)(DeviceObject* device, DeviceObject* const* members, uint8_t count);
};

struct DeviceObject {
    uint16_t tag;
    uintptr_t context;  // the opener's; the callbacks get it
    const DeviceOps* ops;
};

void dev_Init(DeviceObject* device, uintptr_t context, const DeviceOps* ops);

// Reads and writes don't wait and return how many bytes went.
uint16_t dev_RxAvailable(DeviceObject* device);
uint16_t dev_TxFree(DeviceObject* device);
uint16_t dev_Read(DeviceObject* device, void* buffer, uint32_t length);
uint16_t dev_Write(DeviceObject* device, const void* data, uint32_t length);
uint32_t dev_FlushRx(DeviceObject* device);  // how many bytes were dropped

// These wait until all has gone, or dev_CancelWaits.
uint16_t dev_ReadBlocking(DeviceObject* device, void* buffer, uint32_t length);
uint16_t dev_WriteBlocking(DeviceObject* device, const void* data, uint32_t length);
void dev_CancelWaits(DeviceObject* device);

// Calls back once: when count bytes wait (at most 600) or the time is up (0: no limit); when level
// bytes of room are free (at most 1200, or DEVICE_WHEN_ALL_SENT). Fewer bytes do where flow control
// has stopped the other side.
void dev_SetRxCallback(DeviceObject* device, uint16_t count, uint16_t timeoutMs,
                       DeviceCallback callback);
void dev_CancelRxCallback(DeviceObject* device);
void dev_SetTxCallback(DeviceObject* device, uint16_t level, DeviceCallback callback);

void dev_GetConfig(DeviceObject* device, UartConfig* config);
void dev_SetConfig(DeviceObject* device, const UartConfig& config);
void dev_SetTxDelay(DeviceObject* device, uint16_t ms);  // for the next burst of writes
void dev_SetNotify(DeviceObject* device, DeviceCallback function);
uintptr_t dev_Context(DeviceObject* device);
void dev_SetGroup(DeviceObject* const* members, uint8_t count);  // joins them like a cable
