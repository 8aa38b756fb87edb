// The volume on its way to the CP task, and the signal as the radio core reports it.
#pragma once
#include <cstdint>

void sysman_InstallSignalHook();
void sysman_ClearSignalFlags();
