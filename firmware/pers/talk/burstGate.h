// The tone burst that opens the receivers of a channel: whether it has been heard, and sending one.
// In the task PERS.
#pragma once
#include "cp/task/cpEvents.h"

void cpSvcLink_Reset();
void cpSvcLink_LoadKey(uint16_t profile);
void cpSvcLink_OnEvent(const ToneBurstReport& report);
void cpSvcLink_OnActivityChange(uint16_t entry, bool background);
void cpSvcLink_Stop();
void cpSvcLink_Switch(bool on);
bool cpSvcLink_Transmit(bool setUp, uint8_t subtype, uint8_t* user);  // false: refused
bool cpSvcLink_IsKeyRecord(uint32_t key);
bool cpSvcLink_ReadFlag(uint16_t channel);
bool cpSvcLink_ReadFlagOfIndex(uint16_t channel);  // false for a channel that doesn't exist
