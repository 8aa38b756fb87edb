// The automatic reply to a received call (transpond): after the channel's delay, its beep or its
// stored call. Started by txTurns. In the task PERS.
#pragma once
#include "pers/calls/callSessions.h"
#include "storage/config/channelNumbers.h"

void replyTx_Start(SessionKind sessionKind);
SignallingItem replyTx_ItemOf(ChannelEntry channel);
