// Sends selective calls; their sender is selcall_transmitUser. In the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"

void selcall_Transmit(const TransmitRequest& request, const SignallingItem& item);

// How many status digits the calls of a record of table selectiveCall have: sent, and received.
uint8_t selcall_NumberDigitCount(uint16_t calls);
uint8_t selcall_StatusDigitCount(uint16_t calls);

bool selcallSend_HandleMessage(const TaskMessageBody& body);
