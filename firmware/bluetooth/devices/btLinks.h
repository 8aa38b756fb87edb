// The links of one Bluetooth device (btMgr_): those of a headset, or a computer's serial link. The
// radio has one of each. What becomes of them is told to the manager as its events. In PERS.
#pragma once
#include "bluetooth/devices/btManager.h"

void btMgr_InitLinks();
BtProgress btMgr_Discover(BtDeviceAddress address);  // its services
BtProgress btMgr_ConnectByServices(BtDeviceAddress address);
BtProgress btMgr_OnHeadsetUp(BtDeviceAddress address);  // under way: the link of its button
bool btMgr_HasHeadset();

void btMgr_CloseLinks(BtDeviceAddress address);  // and nobody is told
void btMgr_Drop(BtDeviceAddress address);
BtProgress btMgr_Forget(BtDeviceAddress address);
