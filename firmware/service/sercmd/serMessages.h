// Serial commands that send short messages (SDM), and blocks over a data connection. In the task
// PERS.
#pragma once
#include "pers/interface/controllerMessages.h"
#include "service/sercmd/serCmd.h"

SerResult serCmd_CmdStatus(SerCmdLink& link, std::string_view payload);
SerResult serCmd_CmdData(SerCmdLink& link, std::string_view payload);  // with a type, and longer

SerResult serCmd_CmdBlock(SerCmdLink& link, std::string_view payload);
void serCmd_BlockAbandon();  // without it the radio would stay deaf: its owner has gone
void serCmd_BlockAnswer(const ConnectionNotice& notice);
uint16_t serCmd_ConnectionOnChannel();  // CONNECTION_NONE: none has it
