// Whom the Bluetooth manager connects again (btMgr_): devices that were lost, every 5 s for 100 s;
// those that were connected before the start; those that were connected last. In PERS.
#pragma once
#include "bluetooth/devices/btManager.h"

bool btMgr_FillCandidates();  // at the start; false: there is none
void btMgr_RefillLastConnected();
bool btMgr_HasLastConnected();
// One step of BT_KIND_AT_START or BT_KIND_LAST_CONNECTED. Each device has two attempts.
BtProgress btMgr_TryCandidates(BtKind kind, bool firstPass);
void btMgr_CountConnected();

void btMgr_AddLost(BtDeviceAddress address);
void btMgr_ForgetLost(BtDeviceAddress address = 0);  // 0: all
BtProgress btMgr_TryLost();
