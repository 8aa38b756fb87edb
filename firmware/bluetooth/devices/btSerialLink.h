// Serial links over Bluetooth (SPP, btMgr_): a computer's, which carries the data port's PPP on
// serial channel 13, and a headset's, which brings the key strings of its button. In PERS.
#pragma once
#include "bluetooth/devices/btDeviceList.h"

void btMgr_OpenDataLink(BtDeviceAddress address);
void btMgr_CloseDataLink();
BtDeviceAddress btMgr_DataDevice();  // connected, or being connected; 0: none

void btMgr_OpenButtonLink(BtDeviceAddress address);
void btMgr_CloseButtonLink();
