// What a chosen row of a user menu does, and the popups that tell of the radio's six outputs.
#pragma once
#include "ui/screens/menu.h"

void menu_ActivateItem(PwWindow* menu);
void menu_DialStored();

void outputs_ShowChange(uint32_t index, bool titled, bool on, bool plain, const char* name);
void outputs_ShowState(uint32_t index, bool on, const char* name);

// For timers: the step runs in UIMMI_ENGINE.
void status_PostTick2();

void menu_OpenTextReply(uint8_t entryFlags);  // what can be done with a group of a trunked system
