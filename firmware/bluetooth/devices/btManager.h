// The Bluetooth devices as the lists show them. Changes are told to PERS by a PairedDevicesNotice
// or a PeerSearchNotice. A name is empty when there is no such device.
#pragma once
#include <cstdint>
#include <span>

// The paired ones.
void btMgr_RefreshDevices();
uint8_t btMgr_DeviceCount();
void btMgr_DeviceName(uint8_t device, std::span<char> name);
uint32_t btMgr_DeviceFlags(uint8_t device);  // the value of its row
uint32_t btMgr_DeviceState(uint8_t device);  // BluetoothDeviceOffers

// Those that a search finds.
[[nodiscard]] bool btMgr_StartPeerSearch();
void btMgr_StopPeerSearch();
void btMgr_PeerName(uint8_t peer, std::span<char> name);
void btMgr_ConnectPeer(uint8_t peer);
