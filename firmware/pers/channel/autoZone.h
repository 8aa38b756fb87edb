// The radio chooses the zone by itself.
#pragma once
#include <cstdint>

void fn20_Start();
void fn20_SetHold(bool on);
void fn20_OnNormalOperation();
void fn20_RequestOff(uint32_t reason);
void fn20_OnActivity();  // the user does something
