// Makes reports for a serial port of what happens in the radio. In the task PERS.
#pragma once
#include "platform/osMsg.h"

void serCmd_TranslateRadioEvent(const TaskMessageBody& body);  // only while there is a link

bool serCmd_IsAlertActive();  // a call is under way
// After the radio's own speech: calls back if the port was last told "busy", and nobody is there.
void serCmd_DeferCallEnd(void (*ended)());
