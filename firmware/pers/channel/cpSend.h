// Requests to the CP task, and what the keys need before the first.
#pragma once
#include <cstdint>

void normalMode_InitLinkModules();
