// Names of DMR units, groups, statuses and short addresses, for those who show a call. Each answers
// false, with an empty text, when there is none. In the task PERS.
#pragma once
#include <cstdint>
#include <span>

#include "storage/config/channelNumbers.h"

// From the directories, with the number on a last line if the radio is set so; else from the
// profile's contacts, whose record of listItem is told then.
bool listTxt_UnitText(uint32_t unit, uint16_t profile, std::span<char> text,
                      uint16_t* item = nullptr);
// The same for a short address, from the user's directory.
bool listTxt_AddressText(const char* address, uint16_t profile, std::span<char> text);

bool listTxt_TableCAText(uint32_t group, uint16_t groupList, std::span<char> text);
bool listTxt_TableD0Text(uint16_t status, uint16_t profile, std::span<char> text);
bool listTxt_EbText(uint16_t shortName, std::span<char> text);  // its address

// Calls a short address on a channel, unless it is empty.
void listTxt_SendText(ChannelEntry channel, const char* address);
void listTxt_SendEbText(ChannelEntry channel, uint16_t shortName);
