// The emergency call of conventional channels.
#pragma once
#include <cstdint>

void emergency_Init();
bool pers_AreBothFlagsSet();      // an emergency call runs
bool emergency_IsPriorityHold();  // and may still move to another channel
