// The status that the user has selected (entrySel_), a record of table status. It stays over
// restarts, and over channels that have the same list. In the task PERS.
#pragma once
#include <cstddef>
#include <cstdint>

#include "storage/config/channelNumbers.h"

void entrySel_Init();
void entrySel_Refresh(ChannelEntry channel);
uint16_t entrySel_Select(uint16_t entry);  // gives its value; a fixed one is only read

bool entrySel_IsFixed(uint16_t entry);   // it has an action of its own
uint32_t entrySel_Kind(uint16_t entry);  // its symbol, as screens number them; 0: none
size_t entrySel_Name(uint16_t entry, char* text, size_t size);

// PARAM_NO_RECORD, or an empty name: the channel has no statuses.
uint16_t entrySel_CurrentIndex(ChannelEntry channel);
uint16_t entrySel_GroupKey(ChannelEntry channel);  // its record of statusRoot
size_t entrySel_CurrentName(ChannelEntry channel, char* text, size_t size);

// Any task. The one listener hears the value at once, and each new one; null: nobody listens.
void entrySel_PostWatch(ChannelEntry channel, void (*listener)(uint16_t value));
