// What the user interface's Bluetooth menu asks for, the paired devices as they are stored, and
// whether a headset is connected. In PERS.
#pragma once
#include "pers/interface/bluetoothMessages.h"

void btReq_Handle(const BluetoothRequest& request, bool hasSameUser);
void btReq_SaveDeviceList();

bool btReq_IsBluetoothLinkActive();
bool btReq_CheckBluetoothLink();  // false: there is none, and the user has been told
void btReq_PostBluetoothState(bool headsetTalks);
uint32_t btReq_FilterModeForBluetooth(uint32_t mode);  // 0: the headset takes part
