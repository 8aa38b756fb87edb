// What the user interface's Bluetooth menu asks for, the paired devices as they are stored, and
// whether a headset is connected. In PERS.
#pragma once
#include "pers/interface/bluetoothMessages.h"

enum BtMenuOperation : uint32_t {  // "device" is a place among the paired ones, or the new value
    BT_MENU_START = 1,
    BT_MENU_SET_MODE,
    BT_MENU_SET_COMPANION,
    BT_MENU_WALK,
    BT_MENU_CONNECT_LAST,
    BT_MENU_DROP_ALL,
    BT_MENU_WALK_NO,
    BT_MENU_WALK_YES,
    BT_MENU_CONNECT,
    BT_MENU_DROP,
    BT_MENU_PREFER,
    BT_MENU_PREFER_NOT,
    BT_MENU_MOVE_UP,
    BT_MENU_MOVE_DOWN,
    BT_MENU_FORGET,
    BT_MENU_FORGET_ALL,
    BT_MENU_CANCEL,
    BT_MENU_CODE,
    BT_MENU_IDENTIFY,
    BT_MENU_RENAME,
    BT_MENU_ANSWER_CALLER,
    BT_MENU_SET_LINK_STATE_MODE,
    BT_MENU_DISCOVERABLE,
    BT_MENU_CONNECTABLE,
};
void btReq_Handle(const BluetoothRequest& request, bool fromStoredStartMode);
void btReq_SaveDeviceList();

bool btReq_IsBluetoothLinkActive();
bool btReq_CheckBluetoothLink();  // false: there is none, and the user has been told
void btReq_PostBluetoothState(bool headsetTalks);
uint32_t btReq_FilterModeForBluetooth(uint32_t mode);  // 0: the headset takes part
