// The BLUETOOTH_MAIN task, which alone calls the kit, and the life of controller and stack (asi_).
// All its work comes as deferred calls. Any task may ask.
#pragma once
#include "bluetooth/kitport/btRequest.h"
#include "platform/osMsg.h"

void bt_TaskStart();

// The controller runs while it has a user. A start fails when somebody else has the serial port or
// the controller doesn't answer; it then counts no user.
void bt_StartController(BtCallback callback);
void bt_StopController(BtCallback callback);

// On a running controller. It fails while another user has the stack.
void bt_ActivateStack(BtCallback callback, const char* localName);
void bt_DeactivateStack(BtCallback callback);  // its user has closed all his channels
bool bt_StackIsInUse();                        // in BLUETOOTH_MAIN
