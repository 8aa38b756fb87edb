// Numbers and texts sent as tones. In the task PERS.
#pragma once
#include <cstdint>

void sendJob_InitPool();
void sendJob_StopAll();
void sendJob_Refresh();
bool sendJob_AnyOnAir();
