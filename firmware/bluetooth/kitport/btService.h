// The BLUETOOTH_MAIN task: requests to the Bluetooth kit. All of them are deferred calls.
#pragma once
#include "platform/osMsg.h"

void bt_TaskStart();
void bt_TaskHandleMessage(const TaskMessageBody& body);
