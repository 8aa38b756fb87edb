// What a device offers (service discovery, asiSdap_), and links to its serial ports (SPP, asiSpp_).
// Any task may ask.
#pragma once
#include "bluetooth/kitport/btRequest.h"

void bt_DiscoverServices(BtCallback callback, BtDeviceAddress address);
// A list of KitPort; none when the device is out of reach.
void bt_SppDiscoverComPorts(BtCallback callback, BtDeviceAddress address);

// Answers when the link is up, and with an error when it fails or is lost.
void bt_SppConnect(BtEndpoint* endpoint, const BtCallbacks& callbacks, BtDeviceAddress address,
                   uint32_t channel);

// One of each at a time; they end with their connection. A poll that brings nothing is an error.
constexpr uint32_t BT_SPP_MOST_BYTES = 600;
void bt_SppSend(BtEndpoint* connection, BtEndpoint* endpoint, const BtCallbacks& callbacks,
                const uint8_t* data, uint32_t length);
void bt_SppPoll(BtEndpoint* connection, BtEndpoint* endpoint, const BtCallbacks& callbacks,
                uint8_t* buffer, uint32_t size);
