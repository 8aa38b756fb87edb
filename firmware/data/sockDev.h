// Serial channels over the network: whoever connects to their TCP port, or sends to their UDP port,
// is at the other end. Belongs to PERS, as do the callbacks and users of these devices.
#pragma once
#include <cstdint>

#include "data/sock.h"
#include "hal/serial/device.h"

void sockDev_Register();  // PERS, once: the serial channels may open them from now on

// The key is the device's context, and names it.
DeviceObject* sockDev_Open(uint32_t key, SocketKind kind, uint32_t address, uint16_t port);

bool sockDev_HasCaller(const DeviceObject* device);  // any task; of a TCP port
