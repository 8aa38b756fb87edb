// The serial side of the data port (modem commands, PPP): its channel, speed and flow control, and
// received bytes carried to the network task.
#pragma once
#include <cstdint>

#include "hal/serial/device.h"
#include "hal/serial/serialChannels.h"

extern const SerialOwnerOps dataPort_ChannelOps;

struct DataPortReceiver {
    void (*onAttached)(uint32_t channel);
    void (*onReleased)(uint32_t channel);
    void (*onInput)(DeviceObject* device, const uint8_t* data, uint16_t length);
};
void dataPort_SetReceiver(const DataPortReceiver* receiver);

// These do nothing unless the data port owns the channel.
void dataPort_SetSpeed(SerialSpeed speed, uint32_t channel);
void dataPort_SetFlowControl(uint32_t mode, uint32_t channel);
DeviceObject* dataPort_ArmRx(uint32_t channel);                                    // null: not ours
uint16_t dataPort_Write(DeviceObject* device, const void* data, uint32_t length);  // waits
void dataPort_Shutdown(DeviceObject* device);

bool dataPort_ConfigFlag();
