// Records found by a key, and who says which channel the user sees.
#pragma once
#include <cstdint>

void radioSvc_InitProviderHooks();
