// Sends selective calls: composes one from the settings or a text, and has the DSP play it. Their
// sender is selcall_transmitUser. In the CP task.
#pragma once
#include "cp/task/cpMessages.h"
#include "cp/transmit/txRequest.h"

void selcall_Transmit(const TransmitRequest& request, const SignallingItem& item);
void selcall_EndTransmitReason();  // the DSP has played it
void selcall_ForgetText();         // that SelcallText has left for the identity

// One tone under a carrier that stands, until the next one takes its place without a gap.
void sigTone_Start(uint8_t code);
void sigTone_Stop();

// --- For any task

// A call definition as it goes out on channels of the profile. Its length; 0, when it doesn't fit.
uint8_t selcall_CallText(uint16_t profile, uint16_t definition, char* text, size_t size);

// How many status digits the calls of a record of table selectiveCall have: sent, and received.
uint8_t selcall_NumberDigitCount(uint16_t calls);
uint8_t selcall_StatusDigitCount(uint16_t calls);

bool selcallSend_HandleMessage(const TaskMessageBody& body);
