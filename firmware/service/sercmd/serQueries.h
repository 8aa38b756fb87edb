// The serial command q: what the radio is, and in which state. In the task PERS.
#pragma once
#include "service/sercmd/serCmd.h"

SerResult serCmd_CmdQuery(SerCmdLink& link, std::string_view payload);
void serCmd_ClearReportPause();  // the screen that was asked for has been told
