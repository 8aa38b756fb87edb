#include "bluetooth/devices/btMenu.h"
#include "bluetooth/devices/btTest.h"
#include "bluetooth/kitport/btService.h"

void bt_TaskStart() {}
void bt_TaskHandleMessage(const TaskMessageBody&) {}
bool btReq_IsBluetoothLinkActive() { return false; }
bool btReq_CheckBluetoothLink() { return false; }
void btReq_PostBluetoothState(bool) {}
uint32_t btReq_FilterModeForBluetooth(uint32_t mode) { return mode ^ 5; }
void btReq_Handle(const BluetoothRequest&) {}
void bt_PostTestCommand(const BtCodedCommand&) {}
