// Serial commands for calls, channels, messages and keys. In the task PERS.
#pragma once
#include "pers/interface/channelMessages.h"
#include "service/sercmd/serCmd.h"

SerResult serCmd_CmdGoChannel(SerCmdLink& link, std::string_view payload);
void serCmd_OnChannelDialAnswer(const ChannelDialAnswer& answer);
