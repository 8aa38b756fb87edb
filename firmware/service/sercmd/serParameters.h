// The serial command f: a parameter's digit, then its value. In the task PERS.
#pragma once
#include "service/sercmd/serCmd.h"

SerResult serCmd_CmdParameter(SerCmdLink& link, std::string_view payload);
void serCmd_SendKey(uint32_t key, bool pressed);  // as if on the keypad
// Talk key, speaker, volume and keys are the user's again.
void serCmd_LetGo(SerCmdLink& link);
