// Sends selective calls; their sender is selcall_transmitUser. In the CP task.
#pragma once
#include "platform/osMsg.h"

bool selcallSend_HandleMessage(const TaskMessageBody& body);
