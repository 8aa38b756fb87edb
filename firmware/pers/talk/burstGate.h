// SIBT (cpSvcLink_): a tone burst opens the receivers of some channels: whether it has been heard,
// and sending one. In the task PERS.
#pragma once
#include "cp/signalling/toneBurst.h"
#include "cp/task/cpEvents.h"
#include "storage/config/channelNumbers.h"

void cpSvcLink_Reset();
void cpSvcLink_LoadKey(uint16_t profile);
void cpSvcLink_OnEvent(const ToneBurstReport& report);
void cpSvcLink_OnActivityChange(ChannelEntry entry, bool background);
void cpSvcLink_Stop();
void cpSvcLink_Switch(bool on);  // received audio may open

bool cpSvcLink_Transmit(bool emergency, SibtEncoderMode burst, uint8_t* user);  // false: refused
bool cpSvcLink_IsKeyRecord(uint32_t key);  // the channel wants a burst of this kind
bool cpSvcLink_ReadFlag(ChannelEntry channel);
bool cpSvcLink_ReadFlagOfIndex(ChannelEntry channel);  // false for a channel that doesn't exist
