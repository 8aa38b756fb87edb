#include "bluetooth/devices/btManager.h"
#include "bluetooth/devices/btMenu.h"
#include "bluetooth/devices/btTest.h"
#include "bluetooth/kitport/btService.h"
#include "pers/core/persNotices.h"

void bt_TaskStart() {}
void bt_TaskHandleMessage(const TaskMessageBody&) {}
bool btReq_IsBluetoothLinkActive() { return false; }
bool btReq_CheckBluetoothLink() { return false; }
void btReq_PostBluetoothState(bool) {}
uint32_t btReq_FilterModeForBluetooth(uint32_t mode) { return mode ^ 5; }
void btReq_Handle(const BluetoothRequest&) {}
void bt_PostTestCommand(const BtCodedCommand&) {}

void btMgr_RefreshDevices() {}
uint8_t btMgr_DeviceCount() { return 0; }
void btMgr_DeviceName(uint8_t, std::span<char> name) { name[0] = '\0'; }
uint32_t btMgr_DeviceFlags(uint8_t) { return 0; }
uint32_t btMgr_DeviceState(uint8_t) { return 0; }
bool btMgr_StartPeerSearch() {
    osMsg_Send(TASK_ID_PERS, PeerSearchNotice{});  // it is over, and has found nobody
    return true;
}
void btMgr_StopPeerSearch() {}
void btMgr_PeerName(uint8_t, std::span<char> name) { name[0] = '\0'; }
void btMgr_ConnectPeer(uint8_t) {}
