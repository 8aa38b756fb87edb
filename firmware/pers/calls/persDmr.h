// Calls and alerts of DMR channels, as the user sees them. In the task PERS.
#pragma once
#include <cstdint>

void dmrCall_PostDmrResume();
void dmrCall_RegisterAlertReport();
