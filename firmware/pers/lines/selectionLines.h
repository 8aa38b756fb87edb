// Channel choice by input lines: five that form a code (selLine_), and one each for up, down and a
// fixed channel (chStep_). In the task PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "storage/config/channelNumbers.h"

void selLine_Init();
void selLine_OnInput(const InputFunctionEvent& event);
bool selLine_KeyWaits();  // a talk key, for the choice of a code that has just changed
// These two as the radio starts; true: the lines have chosen its channel. Behind an engine start
// they only do so if they have changed since selLine_OnChannel.
bool selLine_Restart();
bool chStep_RecallIfActive();
void selLine_OnChannel();                                      // the radio has come to one
[[nodiscard]] bool selLine_CurrentValue(ChannelEntry* entry);  // false: the code chooses none

// A choice waits while the radio transmits, in an emergency, and while trunked calls suspend it.
void selLine_SetHold(bool isHeld);
void selLine_OnEmergencyOver();
void selLine_Suspend();
void selLine_Resume();
bool selLine_IsSuspended();

void chStep_OnDown(const InputFunctionEvent& event);
void chStep_OnUp(const InputFunctionEvent& event);
void chStep_OnRecall(const InputFunctionEvent& event);
