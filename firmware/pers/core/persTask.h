// The PERS task: starts the modules that live in it, and hands each message to whom it concerns:
// the relay, the handler of the present mode, the device API.
#pragma once
#include "hal/serial/serialChannels.h"
#include "pers/interface/trunkMessages.h"
#include "platform/osMsg.h"
#include "storage/config/channelNumbers.h"

void sysman_TaskStartHook();
void sysman_DispatchMessage(const TaskMessageBody& body);

// What stands above PERS, for those of its modules that may not know it.
void sysman_StartApi();
const SerialOwnerOps* sysman_PortOwnerOps(SerialOwner owner);
void sysman_SetDmrChannel(ChannelEntry channel);
void sysman_SetDmrDestination(ChannelEntry channel, uint32_t number);
TrkDialOutcome sysman_ParseTrunkNumber(const char* text, TrkDialRecord* number);
void sysman_FormatTrunkNumber(const TrkDialRecord& number, std::span<char> text);
