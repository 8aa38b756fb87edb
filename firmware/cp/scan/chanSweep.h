// Looks at a list of channels in turn and stops on one that somebody chose. In the CP task.
#pragma once
#include <cstdint>

void chanSweep_Init();
bool chanSweep_IsRunning();
bool chanSweep_IsStopped();  // on a channel
