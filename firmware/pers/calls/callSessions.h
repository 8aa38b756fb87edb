// Calls of conventional channels, one of each kind at a time.
#pragma once
#include <cstdint>

void callSess_Init();
