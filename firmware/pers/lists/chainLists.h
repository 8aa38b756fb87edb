// The lists that walk a ring of the personality: zones, channels, stored calls and texts, status
// digits, tone presets, and the groups, contacts and statuses of a DMR channel. With each, its
// filters and what acting on an item does. In the task PERS.
#pragma once
#include "pers/calls/callRequests.h"
#include "pers/core/persNotices.h"
#include "pers/lists/list.h"
#include "storage/config/channelNumbers.h"

// --- Zones and channels

ListProvider listProv_CreateEntryChain();
bool listFlt_EntryKind2or9(const ListProviderState& state);  // the zone has something to select
void listProv_SelectZone(const ListAction& action);

ListProvider listProv_CreateSelectionChain(bool asNumbers = false);
bool listFlt_Kind2Flagged(const ListProviderState& state);  // a channel that may take a preset
void listProv_SelectSelectionItem(const ListAction& action);

// The zones again, to add channels of another one to a scan list.
ListProvider listProv_CreateTable10Chain(uint32_t scanList);
void listProv_SelectTable10Item(const ListAction& action);
uint16_t listProv_GroupOfList(uint16_t scanList);  // the zone chosen there, or else its own

// --- Stored calls and texts

ListProvider listProv_CreateSubChain(ChannelEntry channel);   // calls of the channel
ListProvider listProv_CreateKindChain(ChannelEntry channel);  // calls of its signalling
ListProvider listProv_Create05Pair(ChannelEntry channel);     // DTMF numbers
ListProvider listProv_CreateModeChain(ChannelEntry channel);  // texts
void listProv_ModeItemText(const ListProviderState& state, std::span<char> text);
ListProvider listProv_CreateEmptyChain();

// --- Status digits of selective calls. The option word names whose: 0 the channel's, or the scan
// list's while one runs; 0x07FFnnnn those of a channel, 0x10FFnnnn those of a scan list. With bit
// 31 some services are left out.

ListProvider listProv_CreateRoot10Chain(uint32_t option, ChannelEntry channel);
ListProvider listProv_CreateRoot10Plain(ChannelEntry channel);
bool listFlt_Root10Allowed(const ListProviderState& state);
void listProv_SendItemValue(const ListAction& action);

// --- Tone presets. The CP task is asked first which tones the channel has.

void listProv_SendOwnPair(const PersMessage& request);  // of the current channel
void listProv_SendPairSelect(const ListAction& action);
void listProv_StorePairRecord(const ChannelTonesNotice& notice);
ListProvider listProv_CreateRoot23Chain();  // the presets
void listProv_SendPairDetail(const ListAction& action);

// --- On a DMR channel

// Who keeps the chosen group, and the chosen status: a channel's record of table group or status,
// and its record of groupRoot or statusRoot. PARAM_NO_RECORD: none.
using ListRecordHook = uint16_t (*)(ChannelEntry channel);
void listProv_SetHooksA(ListRecordHook group, ListRecordHook root);
void listProv_SetHooksB(ListRecordHook status, ListRecordHook root);

ListProvider listProv_CreateHookChainA(ChannelEntry channel);  // groups
void listProv_SelectHookItem(const ListAction& action);
void listProv_SendHookSelect(ChannelEntry channel, uint16_t group, Requester requester);

void listProv_RegisterKeyedChain(const ListKey& key, const ListOpenRequest& request);
bool listFlt_KeyedValueDiffers(const ListProviderState& state);  // it isn't the radio itself
void listProv_SelectKeyedItem(const ListAction& action);
void listProv_KeyedItemDetail(const ListAction& action);
// Starts a call of a type (0: the prepared one) to a unit (0: to all).
void listProv_SendKeyedSelect(uint32_t callType, uint32_t unit, ChannelEntry channel,
                              Requester requester, CallCompletion done = nullptr);

ListProvider listProv_CreateHookChainB(ChannelEntry channel);  // statuses
uint16_t listProv_HookFieldB(ChannelEntry channel);            // the listValue of its statusRoot
bool listFlt_Field5NonZero(const ListProviderState& state);
void listProv_SelectField5Item(const ListAction& action);  // the status is chosen

void listProv_RegisterRemembered(const ListKey& key, const ListOpenRequest& request);
void listProv_SelectRememberedItem(const ListAction& action);
