// Sends selective calls; their sender is selcall_transmitUser. In the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"

void selcall_Transmit(const TransmitRequest& request, const SignallingItem& item);
bool selcallSend_HandleMessage(const TaskMessageBody& body);
