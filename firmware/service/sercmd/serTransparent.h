// A serial port whose bytes are data for the air, until the other side escapes. In the task PERS.
#pragma once
#include "service/sercmd/serCmd.h"

void serCmd_EnterDataMode(SerCmdLink& link);
void serCmd_ReceiveData(SerCmdLink& link);
void serCmd_UpdateDataPath();  // whose bytes are sent: the port's, or nobody's
