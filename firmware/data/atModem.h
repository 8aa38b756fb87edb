// What a computer expects before PPP: answers of a modem to AT commands, and the greeting over a
// direct cable. Both only answer; PPP sees the same bytes. Belongs to the network task.
#pragma once
#include <cstdint>

#include "hal/serial/device.h"

struct AtModem;
AtModem* atModem_Create(DeviceObject* device, uint16_t connectRate);  // 0: none is named
void atModem_Destroy(AtModem** modem);
void atModem_Input(AtModem* modem, const uint8_t* data, uint16_t length);

struct ClientHandshake;
ClientHandshake* clientHandshake_Create(DeviceObject* device);
void clientHandshake_Destroy(ClientHandshake** handshake);
void clientHandshake_Input(ClientHandshake* handshake, const uint8_t* data, uint16_t length);
