// Byte streams that end in software: a FIFO device has a server task at its other end, a message
// device hands each write over as a message.
#pragma once
#include <cstdint>

#include "hal/serial/device.h"

DeviceObject* fifoDev_Create(uintptr_t context);

// The server's half, all in the task of the first attach. produce writes into the room it is given
// and says how much by fifoDev_ServerProduced; receive takes data and says so by
// fifoDev_ServerConsumed.
using FifoProduce = void (*)(DeviceObject* device, uintptr_t argument, uint8_t* room,
                             uint32_t size);
using FifoReceive = void (*)(DeviceObject* device, uintptr_t argument, uint32_t count,
                             const uint8_t* data);
void fifoDev_Attach(DeviceObject* device, uintptr_t argument, FifoProduce produce,
                    FifoReceive receive);
void fifoDev_ServerProduced(DeviceObject* device, uint32_t count);
void fifoDev_ServerConsumed(DeviceObject* device, uint32_t count);

DeviceObject* msgDev_Create(uintptr_t context);

constexpr uint32_t MESSAGE_DEVICE_LONGEST = 255;
// The handler runs in the task that attaches it.
using MessageDeviceHandler = void (*)(DeviceObject* device, uintptr_t argument, uint32_t length,
                                      const uint8_t* data);
void msgDev_Attach(DeviceObject* device, uintptr_t argument, MessageDeviceHandler handler);
