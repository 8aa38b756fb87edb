// The recording of what was heard last. In the CP task.
#pragma once
#include <cstdint>

void lastOver_Init();
void lastOver_Shutdown();
