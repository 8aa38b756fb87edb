// Transparent data: a serial port whose bytes go on the air as they are, until the controller
// escapes with a pause, "+++" and another pause. In the task PERS.
#pragma once
#include "service/sercmd/serCmd.h"

SerResult serCmd_CmdDataMode(SerCmdLink& link, std::string_view payload);
void serCmd_EnterDataMode(SerCmdLink& link, char escapeCharacter = '+');
void serCmd_ReceiveData(SerCmdLink& link);
// As if escaped from; if not at once, then when all is sent that has come.
void serCmd_EndDataMode(SerCmdLink& link, bool atOnce);

// The data path: whether the CP task listens for frames, and which port it may read.
void serCmd_ResetDataPath();  // a port has come or gone
void serCmd_UpdateDataPath();
void serCmd_WithdrawDataPath();  // a short message is about to be sent
void serCmd_OnChannelSelected();

// From the moment that a frame is handed over, the port's data are the CP task's.
void serCmd_SetDataPending();
bool serCmd_IsDataPending();
void serCmd_RearmReceive();
void serCmd_ResumeAfterData();
