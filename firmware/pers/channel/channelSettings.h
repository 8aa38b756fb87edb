// Settings of channels and their profiles that calls and statuses ask for (profSet_), and what the
// radio does on entering a DMR channel. In the task PERS; the radio stops without its personality.
#pragma once
#include "pers/core/persEvents.h"
#include "pers/interface/callMessages.h"
#include "pers/interface/channelMessages.h"
#include "storage/config/channelNumbers.h"
#include "storage/config/dbGet.h"

// --- Of a channel

uint16_t profSet_DefaultGroup(ChannelEntry channel);  // the group that it talks to
uint32_t profSet_StatusMode(ChannelEntry channel);    // how statuses are sent
uint16_t profSet_GroupRoot(ChannelEntry channel);
// The statuses that ask for something special, or 255.
bool profSet_AStatusAsksWhoSent(ChannelEntry channel);
uint16_t profSet_SpecialStatusB(ChannelEntry channel);
uint16_t profSet_SpecialStatusA(ChannelEntry channel);

// --- Of a profile

uint32_t profSet_MonitorUnitMs(uint16_t profile);

uint32_t profSet_StatusFlags(uint16_t profile);  // ChannelFeature, of a DMR channel

// --- Of a status

uint16_t profSet_StatusAction(uint16_t status);
enum StatusHandling : uint16_t { STATUS_IS_SHOWN = 1, STATUS_IS_OBEYED, STATUS_IS_BOTH };
StatusHandling profSet_HandlingOf(uint16_t status);          // of one that is received
uint16_t profSet_FindStatus(uint16_t value, uint16_t list);  // PARAM_NO_RECORD: there is none

// --- Names of groups, with their numbers

bool profSet_GroupName(uint16_t profile, uint32_t group, CountedText<99>* name);

// --- The selected channel

// Whom a DMR channel's positions go to; 0: its group. Without a channel: the one in use.
uint32_t profSet_FixedCall(ChannelEntry channel);
void profSet_ApplyChannel(ChannelEntry channel);
void profSet_ClearChannel();

// The group that a channel talks to. What the user has chosen holds until he goes to another
// channel, wherever the radio has been by itself meanwhile.
uint16_t profSet_ChosenGroup(ChannelEntry channel);
bool profSet_HasChosenGroup(ChannelEntry channel);  // also if he has chosen the channel's own
// False: it is the channel's own. An empty name: everybody. Also in the user interface's task.
bool profSet_ReadOtherGroup(ChannelEntry channel, CountedText<99>* name);
void profSet_OnValueMessage(const ChannelValue& choice);
void profSet_ChooseNumber(ChannelEntry channel, uint32_t group);
void profSet_OnUserChannel(ChannelEntry channel);
void profSet_OnVote(ChannelEntry channel);  // the repeaters of its list send the same
// The group that was chosen before an engine start is so again: here, or where a scan talks.
void profSet_AfterStart(ChannelEntry channel, bool goesOn, bool scans);
void profSet_OnScanBegins(ChannelEntry talksOn);
