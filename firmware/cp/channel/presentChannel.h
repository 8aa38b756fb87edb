// The user's channel, as all others see it (radioSvc_), and where its reports go. Any task.
#pragma once
#include <cstdint>

#include "storage/config/channelNumbers.h"

// That of a job of PERS which has one, else that of a scan, else what the user has chosen.
ChannelEntry radioSvc_QueryProviderValue16();
void radioSvc_SetDefaultValue16(ChannelEntry channel);             // the user's choice
void radioSvc_SetQueryHook(bool (*query)(ChannelEntry* channel));  // of jobs; false: none has one
void radioSvc_SetGetterHook(ChannelEntry (*getter)());             // of a scan
void radioSvc_ClearGetterHook();
void radioSvc_InitProviderHooks();

// As which channel the user knows what is heard on a radio channel: the present one if it leads
// there, else the first that does. In the task PERS, whose jobs it asks.
ChannelEntry radioSvc_EntryOf(RadioChannel channel);

// Where positions and texts go that concern a channel. False: nowhere else.
bool cp_ReadSourceValue(ChannelEntry channel, ChannelEntry* reportChannel);
