// Remote monitor, telephone call and location bearer of DMR channels. In the task PERS.
#pragma once
#include <cstdint>

void locBearer_OnProfile(uint16_t profile);
void locBearer_Stop();

void linkCall_SetActive();
void linkCall_ClearActive();
void linkCall_ResetFlags();
bool linkCall_RequestRelease();  // false: there is no telephone call
