// Makes reports for a serial port of what happens in the radio. In the task PERS.
#pragma once
#include "platform/osMsg.h"

void serCmd_TranslateRadioEvent(const TaskMessageBody& body);
