// Calls of conventional channels, one of each kind at a time. In the task PERS.
#pragma once
#include <cstdint>

void callSess_Init();
bool callSess_EndAll(bool byUser);  // false: there was none
void callSess_StopAll();
void callSess_ResetAlerts();
void callSess_OnChannelChanged(uint16_t profile);
bool callSess_IsCpReady();  // received audio is heard
